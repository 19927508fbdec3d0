#include "platform/imaging/datamatrix_corner.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

#include "platform/base/infiniteline.h"

namespace orvane {
namespace {

constexpr double kUsualShortArm = 0.2;
// Pixels of a slanted side leave half of a short line's places untouched.
constexpr double kLeastContact = 0.48;

double LeastShareOfShortArm(float minRatio) {
    constexpr double kRatioTolerance = 0.8;
    return minRatio > 0 ? kRatioTolerance * minRatio : kUsualShortArm;
}

// A long arm that noise has bent a little comes in pieces.
std::vector<StraightSide> JoinStraightPieces(std::vector<StraightSide> sides) {
    constexpr double kMostBend = 0.1;
    for (std::size_t i = 0; i < sides.size() && sides.size() > 2;) {
        const std::size_t next = (i + 1) % sides.size();
        const RealPoint u = sides[i].Direction(), v = sides[next].Direction();
        if (Dot(u, v) < 0 || std::abs(Cross(u, v)) > kMostBend) {
            ++i;
            continue;
        }
        const double length = sides[i].Length(), further = sides[next].Length();
        sides[i].contact = (length * sides[i].contact + further * sides[next].contact) / (length + further);
        sides[i].end = sides[next].end;
        sides.erase(sides.begin() + static_cast<std::ptrdiff_t>(next));
        if (next == 0) break;
    }
    return sides;
}

}  // namespace

double LeastShareOfSide(float minRatio) { return std::min(kUsualShortArm, LeastShareOfShortArm(minRatio)); }

std::vector<SolidCorner> FindSolidCorners(const std::vector<StraightSide>& pieces, double blobLength, float minRatio) {
    constexpr double kLargestCosine = 0.5, kLeastBlobLength = 14;
    constexpr double kLeastLongArm = 0.6;
    std::vector<SolidCorner> corners;
    const std::vector<StraightSide> sides = JoinStraightPieces(pieces);
    if (blobLength < kLeastBlobLength || sides.size() < 2) return corners;
    const double leastShortArm = LeastShareOfShortArm(minRatio);
    for (std::size_t i = 0; i < sides.size(); ++i) {
        const StraightSide &first = sides[i], &second = sides[(i + 1) % sides.size()];
        if (first.contact < kLeastContact || second.contact < kLeastContact) continue;
        const RealPoint u = first.Direction(), v = second.Direction();
        if (std::abs(Dot(u, v)) > kLargestCosine) continue;
        const double longArm = std::max(first.Length(), second.Length());
        const double shortArm = std::min(first.Length(), second.Length());
        if (longArm < kLeastLongArm * blobLength || shortArm < leastShortArm * longArm) continue;
        SolidCorner corner{first.start, {}, second.end};
        if (CrossLines(first.start, u, second.start, v, corner.corner)) corners.push_back(corner);
    }
    return corners;
}

std::vector<StraightSide> FindSolidSides(const std::vector<StraightSide>& pieces) {
    std::vector<StraightSide> sides = JoinStraightPieces(pieces);
    std::erase_if(sides, [](const StraightSide& side) { return side.contact < kLeastContact; });
    return sides;
}

double ChooseSideWidth(std::vector<double>& widths) {
    constexpr double kLeastWidth = 1;
    if (widths.empty()) return kLeastWidth;
    const auto typical = widths.begin() + widths.size() / 4;
    std::nth_element(widths.begin(), typical, widths.end());
    return std::max(*typical, kLeastWidth);
}

}  // namespace orvane
