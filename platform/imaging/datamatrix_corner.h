#pragma once

#include <vector>

#include "platform/base/exported.h"
#include "platform/imaging/contour_shape.h"

namespace ORVANE_EXPORTED orvane {

// Two solid sides that meet: the L of a DataMatrix, but also corners of finder squares and letters.
struct SolidCorner {
    RealPoint firstEnd, corner, secondEnd;  // clockwise around the blob
};

// A blob that has some, as the contours were sorted.
struct SolidBlob {
    int32_t contour;
    double length, width;  // of its rectangle
    std::vector<SolidCorner> corners;
    std::vector<StraightSide> loneSides;  // solid ones, where codes may lack the other one
};

// Shorter sides, as a share of the longest, can't belong to an L. `minRatio` is the smallest share of rows to
// columns wanted, 0 the usual one.
double LeastShareOfSide(float minRatio);

// `blobLength` is the longer side of the blob's rectangle.
std::vector<SolidCorner> FindSolidCorners(const std::vector<StraightSide>& sides, double blobLength, float minRatio);
std::vector<StraightSide> FindSolidSides(const std::vector<StraightSide>& sides);

// Of the widths of solid sides at several places: they are a module wide, and wider wherever dark modules join them.
double ChooseSideWidth(std::vector<double>& widths);

}  // namespace orvane
