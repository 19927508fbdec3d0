/*
 * Checks the rules for following a code past its zone, on drawn bars to the right of a zone, and
 * where a line leaves the image. The fixture draws runs of paper and ink from the edge on and
 * makes a context, whose first three lines cross the picture at heights 20, 30 and 40. The bars
 * have to be drawn before the context is made, while the module size may be set later, as the
 * context refers to the area.
 */
#include "main/lvx_barcodezoneformatdetection/edges/extension_rules.h"

#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// In the slanted case the line goes 10 right for every 20 down, so the 49 rows to the bottom take
// it from 100 to 124. Over the corner it would meet the top outside the picture, so the left
// border ends it.
TEST(ExtensionContext, LinesLeaveTheImageOnTheAskedSide) {
    constexpr int kWidth = 200, kHeight = 100;
    struct Case {
        const char* name;
        OVPoint_<int> point, opposite;
        uint32_t side;
        OVPoint_<int> expected;
    };
    for (const Case& c : std::vector<Case>{
             {"up", {100, 40}, {100, 80}, 0, {100, 0}},
             {"down, slanted", {100, 50}, {90, 30}, 1, {124, 99}},
             {"over the corner", {10, 60}, {40, 80}, 0, {0, 54}},
             {"to the right", {150, 50}, {50, 50}, 3, {199, 50}},
             {"along the border", {50, 50}, {80, 50}, 0, {0, 50}},
             {"no direction", {50, 50}, {50, 50}, 0, {-1, -1}},
         }) {
        EXPECT_EQ(ExtendToImageBorder(c.point, c.opposite, c.side, kWidth, kHeight), c.expected) << c.name;
    }
}

// Bars beyond the right edge of a zone.
class ExtensionDistance : public ::testing::Test {
protected:
    static constexpr int kWidth = 400, kHeight = 60, kEdge = 50, kMaxGap = 10, kUnit = 8;

    void DrawRuns(const std::vector<int>& runs, int top, int bottom) {  // the first one is light
        // The edge's own pixel is light and comes first on the line, so expected distances are one
        // more than the sum of the runs: 4, 6, 5, 7 end at 23.
        int x = kEdge + 1;
        for (size_t i = 0; i < runs.size(); x += runs[i++]) {
            if (i % 2 == 1) mInk(cv::Rect(x, top, runs[i], bottom - top)).setTo(255);
        }
    }
    // The context keeps references to mArea and to the image held by mImage, so it serves until
    // the next call replaces that image.
    std::unique_ptr<ExtensionContext> MakeContext(uint32_t groups) {
        mImage = BinaryImage(mInk);
        mArea.SetVertices({{{10, 10}, {kEdge, 10}, {kEdge, 50}, {10, 50}}});
        mArea.formats.groups = groups;
        return std::make_unique<ExtensionContext>(mArea, 1, mArea.GetEdges(), *mImage, 3, kMaxGap, kUnit);
    }

    cv::Mat mInk = cv::Mat::zeros(kHeight, kWidth, CV_8U);
    OVRef<OVMatrix> mImage;
    LVX_CodeArea mArea{kWidth, kHeight};
};

// With a gap of 10, paper of 5 and ink of 30 exceed 25 together, so the code ends before that
// paper, at 11. Ink of 80 is above 60 and reaches the same end through the other lines.
TEST_F(ExtensionDistance, ACodeEndsAtAWideGap) {
    struct Case {
        const char* name;
        std::vector<int> runs;
        int distance;
    };
    for (const Case& c : std::vector<Case>{
             {"gap", {4, 6, 5, 7, 15, 80}, 23},
             {"block of ink", {4, 6, 5, 30}, 11},
             {"large block of ink", {4, 6, 5, 80}, 11},
             {"specks in the gap don't fill it", {4, 6, 5, 7, 5, 1, 9, 30}, 23},
             {"nothing", {}, 1},
         }) {
        mInk.setTo(0);
        DrawRuns(c.runs, 0, kHeight);
        const auto context = MakeContext(BFG_DATAMATRIX);
        // A fifth of 6 truncates to 1, so the single pixel of ink is a speck and 5, 1, 9 become
        // one gap of 15.
        mArea.moduleSize = 6;
        // Qualified, because the bare name means the fixture here.
        const lvx::ExtensionDistance found = extendDisBeforeLargeInterval(*context);
        EXPECT_NEAR(found.distance, c.distance, 1) << c.name;
        EXPECT_TRUE(found.isAgreed) << c.name;
    }
}

// The lines end at 44, 44 and 66. The second distance is taken because the shortest line shows
// just paper from there on.
TEST_F(ExtensionDistance, LinesAgreeOrAreChecked) {
    const std::vector<int> bars = {4, 6, 5, 7, 5, 6, 4, 6};
    DrawRuns(bars, 0, kHeight);
    DrawRuns({4, 6, 5, 7, 5, 6, 4, 6, 5, 6, 5, 6}, 35, kHeight);  // the lowest line runs on
    const auto context = MakeContext(BFG_LINEAR);
    const lvx::ExtensionDistance found = extendDisBeforeLargeInterval(*context);
    EXPECT_FALSE(found.isAgreed);
    EXPECT_EQ(found.byLength.front(), 2);
    EXPECT_NEAR(found.distance, 44, 1);
    EXPECT_TRUE(CheckExtensionOnIntermediateLines(*context, 0, 1, 44));
    // The lines between end at 44, which is less than half of 120.
    EXPECT_FALSE(CheckExtensionOnIntermediateLines(*context, 0, 1, 120));
}

// Paper of 9 is at least kUnit but within kMaxGap, so it is a place to cut back to, at 1 + 4 + 6 =
// 11. Like bars on every line keep the end at 46; with other bars on the middle line and none on
// the lowest it falls back to 11.
TEST_F(ExtensionDistance, BarsBehindAGapNeedAnotherLine) {
    const std::vector<int> beginning = {4, 6, 9, 5, 3, 9, 4, 5}, other = {4, 6, 9, 2, 2, 2, 2, 12};
    DrawRuns(beginning, 0, kHeight);
    EXPECT_NEAR(extendDisBeforeLargeInterval(*MakeContext(BFG_LINEAR)).distance, 46, 1);
    mInk.setTo(0);
    DrawRuns(beginning, 0, 25);
    DrawRuns(other, 25, 35);
    EXPECT_NEAR(extendDisBeforeLargeInterval(*MakeContext(BFG_LINEAR)).distance, 11, 1);
}

TEST_F(ExtensionDistance, OnlyPaperOrASpeckIsAClearEnd) {
    DrawRuns({30, 3, 200}, 0, kHeight);
    const auto context = MakeContext(BFG_LINEAR);
    ASSERT_TRUE(context->BuildExtensionLines({1}));
    const OV_BinaryImageProbeLine& line = context->lines[1].outward;
    EXPECT_TRUE(IsExtensionEndClear(*context, line, 10000));
    EXPECT_FALSE(IsExtensionEndClear(*context, line, -1));
    // The walk stops after 11 pixels of paper, well before the bar at 31.
    EXPECT_TRUE(IsExtensionEndClear(*context, line, 5));
    EXPECT_TRUE(IsExtensionEndClear(*context, line, 40));
    EXPECT_FALSE(context->BuildExtensionLines({1}));  // nothing new
}

TEST_F(ExtensionDistance, AnotherCodeIsNoClearEndButATextureIs) {
    DrawRuns(std::vector<int>(60, 3), 0, kHeight);
    const auto context = MakeContext(BFG_LINEAR);
    ASSERT_TRUE(context->BuildExtensionLines({1}));
    for (float moduleSize : {1.0f, 6.0f}) {
        mArea.moduleSize = moduleSize;
        // Runs of 3 pixels are finer than two modules of 6, but not than two modules of 1.
        EXPECT_EQ(IsExtensionEndClear(*context, context->lines[1].outward, 20), moduleSize > 3) << moduleSize;
    }
}

// The tolerance is 4 in both cases. In the first, 80 comes right behind a group and is passed
// over; in the second, 100 and 90 stand alone and -1 ends the list.
TEST_F(ExtensionDistance, NeighboursInLengthFormGroups) {
    const auto context = MakeContext(BFG_LINEAR);
    struct Case {
        std::array<int, 5> distances;
        std::vector<std::pair<int, int>> groups;
    };
    for (const Case& c : {Case{{100, 99, 80, 79, 78}, {{0, 1}, {3, 4}}}, Case{{100, 90, 80, 79, -1}, {{2, 3}}}}) {
        for (int i = 0; i < 5; ++i) context->lines[i].info.distance = c.distances[i];
        EXPECT_EQ(GroupConsistentLines(*context, {0, 1, 2, 3, 4}), c.groups);
    }
}

}  // namespace
}  // namespace orvane::lvx
