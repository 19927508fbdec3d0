/*
 * Sets the sides and the module counts of the cells between the alignment patterns of a QR code.
 * SetSearchArea gives a cell its limits and an expected count on each axis, from the finder
 * patterns on the border of the code and from neighbouring cells inside it. FitSides then moves
 * these limits onto measured lines and corrects the counts, and GetStepSizes can derive a module
 * size from both. Axis 0 runs down the rows and axis 1 across the columns throughout.
 */
#include "deblur/matrix/deblur_qr_cells.h"

#include <algorithm>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// The order of the corners in an OVQuadPoints; it has to match the order in which they are filled.
enum FinderCorner { kTopRight, kTopLeft, kBottomLeft, kBottomRight };

}  // namespace

QRCellFitter::QRCellFitter(const Setup& setup, const FinderCorners& finders, bool measuresCells)
    : CellGridFitter(setup),
      mFinders(finders),
      mMeasuresCells(measuresCells),
      mHalfModule(MathUtils::round(setup.moduleSizes[0]) / 2),
      mHalfModuleUp(MathUtils::round(0.5f * setup.moduleSizes[0])) {}

void QRCellFitter::SetSearchArea(CellFit& fit) {
    const PixelRect inner = mSetup.grid.GetInnerBounds(fit.row, fit.column);
    const auto& [topLeft, topRight, bottomLeft] = mFinders;
    // Where two finder patterns disagree about a side, the place further inside the code is taken;
    // the half module added below widens the search again.
    const ModuleCounts firstSides = {std::max(topLeft[kTopRight].y, topRight[kTopLeft].y),
                                     std::max(topLeft[kBottomLeft].x, bottomLeft[kTopLeft].x)};
    const ModuleCounts lastSides = {std::min(bottomLeft[kBottomLeft].y, bottomLeft[kBottomRight].y),
                                    std::min(topRight[kTopRight].x, topRight[kBottomRight].x)};
    fit.low = {inner.top, inner.left};
    fit.high = {inner.bottom, inner.right};

    const std::array<const AlignmentNode*, 4> nodes = mSetup.grid.GetCornerNodes(fit.row, fit.column);
    ModuleCounts reference;
    for (size_t axis = 0; axis < 2; ++axis) {
        const int first = nodes[0]->module[axis], last = nodes[axis == 0 ? 3 : 1]->module[axis];
        reference[axis] = fit.IsFirst(axis) ? 0 : first;
        // Both end nodes count, so neighbouring cells share a module. With 73 modules and patterns
        // at 26 and 46, the three cells get 27, 21 and 27.
        fit.counts[axis] = fit.IsFirst(axis)   ? last + 1
                           : IsLast(fit, axis) ? mSetup.blocks.GetModuleCounts()[axis] - first
                                               : last - first + 1;
    }
    // A loop of its own, because FindNeighbour needs the reference of both axes. Axis 0 must go
    // first, as its neighbour tells the row in which axis 1 searches.
    for (size_t axis = 0; axis < 2; ++axis) {
        if (fit.IsFirst(axis)) {
            fit.low[axis] = firstSides[axis] - mHalfModule;
            mIsInside = mIsInside && fit.low[axis] >= 0;
        } else {
            FindNeighbour(fit, axis, reference);
        }
        fit.high[axis] = (IsLast(fit, axis) ? lastSides[axis] : fit.high[axis]) + mHalfModule;
        mIsInside = mIsInside && fit.high[axis] >= 0;
    }
}

// The cell above, or to the left, has placed its lines: this one begins at the last of them.
void QRCellFitter::FindNeighbour(CellFit& fit, size_t axis, const ModuleCounts& reference) {
    constexpr int kWellInside = 2;  // modules from the corner of the cell
    ModuleCounts module = reference;
    if (axis == 1) module[0] = fit.neighbour[0] + 1;
    for (int line = reference[axis] - 1; line >= 0; --line) {
        module[axis] = line;
        ModuleCounts probe = module;
        // The owner is looked up two modules along the other axis, away from the corner where
        // several cells meet.
        probe[1 - axis] += kWellInside;
        if (!HasOwnBlock(probe[0], probe[1]) || !mSetup.blocks.Contains(module[0], module[1])) continue;
        const PixelRect bounds = mSetup.blocks.GetModuleCellBounds(module[0], module[1]);
        fit.low[axis] = (axis == 0 ? bounds.top : bounds.left) + mHalfModule;
        // Modules that the neighbour left over fall to this cell: if it ends at module 24 and the
        // reference is 26, module 25 is added. Without a neighbour, the limits and the count stay
        // as they are.
        fit.counts[axis] += reference[axis] - 1 - line;
        fit.neighbour[axis] = line;
        return;
    }
}

int QRCellFitter::ToExpectedSide(const CellFit& fit, size_t axis, bool isHighSide) const {
    const float half = 0.5f * mSetup.moduleSizes[axis];
    const int remembered = isHighSide ? mLastLine[axis] : mFirstLine[axis];
    if (isHighSide ? IsLast(fit, axis) : fit.IsFirst(axis)) {
        // A line remembered from another cell keeps the border straight. Otherwise the half module
        // by which SetSearchArea widened the limit is taken back, so this must run before the
        // limit is overwritten.
        if (remembered > 0) return remembered;
        return MathUtils::round(isHighSide ? float(fit.high[axis]) - half : float(fit.low[axis]) + half);
    }
    return GetSideEnds(fit, axis, isHighSide).Middle();
}

void QRCellFitter::FitSides(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) {
    FitLowSide(fit, axis, candidates);
    FitHighSide(fit, axis, candidates);
}

// On the border of the code only a measured line counts, and it must lie close to the expected place.
void QRCellFitter::FitLowSide(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) const {
    const bool isBorder = fit.IsFirst(axis);
    const auto found = std::find_if(candidates.begin(), candidates.end(), [&](const ProfilePosition& candidate) {
        return candidate.position >= fit.low[axis] && (!isBorder || candidate.contrast != 0);
    });
    if (found == candidates.end()) return;

    const int expected = ToExpectedSide(fit, axis, false), module = MathUtils::round(0.7f * mSetup.moduleSizes[axis]);
    const int innermost = GetSideEnds(fit, axis, false).Least();
    int side = found->position;
    // A line too far inside is replaced. On the border with 10 pixels a module and 50 expected, a
    // line at 57 gives way to 50 if a first line is remembered, else to 45.
    if (side >= expected + (isBorder ? mHalfModuleUp : module)) {
        side = !isBorder ? expected + mHalfModuleUp : mFirstLine[axis] > 0 ? expected : expected - mHalfModuleUp;
    }
    if (side > innermost) side = isBorder ? expected : expected - mHalfModuleUp;
    fit.low[axis] = side;
    if (isBorder) return;
    // Further lines clearly before the innermost end mean extra modules at the start of the cell.
    for (auto next = found + 1; next != candidates.end() && next->position < innermost - 2; ++next) ++fit.counts[axis];
}

void QRCellFitter::FitHighSide(CellFit& fit, size_t axis, const std::vector<ProfilePosition>& candidates) const {
    const bool isBorder = IsLast(fit, axis);
    const auto found = std::find_if(candidates.rbegin(), candidates.rend(), [&](const ProfilePosition& candidate) {
        return candidate.position <= fit.high[axis] && (!isBorder || candidate.contrast != 0);
    });
    if (found == candidates.rend()) return;

    const int expected = ToExpectedSide(fit, axis, true), module = MathUtils::round(0.7f * mSetup.moduleSizes[axis]);
    const int outermost = GetSideEnds(fit, axis, true).Most();
    const int strictness = axis == 0 ? 0 : 1;  // a right side at the very limit is replaced, a bottom side isn't
    int side = found->position;
    // With modules of 10 pixels and 200 expected inside the code, a bottom side at 193 stays,
    // while a right side at 193 becomes 195.
    if (side < expected - (isBorder ? mHalfModuleUp : module) + strictness) {
        side = !isBorder ? expected - mHalfModuleUp : mLastLine[axis] > 0 ? expected : expected + mHalfModuleUp;
    }
    fit.high[axis] = side;
    // A side that ends short of the outermost place has one module less. For an outermost place of
    // 200 on the border, that begins at 198 for the bottom and at 197 for the right.
    if (side <= outermost - (isBorder ? 2 : 0) - strictness) --fit.counts[axis];
}

ModuleSizes QRCellFitter::GetStepSizes(const CellFit& fit) const {
    if (!mMeasuresCells) return mSetup.moduleSizes;
    // The divisor is at least 1, as the corrections above can bring a count down to 0.
    return {float(fit.high[0] - fit.low[0]) / float(std::max(fit.counts[0], 1)),
            float(fit.high[1] - fit.low[1]) / float(std::max(fit.counts[1], 1))};
}

}  // namespace orvane::lvx
