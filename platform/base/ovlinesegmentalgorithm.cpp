#include "platform/base/ovlinesegmentalgorithm.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/base/infiniteline.h"

namespace orvane {
namespace {

// Total least squares, so that steep lines fit as well as flat ones.
struct FittedLine {
    OVPoint_<double> centroid;
    OVPoint_<double> direction;  // of length 1

    explicit FittedLine(const std::vector<OVPoint_<int>>& points) {
        for (const OVPoint_<int>& p : points) {
            centroid.x += p.x;
            centroid.y += p.y;
        }
        centroid = {centroid.x / points.size(), centroid.y / points.size()};
        double xx = 0, yy = 0, xy = 0;
        for (const OVPoint_<int>& p : points) {
            const double x = p.x - centroid.x, y = p.y - centroid.y;
            xx += x * x;
            yy += y * y;
            xy += x * y;
        }
        const double angle = std::atan2(2 * xy, xx - yy) / 2;
        direction = {std::cos(angle), std::sin(angle)};
        if (PlaceOf(points.back()) < PlaceOf(points.front())) direction = {-direction.x, -direction.y};
    }

    double PlaceOf(const OVPoint_<int>& p) const {
        return (p.x - centroid.x) * direction.x + (p.y - centroid.y) * direction.y;
    }
    OVPoint_<int> PixelAt(double place) const {
        return RoundToPixel(centroid.x + place * direction.x, centroid.y + place * direction.y);
    }
};

}  // namespace

bool OVLineSegmentAlgorithm::FitLine(OV_LineSegment& out, const std::vector<OVPoint_<int>>& points, int width,
                                     int height) {
    if (points.empty()) return false;
    if (std::all_of(points.begin(), points.end(), [&](const OVPoint_<int>& p) { return p == points[0]; })) {
        out.SetVertices(points[0], points[0]);
        return false;
    }

    const FittedLine line(points);
    double from = -std::numeric_limits<double>::max(), to = std::numeric_limits<double>::max();
    const bool isVisible = ClipToImage(line.centroid, line.direction, width, height, from, to);
    if (!isVisible) {
        from = to = line.PlaceOf(points[0]);
        for (const OVPoint_<int>& p : points) {
            from = std::min(from, line.PlaceOf(p));
            to = std::max(to, line.PlaceOf(p));
        }
    }
    out.SetVertices(line.PixelAt(from), line.PixelAt(to));
    return isVisible;
}

}  // namespace orvane
