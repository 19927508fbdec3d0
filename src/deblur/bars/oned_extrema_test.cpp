/*
 * Feeds short hand-written profiles to the two searches and compares the positions they report.
 * The first test covers the swing limits and the closing valley, the second what pruning removes.
 */
#include <gtest/gtest.h>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

using Positions = std::vector<int>;

TEST(FindPeaksAndValleys, ReportsTurnsOfSufficientSwing) {
    struct Case {
        const char* name;
        std::vector<double> values;
        ExtremumSearch search;
        Positions peaks, valleys;
    };
    // In the strong case the last peak is at 5 of 7 samples. The search for the closing valley
    // stops before the final sample, so it sees only the peak itself, and 5 appears in both lists.
    // In the last case a valley of 5 isn't below the ceiling of 0; with no valley accepted, none
    // is added at the end either.
    for (const Case& c : std::vector<Case>{
             {"too short", {0, 90}, {.minSwing = 4}, {}, {}},
             {"ramp", {0, 10, 20, 30, 40, 50}, {.minSwing = 4}, {}, {}},
             {"two bars", {0, 5, 40, 80, 40, 5, 5, 40, 80, 40, 5, 0}, {.minSwing = 4}, {3, 8}, {6, 10}},
             {"weak swing over one sample", {0, 28, 0, 0, 0}, {.minSwing = 4}, {}, {}},
             {"strong swing over one sample", {0, 30, 0, 0, 0, 30, 0}, {.minSwing = 4}, {1, 5}, {4, 5}},
             {"valleys above zero don't count",
              {0, 10, 50, 10, 5, 10, 50, 10, 5, 0},
              {.minSwing = 4, .peakFloor = 0, .valleyCeiling = 0},
              {2},
              {}},
         }) {
        Positions peaks, valleys;
        OneD_Debluring::FindPeaksAndValleys(c.values.data(), static_cast<int>(c.values.size()), c.search, peaks,
                                            valleys);
        EXPECT_EQ(peaks, c.peaks) << c.name;
        EXPECT_EQ(valleys, c.valleys) << c.name;
    }
}

TEST(FindProfileExtrema, PruningDropsRipples) {
    //                                  bar             ripple          bar
    const std::vector<double> profile{9, 80, 190, 80, 10, 9, 15, 20, 14, 9, 80, 190, 80, 9, 9, 9};
    Positions peaks, valleys;
    OneD_Debluring::FindProfileExtrema(profile.data(), static_cast<int>(profile.size()), peaks, valleys, false, 2);
    EXPECT_EQ(peaks, (Positions{2, 7, 11}));
    OneD_Debluring::FindProfileExtrema(profile.data(), static_cast<int>(profile.size()), peaks, valleys, true, 2);
    EXPECT_EQ(peaks, (Positions{2, 11}));
    // Without the ripple the valleys on both sides of it stand next to each other, and only one of
    // them is kept.
    EXPECT_EQ(valleys.size(), 2u);
}

}  // namespace
}  // namespace orvane::lvx
