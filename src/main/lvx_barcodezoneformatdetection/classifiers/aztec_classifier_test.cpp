/*
 * Draws Aztec symbols, runs the classifier over their zones and compares the bullseye written to
 * the code area with the place and module size of the drawing. The second test has no rings to
 * find: it puts each kind of bullseye into the area beforehand and checks which formats and values
 * come out. In both, ComputeFeatures must run before UpdateCodeArea, which just hands on what the
 * former left in the classifier.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/aztec_classifier.h"

#include <gtest/gtest.h>

#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(AztecClassifier, MeasuresTheBullseye) {
    std::mt19937 random(TestSeed(6));
    struct Case {
        const char* name;
        SymbolRequest request;
        bool isCompact;
        int missingColumns;  // that the zone is too narrow by
    };
    for (const Case& c : std::vector<Case>{
             {"compact", {"92", "ORVANE", {}}, true, 0},
             {"full range", {"92", "ORVANE AZTEC", {"--vers=8"}}, false, 0},
             {"compact, zone too small on one side", {"92", "ORVANE 0123456789 0123456789", {"--vers=4"}}, true, 5},
         }) {
        const DrawnSymbol symbol = DrawSymbol(c.request);
        ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
        for (double degrees : {0, 20, 200}) {
            Look look;
            look.modulePixels = 7;
            look.degrees = degrees;
            SymbolPicture picture = MakePicture(symbol, look, random);
            // Taken before the corners move, because the rings stay in the middle of the symbol,
            // not of the narrowed zone.
            const cv::Point2f centre = (picture.corners[0] + picture.corners[2]) / 2;
            // Five missing columns put the zone's middle two and a half modules off the rings. At
            // the right module size FindRings reaches 1 + 5 / 2 = 3.5 modules that way, so it
            // still meets them.
            const float share = static_cast<float>(c.missingColumns) / symbol.modules.cols;
            picture.corners[1] += (picture.corners[0] - picture.corners[1]) * share;
            picture.corners[2] += (picture.corners[3] - picture.corners[2]) * share;

            const SymbolZone zone(picture, BFG_AZTEC | BFG_QR);
            AztecCodeClassifier classifier(zone.image.get(), *zone.area);
            classifier.ComputeFeatures();
            EXPECT_TRUE(classifier.UpdateCodeArea(*zone.area)) << c.name << " at " << degrees;
            EXPECT_EQ(zone.area->formats.groups, BFG_AZTEC);
            const AztecInfo& found = zone.area->aztec;
            EXPECT_EQ(found.compact, c.isCompact ? 1 : 0) << c.name << " at " << degrees;
            EXPECT_NEAR(found.moduleSize, 7, 0.5) << c.name << " at " << degrees;
            EXPECT_EQ(zone.area->moduleSize, found.moduleSize);
            EXPECT_LT(cv::norm(centre - cv::Point2f(found.centreX, found.centreY)), 4) << c.name << " at " << degrees;
            // Corners 0 and 2 are opposite, so this is the diagonal of the square: about 89 pixels
            // for nine modules and 129 for thirteen.
            EXPECT_NEAR(found.corners[0].DistanceTo(found.corners[2]), 7 * (c.isCompact ? 9 : 13) * std::sqrt(2), 8);
        }
    }
}

TEST(AztecClassifier, KeepsWhatTheLocatorMeasured) {
    const OVMatrix blank(60, 60, OVMatrix::k8U);
    LVX_CodeArea area(60, 60);
    area.SetVertices({{{10, 10}, {50, 10}, {50, 50}, {10, 50}}});
    for (int kind : {0, 1, 2}) {
        // Set again in each round, since UpdateCodeArea removes formats from the same area.
        area.formats.groups = BFG_AZTEC | BFG_QR | BFG_DATAMATRIX;
        area.aztec.compact = kind;
        area.aztec.moduleSize = 2.5;
        // The constructor copies the area's Aztec record, so the kind and module size have to be
        // in place by now.
        AztecCodeClassifier classifier(&blank, area);
        classifier.ComputeFeatures();
        const bool isMeasured = kind != 2;
        EXPECT_EQ(classifier.UpdateCodeArea(area), isMeasured);
        EXPECT_EQ(area.formats.groups, isMeasured ? BFG_AZTEC : BFG_QR | BFG_DATAMATRIX);
        if (!isMeasured) continue;
        EXPECT_EQ(area.formats.GetConfidence(BFG_AZTEC), 100);
        EXPECT_EQ(area.moduleSize, 2.5);
    }
}

}  // namespace
}  // namespace orvane::lvx
