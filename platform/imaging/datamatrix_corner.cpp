#include "platform/imaging/datamatrix_corner.h"

#include <algorithm>
#include <cmath>

namespace orvane {
namespace {

bool CrossSides(const StraightSide& a, const StraightSide& b, RealPoint& crossing) {
    const RealPoint u = a.Direction(), v = b.Direction();
    const double determinant = u.x * v.y - u.y * v.x;
    if (determinant == 0) return false;
    const double along = ((b.start.x - a.start.x) * v.y - (b.start.y - a.start.y) * v.x) / determinant;
    crossing = {a.start.x + along * u.x, a.start.y + along * u.y};
    return true;
}

}  // namespace

std::vector<SolidCorner> FindSolidCorners(const std::vector<StraightSide>& sides, double blobLength, float minRatio) {
    constexpr double kLeastContact = 0.74, kLargestCosine = 0.5, kLeastBlobLength = 14;
    constexpr double kLeastLongArm = 0.7, kLeastShortArm = 0.2, kRatioTolerance = 0.8;
    std::vector<SolidCorner> corners;
    if (blobLength < kLeastBlobLength || sides.size() < 2) return corners;
    const double leastShortArm = minRatio > 0 ? kRatioTolerance * minRatio : kLeastShortArm;
    for (std::size_t i = 0; i < sides.size(); ++i) {
        const StraightSide &first = sides[i], &second = sides[(i + 1) % sides.size()];
        if (first.contact < kLeastContact || second.contact < kLeastContact) continue;
        const RealPoint u = first.Direction(), v = second.Direction();
        if (std::abs(u.x * v.x + u.y * v.y) > kLargestCosine) continue;
        const double longArm = std::max(first.Length(), second.Length());
        const double shortArm = std::min(first.Length(), second.Length());
        if (longArm < kLeastLongArm * blobLength || shortArm < leastShortArm * longArm) continue;
        SolidCorner corner{first.start, {}, second.end};
        if (CrossSides(first, second, corner.corner)) corners.push_back(corner);
    }
    return corners;
}

}  // namespace orvane
