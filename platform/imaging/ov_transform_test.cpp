/*
 * Exercises the matrix building, point mapping and picture operations of OVTransform on small
 * pictures with results worked out by hand. Many tests check pixels and matrix together: they
 * follow a source pixel through the matrix and expect its value at the mapped place of the
 * produced picture. Others pin down what happens on null matrices, degenerate quads, points at the
 * horizon and unusable factors, including that a refused warp leaves its output alone.
 */
#include "platform/imaging/ov_transform.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>

#include "testing/small_image.h"

namespace orvane {
namespace {
using testing::FillRect;
using testing::GetRowsOf;
using testing::MakeGrey;
using testing::Rows;

// Passes p as both input and output, so each use also checks that mapping in place works. A matrix
// of the wrong shape would return p unchanged.
OVPoint_<int> Map(const OVMatrix& m, OVPoint_<int> p) {
    OVTransform::OVPerspectiveTransform(p, p, &m);
    return p;
}

TEST(OVTransform, ShiftArgumentsAreTheNewOrigin) {
    struct Step {
        char kind;
        double x, y;
    };
    struct Case {
        std::vector<Step> steps;
        OVPoint_<int> expected;
    };
    // Later steps act on the result of earlier ones. Shift then scale takes (15, 25) to (5, 5) and
    // then (10, 10); scale then shift gives (30, 50) and then (20, 30). A negative origin moves
    // the point the other way, to (25, 45).
    for (const Case& c : std::vector<Case>{
             {{{'t', 10, 20}}, {5, 5}},
             {{{'t', 10, 20}, {'s', 2, 2}}, {10, 10}},
             {{{'s', 2, 2}, {'t', 10, 20}}, {20, 30}},
             {{{'t', -10, -20}}, {25, 45}},
         }) {
        const OVRef<OVMatrix> m = OVTransform::GetIdentityMatrix();
        for (const Step& step : c.steps) {
            if (step.kind == 't') OVTransform::AddShiftToOperateMat(*m, step.x, step.y);
            if (step.kind == 's') OVTransform::AddScaleTimeToOperateMat(*m, step.x, step.y);
        }
        EXPECT_EQ(Map(*m, {15, 25}), c.expected);
        // The inverse must lead back to the starting point, which a wrongly ordered product could
        // not do.
        ASSERT_TRUE(m->Invert());
        EXPECT_EQ(Map(*m, c.expected), OVPoint_<int>(15, 25));
    }
}

TEST(OVTransform, CroppedAndTurnedPixelsAreFoundThroughTheOperateMatrix) {
    OVMatrix image(60, 100, OVMatrix::k8U);
    // The only bright pixel: column 47, row 31.
    image.ptr(31)[47] = 200;
    const OVRef<OVMatrix> m = OVTransform::GetIdentityMatrix();
    const OVMatrix crop(image, {20, 10, 40, 30});
    OVTransform::AddShiftToOperateMat(*m, 20, 10);
    OVMatrix turned, rotation;
    ASSERT_TRUE(OVTransform::Rotate(crop, turned, 90, OVTransform::kLinear, &rotation));
    OVTransform::AddRotateMatToOperateMat(*m, rotation);
    const OVMatrix produced(turned, {5, 3, 20, 20});
    OVTransform::AddShiftToOperateMat(*m, 5, 3);
    // Crop: (47, 31) becomes (27, 21). Quarter turn of a picture 40 wide: (21, 39 - 27) = (21,
    // 12). Second crop at (5, 3): (16, 9), which lies inside the 20 by 20 result.
    const OVPoint_<int> p = Map(*m, {47, 31});
    ASSERT_TRUE(produced.isValidPoint(p));
    EXPECT_EQ(produced.ptr(p.y)[p.x], 200);
}

TEST(OVTransform, QuarterTurnsPermutePixels) {
    const OVMatrix image = MakeGrey({{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}});
    struct Case {
        double degrees;
        Rows expected;
    };
    // Positive angles turn counterclockwise, so at 90 degrees the last column becomes the first
    // row. -90 and 270 must give the same picture.
    for (const Case& c : std::vector<Case>{
             {0, {{1, 2, 3, 4}, {5, 6, 7, 8}, {9, 10, 11, 12}}},
             {90, {{4, 8, 12}, {3, 7, 11}, {2, 6, 10}, {1, 5, 9}}},
             {180, {{12, 11, 10, 9}, {8, 7, 6, 5}, {4, 3, 2, 1}}},
             {270, {{9, 5, 1}, {10, 6, 2}, {11, 7, 3}, {12, 8, 4}}},
             {-90, {{9, 5, 1}, {10, 6, 2}, {11, 7, 3}, {12, 8, 4}}},
         }) {
        OVMatrix turned, m;
        ASSERT_TRUE(OVTransform::Rotate(image, turned, c.degrees, OVTransform::kLinear, &m));
        EXPECT_EQ(GetRowsOf(turned), c.expected) << c.degrees;
        // The matrix computed from the size alone must agree with the one that Rotate returns, and
        // both must place each pixel where the expected picture has it.
        const OVRef<OVMatrix> calculated = OVTransform::CalRotateTransformMat(4, 3, c.degrees);
        for (int y = 0; y < 3; ++y) {
            for (int x = 0; x < 4; ++x) {
                const OVPoint_<int> p = Map(m, {x, y});
                EXPECT_EQ(c.expected[p.y][p.x], image.ptr(y)[x]) << c.degrees;
                EXPECT_EQ(Map(*calculated, {x, y}), p) << c.degrees;
            }
        }
    }
}

// The line falls to the right by 30 degrees, since y points down, and a counterclockwise turn by
// the same angle levels it.
TEST(OVTransform, TurnedLineIsLevel) {
    const double slope = std::tan(30 * M_PI / 180);
    OVMatrix image(50, 100, OVMatrix::k8U);
    for (int x = 20; x < 80; ++x) image.ptr(static_cast<int>(std::round(25 + (x - 50) * slope)))[x] = 255;
    OVMatrix turned, m;
    ASSERT_TRUE(OVTransform::Rotate(image, turned, 30, OVTransform::kLinear, &m));
    // 100 * 0.866 + 50 * 0.5 = 111.6 rounds to 112, and 100 * 0.5 + 50 * 0.866 = 93.3 rounds to
    // 93.
    EXPECT_EQ(turned.GetCols(), 112);
    EXPECT_EQ(turned.GetRows(), 93);
    // Both ends follow from the drawing formula: 25 - 30 * 0.577 = 7.7 gives row 8 at column 20,
    // and 25 + 17.3 = 42.3 gives row 42 at column 80.
    const OVPoint_<int> left = Map(m, {20, 8}), right = Map(m, {80, 42});
    EXPECT_NEAR(left.y, right.y, 1);
    int ink = 0;
    for (int x = left.x + 2; x < right.x - 2; ++x) {
        // Interpolation spreads the line over neighbouring rows, so the brightest of three counts
        // and a value above 60 is enough. Two columns at each end are left out, and 95 percent of
        // the rest must hold ink.
        ink += std::max({turned.ptr(left.y - 1)[x], turned.ptr(left.y)[x], turned.ptr(left.y + 1)[x]}) > 60;
    }
    EXPECT_GE(ink, (right.x - left.x - 4) * 95 / 100);
}

TEST(OVTransform, RotationMatrixIsExactAtQuarterTurns) {
    const OVRef<OVMatrix> m = OVTransform::GetRotationMatrix({50, 50}, 90, 1);
    // Compared without tolerance: (1 - 0) * 50 - 1 * 50 = 0 and 1 * 50 + (1 - 0) * 50 = 100. A
    // cosine that is only nearly zero would fail here.
    EXPECT_EQ(std::vector<double>(m->GetMat(), m->GetMat() + 6), (std::vector<double>{0, 1, 0, -1, 0, 100}));
    OVPoint_<int> p;
    OVTransform::CalRotatePts(*m, {50, 0}, p);
    EXPECT_EQ(p, OVPoint_<int>(0, 50));
    const OVRef<OVMatrix> back = OVTransform::GetRotateInvertedMatrix(*m);
    OVTransform::CalRotatePts(*back, p, p);
    EXPECT_EQ(p, OVPoint_<int>(50, 0));
}

TEST(OVTransform, PointsAreRoundedAwayFromZero) {
    const OVRef<OVMatrix> half = OVTransform::GetIdentityMatrix();
    OVTransform::AddScaleTimeToOperateMat(*half, 0.5, 0.5);
    // 1.5 goes to 2 and -1.5 to -2.
    EXPECT_EQ(Map(*half, {3, -3}), OVPoint_<int>(2, -2));
    OVPoint_<int> p(7, 8);
    // A null matrix leaves the output point as it was, whereas CalOperatePts below copies its
    // input.
    OVTransform::OVPerspectiveTransform({3, -3}, p, nullptr);
    EXPECT_EQ(p, OVPoint_<int>(7, 8));
    const OVQuadPoints quad = {OVPoint_<int>(1, 2), {3, 4}, {5, 6}, {7, 8}};
    EXPECT_EQ(OVTransform::CalOperatePts(quad, nullptr), quad);
}

TEST(OVTransform, DegenerateQuadsSendEveryPointOutside) {
    const OVQuadPoints square = {OVPoint_<int>(0, 0), {10, 0}, {10, 10}, {0, 10}};
    struct Case {
        const char* name;
        OVQuadPoints quad;
    };
    for (const Case& c : std::vector<Case>{
             {"three in line", {OVPoint_<int>(0, 0), {5, 5}, {10, 10}, {0, 10}}},
             {"one point", {OVPoint_<int>(4, 4), {4, 4}, {4, 4}, {4, 4}}},
         }) {
        // The degenerate quad is tried as source and as target, since either one makes the mapping
        // unusable.
        for (const OVRef<OVMatrix>& m : {OVTransform::GetPerspectiveTransform(c.quad, square),
                                         OVTransform::GetPerspectiveTransform(square, c.quad)}) {
            ASSERT_TRUE(m) << c.name;
            // The placeholder for an unsolvable mapping is a real matrix, not null, and it sends
            // points far outside the pictures.
            EXPECT_EQ(Map(*m, {3, 3}), OVPoint_<int>(-1000000, -1000000)) << c.name;
            EXPECT_FALSE(OVMatrix(*m).Invert()) << c.name;
            // Filled with a known value beforehand, to show that the refused warp does not touch
            // its output.
            OVMatrix out = MakeGrey({{9}});
            EXPECT_FALSE(OVTransform::OVWarpPerspective(OVMatrix(20, 20, OVMatrix::k8U), out, *m, 10, 10)) << c.name;
            EXPECT_EQ(GetRowsOf(out), Rows{{9}}) << c.name;
        }
    }
}

TEST(OVTransform, PointsNearTheHorizonStayConvertible) {
    // The depth is 0.01 * x - 1, which is zero at x = 100. The points lie on that line and just
    // beside it, followed by NaN and very large coordinates.
    const double values[9] = {1, 0, 0, 0, 1, 0, 0.01, 0, -1};
    const OVRef<OVMatrix> m = OVTransform::CreateOperateMatFromValue(values);
    std::vector<OVPoint_<float>> points = {{100, 5}, {100.00001f, 5}, {99.99999f, 5}, {NAN, 5}, {1e30f, -1e38f}};
    OVTransform::OVPerspectiveTransform(points, points, m.get());
    for (const OVPoint_<float>& p : points) {
        // Results must stay within a million either way, so that converting them to int remains
        // defined. NaN would fail the comparison as well.
        EXPECT_TRUE(std::abs(p.x) <= 1000000 && std::abs(p.y) <= 1000000) << p.x << " " << p.y;
    }
    EXPECT_EQ(points[0].x, -1000000);
}

TEST(OVTransform, PerspectiveMapsCornerToCorner) {
    const OVQuadPoints source = {OVPoint_<int>(103, 20), {190, 44}, {170, 130}, {80, 99}};
    const OVQuadPoints target = {OVPoint_<int>(0, 0), {99, 0}, {99, 99}, {0, 99}};
    const OVRef<OVMatrix> m = OVTransform::GetPerspectiveTransform(source, target);
    // Exact equality is possible because CalOperatePts rounds to whole pixels.
    EXPECT_EQ(OVTransform::CalOperatePts(source, m.get()), target);
}

TEST(OVTransform, ScaledSizes) {
    struct Case {
        int side;
        double factor;
        int expected;
    };
    // 5 * 0.5 = 2.5 rounds up to 3, and 3 * 0.01 would round to 0 but is raised to 1.
    for (const Case& c : std::vector<Case>{{100, 0.6, 60}, {30, 4.0 / 3, 40}, {5, 0.5, 3}, {3, 0.01, 1}, {7, 3, 21}}) {
        OVMatrix scaled;
        ASSERT_TRUE(OVTransform::Scale(OVMatrix(c.side, 2 * c.side, OVMatrix::k8U), scaled, c.factor, c.factor, 1));
        EXPECT_EQ(scaled.GetRows(), c.expected);
    }
    OVMatrix scaled;
    const OVMatrix image(100, 100, OVMatrix::k8U);
    // A factor of 1e6 is valid in itself but would ask for 1e8 by 1e8 pixels, beyond the size
    // limit.
    for (double factor : {0.0, -1.0, double(NAN), double(INFINITY), 1e6}) {
        EXPECT_FALSE(OVTransform::Scale(image, scaled, factor, factor, 1)) << factor;
    }
}

TEST(OVTransform, EnlargingKeepsTwoLevels) {
    const OVMatrix image = MakeGrey({{0, 255, 0}, {255, 255, 0}});
    // Doubling a picture of 0 and 255 must not create levels in between with either interpolation.
    for (int interpolation : {OVTransform::kNearest, OVTransform::kArea}) {
        OVMatrix scaled;
        ASSERT_TRUE(OVTransform::Scale(image, scaled, 2, 2, interpolation));
        EXPECT_TRUE(scaled.IsBinary()) << interpolation;
    }
    const OVMatrix grey = MakeGrey({{10, 70, 130}, {200, 33, 0}});
    OVMatrix scaled;
    ASSERT_TRUE(OVTransform::Scale(grey, scaled, 16, 16, OVTransform::kArea));
    // 0.0625 is 1 / 16, so each 16 by 16 block returns to one pixel and the original values must
    // come back. The same matrix is source and destination here.
    ASSERT_TRUE(OVTransform::Scale(scaled, scaled, 0.0625, 0.0625, OVTransform::kArea));
    EXPECT_EQ(GetRowsOf(scaled), GetRowsOf(grey));
}

TEST(OVTransform, WarpsFromPicturesWiderThanOpencvAllows) {
    OVMatrix image(20, 40000, OVMatrix::k8U);
    // Each column holds x % 200, so a region shifted by fewer than 200 columns gives different
    // values and the comparison below fails.
    for (int x = 0; x < 40000; ++x) FillRect(image, x, 0, 1, 20, x % 200);
    const OVRef<OVMatrix> m = OVTransform::GetIdentityMatrix();
    OVTransform::AddShiftToOperateMat(*m, 39000, 5);
    OVMatrix out;
    ASSERT_TRUE(OVTransform::OVWarpPerspective(image, out, *m, 30, 10));
    EXPECT_EQ(GetRowsOf(out), GetRowsOf(OVMatrix(image, {39000, 5, 30, 10})));
}

TEST(OVTransform, BorderModeOfWarp) {
    const OVMatrix image(10, 10, OVMatrix::k8U, 100);
    const OVRef<OVMatrix> m = OVTransform::GetIdentityMatrix();
    // An origin of -5 puts the picture at output column 5. Columns 0 to 4 of the 8 lie outside and
    // show the border, and the last three show the picture.
    OVTransform::AddShiftToOperateMat(*m, -5, 0);
    OVMatrix out;
    ASSERT_TRUE(OVTransform::OVWarpPerspective(image, out, *m, 8, 1, 1, OVTransform::kConstant, 255));
    EXPECT_EQ(GetRowsOf(out), (Rows{{255, 255, 255, 255, 255, 100, 100, 100}}));
    ASSERT_TRUE(OVTransform::OVWarpPerspective(image, out, *m, 8, 1, 1, OVTransform::kReplicate));
    EXPECT_EQ(GetRowsOf(out), (Rows{{100, 100, 100, 100, 100, 100, 100, 100}}));
}

}  // namespace
}  // namespace orvane
