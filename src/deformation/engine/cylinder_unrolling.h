#pragma once

#include <array>
#include <vector>

#include "deformation/engine/code_side.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Draws the code between its four sides as a square: columns as wide as they are along the top curve, rows from the
// left to the right one. The tracked points move with it. Null for a code that is too small for it.
OVRef<OVMatrix> UnrollCylinder(const OVMatrix& greyImage, const CodeSides& sides,
                               const std::array<OVPoint_<double>, 4>& corners,
                               std::vector<OVPoint_<int>>& trackedPoints);

}  // namespace orvane::lvx
