#pragma once

#include <array>
#include <climits>
#include <vector>

#include "deblur/grid/deblur_types.h"

namespace orvane::lvx {

// A point of a code whose module is known: the centre of an alignment pattern, the corner of a data region.
struct AlignmentNode {
    bool IsLocated() const { return located.x >= 0; }
    const OVPoint_<int>& GetPlace() const { return IsLocated() ? located : predicted; }

    ModuleCounts module = {-1, -1};  // row, column
    OVPoint_<int> predicted;         // on a straight grid
    OVPoint_<int> located = {INT_MIN, INT_MIN};
};

// Corners of cells run clockwise from the top left.
struct AlignmentCell {
    OVRef<OVMatrix> transform;  // from the image to the one in which all cells stand upright
    OVQuadPoints corners{};     // there
};

// The nodes of a bent code, and the cells between them. Every cell is drawn upright where a straight grid expects it.
class AlignmentGrid {
public:
    AlignmentGrid(int nodeRows, int nodeColumns);

    int GetNodeRows() const { return mNodeRows; }
    int GetNodeColumns() const { return mNodeColumns; }
    int GetCellRows() const { return mNodeRows - 1; }
    int GetCellColumns() const { return mNodeColumns - 1; }
    AlignmentNode& NodeAt(int row, int column) { return mNodes[size_t(row * mNodeColumns + column)]; }
    const AlignmentNode& NodeAt(int row, int column) const { return mNodes[size_t(row * mNodeColumns + column)]; }
    std::array<const AlignmentNode*, 4> GetCornerNodes(int cellRow, int cellColumn) const;
    const AlignmentCell& CellAt(int row, int column) const { return mCells[size_t(row * GetCellColumns() + column)]; }
    const OVRef<OVMatrix>& GetBlockImage() const { return mBlockImage; }

    struct Rectification {
        int outwardPush = 0;        // pixels that the outer cells are drawn beyond the grid
        bool snapsToLines = false;  // the outermost grid lines stay where they are
        bool staysInImage = false;  // a cell that leaves it fails
    };
    // `lines`: the straight grid. False when a cell has no located nodes to go by, or when stopped.
    bool RectifyCellsPiecewise(const OVMatrix& image, const GridLines& lines, const Rectification& rectification,
                               const OVContourImg* contourImage);

    // The cell between its nodes in the block image; in doubt its smaller extent, which located nodes override.
    PixelRect GetInnerBounds(int cellRow, int cellColumn) const;

private:
    // A rectangle of nodes that were located, and its way to their predicted places. -1 and the number of nodes stand
    // for the edges of the code.
    struct WarpBlock {
        int top, bottom, left, right;
        OVQuadPoints source{}, target{};
        OVRef<OVMatrix> transform{};
    };

    bool BuildWarpBlocks(const GridLines& lines, const OVContourImg* contourImage);
    void SetCornerPoints(WarpBlock& block, const GridLines& lines) const;
    OVRef<OVMatrix> TransformSnappedToLines(const WarpBlock& block, const GridLines& lines) const;
    bool RectifyCell(int row, int column, const OVMatrix& image, const GridLines& lines,
                     const Rectification& rectification);
    void PushOuterCorners(int row, int column, const GridLines& lines, int push, const OVMatrix& image,
                          std::vector<OVPoint_<float>>& corners) const;

    int mNodeRows, mNodeColumns;
    std::vector<AlignmentNode> mNodes;  // row by row
    std::vector<AlignmentCell> mCells;
    std::vector<WarpBlock> mWarpBlocks;
    std::vector<int> mWarpBlockOfCell;  // -1 none
    OVRef<OVMatrix> mBlockImage;
};

}  // namespace orvane::lvx
