#pragma once

#include <vector>

#include "platform/imaging/contour_shape.h"

namespace orvane __attribute__((visibility("default"))) {

// Two solid sides that meet: the L of a DataMatrix, but also corners of finder squares and letters.
struct SolidCorner {
    RealPoint firstEnd, corner, secondEnd;  // clockwise around the blob
};

// `blobLength` is the longer side of the blob's rectangle, `minRatio` the smallest share of rows to columns wanted.
std::vector<SolidCorner> FindSolidCorners(const std::vector<StraightSide>& sides, double blobLength, float minRatio);

}  // namespace orvane
