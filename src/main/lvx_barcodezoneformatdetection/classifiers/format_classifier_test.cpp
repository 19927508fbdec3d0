/*
 * Tests the narrowing of format groups on drawn symbols, on bare outlines and on random images,
 * and also two helpers for runs and strokes. The zone tests go through Classify, which enables all
 * barcode formats and passes no task setting; the groups that a zone starts with then decide which
 * classifiers run. The case tables carry names that are printed on failure.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "oned/rows/narrow_runs.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Zones of the symbol test start with these three, so the linear, PDF417 and DataBar classifiers
// stay out of it.
constexpr uint32_t kMatrixGroups = BFG_DATAMATRIX | BFG_AZTEC | BFG_QR;

// No caller object has to be held, since the image and the area outlive the call.
void Classify(const OVMatrix& image, LVX_CodeArea& area) {
    BarcodeFormatClassifier(&image, &area, ~uint64_t(0), nullptr).Classify({}, BarcodeFormatContainer(0xFFF));
}

TEST(FormatClassifier, MatrixCodesKeepTheirGroupAlone) {
    std::mt19937 random(TestSeed(1));
    struct Case {
        const char* name;
        SymbolRequest request;
        uint32_t group;
    };
    for (const Case& c : std::vector<Case>{
             {"square DataMatrix", {"71", "ORVANE DATA 123", {}}, BFG_DATAMATRIX},
             {"rectangular DataMatrix", {"71", "ORVANE DATA 123", {"--vers=28"}}, BFG_DATAMATRIX},
             {"compact Aztec", {"92", "ORVANE", {}}, BFG_AZTEC},
             {"full-range Aztec", {"92", "ORVANE AZTEC 0123456789", {"--vers=8"}}, BFG_AZTEC},
             {"QR", {"58", "ORVANE QR 12345", {}}, BFG_QR},
             {"large QR", {"58", "ORVANE QR 12345", {"--vers=7"}}, BFG_QR},
         }) {
        const DrawnSymbol symbol = DrawSymbol(c.request);
        // Without modules there is nothing to judge; stopping here shows the drawing's error
        // instead of a row of mismatches.
        ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
        for (double modulePixels : {3, 6, 12}) {
            for (double degrees : {0, 7, 30, 45, 90, 180}) {
                Look look;
                look.modulePixels = modulePixels;
                look.degrees = degrees;
                look.blurModules = 0.2;
                const SymbolZone zone(MakePicture(symbol, look, random), kMatrixGroups);
                Classify(*zone.image, *zone.area);
                // Equality checks both ways: the right group stays and the two others go.
                EXPECT_EQ(zone.area->formats.groups, c.group)
                    << c.name << ", " << modulePixels << " pixels a module, turned by " << degrees;
                EXPECT_GT(zone.area->formats.GetConfidence(c.group), 40) << c.name;
            }
        }
    }
}

TEST(FormatClassifier, OnlyOutlinesOfCodesAreJudged) {
    // None of these groups has a classifier.
    constexpr uint32_t kGroups = BFG_MAXICODE | BFG_POSTAL | BFG_DOTCODE;
    struct Case {
        const char* name;
        OVQuadPoints vertices;
        bool isOutline;
    };
    // The left edge is 40 pixels long and the limit is a ratio of 2, so a right edge of 80 passes
    // and one of 81 fails.
    for (const Case& c : {
             Case{"rectangle", {{{10, 10}, {90, 10}, {90, 40}, {10, 40}}}, true},
             Case{"right edge twice as long", {{{10, 30}, {90, 10}, {90, 90}, {10, 70}}}, true},
             Case{"right edge longer than that", {{{10, 30}, {90, 10}, {90, 91}, {10, 70}}}, false},
             Case{"a corner on the line of its neighbours", {{{10, 10}, {50, 10}, {90, 10}, {50, 60}}}, false},
             Case{"dented", {{{10, 10}, {90, 10}, {30, 30}, {10, 90}}}, false},
             Case{"crossed", {{{10, 10}, {90, 90}, {90, 10}, {10, 90}}}, false},
         }) {
        const OVMatrix image(100, 100, OVMatrix::k8U);
        LVX_CodeArea area(100, 100);
        area.SetVertices(c.vertices);
        // Nothing but the outline check can take these groups away, so what is left shows its
        // result alone.
        area.formats.groups = kGroups;
        Classify(image, area);
        EXPECT_EQ(area.formats.groups, c.isOutline ? kGroups : 0) << c.name;
    }
}

// Locators hand over zones that reach beyond the image, and records that don't belong to them.
TEST(FormatClassifier, AnyZoneOnAnyImageOnlyLosesGroups) {
    std::mt19937 random(TestSeed(9));
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    for (int round = 0; round < 300; ++round) {
        const int width = 1 + below(150), height = 1 + below(150), blockSize = 1 + below(8);
        // One block more than fits, so the picture comes out larger than asked for: width 10 in
        // blocks of 4 gives 3 blocks, or 12 pixels. That is why the area takes its size from the
        // picture.
        cv::Mat blocks(height / blockSize + 1, width / blockSize + 1, CV_8U), ink;
        for (uchar& value : cv::Mat_<uchar>(blocks)) value = random() % 2;
        cv::resize(blocks, ink, {}, blockSize, blockSize, cv::INTER_NEAREST);
        const auto image = BinaryImage(ink);

        LVX_CodeArea area(ink.cols, ink.rows);
        const int right = ink.cols - 1, bottom = ink.rows - 1;
        OVQuadPoints vertices = {{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
        // Corners move by -15 to 14 pixels, so zones can leave the image, and small ones can turn
        // into outlines that are refused.
        for (OVPoint_<int>& vertex : vertices) vertex = {vertex.x + below(30) - 15, vertex.y + below(30) - 15};
        area.SetVertices(vertices);
        area.formats.groups = 1 + below(0xFFF);
        area.moduleSize = static_cast<float>(below(12) - 1);
        area.localizationMode = round % 2 == 0 ? LM_LINES : LM_STATISTICS;
        // One of the records gets a score from -20 to 79 and a centre that may lie outside the
        // picture.
        FinderPatternRecord& finder = area.finderPatterns[below(4)];
        finder.score = below(100) - 20;
        finder.centreX = static_cast<float>(below(400) - 100);

        const uint32_t before = area.formats.groups;
        Classify(*image, area);
        // Groups may go, but a bit that wasn't there before fails the round.
        EXPECT_EQ(area.formats.groups & ~before, 0u) << round;
    }
}

TEST(NarrowRuns, JoinTheirNeighbours) {
    struct Case {
        const char* name;
        std::vector<int> lengths, joined;  // a bar first
        int narrow;
    };
    // Joining keeps the total length: 10, 1, 10 becomes 21. Three narrow runs in a row count as
    // two, as in 10 + 1 + 1 = 12 and 12 + 1 + 10 = 23. A narrow run without neighbours disappears.
    for (const Case& c : std::vector<Case>{
             {"between two bars", {10, 1, 10, 5}, {21, 5}, 1},
             {"at the start", {1, 5, 10}, {6, 10}, 1},
             {"at the end", {10, 5, 1}, {10, 6}, 1},
             {"one behind the other", {10, 1, 1, 1, 10}, {23}, 2},
             {"alone", {1}, {}, 1},
         }) {
        std::vector<SegmentInfo> runs(c.lengths.size());
        for (size_t i = 0; i < runs.size(); ++i) {
            runs[i].length = runs[i].finerLength = c.lengths[i];
            runs[i].colour = i % 2 == 0 ? 255 : 0;
        }
        EXPECT_EQ(CountNarrowSegmentRuns(runs, 2, 2), c.narrow) << c.name;
        std::vector<int> joined;
        for (const SegmentInfo& run : runs) joined.push_back(run.length);
        EXPECT_EQ(joined, c.joined) << c.name;
    }
}

TEST(ThinStroke, IsOnePixelWide) {
    struct Case {
        const char* name;
        std::vector<std::string> drawing;  // the seed in the middle
        bool isThin;
    };
    // The widening line passes the seed's limit with four neighbours, but the pixel right of the
    // seed finds three new ones, where two are allowed. At the border the walk ends after two
    // pixels on either side, which counts as thin.
    for (const Case& c : std::vector<Case>{
             {"solid", {".......", ".#####.", ".#####.", ".#####.", ".#####.", ".#####.", "......."}, false},
             {"line", {".......", ".......", ".......", "#######", ".......", ".......", "......."}, true},
             {"slanted line", {"#......", ".#.....", "..#....", "...#...", "....#..", ".....#.", "......#"}, true},
             {"dot", {".......", ".......", ".......", "...#...", ".......", ".......", "......."}, true},
             {"line that widens", {".......", "....###", "....###", "#######", "....###", "....###", "......."}, false},
             {"line at the image's border", {"#####"}, true},
         }) {
        const auto image = BinaryImage(c.drawing);
        EXPECT_EQ(IsThinStrokePixel(*image, {image->GetCols() / 2, image->GetRows() / 2}), c.isThin) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
