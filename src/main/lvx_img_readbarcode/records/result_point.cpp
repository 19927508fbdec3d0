/*
 * Builds points from float or whole-number coordinates, compares and measures them, and puts three
 * points into a fixed order around their corner. The ordering relies on the distances between the
 * points alone to find the corner, then on the sign of a cross product to choose which neighbour
 * comes first.
 */
#include "main/lvx_img_readbarcode/records/result_point.h"

#include <cmath>
#include <utility>

namespace matrixcore {

ResultPoint::ResultPoint(float x, float y, bool keepNegative)
    : x(x < 0 && !keepNegative ? 0 : x), y(y < 0 && !keepNegative ? 0 : y) {}

ResultPoint::ResultPoint(int x, int y, bool keepNegative)
    : ResultPoint(static_cast<float>(x), static_cast<float>(y), keepNegative) {}

bool ResultPoint::equals(const OVRef<ResultPoint>& other) const {
    // A null other is unequal, and the coordinates must match exactly, with no tolerance.
    return other && x == other->getX() && y == other->getY();
}

float ResultPoint::distance(const ResultPoint& a, const ResultPoint& b) {
    const float dx = a.getX() - b.getX();
    const float dy = a.getY() - b.getY();
    return static_cast<float>(std::sqrt(static_cast<double>(dx * dx + dy * dy)));
}

void ResultPoint::orderBestPatterns(std::vector<OVRef<ResultPoint>>& threePoints) {
    if (threePoints.size() != 3) return;
    const OVRef<ResultPoint> p0 = threePoints[0], p1 = threePoints[1], p2 = threePoints[2];
    const float d01 = distance(*p0, *p1), d12 = distance(*p1, *p2), d02 = distance(*p0, *p2);

    // The corner lies opposite the longest side.
    OVRef<ResultPoint> corner = p2, first = p0, second = p1;
    if (d12 >= d01 && d12 >= d02) {
        corner = p0, first = p1, second = p2;
    } else if (d02 >= d12 && d02 >= d01) {
        corner = p1, first = p0, second = p2;
    }

    const float turn = (second->getX() - corner->getX()) * (first->getY() - corner->getY()) -
                       (second->getY() - corner->getY()) * (first->getX() - corner->getX());
    // A negative cross product means the two ends are the wrong way round. For (0,0), (10,0),
    // (0,10) the corner is (0,0) and turn is 0 * 0 - 10 * 10 = -100, so the list becomes (0,10),
    // (0,0), (10,0).
    if (turn < 0) std::swap(first, second);
    threePoints = {first, corner, second};
}

}  // namespace matrixcore
