#pragma once

#include <cstdint>
#include <vector>

#include "platform/base/exported.h"
#include "platform/imaging/contour_shape.h"
#include "platform/imaging/contour_tracer.h"
#include "platform/imaging/ov_matrix.h"

namespace ORVANE_EXPORTED orvane {

// What the contours of one image are judged by.
struct ContourScene {
    ContourScene(const OVMatrix& binary, const TracedContours& contours)
        : binary(binary), points(contours.GetPoints()), borders(contours.GetBorders()) {}

    const OVMatrix& binary;
    const std::vector<ContourPoints>& points;
    const std::vector<TracedBorder>& borders;
};

// The rectangle of a blob or a hole. Lengths count both end pixels; a hole's points lie around it, a blob's on it.
struct ContourMeasure {
    int32_t contour = -1;
    LeastBox box;  // through the contour's points
    double length = 0, width = 0;
    double pixels = 0;  // ink of a blob, everything inside a hole

    double MeanWidth() const { return pixels / length; }
    RealPoint Across() const { return {-box.along.y, box.along.x}; }
};
// From the distance between a contour's outermost points in a direction to a length in pixels.
double EndsOf(const TracedBorder& border, const RealPoint& direction);
ContourMeasure MeasureContour(const ContourScene& scene, int32_t contour, const std::vector<int32_t>& hull);
ContourMeasure MeasureContour(const ContourScene& scene, int32_t contour);

}  // namespace orvane
