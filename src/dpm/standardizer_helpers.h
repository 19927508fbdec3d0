#pragma once

#include <algorithm>
#include <vector>

#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

struct ProfileExtremes {
    std::vector<int> peaks, valleys;
    size_t MoreOfOneKind() const { return std::max(peaks.size(), valleys.size()); }
};

// Peaks and valleys that differ from their surroundings by at least `leastContrast`; closer ones than `leastSeparation`
// only when they do so by 30. A wide one lies at its first extreme value, and of two of a kind the later one counts.
ProfileExtremes FindProfilePeaksAndValleys(const std::vector<double>& profile, float leastContrast, int leastSeparation,
                                           int start = 0);

// How far apart extremes of a line of so many pixels lie at least.
int GetLeastExtremeSeparation(int length);

// Positions a whole number of periods away from the ones found before, the seed first.
std::vector<int> SelectPeriodicPositions(const std::vector<int>& positions, int seedIndex, float period);

// Every value becomes the mean of its surroundings, at least one neighbour on either side.
void SmoothProfileMovingAverage(std::vector<double>& profile, int window);

// One pixel across a line of this direction in degrees, into a clockwise quad.
OVPoint_<int> StepAcrossLine(int degrees);

// Hands out the grey values at equal distances on both sides of a pixel of a line: distance, outside, inside.
template <class Take>
void ForEachPairAcross(const OVMatrix& grey, const OVPoint_<int>& pixel, const OVPoint_<int>& step, int depth,
                       Take&& take) {
    const int lastColumn = grey.GetCols() - 1, lastRow = grey.GetRows() - 1;
    for (int k = 1; k <= depth; ++k) {
        const OVPoint_<int> outside(std::min(pixel.x - k * step.x, lastColumn),
                                    std::min(pixel.y - k * step.y, lastRow));
        const OVPoint_<int> inside(std::max(pixel.x + k * step.x, 0), std::max(pixel.y + k * step.y, 0));
        if (!grey.isValidPoint(outside) || !grey.isValidPoint(inside)) continue;
        take(k, grey.ptr(outside.y)[outside.x], grey.ptr(inside.y)[inside.x]);
    }
}

// Mean difference between the sides of a line, over the given share of its pixels with the greatest ones.
float MeasureCrossLineContrast(const OVMatrix& grey, const OV_LineSegmentEnhanced& line, int depth, float share);

// Extreme coordinates, all inclusive.
struct PointsExtent {
    int minX = 0, maxX = 0, minY = 0, maxY = 0;
    int Width() const { return maxX - minX; }
    int Height() const { return maxY - minY; }
    int Low(int axis) const { return axis == 0 ? minX : minY; }
    int High(int axis) const { return axis == 0 ? maxX : maxY; }
};
PointsExtent GetPointsExtent(const OVQuadPoints& points);
// Where the corners of a picture land.
PointsExtent GetExtentOfMappedImage(const OVMatrix& image, const OVMatrix& transform);

// Mean grey level of every column (axis 0) or row (axis 1) of a region that lies inside the image.
std::vector<double> ProjectGrey(const OVMatrix& image, const PointsExtent& region, int axis, bool inverted = false);

}  // namespace orvane::lvx
