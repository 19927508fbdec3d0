/*
 * Measures a binary image along straight lines and uses the colour changes found there to judge
 * where a symbol's corner lies. The two corner corrections each push a rough top right corner
 * outward along both sides that meet in it, then let the number of changes on the timing sides
 * choose between the candidates. The run merging and the segment classification stand apart from
 * that; they work on plain numbers and need no image.
 */
#include "matrix/datamatrix/dm_run_helpers.h"

#include <algorithm>
#include <cmath>

#include "pipeline/corner_measures.h"
#include "platform/base/infiniteline.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;

namespace {

using Point = OVRef<ResultPoint>;

int RoundedDistance(const ResultPoint& a, const ResultPoint& b) {
    return MathUtils::round(ResultPoint::distance(a, b));
}

// `corner`, moved on by a module of the parallel side, away from its neighbour.
Point MoveOutward(const ResultPoint& corner, const ResultPoint& neighbour, int parallelSide, int modules) {
    // The step is the parallel side divided by its modules, expressed as a share of this side.
    // With the neighbour 100 pixels away, a parallel side of 110 and 11 modules, the share is 0.1
    // and the corner moves 10 pixels on. A side that rounds to zero length has no direction to
    // move in, hence the empty result.
    const int length = RoundedDistance(neighbour, corner);
    if (length == 0 || modules < 1) return {};
    const float share = float(parallelSide) / float(modules) / float(length);
    return MakeOVRefOfObject<ResultPoint>(corner.getX() + (corner.getX() - neighbour.getX()) * share,
                                          corner.getY() + (corner.getY() - neighbour.getY()) * share);
}

struct NormalLine {  // a x + b y + c = 0 with a unit normal
    double a, b, c;

    explicit NormalLine(const OV_LineSegmentEnhanced& segment) {
        const double x1 = segment.GetVertex(0).x, y1 = segment.GetVertex(0).y;
        const double x2 = segment.GetVertex(1).x, y2 = segment.GetVertex(1).y;
        // The floor keeps the divisions defined when both ends coincide; a, b and c are then 0.
        const double length = std::max(std::hypot(x2 - x1, y2 - y1), 1e-9);
        a = (y1 - y2) / length;
        b = (x2 - x1) / length;
        c = (x1 * y2 - x2 * y1) / length;
    }
};

// Compares along one axis, so the point is expected to lie on the segment's line already.
// Truncation accepts a point less than a pixel past an end: with an end at 50, 50.6 still counts
// as on the segment. Otherwise the point must have the ends on opposite sides.
bool LiesOnSegment(const OVPoint_<float>& point, const OV_LineSegmentEnhanced& segment) {
    const int axis = segment.GetLineDirectionStatus();
    const int toStart = MathUtils::truncate(point[axis] - double(segment.GetVertex(0)[axis]));
    const int toEnd = MathUtils::truncate(point[axis] - double(segment.GetVertex(1)[axis]));
    return toStart == 0 || toEnd == 0 || (toStart < 0) != (toEnd < 0);
}

}  // namespace

// The image must have at least one row and one column, as std::clamp needs a lower bound that
// isn't above the upper one.
OVPoint_<int> ClampIntoImage(const OVMatrix& image, const OVPoint_<int>& point) {
    return {std::clamp(point.x, 0, image.GetCols() - 1), std::clamp(point.y, 0, image.GetRows() - 1)};
}

OVPoint_<int> ClampIntoImage(const OVMatrix& image, const ResultPoint& point) {
    return ClampIntoImage(image, ToPixel(point));
}

bool IsInsideImage(const OVMatrix& image, const ResultPoint& point) {
    return point.getX() >= 0 && point.getX() < float(image.GetCols()) && point.getY() > 0 &&
           point.getY() < float(image.GetRows());
}

int CountTransitionsBetween(const OVMatrix& image, const ResultPoint& from, const ResultPoint& to,
                            std::vector<int>* runs, uint8_t* startColour) {
    // Both ends are pulled into the image, so callers may pass points beyond its edge.
    const OVPoint_<int> start = ClampIntoImage(image, from), end = ClampIntoImage(image, to);
    uint8_t colour = image.ptr(start.y)[start.x];
    if (startColour) *startColour = colour;
    if (runs) runs->clear();
    int transitions = 0, length = 0;
    WalkPixels(start, end, false, [&](int x, int y) {
        const uint8_t pixel = image.ptr(y)[x];
        if (pixel != colour) {
            // The run before the first change has an unknown beginning and is dropped. The run
            // after the last change is dropped too, because nothing pushes it once the walk ends.
            if (transitions > 0 && runs) runs->push_back(length);
            ++transitions;
            colour = pixel;
            length = 0;
        }
        ++length;
    });
    return transitions;
}

Point CorrectTopRight(const OVMatrix& image, const ResultPoint& bottomLeft, const ResultPoint& bottomRight,
                      const ResultPoint& topLeft, const ResultPoint& topRight, int dimension) {
    // The first candidate moves along the top by a module measured on the bottom side, the second
    // moves up the right side by a module measured on the left side.
    const Point first = MoveOutward(topRight, topLeft, RoundedDistance(bottomLeft, bottomRight), dimension);
    const Point second = MoveOutward(topRight, bottomRight, RoundedDistance(bottomLeft, topLeft), dimension);
    if (!first || !second) return {};
    // A candidate outside the image can't be counted, so the other one wins without a comparison.
    if (!IsInsideImage(image, *first)) return IsInsideImage(image, *second) ? second : Point();
    if (!IsInsideImage(image, *second)) return first;

    // Both timing sides of a square have the same number of modules.
    struct Counts {
        int imbalance, total;
    };
    const auto count = [&](const ResultPoint& corner) {
        const int top = CountTransitionsBetween(image, topLeft, corner);
        const int right = CountTransitionsBetween(image, bottomRight, corner);
        return Counts{std::abs(top - right), top + right};
    };
    const Counts a = count(*first), b = count(*second);
    if (a.imbalance != b.imbalance) return a.imbalance < b.imbalance ? first : second;
    // With equal imbalance, the total closer to two sides' worth of modules wins. For dimension 12
    // that is 24, so totals of 23 and 25 tie again and the larger one is taken below; a complete
    // tie goes to the second candidate.
    const int offA = std::abs(a.total - 2 * dimension), offB = std::abs(b.total - 2 * dimension);
    if (offA != offB) return offA < offB ? first : second;
    return a.total <= b.total ? second : first;
}

Point CorrectTopRightRectangular(const OVMatrix& image, const ResultPoint& bottomLeft, const ResultPoint& bottomRight,
                                 const ResultPoint& topLeft, const Point& topRight, int dimensionTop,
                                 int dimensionRight) {
    // `topRight` is read before any check and must not be null.
    const Point first = MoveOutward(*topRight, topLeft, RoundedDistance(bottomLeft, bottomRight), dimensionTop);
    const Point second = MoveOutward(*topRight, bottomRight, RoundedDistance(bottomLeft, topLeft), dimensionRight);
    if (!first || !second) return {};
    if (!IsInsideImage(image, *first)) return IsInsideImage(image, *second) ? second : Point();
    if (!IsInsideImage(image, *second)) return first;

    // The sides may differ in length here, so each is held against its own dimension and the
    // errors are added up.
    const auto miscount = [&](const ResultPoint& corner) {
        return std::abs(dimensionTop - CountTransitionsBetween(image, topLeft, corner)) +
               std::abs(dimensionRight - CountTransitionsBetween(image, bottomRight, corner));
    };
    const int ofSecond = miscount(*second);
    if (ofSecond >= miscount(*first)) return first;
    return miscount(*topRight) < ofSecond ? topRight : second;
}

void MergeShortRuns(std::vector<int>& runs, int maxShortRun, float moduleSize, uint8_t* firstColour) {
    if (maxShortRun < 1 || runs.size() < 3) return;
    // With a module size of 0 no sum fits, and the runs stay as they are.
    const auto fits = [moduleSize](int sum) {
        return float(sum) > 0.4f * moduleSize && float(sum) < 1.6f * moduleSize;
    };
    for (size_t i = 0; i < runs.size();) {
        // Earlier merges can leave a single run; the size check keeps runs[1] within bounds.
        if (runs[i] > maxShortRun || runs.size() < 2) {
            ++i;
        } else if (i == 0) {
            if (!fits(runs[0] + runs[1])) {
                ++i;
                continue;
            }
            runs[1] += runs[0];
            runs.erase(runs.begin());
            // Runs alternate in colour, so losing the first one turns the starting colour. Ink and
            // paper are bitwise complements, which makes ~ the switch.
            if (firstColour) *firstColour = uint8_t(~*firstColour);
        } else if (i + 1 == runs.size()) {
            if (fits(runs[i - 1] + runs[i])) {
                runs[i - 1] += runs[i];
                runs.pop_back();
            }
            return;
        } else if (const int sum = runs[i - 1] + runs[i] + runs[i + 1]; fits(sum)) {
            // The speck and both neighbours become one run, which keeps the colours alternating.
            // `i` stays put and now points at the run behind the joined one.
            runs[i - 1] = sum;
            runs.erase(runs.begin() + i, runs.begin() + i + 2);
        } else {
            ++i;
        }
    }
}

int ClassifySegmentIntersection(const OV_LineSegmentEnhanced& first, const OV_LineSegmentEnhanced& second,
                                OVPoint_<float>& out) {
    const NormalLine one(first), two(second);
    // The cross product of two unit normals is the sine of the angle between the lines; below
    // 0.01, about 0.6 degrees, they count as parallel.
    const double sine = one.a * two.b - one.b * two.a;
    if (std::abs(sine) < 0.01) {
        // Uses the larger component of the first normal, since the other may be near 0.
        // Multiplying crosswise makes the direction of the segments irrelevant. For y = 10 and y =
        // 30 both b are 1 and c is -10 and -30, so they are 20 apart and merely parallel.
        const double apart = std::abs(one.b) < std::abs(one.a) ? two.c * one.a - one.c * two.a  //
                                                               : two.c * one.b - one.c * two.b;
        return std::abs(apart) < 0.1 ? SI_SAME_LINE : SI_PARALLEL;
    }
    OVPoint_<double> crossing;
    CrossInfiniteLines(first, second, crossing);
    out.Set(float(crossing.x), float(crossing.y));
    const bool isOnFirst = LiesOnSegment(out, first), isOnSecond = LiesOnSegment(out, second);
    if (isOnFirst) return isOnSecond ? SI_ON_BOTH : SI_ON_FIRST;
    return isOnSecond ? SI_ON_SECOND : SI_ON_NEITHER;
}

}  // namespace orvane::lvx
