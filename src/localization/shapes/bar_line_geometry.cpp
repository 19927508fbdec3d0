/*
 * Pixel geometry for following rows of bars: it lays quads around lines, picks a side of a bar,
 * crosses row lines into corners and compares lists of segments. The functions keep no state
 * between calls. Quads list their corners in order around the shape, which IsPointInQuad relies on
 * when it tests points against a band from BuildBandQuadAroundLine. Coordinates are whole pixels,
 * so computed corners are truncated.
 */
#include "localization/shapes/bar_line_geometry.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "pipeline/geometry_helpers.h"
#include "platform/base/angles.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/contour.h"

namespace orvane::lvx {
namespace {

OVPoint_<int> Truncated(float x, float y) { return {MathUtils::truncate(x), MathUtils::truncate(y)}; }

// Twice the signed area of the triangle a, b, point.
double SideOf(const OVPoint_<int>& point, const OVPoint_<int>& a, const OVPoint_<int>& b) {
    // Subtracting in double keeps far-apart coordinates from overflowing int.
    return (double(b.x) - a.x) * (double(point.y) - a.y) - (double(b.y) - a.y) * (double(point.x) - a.x);
}

// Zero counts as neither sign, so a point exactly on a side's line is not ruled out by that pair
// of sides.
bool HasStrictlyOneSign(double a, double b) { return (a > 0 && b > 0) || (a < 0 && b < 0); }

}  // namespace

// Clockwise as seen with y pointing down: (0, 0), (10, 0), (10, 10) gives 100 and true. Three
// points in a line give 0 and false.
bool IsClockwiseTurn(const OVPoint_<int>& a, const OVPoint_<int>& b, const OVPoint_<int>& c) {
    return (int64_t(b.x) - a.x) * (int64_t(c.y) - b.y) - (int64_t(b.y) - a.y) * (int64_t(c.x) - b.x) > 0;
}

void BuildRectAroundSegment(const OV_LineSegmentEnhanced& segment, OVQuadPoints& out, float halfWidth) {
    const int angle = segment.GetAngle(180);
    const double normal = ToRadians(angle < 90 ? angle + 90 : angle - 90);
    const float cosine = static_cast<float>(std::cos(normal)), sine = static_cast<float>(std::sin(normal));
    // A negative half width asks for ten segment lengths to either side.
    if (halfWidth < 0) halfWidth = segment.GetRealLength() * 10.0f;

    const OVPoint_<int>& start = segment.GetVertex(0);
    const OVPoint_<int> middle = segment.CalcMiddlePointCoord();
    out[0] = Truncated(start.x - cosine * halfWidth, start.y - sine * halfWidth);
    out[1] = Truncated(start.x + cosine * halfWidth, start.y + sine * halfWidth);
    // The other two corners are mirrored through the middle. For (0, 0) to (20, 0) and a half
    // width of 5, the corners are (0, -5), (0, 5), (20, 5) and (20, -5).
    out[2] = {2 * middle.x - out[0].x, 2 * middle.y - out[0].y};
    out[3] = {2 * middle.x - out[1].x, 2 * middle.y - out[1].y};
}

void CalcBarSideLines(const CodeConnBlock& block, OV_LineSegmentEnhanced& out, const OVPoint_<int>& point) {
    const OVQuadPoints& v = block.vertices;
    if (block.sideIndex != -1) {
        out.SetVertices(v[block.sideIndex & 3], v[(block.sideIndex + 1) & 3]);
        return;
    }
    const bool secondPair = block.longSidesFlag != 0;
    // Both candidates run the same way along the bar, so the direction of the result does not
    // depend on which is chosen.
    const OV_LineSegmentEnhanced first(v[secondPair ? 1 : 0], v[secondPair ? 2 : 1]);
    const OV_LineSegmentEnhanced second(v[secondPair ? 0 : 3], v[secondPair ? 3 : 2]);
    const float toFirst = std::abs(first.CalcDistanceToPoint(point));
    const float toSecond = std::abs(second.CalcDistanceToPoint(point));
    // With distances of 4 and 12, kind 0 takes the first side, the nearer, and any other kind the
    // second.
    out = (block.kindFlag == 0 ? toFirst <= toSecond : toFirst > toSecond) ? first : second;
}

bool FindRowCorners(const OV_LineSegmentEnhanced& one, const OV_LineSegmentEnhanced& other,
                    const OV_LineSegmentEnhanced& first, const OV_LineSegmentEnhanced& last, int imageWidth,
                    int imageHeight, OVQuadPoints& out) {
    constexpr float kMargin = 0.1f;
    const auto cross = [=](const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b, OVPoint_<int>& corner) {
        return CalcLinesIntersection(a, b, corner, imageWidth, imageHeight, kMargin);
    };
    // The corners go around the row. The first pair of lines that fails ends the work, so on false
    // some corners may be new and others old.
    return cross(one, first, out[0]) && cross(one, last, out[1]) && cross(other, last, out[2]) &&
           cross(other, first, out[3]);
}

OVRotatedRect CalcMinAreaRectOfPoints(const std::vector<OVPoint_<int>>& points) {
    std::vector<OVPoint_<float>> copy;
    copy.reserve(points.size());
    for (const OVPoint_<int>& point : points)
        copy.emplace_back(static_cast<float>(point.x), static_cast<float>(point.y));
    return OVContour::OVMinRect(copy);
}

void GetRotatedRectVertices(const OVRotatedRect& rect, OVQuadPoints& out) {
    const double angle = ToRadians(rect.angle);
    // The half is already in both factors. A level rectangle of 20 by 10 around (50, 50) gives
    // (40, 55) and (40, 45), then their mirror images (60, 45) and (60, 55).
    const float c = static_cast<float>(0.5 * std::cos(angle)), s = static_cast<float>(0.5 * std::sin(angle));
    out[0] =
        Truncated(rect.centreX - s * rect.height - c * rect.width, rect.centreY + c * rect.height - s * rect.width);
    out[1] =
        Truncated(rect.centreX + s * rect.height - c * rect.width, rect.centreY - c * rect.height - s * rect.width);
    out[2] = Truncated(2 * rect.centreX - out[0].x, 2 * rect.centreY - out[0].y);
    out[3] = Truncated(2 * rect.centreX - out[1].x, 2 * rect.centreY - out[1].y);
}

void SortByKeyAscending(std::vector<GroupMember>::iterator first, std::vector<GroupMember>::iterator last) {
    // Offsets are signed, so bars on the negative side of the base line come first. Members with
    // equal offsets may end up in either order.
    std::sort(first, last, [](const GroupMember& a, const GroupMember& b) { return a.offset < b.offset; });
}

bool IsPointInQuad(const OVPoint_<int>& point, const OVQuadPoints& quad) {
    // Opposite sides are taken in the same direction, so a point between them has them on
    // different hands, whichever way the quad winds. In a square from 0 to 10, (5, 5) gives -50
    // and 50, but (5, 12) gives -120 and -20 and is outside.
    return !HasStrictlyOneSign(SideOf(point, quad[1], quad[0]), SideOf(point, quad[2], quad[3])) &&
           !HasStrictlyOneSign(SideOf(point, quad[0], quad[3]), SideOf(point, quad[1], quad[2]));
}

bool BuildBandQuadAroundLine(const OV_LineSegmentEnhanced& line, OVQuadPoints& out, int width, int length,
                             int referenceAngle, int crossAngle, int anchorKind, bool wideTolerance) {
    int angle = line.GetAngle(360);
    const int difference = std::abs(angle - referenceAngle);
    const int tolerance = wideTolerance ? 15 : 12;
    // A line at 355 is close to a reference of 0. One at 175 runs backwards and is turned to 355,
    // so that the corners are numbered alike for both. On false, out is left untouched.
    if (difference > tolerance && difference < 360 - tolerance) {
        if (std::abs(difference - 180) > tolerance) return false;
        angle += 180;
    }

    const OVPoint_<int> anchor = anchorKind == 0 ? line.CalcMiddlePointCoord() : line.GetVertex(anchorKind - 1);
    OV_LineSegmentEnhanced side(anchor, crossAngle, length);
    side.TranslateBasedOnAngle(angle, width >> 1);
    out[0] = side.GetVertex(1);
    out[1] = side.GetVertex(0);
    // Moves back over the full width, so an odd width loses nothing: 21 puts 10 on one side of the
    // anchor and 11 on the other.
    side.TranslateBasedOnAngle(angle + 180, width);
    out[2] = side.GetVertex(0);
    out[3] = side.GetVertex(1);
    return true;
}

float CalcSegmentListSimilarity(const std::vector<SegmentInfo>& a, const std::vector<SegmentInfo>& b, int count) {
    // Scales b to the length of a, so that only proportions count. Count must be at least 1 and
    // within both lists.
    const float scale = (a[count - 1].endOffset + 1.0f) / (b[count - 1].endOffset + 1.0f);
    float sum = 0;
    for (int k = 0; k < count; ++k) {
        const float ratio = a[k].length / (b[k].length * scale);
        // Each ratio is turned to be at most 1. Lengths 3, 3 against a scaled 2, 4 give 0.67 and
        // 0.75, about 0.71 on average; equal proportions give 1.
        sum += ratio > 1 ? 1 / ratio : ratio;
    }
    return sum / count;
}

}  // namespace orvane::lvx
