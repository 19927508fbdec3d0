#include "platform/base/infiniteline.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/base/mathutils.h"

namespace orvane {
namespace {

// Rounding in the direction must not cut a line that runs along the border.
constexpr double kBorderTolerance = 1e-6;

bool ClipAxis(double through, double direction, double last, double& from, double& to) {
    const double low = -kBorderTolerance - through, high = last + kBorderTolerance - through;
    if (direction == 0) return low <= 0 && high >= 0;
    const auto [enter, leave] = std::minmax({low / direction, high / direction});
    from = std::max(from, enter);
    to = std::min(to, leave);
    return from <= to;
}

}  // namespace

bool CrossInfiniteLines(const OV_LineSegment& a, const OV_LineSegment& b, OVPoint_<double>& crossing) {
    const OVPoint_<int>&p = a.GetStartPoint(), &q = b.GetStartPoint();
    const double ax = static_cast<double>(a.GetEndPoint().x) - p.x, ay = static_cast<double>(a.GetEndPoint().y) - p.y;
    const double bx = static_cast<double>(b.GetEndPoint().x) - q.x, by = static_cast<double>(b.GetEndPoint().y) - q.y;
    const double determinant = ax * by - ay * bx;
    if (determinant == 0) return false;
    const double along = (static_cast<double>(q.x) - p.x) * by - (static_cast<double>(q.y) - p.y) * bx;
    crossing = {p.x + ax * along / determinant, p.y + ay * along / determinant};
    return true;
}

bool ClipToImage(const OVPoint_<double>& through, const OVPoint_<double>& direction, int width, int height,
                 double& from, double& to) {
    return width > 0 && height > 0 && ClipAxis(through.x, direction.x, width - 1, from, to) &&
           ClipAxis(through.y, direction.y, height - 1, from, to);
}

OVPoint_<int> RoundToPixel(double x, double y) {
    return {MathUtils::truncate(std::round(x)), MathUtils::truncate(std::round(y))};
}

int CalcDegreesOfVector(double dx, double dy, int domain) {
    const int direction = static_cast<int>(std::lround(std::atan2(dy, dx) * 180 / std::numbers::pi) + 360) % 360;
    if (domain == 360) return direction;
    const int orientation = direction % 180;
    return domain == 90 ? std::min(orientation, 180 - orientation) : orientation;
}

}  // namespace orvane
