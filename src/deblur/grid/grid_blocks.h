#pragma once

#include <array>
#include <vector>

#include "deblur/grid/deblur_types.h"

namespace orvane::lvx {

// A run of module rows and columns with border lines of its own, which follow a bend of the print there.
struct GridBlock {
    GridBlock() = default;
    explicit GridBlock(GridLines gridLines) : lines(std::move(gridLines)) {}
    int GetModuleCount(size_t axis) const { return int(lines[axis].size()) - 1; }

    // Pairs are by axis: module rows, module columns.
    GridLines lines;
    ModuleCounts first = {0, 0};                            // of the symbol's modules; below 0 outside the symbol
    ModuleCounts coveredFrom = {0, 0}, coveredTo = {0, 0};  // own modules within the symbol, end exclusive
};

// A point of the image that lies on a known module.
struct GridReference {
    int corner;  // of its cell: top left, top right, bottom right, bottom left
    OVPoint_<int> place;
    ModuleCounts module;
};

// Votes on which module of the symbol the block begins at. False for an axis on which no reference lies within the
// lines; the block keeps its place there. `onBorders`: the references mark outer borders of the cell's corner modules.
std::array<bool, 2> AlignGridBlockToGridLines(GridBlock& block, const std::vector<GridReference>& references,
                                              bool onBorders);

// Which block tells where a module lies. Block 0 spans the whole symbol.
class GridBlockMap {
public:
    void InitGridBlockMap(GridBlock whole);
    void RegisterGridBlock(GridBlock block);
    // Gives the block's lines to other modules, further on by the shift, without covering more modules.
    void ShrinkGridBlock(int index, const ModuleCounts& shift);

    bool IsSet() const { return !mBlocks.empty(); }
    const ModuleCounts& GetModuleCounts() const { return mCounts; }
    const std::vector<GridBlock>& GetBlocks() const { return mBlocks; }
    bool Contains(int row, int column) const {
        return row >= 0 && column >= 0 && row < mCounts[0] && column < mCounts[1];
    }
    int GetBlockIndexAt(int row, int column) const { return CellAt(row, column).back(); }
    PixelRect GetModuleCellBounds(int row, int column) const;

private:
    using Cell = std::vector<int>;  // the first block stays first, later ones follow from the newest to the oldest

    const Cell& CellAt(int row, int column) const { return mCells[size_t(row) * size_t(mCounts[1]) + size_t(column)]; }
    void WithdrawLine(int index, size_t axis, int line, int from, int to);

    ModuleCounts mCounts = {-1, -1};
    std::vector<Cell> mCells;
    std::vector<GridBlock> mBlocks;
};

}  // namespace orvane::lvx
