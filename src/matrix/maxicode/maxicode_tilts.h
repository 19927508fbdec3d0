#pragma once

#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Degrees by which the borders of a MaxiCode symbol are turned clockwise, -5 to 5.
struct BorderTilts {
    int top = 0, bottom = 0, left = 0, right = 0;
    bool IsStraight() const { return top == 0 && bottom == 0 && left == 0 && right == 0; }
};

// By the slopes at which the edges of the module rows show best, above and below the bull's-eye and across both
// slanting directions of the grid.
BorderTilts MeasureBorderTilts(const OVMatrix& grey, const OVPoint_<int>& centre, const OVPoint_<float>& pitch);

}  // namespace orvane::lvx
