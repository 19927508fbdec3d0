/*
 * Draws symbols of several kinds, turned by different angles, and hands FindWholeDataBar a line
 * across part of their bars. Those marked as found must come back from end to end, within a
 * module; the others must give nothing.
 */
#include "main/lvx_barcodezoneformatdetection/whole_databar.h"

#include <gtest/gtest.h>

#include "settings/barcode_format.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(WholeDataBar, IsFoundFromItsMiddle) {
    constexpr uint64_t kFormats = BF_GS1_DATABAR_OMNIDIRECTIONAL | BF_GS1_DATABAR_LIMITED;
    struct Case {
        SymbolRequest request;
        bool isFound;
    };
    std::mt19937 random(TestSeed(8));
    for (const Case& c : std::vector<Case>{
             {{"29", "0950110153001", {}}, true},
             {{"30", "0950110153001", {}}, true},
             {{"31", "[10]ORVANE12345", {}}, false},
             {{"13", "590123412345", {}}, false},
             {{"20", "As long as a DataBar", {}}, false},
         }) {
        for (double degrees : {0, 30, 180}) {
            Look look;
            look.degrees = degrees;
            const SymbolPicture picture = MakePicture(DrawSymbol(WithOtherText(c.request, random)), look, random);
            const SymbolZone zone(picture, BFG_LINEAR);
            const OVPoint_<int> start = zone.area->CalcPointFromRelativeCoord(0, 0.5);
            const OVPoint_<int> end = zone.area->CalcPointFromRelativeCoord(1, 0.5);
            // Runs from 0.35 to 0.8 of the width, so its middle, at 0.575, lies inside the symbol
            // while both ends of the symbol lie outside the part.
            const OV_LineSegmentEnhanced part(zone.area->CalcPointFromRelativeCoord(0.35, 0.5),
                                              zone.area->CalcPointFromRelativeCoord(0.8, 0.5));
            // A reach of the full width takes the scan past both ends of the symbol.
            const auto symbol = FindWholeDataBar(*zone.image, part, start.DistanceTo(end), kFormats);
            ASSERT_EQ(symbol.has_value(), c.isFound) << c.request.symbology << ", " << degrees;
            if (!symbol) continue;
            EXPECT_LE(symbol->GetStartPoint().DistanceTo(start), look.modulePixels) << degrees;
            EXPECT_LE(symbol->GetEndPoint().DistanceTo(end), look.modulePixels) << degrees;
            // Without reach the line holds 0.45 of the width, too little for the 45 runs of a
            // symbol.
            EXPECT_FALSE(FindWholeDataBar(*zone.image, part, 0, kFormats)) << degrees;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
