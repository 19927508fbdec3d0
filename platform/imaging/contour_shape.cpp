/*
 * Measures the shape of a closed pixel contour: its convex hull, the rectangle of least area
 * around it and the straight sides of its outline. Hulls are lists of indices into the contour, so
 * a hull is valid only together with the contour it came from. The box and the sides both start
 * from the hull and rely on its clockwise order, which puts the inside at positive cross products.
 * A side found this way can then be used to measure how deep the shape is behind it and how much
 * of a parallel line its points touch.
 */
#include "platform/imaging/contour_shape.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <opencv2/imgproc.hpp>

#include "platform/base/linefit.h"

namespace orvane {
namespace {

using Point = OVPoint_<int>;

// Positive for a clockwise turn on the screen, where y grows downwards: (0,0), (10,0), (10,10)
// gives 100. Zero means that the points are in line. The products are taken in 64 bits.
int64_t Turn(const Point& a, const Point& b, const Point& c) {
    return int64_t{b.x - a.x} * (c.y - b.y) - int64_t{b.y - a.y} * (c.x - b.x);
}

// Appends a point to a chain that only turns clockwise.
void AppendConvex(ContourPoints contour, std::vector<int32_t>& chain, std::size_t chainStart, int32_t point) {
    // Points in line are dropped too, so just the ends of a straight run remain. Nothing at or
    // before chainStart is removed, which protects a chain built earlier in the same vector.
    while (chain.size() >= chainStart + 2 &&
           Turn(contour[chain[chain.size() - 2]], contour[chain.back()], contour[point]) <= 0) {
        chain.pop_back();
    }
    chain.push_back(point);
}

// How close a contour point must be to touch a side; long sides may bend a little.
double TouchDistance(double length) { return std::max(1.05, length / 100); }

// Marks the places along a line at which points touch it. A place is one step of a pixel line, which is longer on
// diagonals.
class ContactMeter {
public:
    // mPlacesPerPixel must be declared before mIsTouched, whose size depends on it. A level line
    // of 40 pixels has 41 places, a diagonal of 100 has 71. The added place counts the far end and
    // keeps Share from dividing by zero.
    ContactMeter(const RealPoint& start, const RealPoint& direction, double length, double depth)
        : mStart(start),
          mDirection(direction),
          mDepth(depth),
          mTouchDistance(TouchDistance(length)),
          mPlacesPerPixel(std::max(std::abs(direction.x), std::abs(direction.y))),
          mIsTouched(static_cast<std::size_t>(length * mPlacesPerPixel) + 1, false) {}
    // Points too far from the line at mDepth, or beyond its ends, are ignored. Several points on
    // one place count once.
    void Add(const Point& p) {
        const RealPoint fromStart = p.Real() - mStart;
        if (std::abs(Cross(mDirection, fromStart) - mDepth) > mTouchDistance) return;
        // The half rounds to the nearest place once the number is cut to an integer.
        const double place = Dot(mDirection, fromStart) * mPlacesPerPixel + 0.5;
        if (place >= 0 && place < static_cast<double>(mIsTouched.size()))
            mIsTouched[static_cast<std::size_t>(place)] = true;
    }
    double Share() const {
        return static_cast<double>(std::count(mIsTouched.begin(), mIsTouched.end(), true)) /
               static_cast<double>(mIsTouched.size());
    }

private:
    RealPoint mStart, mDirection;
    double mDepth, mTouchDistance, mPlacesPerPixel;
    std::vector<bool> mIsTouched;
};

// The part of an outline between two hull corners. Outlines run against the clockwise order of the corners.
template <class Visit>
void VisitSide(ContourPoints outline, int32_t firstCorner, int32_t secondCorner, const Visit& visit) {
    // Starts at the second corner and wraps at the end of the outline: with 100 points and corners
    // 5 and 95 it visits 95 to 99, then 0 to 5. Both corners must be valid indices, or the loop
    // would not end.
    for (std::size_t i = secondCorner;; i = i + 1 == outline.size() ? 0 : i + 1) {
        visit(outline[i]);
        if (i == static_cast<std::size_t>(firstCorner)) return;
    }
}

// Least squares through the contour points near the chord between two corners.
StraightSide FitSide(ContourPoints outline, int32_t firstCorner, int32_t secondCorner) {
    constexpr double kNearChord = 1.6;
    StraightSide side{outline[firstCorner].Real(), outline[secondCorner].Real(), 0};
    // Copied, because side.start is moved below while the chord must stay as it was.
    const RealPoint chord = side.Direction(), origin = side.start;
    LineFit fit;
    VisitSide(outline, firstCorner, secondCorner, [&](const Point& p) {
        // Leaves notches and bumps out of the fit. The corners lie on the chord, so the fit has at
        // least their points.
        if (std::abs(Cross(chord, p.Real() - origin)) <= kNearChord) fit.Add(p);
    });
    const RealPoint centre = fit.GetCentre(), direction = fit.GetDirection();
    // The nearest point on the fitted line. The direction enters twice, so it does not matter
    // which way the fit points.
    const auto footOf = [&](const RealPoint& p) { return centre + direction * Dot(direction, p - centre); };
    side.start = footOf(side.start);
    side.end = footOf(side.end);

    // Measured against the fitted line, not the chord; points left out of the fit lower the share
    // unless others touch at their places.
    ContactMeter meter(side.start, side.Direction(), side.Length(), 0);
    VisitSide(outline, firstCorner, secondCorner, [&](const Point& p) { meter.Add(p); });
    side.contact = meter.Share();
    return side;
}

}  // namespace

// Builds the right side from top to bottom and the left side back up, which gives a clockwise
// order. The contour must not be empty and must have a point in each row between its topmost and
// bottommost, as the rows are used without a check for -1.
std::vector<int32_t> FindHull(ContourPoints contour) {
    const auto [topmost, bottommost] =
        std::minmax_element(contour.begin(), contour.end(), [](const Point& a, const Point& b) { return a.y < b.y; });
    const int top = topmost->y, rows = bottommost->y - top + 1;
    // Only the outermost point of a row at either side can be a corner.
    std::vector<int32_t> outermost(2 * static_cast<std::size_t>(rows), -1);
    int32_t *const leftmost = outermost.data(), *const rightmost = leftmost + rows;
    for (int32_t i = 0; i < static_cast<int32_t>(contour.size()); ++i) {
        const int row = contour[i].y - top, x = contour[i].x;
        if (leftmost[row] < 0 || x < contour[leftmost[row]].x) leftmost[row] = i;
        if (rightmost[row] < 0 || x > contour[rightmost[row]].x) rightmost[row] = i;
    }

    std::vector<int32_t> hull;
    for (int row = 0; row < rows; ++row) AppendConvex(contour, hull, 0, rightmost[row]);
    std::size_t leftStart = hull.size();
    // Lets the left side begin at the shared bottom point instead of adding it twice.
    if (contour[leftmost[rows - 1]] == contour[hull.back()]) --leftStart;  // the bottom row is one pixel
    for (int row = rows - 1; row >= 0; --row) {
        if (hull.size() == leftStart + 1 && contour[leftmost[row]] == contour[hull.back()]) continue;
        AppendConvex(contour, hull, leftStart, leftmost[row]);
    }
    // A top row of one pixel closes the hull at its first point. A contour of a single pixel gives
    // a hull of one.
    if (hull.size() > 1 && contour[hull.back()] == contour[hull.front()]) hull.pop_back();
    return hull;
}

// A rectangle of least area has a side along an edge of the hull, so each edge is tried in turn.
// All corners are measured for each, which makes the cost quadratic in the hull's size.
LeastBox FindLeastBox(ContourPoints contour, const std::vector<int32_t>& hull) {
    LeastBox best;
    if (hull.empty()) return best;
    best.centre = contour[hull[0]].Real();
    double leastArea = std::numeric_limits<double>::max();
    // A hull of one point has no edge to divide by; its box keeps that point as the centre.
    for (std::size_t i = 0; i < hull.size() && hull.size() > 1; ++i) {
        const RealPoint start = contour[hull[i]].Real(), end = contour[hull[(i + 1) % hull.size()]].Real();
        const double length = start.DistanceTo(end);
        const RealPoint along((end.x - start.x) / length, (end.y - start.y) / length);
        double first = 0, last = 0, depth = 0;
        for (int32_t corner : hull) {
            const RealPoint d = contour[corner].Real() - start;
            const double place = Dot(along, d);
            first = std::min(first, place);
            last = std::max(last, place);
            depth = std::max(depth, Cross(along, d));
        }
        const double area = (last - first) * depth;
        if (area >= leastArea) continue;
        leastArea = area;
        const double middle = (first + last) / 2;
        // Half way along the edge's span and half the depth inwards: from (0,0) along x with a
        // span of 30 and a depth of 10, the centre is (15,5).
        best.centre = {start.x + along.x * middle - along.y * depth / 2,
                       start.y + along.y * middle + along.x * depth / 2};
        const bool isLong = last - first >= depth;
        // `along` must follow the longer side, so it is turned by a right angle if the shape is
        // deeper than the edge's span.
        best.along = isLong ? along : RealPoint(-along.y, along.x);
        best.length = std::max(last - first, depth);
        best.width = std::min(last - first, depth);
    }
    return best;
}

std::array<RealPoint, 4> CornersAround(const LeastBox& box, double halfLength, double halfWidth) {
    // Turned so that the first short side, at the start of the long ones, lies nearer to the top left.
    const double toStart = box.along.x + box.along.y > 0 ? -halfLength : halfLength;
    // Both signs change together, which is a half turn and not a mirror image, so the corners go
    // round the box in the same sense either way.
    const double toSide = toStart < 0 ? halfWidth : -halfWidth;
    return {box.At(toStart, toSide), box.At(toStart, -toSide), box.At(-toStart, -toSide), box.At(-toStart, toSide)};
}

OVQuadPoints RoundCorners(const std::array<RealPoint, 4>& corners) {
    OVQuadPoints rounded;
    for (int i = 0; i < 4; ++i) rounded[i] = Rounded(corners[i]);
    return rounded;
}

double StraightSide::Length() const { return start.DistanceTo(end); }

RealPoint StraightSide::Direction() const {
    const double length = Length();
    // Coinciding ends have no direction; a fixed one avoids dividing by zero.
    return length == 0 ? RealPoint(1, 0) : RealPoint((end.x - start.x) / length, (end.y - start.y) / length);
}

std::vector<StraightSide> FindStraightSides(ContourPoints outline, const std::vector<int32_t>& hull,
                                            double leastShareOfLongest) {
    constexpr double kLeastLength = 6, kPixelSteps = 1.5, kBendOfPerimeter = 0.004, kBendOfWidth = 0.1;
    std::vector<StraightSide> sides;
    if (hull.size() < 3) return sides;

    // Joins the steps that turned sides make in pixels.
    std::vector<cv::Point> corners, polygon;
    corners.reserve(hull.size());
    for (int32_t corner : hull) corners.emplace_back(outline[corner].x, outline[corner].y);
    double tolerance = kBendOfPerimeter * cv::arcLength(corners, true);
    // What is little for the long sides of a narrow blob would cut off much of its short ones.
    if (tolerance > kPixelSteps) tolerance = std::min(tolerance, kBendOfWidth * FindLeastBox(outline, hull).width);
    cv::approxPolyDP(corners, polygon, std::max(kPixelSteps, tolerance), true);
    std::vector<int32_t> places;  // the polygon's corners are some of the hull's, in a cyclic order
    for (const cv::Point& corner : polygon) {
        // The simplified polygon consists of input points, so the search succeeds and leads back
        // to an index in the outline.
        places.push_back(hull[std::find(corners.begin(), corners.end(), corner) - corners.begin()]);
    }

    const auto lengthFrom = [&](std::size_t i) {
        return outline[places[i]].DistanceTo(outline[places[(i + 1) % places.size()]]);
    };
    double longest = 0;
    for (std::size_t i = 0; i < places.size(); ++i) longest = std::max(longest, lengthFrom(i));
    for (std::size_t i = 0; i < places.size(); ++i) {
        // With a longest side of 100 and a share of 0.3, sides under 30 are dropped; the 6 pixels
        // hold for small shapes.
        if (lengthFrom(i) < std::max(kLeastLength, leastShareOfLongest * longest)) continue;
        sides.push_back(FitSide(outline, places[i], places[(i + 1) % places.size()]));
    }
    return sides;
}

// The inside is on the positive side of a side from FindStraightSides; points in front of it leave
// the depth at 0 or more.
double DepthBehind(ContourPoints contour, const StraightSide& side) {
    const RealPoint direction = side.Direction();
    double depth = 0;
    for (const Point& p : contour) depth = std::max(depth, Cross(direction, p.Real() - side.start));
    return depth;
}

// Given the result of DepthBehind, tells how much of the side's length is matched by a parallel
// edge at the far end of the shape.
double ContactAtDepth(ContourPoints contour, const StraightSide& side, double depth) {
    ContactMeter meter(side.start, side.Direction(), side.Length(), depth);
    for (const Point& p : contour) meter.Add(p);
    return meter.Share();
}

}  // namespace orvane
