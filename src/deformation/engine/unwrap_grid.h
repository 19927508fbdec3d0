#pragma once

#include <array>
#include <vector>

#include "deformation/engine/code_side.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// A grid over a bent code whose columns stand for equal lengths along its curved top and bottom.
class UnwrapGrid {
public:
    using Corners = std::array<OVPoint_<double>, 4>;

    UnwrapGrid(const OVMatrix& binary, float margin, const CodeSides& sides)
        : margin(margin), mWidth(binary.GetCols()), mHeight(binary.GetRows()), mSides(sides) {}
    // Where the sides cross, looked for from the given corners. False when one lies outside the image.
    bool ComputeCornersFromSides(const OVQuadPoints& start);
    bool BuildUnwrapGrid();  // false for a code that is too small

    const float margin;  // around the code, in pixels
    Corners corners;     // clockwise from the top left
    int columnCount = 0, rowCount = 0;
    int xOffset = 0;                        // image column of the first grid column
    std::vector<OVPoint_<int>> gridPoints;  // (column cut, row position), row by row
    std::vector<float> arcWeights;          // of each point: its share of the row's length
    int unwrappedWidth = 0, unwrappedHeight = 0;

private:
    void SetHorizontalRange(int& first, int& last) const;
    std::vector<int> CutColumns(int last, float columnStep) const;
    float AppendRow(const std::vector<int>& cuts, float y, float share);

    const int mWidth, mHeight;
    const CodeSides& mSides;
};

}  // namespace orvane::lvx
