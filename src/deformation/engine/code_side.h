#pragma once

#include <array>
#include <vector>

#include "deformation/engine/side_model.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

enum CodeSideIndex { CSI_TOP, CSI_BOTTOM, CSI_LEFT, CSI_RIGHT };

// One of the four outer sides of a bent code. Its points are (running, cross): (x, y) for the top and the bottom,
// (y, x) for the left and the right.
struct CodeSide {
    std::vector<OVPoint_<int>> outerEdgePoints;  // first ink met from outside, by running coordinate
    SideModel model;
    int extent = 0;  // pixels between its corners
};
using CodeSides = std::array<CodeSide, 4>;

inline bool IsHorizontal(int side) { return side < CSI_LEFT; }
// Cross coordinates grow or shrink into the code.
inline int InwardSign(int side) { return side == CSI_TOP || side == CSI_LEFT ? 1 : -1; }
inline OVPoint_<int> TurnForSide(int side, const OVPoint_<int>& p) {  // (x, y) to (running, cross) and back
    return IsHorizontal(side) ? p : OVPoint_<int>(p.y, p.x);
}

// Extents and straight lines from the corners, which are clockwise from the top left.
void ComputeSideLines(const OVQuadPoints& corners, CodeSides& sides);
// Walks from the side's line out of the code and then back in to the first ink, at most `window` pixels. False when the
// side or the window leaves the binary image, or few points are found.
bool CollectOuterEdgePoints(const OVMatrix& binary, const OVQuadPoints& corners, int side, int window, int step,
                            CodeSide& out);
// Where two sides meet, looked for along the top or the bottom one from an x near by. False outside the image.
bool CrossSides(const CodeSides& sides, int corner, int startX, const OVPoint_<int>& imageSize, OVPoint_<double>& out);

}  // namespace orvane::lvx
