/*
 * Runs the companion search on a drawn composite symbol whose zone covers the whole code, and
 * checks that a MicroPDF417 component brings in exactly one more zone. The picture comes from a
 * fixed seed, so each run sees the same one. The last two checks cover a setting and a zone that
 * must add nothing.
 */
#include "localization/reading/composite_companion.h"

#include <gtest/gtest.h>

#include <climits>

#include "settings/barcode_format.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

class Locater : public DP_BarcodeLocaterBase {};

// Zones over a whole composite symbol, of which only the component has been judged.
std::vector<OVRef<LVXCodeAreaUnit>> FindCompanions(const testing::SymbolRequest& request, uint32_t groups,
                                                   uint64_t formats) {
    std::mt19937 random(1);
    testing::LinearZone zone(
        testing::MakePicture(testing::DrawSymbol(request, 0), {.modulePixels = 2, .marginModules = 6}, random));
    zone.area.formats = BarcodeFormatContainer(static_cast<int>(groups));
    Locater locater;
    locater.formatIds = formats;
    locater.contourImage = MakeOVRefOfObject<OVContourImg>(zone.binary, INT_MAX, nullptr, 1);
    LVXCodeAreaUnit unit(zone.area.Clone());
    std::vector<OVRef<LVXCodeAreaUnit>> companions;
    SearchCompositeCompanionZone(locater, unit, companions, nullptr);
    return companions;
}

TEST(CompositeCompanion, TheLinearCodeBesideAComponentGetsAZone) {
    const testing::SymbolRequest composite{"132", "[21]1234", {"--primary=0950110153001"}};
    const auto companions = FindCompanions(composite, BFG_MICRO_PDF417, BF_ALL);
    ASSERT_EQ(companions.size(), 1u);
    const LVX_CodeArea& area = *companions[0]->codeArea;
    EXPECT_TRUE(area.formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR));
    EXPECT_EQ(area.localizationConfidence, 85);

    // The search returns at its first check when GS1 composites aren't asked for.
    EXPECT_TRUE(FindCompanions(composite, BFG_MICRO_PDF417, BF_ALL & ~uint64_t(BF_GS1_COMPOSITE)).empty());
    // A QR zone has a known group, yet none that the row search or the MicroPDF417 search accepts.
    EXPECT_TRUE(FindCompanions(composite, BFG_QR, BF_ALL).empty());
}

}  // namespace
}  // namespace orvane::lvx
