/*
 * Checks mapping, inversion and the order of products, the mark for points without an image, and
 * the line fit.
 */
#include "platform/base/transform.h"

#include <gtest/gtest.h>

#include "platform/base/linefit.h"

namespace orvane {
namespace {

using Point = OVPoint_<double>;

TEST(Transform, InverseLeadsBackAndProductsMapByTheRightOneFirst) {
    const Transform tilted({1.2, 0.3, 40, -0.2, 0.9, 15, 0.0004, -0.0002, 1});
    const std::optional<Transform> back = tilted.Inverse();
    ASSERT_TRUE(back);
    // The shift on the right is applied first, so (0, 0) goes to (20, 60).
    const Transform steps = Transform::Scale(2, 3) * Transform::Shift(10, 20);
    for (const OVPoint_<int>& p : {OVPoint_<int>(0, 0), OVPoint_<int>(300, 20), OVPoint_<int>(-50, 700)}) {
        EXPECT_NEAR(back->Map(tilted.Map(p)).DistanceTo(p.Real()), 0, 1e-9);
        EXPECT_EQ(steps.Map(p), Point(2 * (p.x + 10), 3 * (p.y + 20)));
    }
}

TEST(Transform, PointsWithoutImageLieOutside) {
    const Transform horizon({1, 0, 0, 0, 1, 0, 0, 0.01, 1});
    // The depth is 0.01 * -100 + 1 = 0, so there is nothing to divide by.
    EXPECT_EQ(horizon.Map(5, -100), Point(-Transform::kOutside, -Transform::kOutside));
    // Here the depth is about 0.000001 and x would be near 1e11, which is cut to the limit.
    EXPECT_EQ(horizon.Map(1e5, -99.9999).x, Transform::kOutside);
    EXPECT_FALSE(Transform({1, 2, 3, 2, 4, 6, 0, 0, 1}).Inverse());
}

TEST(LineFit, SteepLinesFitAsWellAsFlatOnes) {
    for (const Point& direction : {Point(1, 0), Point(0.6, 0.8), Point(0, 1), Point(0.6, -0.8)}) {
        LineFit fit;
        const Point across(-direction.y, direction.x), far(100000, 50000);
        // Points zigzag by 0.3 around a line far from the origin, where rounding would show.
        // Eleven lie on one side and ten on the other, so the centre is off by 0.3 / 21, about
        // 0.014, within the 0.02 allowed below.
        for (int i = -10; i <= 10; ++i) fit.Add(far + direction * i + across * (i % 2 == 0 ? 0.3 : -0.3));
        // The fitted direction may point either way along the line, hence the absolute value.
        EXPECT_NEAR(std::abs(Cross(fit.GetDirection(), direction)), 0, 0.01);
        EXPECT_LT(std::abs(Cross(fit.GetCentre() - far, direction)), 0.02);
    }
}

}  // namespace
}  // namespace orvane
