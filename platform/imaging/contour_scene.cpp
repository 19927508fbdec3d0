#include "platform/imaging/contour_scene.h"

#include <algorithm>
#include <cmath>

namespace orvane {

// A hole's points are the ink beside its outermost pixels; on diagonals that is less than a pixel away.
double EndsOf(const TracedBorder& border, const RealPoint& direction) {
    return border.IsHole() ? 1 - 2 * std::max(std::abs(direction.x), std::abs(direction.y)) : 1;
}

ContourMeasure MeasureContour(const ContourScene& scene, int32_t contour, const std::vector<int32_t>& hull) {
    const TracedBorder& border = scene.borders[contour];
    ContourMeasure measure;
    measure.contour = contour;
    measure.box = FindLeastBox(scene.points[contour], hull);
    const double ends = EndsOf(border, measure.box.along);
    measure.length = measure.box.length + ends;
    measure.width = measure.box.width + ends;
    measure.pixels = border.IsHole() ? border.enclosedPixels : border.inkPixels;
    return measure;
}

ContourMeasure MeasureContour(const ContourScene& scene, int32_t contour) {
    return MeasureContour(scene, contour, FindHull(scene.points[contour]));
}

}  // namespace orvane
