#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "platform/base/exported.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/contour.h"

// Convex hulls, rectangles and straight sides of contours.
namespace ORVANE_EXPORTED orvane {

using RealPoint = OVPoint_<double>;

// The contour's points at the corners of its convex hull, clockwise as displayed. OpenCV sorts all points for that,
// which takes longer on a page of text than tracing it.
std::vector<int32_t> FindHull(ContourPoints contour);

// Rectangle of least area around points.
struct LeastBox {
    RealPoint centre;
    RealPoint along{1, 0};  // unit vector of the longer sides
    double length = 0, width = 0;

    RealPoint At(double alongPixels, double acrossPixels) const {  // from the centre
        return {centre.x + along.x * alongPixels - along.y * acrossPixels,
                centre.y + along.y * alongPixels + along.x * acrossPixels};
    }
};
LeastBox FindLeastBox(ContourPoints contour, const std::vector<int32_t>& hull);

// Corners of a rectangle with these half sides around the box's centre: clockwise, edge 0-1 short, first the short
// side whose middle lies nearer to the top left.
std::array<RealPoint, 4> CornersAround(const LeastBox& box, double halfLength, double halfWidth);
OVQuadPoints RoundCorners(const std::array<RealPoint, 4>& corners);

// A side of an outline, clockwise as displayed.
struct StraightSide {
    RealPoint start, end;
    double contact = 0;  // share of its length at which the contour touches it

    double Length() const;
    RealPoint Direction() const;  // of length 1
};
std::vector<StraightSide> FindStraightSides(ContourPoints outline, const std::vector<int32_t>& hull,
                                            double leastShareOfLongest);

// How far the contour reaches to the right of a side, into the blob.
double DepthBehind(ContourPoints contour, const StraightSide& side);
// Share of the side's length at which the contour touches its parallel at that depth.
double ContactAtDepth(ContourPoints contour, const StraightSide& side, double depth);

}  // namespace orvane
