#include "platform/base/quadrilateral.h"

#include <algorithm>
#include <cmath>

#include "platform/base/infiniteline.h"
#include "platform/base/ovquad.h"

namespace orvane {
namespace {

struct Matrix3 {
    double m[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};

    explicit Matrix3(const double* values) {
        if (values) std::copy_n(values, 9, m);
    }

    bool Invert() {
        const double a = m[4] * m[8] - m[5] * m[7], b = m[5] * m[6] - m[3] * m[8], c = m[3] * m[7] - m[4] * m[6];
        const double determinant = m[0] * a + m[1] * b + m[2] * c;
        double columns = 1;
        for (int i = 0; i < 3; ++i) columns *= std::hypot(m[i], m[i + 3], m[i + 6]);
        // Below this the columns depend on each other but for rounding.
        constexpr double kSmallestVolume = 1e-12;
        if (!(std::abs(determinant) > kSmallestVolume * columns)) return false;
        const double inverse[9] = {a, m[2] * m[7] - m[1] * m[8], m[1] * m[5] - m[2] * m[4],
                                   b, m[0] * m[8] - m[2] * m[6], m[2] * m[3] - m[0] * m[5],
                                   c, m[1] * m[6] - m[0] * m[7], m[0] * m[4] - m[1] * m[3]};
        for (int i = 0; i < 9; ++i) m[i] = inverse[i] / determinant;
        return true;
    }

    bool Map(OVPoint_<double>& p) const {
        const double w = m[6] * p.x + m[7] * p.y + m[8];
        p = {(m[0] * p.x + m[1] * p.y + m[2]) / w, (m[3] * p.x + m[4] * p.y + m[5]) / w};
        return std::isfinite(p.x) && std::isfinite(p.y);
    }
};

}  // namespace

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
    Matrix3 toSource(locationMatrix);
    const Matrix3 toRegion(regionMatrix);
    if (!toSource.Invert()) return false;

    OVQuadPoints mapped;
    for (int i = 0; i < 4; ++i) {
        constexpr double kIntRange = 2147483647.0;
        OVPoint_<double> p(location.points[i].x, location.points[i].y);
        if (!toSource.Map(p) || !toRegion.Map(p)) return false;
        if (std::abs(p.x) > kIntRange || std::abs(p.y) > kIntRange) return false;
        mapped[i] = RoundToPixel(p.x, p.y);
    }
    if (!OV_Quad(mapped).IsConvex()) return false;
    out = mapped;
    return true;
}

}  // namespace orvane
