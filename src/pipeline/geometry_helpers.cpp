/*
 * Small geometry on pixels: bounding boxes, crossings of lines, points mapped by a matrix, the
 * corners of a result and the turns of a grey profile. The functions share no state. Crossings
 * come from CrossInfiniteLines in double and are narrowed only afterwards, to whole pixels in
 * IntersectLineSegments and to float or whole pixels in CalcLinesIntersection. The whole-pixel
 * form of CalcLinesIntersection builds on the float form, and GetTransformScale on
 * TransformPointF.
 */
#include "pipeline/geometry_helpers.h"

#include <algorithm>
#include <cmath>

#include "pipeline/turning_points.h"
#include "platform/base/infiniteline.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

struct LineCoefficients {  // a x + b y + c = 0
    double a, b, c;
};

// OV_LineSegmentEnhanced::CalcEquation narrows to float, which misplaces crossings in large images.
LineCoefficients CoefficientsOf(const OV_LineSegment& line) {
    const OVPoint_<int>&p = line.GetVertex(0), &q = line.GetVertex(1);
    const double x1 = p.x, y1 = p.y, x2 = q.x, y2 = q.y;
    // The points (0, 3) and (10, 3) give 0, 10 and -30, which is y = 3. The coefficients aren't
    // normalised, so they grow with the length of the segment.
    return {y1 - y2, x2 - x1, x1 * y2 - x2 * y1};
}

// Of two parallel lines.
bool AreOneLine(const OV_LineSegment& a, const OV_LineSegment& b) {
    const LineCoefficients p = CoefficientsOf(a), q = CoefficientsOf(b);
    // Cross-multiplying compares the offsets whatever the lengths of the segments: y = 0 and y =
    // 3, each 10 long, give 10 * -30 - 10 * 0 = -300, and one line gives 0. The larger coefficient
    // is used because the other may be 0 in both lines, which would make every pair look equal.
    const double offset = std::abs(p.a) > std::abs(p.b) ? p.a * q.c - q.a * p.c : p.b * q.c - q.b * p.c;
    return std::abs(offset) < 0.1;
}

bool IsWithinMargin(float value, int size, float marginRatio) {
    // Size 100 with a ratio of 0.5 allows -50 up to, but not including, 150.
    return value >= -size * marginRatio && value < size * (marginRatio + 1);
}

bool IsWithinMargin(float x, float y, int width, int height, float marginRatio) {
    // A -1 in either size turns the check off for both axes.
    if (width == -1 || height == -1) return true;
    return IsWithinMargin(x, width, marginRatio) && IsWithinMargin(y, height, marginRatio);
}

// Along the axis that the segment runs along.
bool LiesOnSegment(const OVPoint_<int>& point, const OV_LineSegmentEnhanced& segment, int tolerance) {
    // One axis is enough, since the point passed in already lies on the segment's infinite line
    // but for rounding.
    const int axis = segment.GetLineDirectionStatus();
    const auto [low, high] = std::minmax(segment.GetVertex(0)[axis], segment.GetVertex(1)[axis]);
    const int64_t place = point[axis];
    return place >= int64_t(low) - tolerance && place <= int64_t(high) + tolerance;
}

}  // namespace

void GetBoundingRectOfPoints(OVRect_<int>& out, const OVPoint_<int>* points, int count) {
    out = OVRect_<int>();
    if (count < 1) return;
    OVPoint_<int> low = points[0], high = points[0];
    for (const OVPoint_<int>* point = points + 1; point != points + count; ++point) {
        low = {std::min(low.x, point->x), std::min(low.y, point->y)};
        high = {std::max(high.x, point->x), std::max(high.y, point->y)};
    }
    // Both end pixels count: x from 2 to 5 is 4 wide.
    out = OVRect_<int>(low.x, low.y, high.x - low.x + 1, high.y - low.y + 1);
}

int IntersectLineSegments(const OV_LineSegmentEnhanced& a, const OV_LineSegmentEnhanced& b, OVPoint_<int>& out,
                          int tolerance) {
    constexpr double kIntRange = 2147483648.0;
    OVPoint_<double> crossing;
    // Nearly parallel lines can cross farther out than an int reaches. Such a crossing is answered
    // like parallel lines, and out keeps its value.
    if (!CrossInfiniteLines(a, b, crossing) || std::abs(crossing.x) >= kIntRange || std::abs(crossing.y) >= kIntRange) {
        return AreOneLine(a, b) ? SI_SAME_LINE : SI_PARALLEL;
    }

    out = {MathUtils::round(static_cast<float>(crossing.x)), MathUtils::round(static_cast<float>(crossing.y))};
    // The rounded point is tested, so a crossing at 10.4 still lies on a segment that ends at 10,
    // even with a tolerance of 0.
    const bool onFirst = LiesOnSegment(out, a, tolerance), onSecond = LiesOnSegment(out, b, tolerance);
    if (onFirst && onSecond) return SI_ON_BOTH;
    if (onFirst) return SI_ON_FIRST;
    return onSecond ? SI_ON_SECOND : SI_ON_NEITHER;
}

bool CalcLinesIntersection(const OV_LineSegment& a, const OV_LineSegment& b, OVPoint_<float>& out, int width,
                           int height, float marginRatio) {
    OVPoint_<double> crossing;
    if (!CrossInfiniteLines(a, b, crossing)) return false;
    out = {static_cast<float>(crossing.x), static_cast<float>(crossing.y)};
    return IsWithinMargin(out.x, out.y, width, height, marginRatio);
}

bool CalcLinesIntersection(const OV_LineSegment& a, const OV_LineSegment& b, OVPoint_<int>& out, int width, int height,
                           float marginRatio) {
    OVPoint_<float> crossing;
    // Without sizes this call fails for parallel lines alone. The margin is checked below on the
    // unrounded crossing, so 99.6 passes in a width of 100 although out holds 100.
    if (!CalcLinesIntersection(a, b, crossing)) return false;
    out = {MathUtils::round(crossing.x), MathUtils::round(crossing.y)};
    return IsWithinMargin(crossing.x, crossing.y, width, height, marginRatio);
}

void TransformPointF(const OVPoint_<float>& in, OVPoint_<float>& out, const OVMatrix* matrix) {
    // An empty matrix counts as none too. Since out then keeps its old value, a caller that reads
    // it must have set it.
    if (!matrix || matrix->empty()) return;
    const OVPoint_<double> mapped = TransformOf(*matrix).Map(in);
    out = {static_cast<float>(mapped.x), static_cast<float>(mapped.y)};
}

float GetTransformScale(const OVMatrix* matrix) {
    if (!matrix || matrix->empty()) return 1.0f;
    OVPoint_<float> origin, unit;
    // Taking the distance between two mapped points cancels any shift in the matrix.
    TransformPointF({0, 0}, origin, matrix);
    TransformPointF({1, 0}, unit, matrix);
    return static_cast<float>(unit.DistanceTo(origin));
}

void ResultPointsToQuad(const OVRef<matrixcore::Result>& result, OVPoint_<int> out[4], float scale, int width,
                        int height) {
    OVQuadPoints quad;
    const auto& points = result->resultPoints;
    for (size_t i = 0; i < 4 && i < points.size(); ++i) {
        quad[i] = {MathUtils::truncate(MathUtils::truncate(points[i]->getX()) / scale),
                   MathUtils::truncate(MathUtils::truncate(points[i]->getY()) / scale)};
    }

    // Linear codes skip this and keep their scaled corners.
    if (!(result->format & BF_ONED)) {
        int shortestSide = INT_MAX;
        for (int i = 0; i < 4; ++i) {
            shortestSide = std::min(shortestSide, MathUtils::truncate(quad[i].DistanceTo(quad[(i + 1) % 4])));
        }
        OV_Quad expanded(quad);
        // The margin is a sixteenth of the shortest side, held between 3 and 5 pixels: a side of
        // 100 gives 6 and so 5, 64 gives 4, and 20 gives 1 and so 3.
        expanded.ExpandQuad(std::clamp(shortestSide >> 4, 3, 5));
        quad = expanded.GetVertices();
    }
    for (int i = 0; i < 4; ++i) {
        // Clamping comes last because expanding can push corners out of the image. With a width of
        // 0 this form gives -1, where std::clamp would be undefined for an upper bound below the
        // lower.
        out[i] = {std::min(std::max(quad[i].x, 0), width - 1), std::min(std::max(quad[i].y, 0), height - 1)};
    }
}

void FindProfileExtremes(const double* profile, int count, std::vector<int>& peaks, std::vector<int>& valleys) {
    constexpr TurnLimits kLimits{1.5, 3, 0.5};
    // For each turn the lambda gets a range of samples with both ends included, hence the + 1
    // below. It picks the extreme sample, the first one among equals, and hands its position back
    // to the walk.
    WalkTurningPoints(profile, 0, count - 1, kLimits, peaks, [&](int first, int last, bool isPeak) {
        const double* begin = profile + first;
        const double* end = profile + last + 1;
        const double* turn = isPeak ? std::max_element(begin, end) : std::min_element(begin, end);
        const int position = static_cast<int>(turn - profile);
        // The two lists trade places for a valley, so the first one passed is the one that belongs
        // to this kind of turn.
        isPeak ? AppendTurn(peaks, valleys, position) : AppendTurn(valleys, peaks, position);
        return position;
    });
}

}  // namespace orvane::lvx
