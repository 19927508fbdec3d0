/*
 * Checks the geometry helpers on small figures whose answers can be worked out by hand. The larger
 * tests run a table of named cases through one loop and add the name to a failure message. Where
 * an output may have to stay untouched, it is preset to a known value and compared afterwards.
 */
#include "pipeline/geometry_helpers.h"

#include <gtest/gtest.h>

#include "platform/imaging/ov_transform.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using matrixcore::Result;
using matrixcore::ResultPoint;
using Line = OV_LineSegmentEnhanced;
using Point = OVPoint_<int>;

TEST(BoundingRect, CoversItsPoints) {
    OVRect_<int> rect;
    const Point points[] = {{5, 7}, {2, 9}, {4, -1}};
    GetBoundingRectOfPoints(rect, points, 3);
    // x runs from 2 to 5 and y from -1 to 9 with both ends counted, so the box is 5 - 2 + 1 = 4
    // wide and 9 + 1 + 1 = 11 high.
    EXPECT_EQ(std::make_tuple(rect.x, rect.y, rect.width, rect.height), std::make_tuple(2, -1, 4, 11));
    GetBoundingRectOfPoints(rect, points, 1);
    // One point gives a box of a single pixel, whose centre is that pixel.
    EXPECT_EQ(rect.centre, Point(5, 7));
    // A count of zero must clear what the call before left in the rectangle.
    GetBoundingRectOfPoints(rect, points, 0);
    EXPECT_EQ(rect.width, 0);
}

TEST(IntersectLineSegments, TellsOnWhichSegmentTheCrossingLies) {
    struct Case {
        const char* name;
        Line a, b;
        int answer;
        Point crossing;
    };
    // No case crosses here, so finding this value afterwards means that nothing was written.
    const Point kUnwritten(-7, -7);
    // The first four cases cross y = 5 with x = 5, and a segment that stops at 3 doesn't reach the
    // crossing. In the rounding case y = -x meets y = x - 5 at (2.5, -2.5), which becomes (3, -3).
    // Coordinates near 60000 make products of about 3.6 billion, too large for a float to hold
    // each whole number.
    for (const Case& c : {
             Case{"in both", {{0, 5}, {10, 5}}, {{5, 0}, {5, 10}}, SI_ON_BOTH, {5, 5}},
             Case{"behind the second", {{0, 5}, {10, 5}}, {{5, 0}, {5, 3}}, SI_ON_FIRST, {5, 5}},
             Case{"behind the first", {{0, 5}, {3, 5}}, {{5, 0}, {5, 10}}, SI_ON_SECOND, {5, 5}},
             Case{"behind both", {{0, 5}, {3, 5}}, {{5, 0}, {5, 3}}, SI_ON_NEITHER, {5, 5}},
             Case{"half pixels round away from zero", {{0, 0}, {5, -5}}, {{0, -5}, {5, 0}}, SI_ON_BOTH, {3, -3}},
             Case{"parallel", {{0, 0}, {10, 0}}, {{0, 3}, {10, 3}}, SI_PARALLEL, kUnwritten},
             Case{"on one line", {{0, 0}, {10, 10}}, {{20, 20}, {30, 30}}, SI_SAME_LINE, kUnwritten},
             Case{"far from the origin",
                  {{60000, 59990}, {60020, 60010}},
                  {{60020, 59990}, {60000, 60010}},
                  SI_ON_BOTH,
                  {60010, 60000}},
         }) {
        Point crossing = kUnwritten;
        EXPECT_EQ(IntersectLineSegments(c.a, c.b, crossing), c.answer) << c.name;
        EXPECT_EQ(crossing, c.crossing) << c.name;
    }
}

TEST(CalcLinesIntersection, RefusesCrossingsOutsideTheMargin) {
    // This is the line y = 10. The upright second line in each case ends at y = 5, so the crossing
    // (x, 10) also shows that lines are taken as infinite.
    const OV_LineSegment across({0, 10}, {10, 10});
    struct Case {
        const char* name;
        int x, width;
        float margin;
        bool accepted;
    };
    // In a width of 100, x must be below 100 without a margin, and from -50 to below 150 with a
    // margin of 0.5. So 99 and 149 pass, while 100 and -51 fail.
    for (const Case& c : {
             Case{"last column", 99, 100, 0, true},
             Case{"first column outside", 100, 100, 0, false},
             Case{"within the margin", 149, 100, 0.5f, true},
             Case{"left of the margin", -51, 100, 0.5f, false},
             Case{"no bounds", 5000, -1, 0, true},
         }) {
        Point crossing;
        EXPECT_EQ(CalcLinesIntersection(across, {{c.x, 0}, {c.x, 5}}, crossing, c.width, 100, c.margin), c.accepted)
            << c.name;
        // This holds for refused crossings too, because the point is written before the margin is
        // checked.
        EXPECT_EQ(crossing, Point(c.x, 10)) << c.name;
    }

    Point untouched(1, 2);
    // y = 20 is parallel to y = 10, the one reason to fail when no sizes are given.
    EXPECT_FALSE(CalcLinesIntersection(across, {{0, 20}, {10, 20}}, untouched));
    EXPECT_EQ(untouched, Point(1, 2));
}

TEST(CalcLinesIntersection, NearlyParallelLinesStayInRange) {
    Point crossing;
    // The slopes 1/10000 and 1/9999 put the crossing near x = -1e12, far beyond an int. Refusing
    // it is fine, and so is a large number, but a value wrapped to something small fails.
    if (CalcLinesIntersection({{0, 0}, {10000, 1}}, {{0, 9999}, {9999, 10000}}, crossing)) {
        // Widening before std::abs matters, as the lowest int has no positive counterpart.
        EXPECT_GT(std::abs(int64_t(crossing.x)), 90000000);
    }
}

TEST(TransformScale, IsTheLengthOfAUnitStep) {
    const OVRef<OVMatrix> transform = OVTransform::GetIdentityMatrix();
    EXPECT_FLOAT_EQ(GetTransformScale(transform.get()), 1);
    OVTransform::AddScaleTimeToOperateMat(*transform, 2, 2);
    // The rotation turns and shifts the unit step without stretching it, so the length stays at
    // the 2 from the scaling.
    OVTransform::AddRotateMatToOperateMat(*transform, *OVTransform::GetRotationMatrix({50, 50}, 90, 1));
    EXPECT_NEAR(GetTransformScale(transform.get()), 2, 1e-5);
    EXPECT_FLOAT_EQ(GetTransformScale(nullptr), 1);
}

TEST(ResultPointsToQuad, MatrixCodesGetAFewPixelsMore) {
    struct Case {
        const char* name;
        uint64_t format;
        Point topLeft, bottomRight;
    };
    // Halving the corners 100 and 300 gives 50 and 150. The QR code then has sides of 100, whose
    // sixteenth of 6 is cut to 5, so its corners move out to 45 and 155.
    for (const Case& c : {
             Case{"linear code", BF_CODE_128, {50, 50}, {150, 150}},
             Case{"QR code", BF_QR_CODE, {45, 45}, {155, 155}},
         }) {
        std::vector<OVRef<ResultPoint>> points;
        for (const auto& [x, y] : {std::pair{100, 100}, {300, 100}, {300, 300}, {100, 300}}) {
            points.push_back(MakeOVRefOfObject<ResultPoint>(x, y));
        }
        const auto result =
            MakeOVRefOfObject<Result>("", nullptr, nullptr, points, c.format, matrixcore::ResultSize{4});
        Point quad[4];
        ResultPointsToQuad(result, quad, 2, 1000, 1000);
        EXPECT_EQ(quad[0], c.topLeft) << c.name;
        EXPECT_EQ(quad[2], c.bottomRight) << c.name;
        // A width of 120 leaves the right corners outside the image, and they are pulled back to
        // its last column.
        ResultPointsToQuad(result, quad, 2, 120, 1000);
        EXPECT_EQ(quad[2].x, 119) << c.name;
    }
}

TEST(ProfileExtremes, TurnWithTheProfile) {
    struct Case {
        const char* name;
        std::vector<double> profile;
        std::vector<int> peaks, valleys;
    };
    // The ends of a profile are no turns: the five single samples give peaks at 1 and 3 and a
    // valley at 2. In the wide bars a turn lies on the last sample of its level, 6 for the dark
    // samples 3 to 6 and 10 for the bright ones 7 to 10.
    for (const Case& c : {
             Case{"too short", {0, 200}, {}, {}},
             Case{"single samples", {0, 100, 0, 100, 0}, {1, 3}, {2}},
             Case{"ripple on a ramp", {10, 11, 10, 11, 12, 11}, {}, {}},
             Case{"wide bars", {200, 200, 200, 20, 20, 20, 20, 200, 200, 200, 200, 20, 20, 20}, {10}, {6}},
         }) {
        std::vector<int> peaks, valleys;
        FindProfileExtremes(c.profile.data(), static_cast<int>(c.profile.size()), peaks, valleys);
        EXPECT_EQ(peaks, c.peaks) << c.name;
        EXPECT_EQ(valleys, c.valleys) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
