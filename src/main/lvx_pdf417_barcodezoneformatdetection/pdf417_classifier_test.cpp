/*
 * Checks pattern matching and zone classification on images made in memory. The first test draws a
 * single pixel row from run lengths and hands it straight to the two matchers. The others draw
 * whole symbols and pass them through Classify, which runs the classifier's two steps in order;
 * the checks then read what was written into the zone's area.
 */
#include "main/lvx_pdf417_barcodezoneformatdetection/pdf417_classifier.h"

#include <gtest/gtest.h>

#include "main/lvx_pdf417_barcodezoneformatdetection/pdf417_pattern_match.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(PDF417Patterns, AreFoundOnOneLine) {
    struct Case {
        const char* name;
        std::vector<int> runs;  // pixels, a bar first
        bool isStart, isStop;
        bool isSplit = false;
    };
    // The plain start adds up to 34 pixels, which over 17 modules gives 2 pixels a module. In the
    // second case the 12 pixel bar costs points instead of earning them, so the line scores 70
    // where 90 are needed.
    for (const Case& c : std::vector<Case>{
             {"start", {16, 2, 2, 2, 2, 2, 2, 6}, true, false},
             {"start with a fat bar", {24, 3, 3, 3, 12, 3, 3, 9}, false, false},
             {"start with a broken bar", {10, 1, 5, 2, 2, 2, 2, 2, 2, 6, 2}, true, false, true},
             {"start, one run short", {16, 2, 2, 2, 2, 2, 2}, false, false},
             {"start with a closed space", {16, 2, 2, 2, 6, 6}, true, false},
             {"start that lost a narrow bar", {16, 7, 2, 1, 2, 6}, true, false},
             {"wide bar before other elements", {32, 8, 8, 4, 4, 12}, false, false},
             {"start behind the examined runs", {4, 4, 4, 4, 4, 4, 4, 4, 4, 4, 16, 2, 2, 2, 2, 2, 2, 6}, false, false},
             {"stop from its end", {3, 6, 3, 3, 3, 9, 3, 3, 21}, false, true},
             {"stop with a narrow gap", {3, 6, 3, 3, 3, 4, 3, 3, 21}, false, false},
         }) {
        std::string row;
        // Even indices are bars, so the first bar begins at column 0, as the barStart check below
        // expects.
        for (size_t i = 0; i < c.runs.size(); ++i) row.append(c.runs[i], i % 2 == 0 ? '#' : '.');
        const OVRef<OVMatrix> image = BinaryImage(std::vector<std::string>{row});
        const OV_BinaryImageProbeLine line({image.get(), OV_LineSegment({0, 0}, {image->GetCols() - 1, 0})}, 0);
        std::vector<PDF417PatternCandidate> starts, stops;
        MatchStartPattern(line, 0, false, nullptr, starts);
        MatchStopPattern(line, 0, false, stops);
        EXPECT_EQ(!starts.empty(), c.isStart) << c.name;
        EXPECT_EQ(!stops.empty(), c.isStop) << c.name;
        // A line without a start has no starts[0] to look at.
        if (!c.isStart) continue;
        // Whole bars are matched before broken ones, so an unbroken bar comes first even though
        // the split matcher reports it as well.
        EXPECT_EQ(starts[0].splitBar, c.isSplit) << c.name;
        EXPECT_EQ(starts[0].barStart, 0) << c.name;
        EXPECT_EQ(starts[0].barEnd, 16) << c.name;
        EXPECT_EQ(starts[0].moduleSize, 2) << c.name;
    }
}

bool Classify(const SymbolZone& zone) {
    PDF417Classifier classifier(zone.image.get(), *zone.area);
    classifier.ComputeFeatures();
    return classifier.UpdateCodeArea(*zone.area);
}

TEST(PDF417Classifier, TellsWhichWayTheRowsRun) {
    constexpr int kModule = 3;
    std::mt19937 random(TestSeed(3));
    const DrawnSymbol symbol = DrawSymbol({"55", "PDF417 from both sides, and from above", {}});
    Look look;
    look.modulePixels = kModule;
    // The picture stays the same and the zone's corners are numbered from a different one each
    // time, so the expected points don't depend on the turn.
    for (int firstCorner = 0; firstCorner < 4; ++firstCorner) {
        const SymbolPicture picture = MakePicture(symbol, look, random);
        const SymbolZone zone(picture, BFG_PDF417 | BFG_LINEAR | BFG_DATABAR | BFG_QR, firstCorner);
        ASSERT_TRUE(Classify(zone));
        EXPECT_EQ(zone.area->formats.groups, BFG_PDF417) << firstCorner;
        EXPECT_EQ(zone.area->formats.confirmedGroups, BFG_PDF417) << firstCorner;
        EXPECT_EQ(zone.area->directionState, firstCorner % 2 == 0 ? RD_ALONG_FIRST_EDGE : RD_ALONG_SECOND_EDGE);
        EXPECT_NEAR(zone.area->moduleSize, kModule, 0.2);

        const PDF417PatternInfo& info = zone.area->pdf417;
        EXPECT_TRUE(info.startFound && info.stopFound) << firstCorner;
        // In turns 1 and 2 the edge that the rows follow points from the stop pattern to the start
        // pattern.
        EXPECT_EQ(info.reversed, firstCorner == 1 || firstCorner == 2) << firstCorner;
        EXPECT_NEAR(info.startPatternPoints[0].x, picture.corners[0].x, 1) << firstCorner;
        // A start pattern is 17 modules wide, here 51 pixels.
        EXPECT_NEAR(info.startPatternPoints[1].x, picture.corners[0].x + 17 * kModule, 2) << firstCorner;
        EXPECT_NEAR(info.stopPatternPoints[0].x, picture.corners[1].x, 2) << firstCorner;
        EXPECT_LE(info.minCodewordWidth, 17 * kModule + 1);
        EXPECT_GE(info.maxCodewordWidth, 17 * kModule - 1);
    }
}

TEST(PDF417Classifier, KeepsTheGroupOnlyWhereLinesWereShort) {
    std::mt19937 random(TestSeed(3));
    struct Case {
        LinearClassificationState linearState;
        int runCount;
        bool isKept;
    };
    // A linear symbol is no PDF417 in all three cases. The group survives just where the linear
    // classifier suspected a matrix code and its lines had few runs, 4 and not 11.
    for (const Case& c : std::vector<Case>{
             {LCS_NOT_CLASSIFIED, 4, false}, {LCS_MAY_BE_MATRIX_CODE, 4, true}, {LCS_MAY_BE_MATRIX_CODE, 11, false}}) {
        const SymbolZone zone(MakePicture(DrawSymbol({"8", "LINEAR", {}}), {}, random), BFG_PDF417 | BFG_LINEAR);
        zone.area->linearClassificationState = c.linearState;
        zone.area->linearRunCount = c.runCount;
        EXPECT_FALSE(Classify(zone));
        EXPECT_EQ(zone.area->formats.HasAnyFormat(BFG_PDF417), c.isKept) << c.linearState << ' ' << c.runCount;
        EXPECT_TRUE(zone.area->formats.HasAnyFormat(BFG_LINEAR));
    }
}

}  // namespace
}  // namespace orvane::lvx
