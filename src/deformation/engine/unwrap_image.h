#pragma once

#include <vector>

#include "deformation/engine/unwrap_grid.h"

namespace orvane::lvx {

// Draws the code upright: first by the lengths along its top and bottom, then by those along its left and right. The
// tracked points, the four corners first, move with it. Null when the grid doesn't lead to an image.
OVRef<OVMatrix> UnwrapCodeImage(const OVMatrix& source, const UnwrapGrid& grid, const CodeSides& sides,
                                bool squareOutput, std::vector<OVPoint_<int>>& trackedPoints);

}  // namespace orvane::lvx
