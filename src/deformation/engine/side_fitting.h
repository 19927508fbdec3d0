#pragma once

#include "deformation/engine/code_side.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Finds the curve along which each side parts the paper from the code. False when one has none.
bool FitCodeSides(const OVMatrix& binary, float moduleSize, CodeSides& sides, const OVContourImg* contourImage);

// Whether a profile of edges across a side has no peak, or few that stand alone.
bool CheckEdgeProfile(const std::vector<int>& profile, int step);

}  // namespace orvane::lvx
