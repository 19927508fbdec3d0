/*
 * Checks how numbers are rounded and cut to int, and that a rectangle's centre is right after
 * copying.
 */
#include "platform/base/mathutils.h"

#include <gtest/gtest.h>

#include "platform/base/ovrect.h"

namespace orvane {
namespace {

TEST(MathUtils, RoundsAwayFromZeroAndStaysInRange) {
    EXPECT_EQ(MathUtils::round(2.5f), 3);
    EXPECT_EQ(MathUtils::round(-2.5f), -3);
    // The largest float below one half: adding 0.5f and cutting off would give 1.
    EXPECT_EQ(MathUtils::round(0.49999997f), 0);
    EXPECT_EQ(MathUtils::round(1e20f), 2147483647);
    EXPECT_EQ(MathUtils::round(std::nanf("")), 0);
    EXPECT_EQ(MathUtils::truncate(-7.9), -7);
    EXPECT_EQ(MathUtils::truncate(3.4e38), 2147483647);
    EXPECT_EQ(MathUtils::truncate(-3.4e38), -2147483647 - 1);
}

TEST(Rect, CentreFollowsCopies) {
    OVRect_<int> rect(5, 7, 1, 1);
    EXPECT_EQ(rect.centre, OVPoint_<int>(5, 7));
    // Written straight to the field, so the copy and the assignment must work out the centre anew:
    // columns 5 to 9 have their centre at 7.
    rect.width = 5;
    EXPECT_EQ(OVRect_<int>(rect).centre, OVPoint_<int>(7, 7));
    OVRect_<int> assigned;
    assigned = rect;
    EXPECT_EQ(assigned.centre, OVPoint_<int>(7, 7));
}

}  // namespace
}  // namespace orvane
