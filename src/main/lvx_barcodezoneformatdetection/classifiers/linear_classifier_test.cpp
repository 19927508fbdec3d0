/*
 * Runs the linear classifier on drawn bar codes, stripes, a matrix code and a blank picture.
 * Classify carries out the full sequence of calls and returns the verdict, while further results
 * are read from the zone's area, which the classifier changes. The tests cover the reading
 * direction, long codes, the filter for formats with even bars, and the groups that remain when no
 * linear code is found.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/linear_classifier.h"

#include <gtest/gtest.h>

#include "settings/mode_values.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

bool Classify(const SymbolZone& zone, uint64_t enabledFormats = 0) {
    OneDBarcodeClassifier classifier(zone.image.get(), *zone.area, enabledFormats);
    classifier.ComputeFeatures();
    return classifier.UpdateCodeArea(*zone.area);
}

// Bars and spaces are one module wide. An odd width begins and ends with a bar, so 9 gives 5 bars
// and 4 spaces.
DrawnSymbol Stripes(int width) {
    DrawnSymbol symbol;
    symbol.modules = cv::Mat(30, width, CV_8U);
    for (int x = 0; x < width; ++x) symbol.modules.col(x) = x % 2 == 0 ? 0 : 255;
    return symbol;
}

// Five bars a digit, two of them wide, and narrow spaces.
DrawnSymbol IndustrialCodeWithoutEnds() {
    constexpr int kStartModules = 10, kStopModules = 10;
    DrawnSymbol symbol = DrawSymbol({"7", "0123456789", {}});
    // colRange only refers to the drawing's pixels; clone gives the symbol a copy of its own.
    symbol.modules = symbol.modules.colRange(kStartModules, symbol.modules.cols - kStopModules).clone();
    return symbol;
}

TEST(LinearClassifier, FindsTheReadingDirection) {
    std::mt19937 random(TestSeed(3));
    for (const SymbolRequest& request :
         {SymbolRequest{"20", "Direction", {}}, SymbolRequest{"13", "590123412345", {"--guarddescent=0"}}}) {
        const DrawnSymbol symbol = DrawSymbol(request);
        // The first corner decides where the zone's first edge lies. With an odd one that edge
        // runs along the bars, and the classifier has to turn.
        for (int firstCorner = 0; firstCorner < 4; ++firstCorner) {
            const SymbolZone zone(MakePicture(symbol, {}, random), BFG_LINEAR | BFG_QR, firstCorner);
            const bool isAlongFirstEdge = firstCorner % 2 == 0;
            EXPECT_TRUE(Classify(zone)) << request.data << firstCorner;
            EXPECT_TRUE(zone.area->formats.HasAnyFormat(BFG_LINEAR)) << request.data << firstCorner;
            EXPECT_EQ(zone.area->directionState, isAlongFirstEdge ? RD_ALONG_FIRST_EDGE : RD_ALONG_SECOND_EDGE)
                << request.data << firstCorner;
            EXPECT_EQ(zone.area->angle % 180, 0) << request.data << firstCorner;
            EXPECT_NEAR(zone.area->moduleSize, 4, 0.5) << request.data << firstCorner;

            // A direction that the locator knows is kept, though wrong.
            zone.area->directionState = isAlongFirstEdge ? RD_ALONG_SECOND_EDGE : RD_ALONG_FIRST_EDGE;
            // A decided direction rules out the second scan, so the lines along the bars settle
            // the result.
            EXPECT_FALSE(Classify(zone)) << request.data << firstCorner;
        }
    }
}

// More runs than one test of the widths takes at a time.
TEST(LinearClassifier, JudgesLongCodesPieceByPiece) {
    std::mt19937 random(TestSeed(3));
    const DrawnSymbol code = DrawSymbol({"8", std::string(60, '8'), {}});
    EXPECT_TRUE(Classify(SymbolZone(MakePicture(code, {}, random), BFG_LINEAR)));

    // Copying the symbol shares the pixels of its cv::Mat, so the stripes land in code as well.
    // That is why code has to be judged before this.
    DrawnSymbol halfStripes = code;
    for (int x = 0; x < code.modules.cols / 2; ++x) halfStripes.modules.col(x) = x % 2 == 0 ? 0 : 255;
    EXPECT_FALSE(Classify(SymbolZone(MakePicture(halfStripes, {}, random), BFG_LINEAR)));
}

TEST(LinearClassifier, KeepsStripesForFormatsWithEvenBars) {
    std::mt19937 random(TestSeed(3));
    struct Case {
        const char* name;
        DrawnSymbol symbol;
        uint64_t formats;
        uint64_t enabled = BF_ONED | BF_TELEPEN;
    };
    // 81 stripes give a filter, 25 don't. The last case enables Industrial 2 of 5 alone and
    // expects no filter for its bars.
    for (const Case& c : std::vector<Case>{
             {"stripes", Stripes(81), BF_TELEPEN | BF_MSI_CODE},
             {"MSI code of zeros but one", DrawSymbol({"47", "000000000000010", {}}), BF_TELEPEN | BF_MSI_CODE},
             {"few stripes, like an add-on", Stripes(25), 0},
             {"MSI code of many zeros", DrawSymbol({"47", "20800001", {}}), 0},
             {"Code 128", DrawSymbol({"20", "Any format", {}}), 0},
             {"Industrial 2 of 5 without its ends", IndustrialCodeWithoutEnds(), 0, BF_INDUSTRIAL_25},
         }) {
        const SymbolZone zone(MakePicture(c.symbol, {}, random), BFG_LINEAR);
        EXPECT_TRUE(Classify(zone, c.enabled)) << c.name;
        EXPECT_EQ(zone.area->formatFilter, c.formats) << c.name;
    }
}

TEST(LinearClassifier, DropsWhatHasNoBars) {
    std::mt19937 random(TestSeed(3));
    struct Case {
        const char* name;
        DrawnSymbol symbol;
        uint32_t groups;
    };
    // Nine stripes make nine runs, which isn't above the classifier's limit of nine, so linear
    // stays beside undecided; 81 stripes lose it. The blank picture has too few runs to lose
    // DataBar, while the matrix code loses both groups.
    for (const Case& c : std::vector<Case>{
             {"stripes", Stripes(81), BFG_DATABAR | BFG_LINEAR_UNDECIDED},
             {"few stripes", Stripes(9), BFG_DATABAR | BFG_LINEAR_UNDECIDED | BFG_LINEAR},
             {"matrix code", DrawSymbol({"71", "Without any bars, but with many modules", {}}), 0},
             {"blank", {cv::Mat(40, 100, CV_8U, cv::Scalar(255)), {}}, BFG_DATABAR},
         }) {
        const SymbolZone zone(MakePicture(c.symbol, {}, random), BFG_LINEAR | BFG_DATABAR);
        // This mode keeps the classifier from treating the zone as one that a linear locator
        // found.
        zone.area->localizationMode = LM_STATISTICS;
        EXPECT_FALSE(Classify(zone)) << c.name;
        EXPECT_EQ(zone.area->formats.groups, c.groups) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
