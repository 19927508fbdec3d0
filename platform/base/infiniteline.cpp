#include "platform/base/infiniteline.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/base/angles.h"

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

// Of a slope up to 1, in whole degrees. Searches for lines ask for so many angles that an arc tangent for each is felt.
int RoundArcTangent(double slope) {
    static const std::array<double, 45> kLimits = [] {  // between one degree and the next
        std::array<double, 45> limits;
        for (int i = 0; i < 45; ++i) limits[i] = std::tan(ToRadians(i + 0.5));
        return limits;
    }();
    int degrees = static_cast<int>(slope * (60.6 - 15.6 * slope));  // a degree too small at most
    while (degrees > 0 && slope < kLimits[degrees - 1]) --degrees;
    while (degrees < 45 && slope > kLimits[degrees]) ++degrees;
    return degrees;
}

}  // namespace

bool CrossLines(const OVPoint_<double>& a, const OVPoint_<double>& directionOfA, const OVPoint_<double>& b,
                const OVPoint_<double>& directionOfB, OVPoint_<double>& crossing) {
    const double turn = Cross(directionOfA, directionOfB);
    if (turn == 0) return false;
    crossing = a + directionOfA * (Cross(b - a, directionOfB) / turn);
    return true;
}

bool CrossInfiniteLines(const OV_LineSegment& a, const OV_LineSegment& b, OVPoint_<double>& crossing) {
    const OVPoint_<double> p = a.GetStartPoint().Real(), q = b.GetStartPoint().Real();
    return CrossLines(p, a.GetEndPoint().Real() - p, q, b.GetEndPoint().Real() - q, crossing);
}

bool ClipToImage(const OVPoint_<double>& through, const OVPoint_<double>& direction, int width, int height,
                 double& from, double& to) {
    return width > 0 && height > 0 && ClipAxis(through.x, direction.x, width - 1, from, to) &&
           ClipAxis(through.y, direction.y, height - 1, from, to);
}

int CalcDegreesOfVector(double dx, double dy, int domain) {
    const double a = std::abs(dx), b = std::abs(dy);
    if (!(a + b > 0) || !std::isfinite(a + b)) return 0;
    const int fromNearerAxis = RoundArcTangent(std::min(a, b) / std::max(a, b));
    const int fromX = a >= b ? fromNearerAxis : 90 - fromNearerAxis;
    const int upperHalf = dx >= 0 ? fromX : 180 - fromX;
    const int direction = dy >= 0 ? upperHalf : (360 - upperHalf) % 360;
    if (domain == 360) return direction;
    const int orientation = direction % 180;
    return domain == 90 ? std::min(orientation, 180 - orientation) : orientation;
}

}  // namespace orvane
