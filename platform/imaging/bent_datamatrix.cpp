/*
 * Finds the two solid sides of a code with curved sides in the outline of one blob. The outline
 * becomes a clockwise polygon, FindBentSides cuts it at sharp corners, and FindBentCorner tries
 * each side with the one after it. The width of both gives the module, and each side is then moved
 * across to look for runs of single modules opposite. The clockwise order matters throughout, as
 * the sign of a turn and the way inward follow from it.
 */
#include "platform/imaging/bent_datamatrix.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

#include "platform/imaging/ink.h"

namespace orvane {
namespace {

// A stretch of a blob's outline between two corners, clockwise.
struct BentSide {
    std::vector<RealPoint> places;  // a pixel apart
    double turnAtEnd = 0;           // clockwise, radians

    double Length() const { return static_cast<double>(places.size()); }
};

// Clockwise, without the steps of pixels.
std::vector<RealPoint> FindPolygon(ContourPoints outline) {
    constexpr double kPixelSteps = 1.5, kShortestSide = 2.5;
    std::vector<cv::Point> points, polygon;
    points.reserve(outline.size());
    // Read backwards, because the outline runs anticlockwise and approxPolyDP keeps the order it
    // is given.
    for (auto p = outline.rbegin(); p != outline.rend(); ++p) points.emplace_back(p->x, p->y);
    cv::approxPolyDP(points, polygon, kPixelSteps, true);
    std::vector<RealPoint> corners;
    for (const cv::Point& p : polygon) {
        const RealPoint corner(p.x, p.y);
        if (corners.empty() || corners.back().DistanceTo(corner) >= kShortestSide) corners.push_back(corner);
    }
    return corners;
}

void AppendPlaces(const RealPoint& from, const RealPoint& to, std::vector<RealPoint>& places) {
    const int count = std::max(1, static_cast<int>(std::lround(from.DistanceTo(to))));
    for (int i = 0; i < count; ++i) places.push_back(Between(from, to, static_cast<double>(i) / count));
}

std::vector<BentSide> FindBentSides(const std::vector<RealPoint>& polygon) {
    // About 34 degrees; smaller turns are taken as the bend of the paper and stay within a side.
    constexpr double kMostBend = 0.6;
    const std::size_t count = polygon.size();
    const auto turnAt = [&](std::size_t i) {
        const RealPoint way = polygon[i] - polygon[(i + count - 1) % count],
                        next = polygon[(i + 1) % count] - polygon[i];
        // Positive when clockwise, as y points down: a turn from right to down gives pi / 2.
        return std::atan2(Cross(way, next), Dot(way, next));
    };
    // Starts at a sharp corner, so that no side is cut in two where the list begins. A smooth
    // outline has none and gives no sides.
    std::size_t first = 0;
    while (first < count && std::abs(turnAt(first)) <= kMostBend) ++first;
    std::vector<BentSide> sides;
    if (first == count) return sides;
    BentSide side;
    for (std::size_t i = first; i < first + count; ++i) {
        const std::size_t next = (i + 1) % count;
        AppendPlaces(polygon[i % count], polygon[next], side.places);
        side.turnAtEnd = turnAt(next);
        if (std::abs(side.turnAtEnd) <= kMostBend) continue;
        side.places.push_back(polygon[next]);
        sides.push_back(std::move(side));
        side = {};
    }
    return sides;
}

bool IsInk(const OVMatrix& binary, const RealPoint& p) {
    const OVPoint_<int> pixel = Rounded(p);
    return binary.isValidPoint(pixel) && binary.ptr(pixel.y)[pixel.x] == kInk;
}

double MeasureWidth(const OVMatrix& binary, std::initializer_list<const BentSide*> sides) {
    constexpr std::size_t kStep = 3;
    std::vector<double> widths;
    for (const BentSide* side : sides) {
        for (std::size_t i = 0; i + 1 < side->places.size(); i += kStep) {
            // A quarter turn clockwise: along the top, which runs right, this points down into the
            // blob.
            const RealPoint along = side->places[i + 1] - side->places[i], inward(-along.y, along.x);
            // Limited to a quarter of the side, since modules that touch it can let the ink run
            // on.
            double width = 1;
            while (width < side->Length() / 4 && IsInk(binary, side->places[i] + inward * width)) width += 0.5;
            widths.push_back(width);
        }
    }
    return ChooseSideWidth(widths);
}

// Share of the way that single modules take up, along a side that was moved.
double MeasureModules(const OVMatrix& binary, const BentSide& side, double module, const RealPoint& moveOfStart,
                      const RealPoint& moveOfEnd) {
    // With a module of 4 pixels, runs of 2 to 6 count, of ink and paper alike; a solid line adds
    // nothing.
    constexpr double kShortestRun = 0.5, kLongestRun = 1.6;
    int run = 0, inModules = 0;
    bool wasInk = false;
    const auto endRun = [&] {
        if (run >= kShortestRun * module && run <= kLongestRun * module) inModules += run;
        run = 0;
    };
    for (std::size_t i = 0; i < side.places.size(); ++i) {
        const RealPoint move = Between(moveOfStart, moveOfEnd, static_cast<double>(i) / side.Length());
        const bool isInk = IsInk(binary, side.places[i] + move);
        if (isInk != wasInk) endRun();
        ++run;
        wasInk = isInk;
    }
    // The last run has no change of colour behind it to end it.
    endRun();
    return inModules / side.Length();
}

// The paper is bent alike along opposite sides, but for a few modules.
bool HasTimingPatternOpposite(const OVMatrix& binary, const BentSide& side, const RealPoint& across, double module) {
    constexpr double kFarthestOff = 4, kStep = 0.5, kLeastModules = 0.5;
    const RealPoint inward = across * (-module / across.DistanceTo({0, 0}));
    // Five moves of one end by seventeen of the other, in half modules: up to 85 tries, of which
    // the first good one is enough.
    for (double start = -0.5; start <= 1.5; start += kStep) {
        for (double end = -kFarthestOff; end <= kFarthestOff; end += kStep) {
            if (MeasureModules(binary, side, module, across + inward * start, across + inward * end) >= kLeastModules) {
                return true;
            }
        }
    }
    return false;
}

}  // namespace

std::optional<BentCorner> FindBentCorner(const OVMatrix& binary, ContourPoints outline) {
    constexpr double kLeastTurn = 0.9, kMostTurn = 2.2, kLeastShare = 0.2;
    constexpr double kFewestModules = 7, kLeastModule = 2;
    const std::vector<BentSide> sides = FindBentSides(FindPolygon(outline));
    for (std::size_t i = 0; i < sides.size(); ++i) {
        const BentSide &first = sides[i], &second = sides[(i + 1) % sides.size()];
        // About 52 to 126 degrees, as bent paper distorts a right angle. Turns the other way are
        // notches in the outline.
        if (first.turnAtEnd < kLeastTurn || first.turnAtEnd > kMostTurn) continue;
        // With a list, minmax returns values; with two arguments it would return references to
        // temporaries.
        const auto [shorter, longer] = std::minmax({first.Length(), second.Length()});
        // Beside a side of 100 the shorter one needs 20 pixels, and at least 14 in any case. Once
        // the module is known, 7 of it are needed: 21 pixels for a module of 3.
        if (shorter < std::max(kLeastShare * longer, kFewestModules * kLeastModule)) continue;
        const double module = MeasureWidth(binary, {&first, &second});
        if (module < kLeastModule || shorter < kFewestModules * module) continue;
        const RealPoint &start = first.places.front(), &corner = second.places.front(), &end = second.places.back();
        // Each side is moved by the chord of the other. Both must find modules, which a plain
        // corner of two strokes lacks.
        if (HasTimingPatternOpposite(binary, first, end - corner, module) &&
            HasTimingPatternOpposite(binary, second, start - corner, module)) {
            return BentCorner{{start, corner, end}, module};
        }
    }
    return {};
}

}  // namespace orvane
