/*
 * Checks the width and line helpers with small inputs whose results can be worked out by hand. The
 * finder cases use 9 pixels a module, the estimate cases go through ProbeGrayProfile with plain
 * widths, and the line cases draw one row of ink into a small image.
 */
#include "oned/rows/run_profile_helpers.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

// The six finders of GS1 DataBar Expanded, widths in modules.
constexpr int kExpandedFinders[6][5] = {{1, 8, 4, 1, 1}, {3, 6, 4, 1, 1}, {3, 4, 6, 1, 1},
                                        {3, 2, 8, 1, 1}, {2, 6, 5, 1, 1}, {2, 2, 9, 1, 1}};

// 27, 54, 36, 9, 9 is row 1 of the table, 3, 6, 4, 1, 1, so the index is 2 or 3 depending on
// evenIndex. In the spread case each bar is 3 pixels wider and each space 3 narrower, which leaves
// the sums of neighbours as they were. Even bars have a ratio of 1 and score 20 both ways, too
// little for either direction.
TEST(DataBarFinder, ReadsBothDirections) {
    struct Case {
        const char* name;
        int widths[5];
        bool evenIndex, found, reversed;
        int index;
    };
    for (const Case& c : {
             Case{"forward", {27, 54, 36, 9, 9}, true, true, false, 2},
             Case{"forward where only reversed ones may stand", {27, 54, 36, 9, 9}, false, true, false, 3},
             Case{"backward", {9, 9, 36, 54, 27}, false, true, true, 3},
             Case{"spread ink", {30, 51, 39, 6, 12}, true, true, false, 2},
             Case{"even bars", {27, 27, 27, 27, 27}, true, false, false, 0},
         }) {
        OnedPattern pattern;
        bool reversed = false;
        EXPECT_EQ(DataBarEdgeHelper(kExpandedFinders, 6, 9, c.widths, pattern, c.evenIndex, reversed, false), c.found)
            << c.name;
        // Without a match neither the index nor the scores mean anything.
        if (!c.found) continue;
        EXPECT_EQ(reversed, c.reversed) << c.name;
        EXPECT_EQ(pattern.mAuxValue, c.index) << c.name;
        EXPECT_GE(pattern.mMatchScore, 40) << c.name;
        EXPECT_LE(pattern.mScore, 100) << c.name;
    }
}

TEST(DataBarFinder, ToleranceKeepsTheWeightOfTheElementBefore) {
    int tolerance = 0, weight = 0;
    GetFormatModuleThreshold(1, 9, &tolerance, &weight);
    // 7 tenths of 9 pixels, rounded down, are 6.
    EXPECT_EQ(std::make_pair(tolerance, weight), std::make_pair(6, 5));
    GetFormatModuleThreshold(4, 9, &tolerance, &weight);
    EXPECT_EQ(std::make_pair(tolerance, weight), std::make_pair(9, 5));
}

TEST(RunWidthEstimate, ScoresHowWellRunsKeepToOneWidth) {
    struct Case {
        const char* name;
        std::vector<int> widths;
        int minCount;
        bool smallCount;
        int score;
        float width;
        int first, last;
    };
    // In the second case the 20 makes up 20 of 56 pixels, more than 0.3, so the score is 0 though
    // the width and the stretch are found. In the fourth, runs 3 to 8 and 10 to 15 are equally
    // long, and the later ones are expected.
    for (const Case& c : {
             Case{"one wider run", {4, 4, 4, 4, 4, 4, 4, 4, 4, 6}, 1, false, 91, 4.2f, 0, 8},
             Case{"one very wide run", {4, 4, 4, 4, 4, 4, 4, 4, 4, 20}, 1, false, 0, 4, 0, 8},
             Case{"few runs count less", {5, 5, 5, 5, 5}, 1, true, 25, 5, 0, 4},
             Case{"later stretch of the same length",
                  {5, 5, 30, 5, 5, 5, 5, 5, 5, 30, 5, 5, 5, 5, 5, 5},
                  1,
                  false,
                  0,
                  5,
                  10,
                  15},
             Case{"too few runs", {5, 5}, 3, false, 0, 0, -1, -1},
             Case{"no width at all", {0, 0, 0}, 1, false, 0, 0, -1, -1},
         }) {
        RunWidthSource source;
        source.widths = &c.widths;
        RunWidthEstimate estimate;
        // Three bins can't hold widths of 4 and more, so these cases fall back on the source's own
        // histogram.
        std::vector<int> tooSmall(3);
        ProbeGrayProfile(source, estimate, -1, -1, 0, c.minCount, c.smallCount, &tooSmall);
        EXPECT_EQ(estimate.score, c.score) << c.name;
        EXPECT_FLOAT_EQ(estimate.regularWidth, c.width) << c.name;
        EXPECT_EQ(estimate.first, c.first) << c.name;
        EXPECT_EQ(estimate.last, c.last) << c.name;
    }
}

TEST(InkShare, CountsOnlyForLinesThatAreMostlyInk) {
    EXPECT_EQ(EdgeProfileHelper({10, 1, 10, 1}, false), 0);
    EXPECT_EQ(EdgeProfileHelper({10, 1, 10, 1}, true), 91);
    EXPECT_EQ(EdgeProfileHelper({3, 5, 2}, false), 50);
    EXPECT_EQ(EdgeProfileHelper({}, true), 0);
}

TEST(LineBand, TakesTheBestOfItsLinesInTheImage) {
    OVMatrix image(20, 20, OVMatrix::k8U);
    for (int x = 0; x < 20; ++x) image.ptr(8)[x] = 255;
    const OV_LineSegmentEnhanced line({0, 10}, {19, 10}), edge({0, 0}, {19, 0});
    EXPECT_FLOAT_EQ(SampleAlongLineBand(image, line, -1, 0, 2), 0);
    // With a step of 2 the band around row 10 reaches the ink in row 8.
    EXPECT_FLOAT_EQ(SampleAlongLineBand(image, line, -1, 1, 2), 1);
    // One line of this band lies above the image and is skipped; the others still count.
    EXPECT_FLOAT_EQ(SampleAlongLineBand(image, edge, 0, 1, 2), 1);
    EXPECT_FLOAT_EQ(SampleAlongLineBand(image, {{0, 30}, {19, 30}}, 0, 1, 2), 0);
}

}  // namespace
}  // namespace orvane::lvx
