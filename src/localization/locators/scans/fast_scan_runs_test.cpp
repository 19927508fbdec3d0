/*
 * Feeds hand-made runs to the block test, the span search, the matching between lines and the
 * width measures. One helper lays widths side by side with alternating colours, so each expected
 * index or column can be worked out from the widths alone.
 */
#include "localization/locators/scans/fast_scan_runs.h"

#include <gtest/gtest.h>

#include <vector>

#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// A bar first, side by side from x on.
RunList MakeRuns(const std::vector<int>& lengths, int x = 0, int y = 0) {
    RunList runs;
    for (int length : lengths) {
        SegmentInfo& run = runs.emplace_back();
        run.index = static_cast<int>(runs.size()) - 1;
        run.length = length;
        run.colour = run.index % 2 == 0 ? kInk : kPaper;
        run.startX = x;
        // The end is the last pixel of the run itself, so neighbours share no pixel.
        run.endX = x + length - 1;
        run.startY = run.endY = y;
        x += length;
    }
    return runs;
}

TEST(FastScanRuns, BlocksOfACodeHaveWidthsOfACode) {
    struct Case {
        const char* name;
        std::vector<int> lengths;
        bool isBlock;
    };
    // The last case has no run with too large a share, as 0.42 * 124 = 52 is more than 30. It
    // fails because 30 is more than 20 times the narrowest run.
    for (const Case& c : std::vector<Case>{
             {"modules of one to four", {3, 3, 6, 9, 3, 12, 3, 3}, true},
             {"a quiet zone", {3, 3, 3, 3, 3, 3, 3, 40}, false},
             {"a wide element between characters", {2, 2, 2, 18, 7, 2, 2, 2}, true},
             {"specks in solid ink", {30, 1, 30, 1, 30, 1, 30, 1}, false},
         }) {
        EXPECT_EQ(IsBarBlock(MakeRuns(c.lengths), 0), c.isBlock) << c.name;
    }
}

TEST(FastScanRuns, SpanReachesFromTheFirstBarToTheLast) {
    std::vector<int> lengths{5, 90};
    for (int i = 0; i < 10; ++i) lengths.insert(lengths.end(), {3, 6, 9, 3});
    lengths.insert(lengths.end(), {3, 80, 4, 70, 4});
    const RunList runs = MakeRuns(lengths);
    const RunList span = FindBarcodeSpan(runs, 200);
    // The forty runs from the loop and the bar of 3 after them. They start at 5 + 90 = 95, so
    // column 40 lies in the space before the code.
    ASSERT_EQ(span.size(), 41u);
    EXPECT_EQ(span.front().startX, 95);
    EXPECT_EQ(span.back().length, 3);
    EXPECT_TRUE(FindBarcodeSpan(runs, 40).empty());
}

TEST(FastScanRuns, RunsAreFoundAlongLeaningBars) {
    const std::vector<int> lengths{3, 6, 9, 3, 12, 3, 6, 3, 3, 9, 3, 6, 12, 3, 3, 6};
    constexpr float kSlope = 0.5f;
    const RunList line = MakeRuns(lengths, 100, 40), other = MakeRuns(lengths, 110, 20);  // 20 rows up, 10 to the right
    for (int first : {0, 3, 8}) EXPECT_EQ(MatchRunBlock(other, line, first, kSlope), first);
    // Eight runs from 9 on would need 17, and the line has 16.
    EXPECT_EQ(MatchRunBlock(other, line, 9, kSlope), -1);
    // Leaning the wrong way, the block is expected at 90, left of where the other line starts at
    // 110.
    EXPECT_EQ(MatchRunBlock(other, line, 0, -kSlope), -1);
    for (int run : {0, 7, 15}) EXPECT_EQ(MatchRunOnLine(other, line, run, kSlope, 3, false), run);
    EXPECT_EQ(MatchRunOnLine({}, line, 0, kSlope, 3, false), -1);
}

TEST(FastScanRuns, SpecksDontHideTheProfile) {
    const std::vector<int> clean{9, 3, 6, 3, 9, 6, 3, 9, 3, 6, 3, 9, 6, 3, 9, 3};
    std::vector<int> torn = clean;
    // With the two widths inserted next, 2 + 1 + 3 add up to the 6 that stood here, so joining the
    // speck restores the space.
    torn[5] = 2;  // a bar a pixel wide lies in the space
    torn.insert(torn.begin() + 6, {1, 3});
    // Drops the last two widths, as profiles of different size would score 0 for their count
    // alone.
    torn.resize(clean.size());
    EXPECT_FLOAT_EQ(CalcRunProfileSimilarity(clean, clean, false), 1);
    EXPECT_GT(CalcMergedProfileSimilarity(clean, torn, true), CalcRunProfileSimilarity(clean, torn, true) + 0.2f);
    EXPECT_EQ(CalcMergedProfileSimilarity(clean, clean, true), 0);
}

TEST(FastScanRuns, AgreementForgivesAPixelOnlyBetweenNarrowWidths) {
    EXPECT_FLOAT_EQ(CalcWidthAgreement({3, 4, 3}), 100);
    EXPECT_FLOAT_EQ(CalcWidthAgreement({9, 12, 10}), 90);
    // Deviations of 49, 0 and 49 average 32.67, which is 0.653 of the median 50.
    EXPECT_FLOAT_EQ(CalcWidthAgreement({1, 50, 99}), 34.6666667f);
}

}  // namespace
}  // namespace orvane::lvx
