/*
 * Checks the profile search, the choice of periodic positions, the means over parts of a list and
 * the turning of a code to upright, on inputs small enough to trace by hand. Expected values
 * include the rounding of the tested functions, so a change in how sums are cut or ties are
 * settled shows up here.
 */
#include "dpm/standardizer_helpers.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "dpm/mark_statistics.h"
#include "dpm/upright_transform.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using Positions = std::vector<int>;

TEST(ProfileExtremes, KeepsWhatStandsOut) {
    struct Case {
        const char* name;
        std::vector<double> profile;
        Positions peaks, valleys;
    };
    for (const Case& c : std::vector<Case>{
             {"too short", {0, 9}, {}, {}},
             {"rising", {0, 10, 20, 30, 40}, {}, {}},
             {"alternating", {0, 100, 0, 100, 0}, {1, 3}, {2}},
             {"plateaus", {0, 50, 50, 50, 0, 0, 50}, {3}, {5}},
             {"ripples on a slope", {0, 30, 28, 60, 90, 40}, {4}, {}},
         }) {
        // At a separation of 1 neighbouring samples suffice, so the contrast of 20 alone decides.
        const ProfileExtremes found = FindProfilePeaksAndValleys(c.profile, 20, 1);
        EXPECT_EQ(found.peaks, c.peaks) << c.name;
        EXPECT_EQ(found.valleys, c.valleys) << c.name;
    }
}

TEST(PeriodicPositions, AreWholePeriodsApart) {
    EXPECT_EQ(SelectPeriodicPositions({0, 10, 21, 35}, 0, 10), (Positions{0, 10, 21}));
    // The seed 10 comes first; 4 is too near to the 0 chosen before it, and 29 is 19 away, one
    // short of two periods.
    EXPECT_EQ(SelectPeriodicPositions({0, 4, 10, 29}, 2, 10), (Positions{10, 0, 29}));
    EXPECT_EQ(SelectPeriodicPositions({3, 4}, 1, 0), (Positions{4}));  // no period
}

// Limits all over this folder were measured with these sums.
TEST(MarkStatistics, LosesFractionsWhileAdding) {
    EXPECT_EQ(CalcLeadingPartMean(std::vector<float>{1.9f, 1.9f}), 1.0f);
    EXPECT_EQ(CalcLeadingPartMean(Positions{1, 2, 3, 4, 5}, 0.5f), 1.5f);
    EXPECT_EQ(CalcLeadingPartMean(Positions{}), -1.0f);
    EXPECT_EQ(FindMaxValueIndex({2.7, 2.5}), 1);
    std::vector<int> few = {5, 1}, many = {5, 1, 3};
    ExtremeMeans means{7, 8};
    CalcExtremePartMeans(few, 0.5f, means);
    // Still the preset value, so this call wrote no low mean.
    EXPECT_EQ(means.low, 7);
    CalcExtremePartMeans(many, 2, means);
    // (1 + 3) / 2, and below (3 + 5) / 2: the middle value counts in both.
    EXPECT_EQ(means.low, 2);
    EXPECT_EQ(means.high, 4);
}

// The corner between the two edges comes to the top left, whichever it is and however the code lies.
TEST(UprightTransform, BringsTheCornerToTheTopLeft) {
    // A tilted square: each side runs 80 and 60 pixels along the axes and is therefore 100 long,
    // the distance expected below.
    const OVQuadPoints code = {OVPoint_<int>(100, 40), OVPoint_<int>(180, 100), OVPoint_<int>(120, 180),
                               OVPoint_<int>(40, 120)};
    for (int corner = 0; corner < 4; ++corner) {
        // The edges that meet at the corner; for corner 0 these are 3 and 0.
        const auto transform = ComputeUprightQuadTransform(code, {(corner + 3) & 3, corner});
        const OVQuadPoints upright = OVTransform::CalOperatePts(code, transform.get());
        const OVPoint_<int>&first = upright[corner], &next = upright[(corner + 1) & 3],
              &last = upright[(corner + 3) & 3];
        EXPECT_GE(std::min(first.x, first.y), 5);
        EXPECT_NEAR(next.x - first.x, 100, 2);
        EXPECT_NEAR(next.y, first.y, 1);
        EXPECT_NEAR(last.x, first.x, 1);
        EXPECT_NEAR(last.y - first.y, 100, 2);
    }
}

}  // namespace
}  // namespace orvane::lvx
