/*
 * Fits the search area and the outer lines of one data region at a time, so that each region of a
 * DataMatrix code gets its own module lines. SetSearchArea comes first: it derives pixel limits
 * and module counts from the corner nodes, then lets a neighbour that already has lines below or
 * on the left override them. FitSides then moves these limits onto found profile positions and
 * corrects the counts, and GetStepSizes divides the one by the other. All steps hand their results
 * on in the same CellFit, and whether nodes lie on module borders or in module centres changes
 * most of the arithmetic.
 */
#include "deblur/matrix/deblur_datamatrix_cells.h"

#include <algorithm>

#include "platform/base/mathutils.h"

namespace orvane::lvx {

// Rounds first and then divides as integers: a module of 7.4 pixels gives 7 / 2 = 3. Nodes that
// are borders already need no such distance, hence 0.
int DataMatrixCellFitter::HalfModule(size_t axis) const {
    return mSetup.nodesAreBorders ? 0 : MathUtils::round(mSetup.moduleSizes[axis]) / 2;
}

// The base area comes from the inner bounds of the cell. Sides on the outside of the code are
// replaced by the ends of the slanting side, and those that touch a fitted region by that region's
// lines.
void DataMatrixCellFitter::SetSearchArea(CellFit& fit) {
    const std::array<const AlignmentNode*, 4> nodes = mSetup.grid.GetCornerNodes(fit.row, fit.column);
    const PixelRect inner = mSetup.grid.GetInnerBounds(fit.row, fit.column);
    fit.low = {inner.top, inner.left};
    fit.high = {inner.bottom, inner.right};
    for (size_t axis = 0; axis < 2; ++axis) {
        const int first = nodes[0]->module[axis], last = nodes[axis == 0 ? 3 : 1]->module[axis];
        // Nodes in module centres name the first and the last module, both of which belong to the
        // region: 11 to 23 is 13 modules, the shared solid line included. As borders, 12 to 24
        // enclose 12 modules.
        fit.counts[axis] = last - first + (mSetup.nodesAreBorders ? 0 : 1);
        const SideEnds lowSide = GetSideEnds(fit, axis, false), highSide = GetSideEnds(fit, axis, true);
        if (fit.IsFirst(axis)) fit.low[axis] = axis == 0 ? lowSide.Least() : lowSide.Most();
        if (IsLast(fit, axis)) fit.high[axis] = highSide.Most();
        fit.low[axis] -= HalfModule(axis);
        fit.high[axis] += HalfModule(axis);
    }
    // Must follow the loop, as both calls overwrite limits and add to counts that the loop has
    // set.
    if (!IsLast(fit, 0)) ContinueBlockBelow(fit);
    if (!fit.IsFirst(1)) ContinueBlockToTheLeft(fit);
    mIsInside = mIsInside && (!fit.IsFirst(0) || fit.low[0] >= 0) && (!fit.IsFirst(1) || fit.low[1] >= 0) &&
                (!IsLast(fit, 0) || fit.high[0] >= 0) &&
                (!IsLast(fit, 1) || fit.high[1] < mSetup.grid.GetBlockImage()->GetCols() - 1);
}

// The region below has placed its lines: this one ends at the first of them, or with the solid line both share.
void DataMatrixCellFitter::ContinueBlockBelow(CellFit& fit) const {
    // Searches one column to the right of the node, past the solid line on the left, and goes down
    // from the node's row to the first row with a block of its own. If there is none, the limits
    // from the nodes stay.
    const ModuleCounts& node = mSetup.grid.GetCornerNodes(fit.row, fit.column)[3]->module;
    const int column = node[1] + 1, last = mSetup.blocks.GetModuleCounts()[0];
    for (int row = node[0]; row < last; ++row) {
        if (!HasOwnBlock(row, column)) continue;
        const PixelRect shared = mSetup.blocks.GetModuleCellBounds(row, column);
        // With centre nodes the shared solid line belongs to both regions, so this one ends at its
        // lower border. With border nodes it ends where the lower region starts.
        fit.high[0] = (mSetup.nodesAreBorders ? shared.top : shared.bottom) + HalfModule(0);
        fit.counts[0] += row - node[0];
        // The last row above this region. With centre nodes at rows 11 and 23, 13 modules and the
        // block found at row 23, it is 23 - 13 = 10. Were the block found at row 25, the count
        // would have grown to 15 and the result would still be 10.
        fit.neighbour[0] = row - fit.counts[0] - (mSetup.nodesAreBorders ? 1 : 0);
        return;
    }
}

void DataMatrixCellFitter::ContinueBlockToTheLeft(CellFit& fit) const {
    const ModuleCounts& node = mSetup.grid.GetCornerNodes(fit.row, fit.column)[0]->module;
    // The row below the node avoids the line along the region's top. The column is the shared
    // solid line itself for centre nodes, but the last one of the left region for border nodes.
    const int row = std::max(node[0], 0) + 1, expected = mSetup.nodesAreBorders ? node[1] - 1 : node[1];
    for (int column = expected; column >= 0; --column) {
        if (!HasOwnBlock(row, column)) continue;
        const PixelRect shared = mSetup.blocks.GetModuleCellBounds(row, column);
        fit.low[1] = (mSetup.nodesAreBorders ? shared.right : shared.left) - HalfModule(1);
        fit.counts[1] += expected - column;
        // The last column that is left to the neighbour alone. For a node at column 12 both modes
        // give 11: centre nodes find column 12 and step back by one, border nodes find 11
        // directly.
        fit.neighbour[1] = mSetup.nodesAreBorders ? column : column - 1;
        return;
    }
}

// The candidates have to be in ascending order: the low side is searched from the front, the high
// side from the back. Both may correct the same count.
void DataMatrixCellFitter::FitSides(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) {
    FitLowSide(fit, axis, candidates);
    FitHighSide(fit, axis, candidates);
}

void DataMatrixCellFitter::FitLowSide(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) const {
    const bool isBorder = fit.IsFirst(axis);
    const float module = mSetup.moduleSizes[axis];
    const int side = fit.low[axis];
    const auto isUsable = [&](const ProfilePosition& candidate) { return !isBorder || candidate.contrast != 0; };
    // Takes the first candidate from one pixel before the limit on. An earlier one is accepted if
    // it is less than half a module outside and the next lies less than 0.7 modules inside: for a
    // limit of 100 and modules of 10, 96 wins when 106 follows, but not when 108 does.
    const auto fits = [&](size_t i) {
        const int place = candidates[i].position;
        if (!isUsable(candidates[i])) return false;
        if (place >= side - 1) return true;
        if (float(side - place) >= 0.5f * module || i + 1 == candidates.size()) return false;
        const int next = candidates[i + 1].position;
        return next > side && float(next - side) < 0.7f * module;
    };
    size_t index = 0;
    while (index < candidates.size() && !fits(index)) ++index;
    // Without a usable candidate, the limit and the count of the search area remain in force.
    if (index == candidates.size()) return;

    const SideEnds ends = GetSideEnds(fit, axis, false);
    const int half = HalfModule(axis), remembered = mFirstLine[axis];
    // Where the node's line should be. At the edge of the code, a line remembered from before
    // takes precedence; without it, the half module by which the search area was widened is taken
    // back.
    const int expected = !isBorder         ? ends.Middle()
                         : remembered >= 1 ? remembered
                                           : side + (mSetup.nodesAreBorders ? 0 : MathUtils::round(module / 2));
    int place = candidates[index].position;
    if (place > ends.Least()) {
        // The candidate lies too far inside, so a border was missed. With modules of 10, a half of
        // 5 and 100 expected: 112 is a whole module off and becomes 95, 108 steps back by one
        // module to 98, and 104 would reach 94 but is held at 95.
        place = float(place - expected) >= module ? expected - half
                                                  : std::max(place - MathUtils::round(module), expected - half);
    }
    fit.low[axis] = std::max(place, 0);
    const bool mayHaveMore = axis == 0 ? !IsLast(fit, 0) : !isBorder;
    if (!mayHaveMore) return;
    const int limit = ends.Least() - (mSetup.nodesAreBorders ? MathUtils::round(module) / 2 : 0);
    // Further borders before the node mean that more modules fit in than the nodes promised. With
    // a limit of 100 and candidates at 89, 98 and 108, the one at 98 adds a module.
    for (size_t i = index + 1; i < candidates.size() && candidates[i].position < limit; ++i) ++fit.counts[axis];
}

void DataMatrixCellFitter::FitHighSide(CellFit& fit, size_t axis,
                                       const std::vector<ProfilePosition>& candidates) const {
    const bool isBorder = IsLast(fit, axis);
    const float module = mSetup.moduleSizes[axis];
    const int side = fit.high[axis];
    // The last candidate up to one pixel beyond the limit. On the outside of the code one without
    // contrast doesn't count, as on the low side.
    const auto found = std::find_if(candidates.rbegin(), candidates.rend(), [&](const ProfilePosition& candidate) {
        return candidate.position <= side + 1 && (!isBorder || candidate.contrast != 0);
    });
    if (found == candidates.rend()) return;

    const SideEnds ends = GetSideEnds(fit, axis, true);
    const int half = HalfModule(axis), remembered = mLastLine[axis];
    const int expected = !isBorder         ? ends.Middle()
                         : remembered >= 1 ? remembered
                                           : side - (mSetup.nodesAreBorders ? 0 : MathUtils::round(module / 2));
    int place = found->position;
    if (place < ends.Most()) {
        // Mirrors the low side: with modules of 10, a half of 5 and 200 expected, 188 becomes 205
        // and 192 becomes 202.
        place =
            float(expected - place) >= module ? expected + half : std::min(int(float(place) + module), expected + half);
    }
    const OVMatrix& image = *mSetup.grid.GetBlockImage();
    fit.high[axis] = std::min(place, (axis == 0 ? image.GetRows() : image.GetCols()) - 1);
    const int limit = ends.Most() - (mSetup.nodesAreBorders ? MathUtils::round(module) / 2 : 0);
    // A side that still ends before the node's line has one module less than the nodes say.
    if (fit.high[axis] < limit) --fit.counts[axis];
}

// The real spacing of this region, not the average of the code: 121 pixels for 12 modules give
// about 10.08. Counts may have been lowered by the fit, so at least 1 is used as the divisor.
ModuleSizes DataMatrixCellFitter::GetStepSizes(const CellFit& fit) const {
    return {float(fit.high[0] - fit.low[0]) / float(std::max(fit.counts[0], 1)),
            float(fit.high[1] - fit.low[1]) / float(std::max(fit.counts[1], 1))};
}

}  // namespace orvane::lvx
