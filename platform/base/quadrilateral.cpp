/*
 * Puts the corners of a quadrilateral in clockwise order and carries quadrilaterals from one
 * coordinate system to another by way of the source image.
 */
#include "platform/base/quadrilateral.h"

#include <algorithm>
#include <cmath>

#include "platform/base/ovquad.h"
#include "platform/base/transform.h"

namespace orvane {
// Sorts by angle around the centre, clockwise where y points down, then turns the list until
// firstPoint leads. Its index wraps, so 5 means 1.
OVQuadPoints SortPointsClockwise(const OVQuadPoints& points, int firstPoint) {
    struct Place {
        double angle;
        int index;
    };
    double sumX = 0, sumY = 0;
    for (const OVPoint_<int>& p : points) {
        sumX += p.x;
        sumY += p.y;
    }
    std::array<Place, 4> places;
    // Four times the offset from the centre has the same angle as the offset, which saves dividing
    // the sums.
    for (int i = 0; i < 4; ++i) places[i] = {std::atan2(4.0 * points[i].y - sumY, 4.0 * points[i].x - sumX), i};
    std::stable_sort(places.begin(), places.end(), [](const Place& a, const Place& b) { return a.angle < b.angle; });
    std::rotate(places.begin(),
                std::find_if(places.begin(), places.end(), [&](const Place& p) { return p.index == (firstPoint & 3); }),
                places.end());
    OVQuadPoints sorted;
    for (int i = 0; i < 4; ++i) sorted[i] = points[places[i].index];
    return sorted;
}

OVQuadPoints ConvertQuadrilateralToClockWisePoints(const CQuadrilateral& quad) {
    return SortPointsClockwise(quad.points);
}

bool ConvertQuadrilateralWithDiffCoordinates(const CQuadrilateral& location, const double locationMatrix[9],
                                             const double regionMatrix[9], OVQuadPoints& out) {
    const std::optional<Transform> toSource = Transform(locationMatrix).Inverse();
    if (!toSource) return false;
    const Transform toRegion(regionMatrix);

    OVQuadPoints mapped;
    for (int i = 0; i < 4; ++i) {
        const OVPoint_<double> inSource = toSource->Map(location.points[i]), inRegion = toRegion.Map(inSource);
        for (double place : {inSource.x, inSource.y, inRegion.x, inRegion.y}) {
            // Map marks points without a finite image by this limit, so one such corner in either
            // step rejects the whole shape.
            if (std::abs(place) >= Transform::kOutside) return false;
        }
        mapped[i] = Rounded(inRegion);
    }
    // Rounding or the horizon can fold the shape; out is written just for a convex result.
    if (!OV_Quad(mapped).IsConvex()) return false;
    out = mapped;
    return true;
}

}  // namespace orvane
