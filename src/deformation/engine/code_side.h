#pragma once

#include <array>
#include <vector>

#include "deformation/engine/side_model.h"
#include "platform/base/ovpoint.h"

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

}  // namespace orvane::lvx
