/*
 * Runs the linear classifier on drawn symbols and states what the zone should hold afterwards:
 * reading direction, module size and remaining format groups. Each zone starts with more groups
 * than should stay, so the tests cover both keeping and dropping them.
 */
#include "main/lvx_barcodezoneformatdetection/linear_classifier.h"

#include <gtest/gtest.h>

#include "settings/mode_values.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Features come first, then the update, as one classifier object carries them over. The zone may
// be const because its area is reached through a pointer and still changes.
bool Classify(const SymbolZone& zone) {
    OneDBarcodeClassifier classifier(zone.image.get(), *zone.area, 0);
    classifier.ComputeFeatures();
    return classifier.UpdateCodeArea(*zone.area);
}

DrawnSymbol Stripes(int width) {
    DrawnSymbol symbol;
    symbol.modules = cv::Mat(30, width, CV_8U);
    // Even columns are dark, so an odd width starts and ends with a dark stripe.
    for (int x = 0; x < width; ++x) symbol.modules.col(x) = x % 2 == 0 ? 0 : 255;
    return symbol;
}

TEST(LinearClassifier, FindsTheReadingDirection) {
    constexpr int kUnknown = 0, kAlongFirstEdge = 1, kAlongFourthEdge = 2;
    std::mt19937 random(TestSeed(3));
    const DrawnSymbol symbol = DrawSymbol({"20", "Direction", {}});
    // Starting the zone at the next corner swaps the roles of its edges, so the expected direction
    // alternates between the two states while the picture's content stays the same.
    for (int firstCorner = 0; firstCorner < 4; ++firstCorner) {
        const SymbolZone zone(MakePicture(symbol, {}, random), BFG_LINEAR | BFG_PDF417 | BFG_QR, firstCorner);
        EXPECT_TRUE(Classify(zone));
        EXPECT_EQ(zone.area->formats.groups, BFG_LINEAR);
        EXPECT_EQ(zone.area->directionState, firstCorner % 2 == 0 ? kAlongFirstEdge : kAlongFourthEdge);
        EXPECT_EQ(zone.area->angle % 180, 0) << firstCorner;
        EXPECT_EQ(zone.area->linearClassificationState, 0);
        EXPECT_NEAR(zone.area->moduleSize, 4, 0.5);

        // A direction that the locator knows is kept, though wrong.
        zone.area->directionState = firstCorner % 2 == 0 ? kAlongFourthEdge : kAlongFirstEdge;
        EXPECT_FALSE(Classify(zone));
        zone.area->directionState = kUnknown;
    }
}

TEST(LinearClassifier, DropsWhatHasNoBars) {
    std::mt19937 random(TestSeed(3));
    struct Case {
        const char* name;
        DrawnSymbol symbol;
        uint32_t groups;
    };
    // The last column holds the groups expected to remain. Both stripe patterns differ only in
    // their count: with 9 the linear group should stay, with 81 it should go.
    for (const Case& c : std::vector<Case>{
             {"stripes", Stripes(81), BFG_DATABAR | BFG_LINEAR_UNDECIDED},
             {"few stripes", Stripes(9), BFG_DATABAR | BFG_LINEAR_UNDECIDED | BFG_LINEAR},
             {"matrix code", DrawSymbol({"71", "Without any bars, but with many modules", {}}), 0},
             {"blank", {cv::Mat(40, 100, CV_8U, cv::Scalar(255)), {}}, BFG_DATABAR},
         }) {
        const SymbolZone zone(MakePicture(c.symbol, {}, random), BFG_LINEAR | BFG_DATABAR);
        zone.area->localizationMode = LM_STATISTICS;
        EXPECT_FALSE(Classify(zone)) << c.name;
        EXPECT_EQ(zone.area->formats.groups, c.groups) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
