#pragma once

#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Moves the estimated corners of a square code onto the border that its dark modules and its quiet zone show. A finder
// pattern is too small to tell where the far corners lie. The corners run clockwise, the first one has a pattern.
OVQuadPoints FitCodeCorners(const OVMatrix& binary, const OVQuadPoints& corners, const bool (&hasFinderPattern)[4],
                            double modulePixels);

}  // namespace orvane::lvx
