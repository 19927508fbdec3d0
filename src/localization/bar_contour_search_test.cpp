#include "localization/bar_contour_search.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <utility>

#include "settings/barcode_format.h"
#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;
using Zones = std::vector<OVRef<LVX_CodeArea>>;

constexpr uint64_t kFormats = 0x74813207ff | BF_PDF417 | BF_GS1_DATABAR;

Zones Locate(const OVRef<OVMatrix>& binary, uint64_t formats = kFormats) {
    OVContourImg contours(binary, INT_MAX, nullptr, 1);
    contours.formatMask = formats;
    contours.ClassifyContours();
    const auto index = MakeOVRefOfObject<OVSpatialIndexOfPolygons>(contours.GetHeight(), contours.GetWidth(), 4);
    index->InsertBlocksToSpatialIndex(contours.linearPdf417Blocks, 1, &contours.smallBlocks);
    Zones zones;
    LocateLinearAndPostalByContours(contours, zones, index);
    return zones;
}

const LVX_CodeArea* FindZone(const Zones& zones, const Corners& truth, double modulePixels) {
    for (const auto& zone : zones) {
        Corners found;
        std::transform(zone->GetVertices().begin(), zone->GetVertices().end(), found.begin(),
                       [](const OVPoint_<int>& p) { return cv::Point2f(float(p.x) + 0.5f, float(p.y) + 0.5f); });
        if (LargestCornerDistance(truth, found) <= modulePixels) return zone.get();
    }
    return nullptr;
}

TEST(BarContourSearch, BoundsEveryKindOfBarsWithinAModule) {
    struct Case {
        const char* symbology;
        const char* text;
        uint32_t group;
    };
    std::mt19937 random(TestSeed(5));
    for (const Case& c : {Case{"20", "Code 128 text", BFG_LINEAR}, Case{"13", "590123412345", BFG_LINEAR},
                          Case{"8", "CODE39", BFG_LINEAR}, Case{"3", "12345678", BFG_LINEAR},
                          Case{"31", "[01]12345678901231", BFG_DATABAR}, Case{"55", "Text for PDF417", BFG_PDF417}}) {
        const DrawnSymbol symbol = DrawSymbol({c.symbology, c.text, {}});
        ASSERT_EQ(symbol.error, "");
        for (const double degrees : {0, 7, 45, 90, 180}) {
            for (const double pixels : {2, 3, 8}) {
                SCOPED_TRACE(std::string(c.symbology) + ", " + std::to_string(int(degrees)) + " degrees, " +
                             std::to_string(int(pixels)) + " pixels");
                const SymbolPicture picture = MakePicture(symbol, {.modulePixels = pixels, .degrees = degrees}, random);
                const Zones zones = Locate(Binarize(picture.image));
                const LVX_CodeArea* zone = FindZone(zones, picture.corners, pixels);
                ASSERT_TRUE(zone);
                EXPECT_TRUE(zone->formats.HasAnyFormat(c.group));
                EXPECT_EQ(zone->pdf417.startFound && zone->pdf417.stopFound, c.group == BFG_PDF417);
                if (c.group == BFG_PDF417) EXPECT_NEAR(zone->moduleSize, pixels, 0.25 * pixels);
            }
        }
    }
}

// Thin bars between wide ones come out frayed, like the columns of a stacked code.
TEST(BarContourSearch, KeepsBlurredCodesOfWideBarsWhole) {
    std::mt19937 random(TestSeed(5));
    for (const char* text : {"0123456", "9876543", "5500550", "1234509"}) {
        const SymbolPicture picture = MakePicture(
            DrawSymbol({"7", text, {}}),
            {.modulePixels = 8, .degrees = 20, .blurModules = 0.4, .lightFallOff = 0.4, .noiseSigma = 6}, random);
        const Zones zones = Locate(Binarize(picture.image));
        const LVX_CodeArea* zone = FindZone(zones, picture.corners, 2 * picture.modulePixels);
        ASSERT_TRUE(zone) << text;
        EXPECT_TRUE(zone->formats.HasAnyFormat(BFG_LINEAR)) << text;
    }
}

TEST(BarContourSearch, WantedFormatsDecideTheGroups) {
    std::mt19937 random(TestSeed(5));
    const SymbolPicture picture = MakePicture(DrawSymbol({"20", "Code 128 text", {}}), {.modulePixels = 3}, random);
    const OVRef<OVMatrix> binary = Binarize(picture.image);
    for (const auto& [formats, groups] : {std::pair<uint64_t, uint32_t>{BF_CODE_128, BFG_LINEAR},
                                          {BF_PDF417, BFG_PDF417},
                                          {BF_GS1_DATABAR_EXPANDED, BFG_DATABAR}}) {
        const Zones zones = Locate(binary, formats);
        ASSERT_EQ(zones.size(), 1u);
        EXPECT_EQ(zones[0]->formats.groups, groups);
    }
}

}  // namespace
}  // namespace orvane::lvx
