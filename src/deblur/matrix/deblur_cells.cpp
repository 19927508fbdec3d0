/*
 * Walks the cells of the alignment grid one by one and gives each a block of grid lines of its
 * own. For a cell, the derived class proposes a search area, gets the edges found there back as
 * candidates for the sides, and the lines located between the final sides are numbered in modules
 * and entered in the block map. Comparing the seams is a second pass: it looks up the block of
 * each cell, so it needs a Run() that went through.
 */
#include "deblur/matrix/deblur_cells.h"

#include <algorithm>
#include <cstdlib>

#include "deblur/grid/module_grid_lines.h"
#include "pipeline/decode_hints.h"

namespace orvane::lvx {

bool CellGridFitter::IsLast(const CellFit& fit, size_t axis) const {
    return axis == 0 ? fit.row == mSetup.grid.GetCellRows() - 1 : fit.column == mSetup.grid.GetCellColumns() - 1;
}

CellGridFitter::SideEnds CellGridFitter::GetSideEnds(const CellFit& fit, size_t axis, bool isHighSide) const {
    // The bottom side thus joins corners 2 and 3, the right side corners 1 and 2. Top and bottom
    // are compared by y, coordinate 1, left and right by x.
    constexpr size_t kCorners[2][2][2] = {{{0, 1}, {2, 3}}, {{0, 3}, {1, 2}}};  // clockwise from the top left
    const OVQuadPoints& corners = mSetup.grid.CellAt(fit.row, fit.column).corners;
    const size_t* ends = kCorners[axis][isHighSide];
    const int coordinate = axis == 0 ? 1 : 0;
    return {corners[ends[0]][coordinate], corners[ends[1]][coordinate]};
}

// Block 0 is the one that covered the whole grid before any cell was fitted, so index 0 means that
// no cell has claimed the module yet.
bool CellGridFitter::HasOwnBlock(int moduleRow, int moduleColumn) const {
    return mSetup.blocks.Contains(moduleRow, moduleColumn) &&
           mSetup.blocks.GetBlockIndexAt(moduleRow, moduleColumn) != 0;
}

// Gives up at the first cell that fails or when time runs out. Blocks entered until then stay in
// the map.
bool CellGridFitter::Run() {
    const int rows = mSetup.grid.GetCellRows(), columns = mSetup.grid.GetCellColumns();
    mBlockOfCell.assign(size_t(rows) * size_t(columns), 0);
    for (int i = 0; i < rows; ++i) {
        const int row = StartsAtBottom() ? rows - 1 - i : i;
        for (int column = 0; column < columns; ++column) {
            if (IsTimeUp(mSetup.contourImage) || !FitCell(row, column)) return false;
        }
    }
    return true;
}

bool CellGridFitter::FitCell(int row, int column) {
    const OVMatrix& image = *mSetup.grid.GetBlockImage();
    CellFit fit{row, column};
    SetSearchArea(fit);
    const ModuleCounts lastPixel = {image.GetRows() - 1, image.GetCols() - 1};
    for (size_t axis = 0; axis < 2; ++axis) {
        fit.low[axis] = std::clamp(fit.low[axis], 0, lastPixel[axis]);
        fit.high[axis] = std::clamp(fit.high[axis], 0, lastPixel[axis]);
    }
    EdgeRegions regions;
    CreateEdgeRegionsOfInterest1D(image, {fit.low[0], fit.high[0], fit.low[1], fit.high[1]}, mSetup.moduleSizes,
                                  regions);
    for (size_t axis = 0; axis < 2; ++axis) {
        std::vector<ProfilePosition> candidates = regions[axis].GetPeaks();
        // Peaks count from the start of their region, while the sides are pixels of the block
        // image.
        for (ProfilePosition& candidate : candidates) candidate.position += regions[axis].GetFirstCoordinate();
        FitSides(fit, axis, candidates);
    }
    // A lone cell spans the whole symbol, so the known size replaces whatever count the sides led
    // to.
    if (IsSingleCell()) fit.counts = mSetup.blocks.GetModuleCounts();

    const PixelRect rect = {fit.low[0], fit.high[0], fit.low[1], fit.high[1]};
    GridBlock block;
    if (!LocateModuleGridLines(rect, GetStepSizes(fit), regions, block.lines, mSetup.isBlurred, false, &fit.counts)) {
        return false;
    }
    PlaceBlock(block, fit, mSetup.nodesAreBorders);
    const auto countsFit = [&](auto countOf) { return countOf(0) == fit.counts[0] && countOf(1) == fit.counts[1]; };
    // Counts just the modules within the symbol: a block of 10 that starts at module -1 covers 9.
    const auto coveredModules = [&](size_t axis) {
        return std::min(block.first[axis] + block.GetModuleCount(axis), mSetup.blocks.GetModuleCounts()[axis]) -
               std::max(block.first[axis], 0);
    };
    // Lines that don't give the expected count are completed first, and spaced evenly only if the
    // count is still wrong. The block has to be placed again, as its lines have changed.
    if (mIsInside && !countsFit(coveredModules)) {
        CompleteGridLines(rect, fit.counts, block.lines, 0);
        if (!countsFit([&](size_t axis) { return block.GetModuleCount(axis); }) &&
            !BuildUniformGridLines(rect, fit.counts, block.lines)) {
            return false;
        }
        PlaceBlock(block, fit, false);
    }
    RememberOuterLines(block, fit);
    // The index is read before the block is added, which relies on new blocks going to the end of
    // the list.
    mBlockOfCell[size_t(row * mSetup.grid.GetCellColumns() + column)] = int(mSetup.blocks.GetBlocks().size());
    mSetup.blocks.RegisterGridBlock(std::move(block));
    return true;
}

// Only located nodes serve as references. An axis they can't settle continues after the
// neighbouring block, or starts at module 0 when there is none, as neighbour is then -1.
void CellGridFitter::PlaceBlock(GridBlock& block, const CellFit& fit, bool onBorders) const {
    const std::array<const AlignmentNode*, 4> nodes = mSetup.grid.GetCornerNodes(fit.row, fit.column);
    const OVQuadPoints& corners = mSetup.grid.CellAt(fit.row, fit.column).corners;
    std::vector<GridReference> references;
    for (size_t k = 0; k < 4; ++k) {
        if (nodes[k]->IsLocated()) references.push_back({int(k), corners[k], nodes[k]->module});
    }
    const std::array<bool, 2> isPlaced = AlignGridBlockToGridLines(block, references, onBorders);
    for (size_t axis = 0; axis < 2; ++axis) {
        if (!isPlaced[axis]) block.first[axis] = fit.neighbour[axis] + 1;
    }
}

void CellGridFitter::RememberOuterLines(const GridBlock& block, const CellFit& fit) {
    const auto lineAt = [&](size_t axis) {
        const std::vector<int>& lines = block.lines[axis];
        const int index = fit.counts[axis];
        return index >= 0 && index < std::ssize(lines) ? lines[size_t(index)] : -1;
    };
    if (fit.row == 0 && fit.column == 0) {
        mFirstLine = {block.lines[0].front(), block.lines[1].front()};
    } else if (IsLast(fit, 1)) {
        mLastLine[1] = lineAt(1);
    } else if (IsLast(fit, 0)) {
        mLastLine[0] = lineAt(0);
    }
}

// With modules of 12 pixels, lines up to 3 pixels apart count as meeting. Otherwise a neighbour's
// line one or two modules away must lie within 2 pixels to prove a slip; without such a line the
// block stays as it is.
int CellGridFitter::FindSlip(const GridBlock& block, const ModuleCounts& beyond, size_t axis, int moduleSize) const {
    const GridBlock& neighbour = mSetup.blocks.GetBlocks()[size_t(mSetup.blocks.GetBlockIndexAt(beyond[0], beyond[1]))];
    const int line = block.lines[axis][size_t(block.coveredTo[axis])], index = beyond[axis] - neighbour.first[axis];
    const auto distanceAt = [&](int shift) { return std::abs(neighbour.lines[axis][size_t(index + shift)] - line); };
    if (3 * distanceAt(0) < moduleSize) return 0;
    for (const int shift : {-2, -1, 1, 2}) {
        if (index + shift < 0 || index + shift > neighbour.GetModuleCount(axis)) continue;
        if (5 * distanceAt(shift) <= moduleSize) return shift;
    }
    return 0;
}

bool CellGridFitter::ReconcileGridBlockSeams(float moduleSize) {
    const int wholeModuleSize = MathUtils::round(moduleSize), columns = mSetup.grid.GetCellColumns();
    for (int cell = 0; cell < std::ssize(mBlockOfCell); ++cell) {
        const CellFit fit{cell / columns, cell % columns};
        const int index = mBlockOfCell[size_t(cell)];
        const GridBlock& block = mSetup.blocks.GetBlocks()[size_t(index)];
        ModuleCounts shift = {0, 0};
        for (size_t axis = 0; axis < 2; ++axis) {
            if (IsLast(fit, axis)) continue;
            const size_t other = 1 - axis;
            // With first 10 and a covered range of 0 to 8, this is module 18 on the axis and
            // module 14 across it.
            ModuleCounts beyond;  // the module just past the block, in the middle of its side
            beyond[axis] = block.first[axis] + block.coveredTo[axis];
            beyond[other] = block.first[other] + (block.coveredFrom[other] + block.coveredTo[other]) / 2;
            if (!mSetup.blocks.Contains(beyond[0], beyond[1])) return false;
            shift[axis] = FindSlip(block, beyond, axis, wholeModuleSize);
        }
        if (shift != ModuleCounts{0, 0}) mSetup.blocks.ShrinkGridBlock(index, shift);
    }
    return true;
}

}  // namespace orvane::lvx
