/*
 * Draws symbols as pictures of dots, decodes them and compares the outcome with what was drawn.
 * Every test goes through Read, which sets the formats asked for on the zone, wraps the zone in a
 * fresh standardizer and hands back the result, or null when nothing was decoded. The first test
 * varies the look and asks for a share of readings. The other two fix the outcome of each call and
 * look at the choice of formats and at what the decoder must leave unchanged.
 */
#include "dpm/dpm_decoder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <opencv2/core.hpp>
#include <random>

#include "pipeline/format_groups.h"
#include "settings/barcode_format.h"
#include "testing/dot_picture.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace testing;

// The zone is const, but its area lies behind a pointer, so the groups set here stay on it. Each
// call therefore sets them again, and one zone can serve several calls.
OVRef<matrixcore::Result> Read(const DotZone& zone, uint32_t groups) {
    zone.area->formats.groups = groups;
    CodeAreaStandardizer standardizer(zone.binary, zone.grey, nullptr, zone.area);
    OVRef<matrixcore::Result> result;
    DecodeDPMCode(standardizer, result);
    return result;
}

// From the symbol's top left on, clockwise.
double FarthestCorner(const matrixcore::Result& result, const SymbolPicture& picture) {
    double farthest = 0;
    for (int i = 0; i < 4; ++i) {
        const cv::Point2f found(result.resultPoints[i]->getX(), result.resultPoints[i]->getY());
        farthest = std::max(farthest, cv::norm(found - picture.corners[i]));
    }
    // In modules, so that one limit fits all scales: 12 pixels at modules of 8 pixels are 1.5.
    return farthest / picture.modulePixels;
}

struct Symbol {
    const char* symbology;
    const char* size;
    uint32_t group;
};
const Symbol kSymbols[] = {
    {"71", "--vers=2", BFG_DATAMATRIX}, {"71", "--vers=9", BFG_DATAMATRIX}, {"71", "--vers=25", BFG_DATAMATRIX},
    {"58", "--vers=1", BFG_QR},         {"58", "--vers=2", BFG_QR},
};

// The dots' size, the ground and the way the code lies differ; one dot in fifty is missing.
TEST(DPMDecoder, ReadsCodesOfDots) {
    // Five symbols, three diameters and four angles make 60 codes, of which at least 54 must be
    // read.
    constexpr double kLeastShare = 0.9, kMostModulesOff = 1.5;
    std::mt19937 random(TestSeed(31));
    int read = 0, count = 0;
    for (const Symbol& symbol : kSymbols) {
        for (const double diameter : {0.5, 0.7, 0.9}) {
            for (const double degrees : {0.0, 7.0, 90.0, 200.0}) {
                SCOPED_TRACE(::testing::Message() << symbol.symbology << " " << symbol.size << ", dots of " << diameter
                                                  << ", " << degrees << " degrees");
                Look look;
                // Whole sizes from 6 to 13 pixels.
                look.modulePixels = 6 + random() % 8;
                look.degrees = degrees;
                look.perspective = 0.02;
                DotLook dots;
                dots.diameter = diameter;
                dots.missingShare = 0.02;
                dots.textureLevels = random() % 2 ? 12 : 0;
                const std::string text = std::to_string(10000 + random() % 90000);
                const DotPicture picture =
                    MakeDotPicture(DrawSymbol({symbol.symbology, text, {symbol.size}}), look, dots, random);
                ++count;
                const auto result = Read(DotZone(picture, dots, 0.3, random), symbol.group);
                // A code that isn't read only lowers the share, while a wrong reading fails the
                // test by itself.
                if (!result) continue;
                ++read;
                EXPECT_EQ(result->text, text);
                EXPECT_TRUE(result->isDPM());
                EXPECT_EQ(result->getConfidence(), 100);
                EXPECT_EQ(result->getBarcodeFormat(), symbol.group == BFG_QR ? BF_QR_CODE : BF_DATAMATRIX);
                EXPECT_LT(FarthestCorner(*result, picture.picture), kMostModulesOff);
                EXPECT_NEAR(result->getModuleSize(), look.modulePixels, 1.5);
            }
        }
    }
    EXPECT_GE(read, kLeastShare * count) << read << " of " << count;
}

TEST(DPMDecoder, ReadsOnlyTheFormatsOfTheZone) {
    std::mt19937 random(TestSeed(32));
    Look look;
    look.modulePixels = 8;
    const DotPicture picture = MakeDotPicture(DrawSymbol({"71", "12345", {"--vers=5"}}), look, {}, random);
    const DotZone zone(picture, {}, 0, random);
    // The same zone is asked three times, so a refusal comes from the groups and not from the
    // picture.
    EXPECT_FALSE(Read(zone, BFG_QR));
    EXPECT_FALSE(Read(zone, BFG_AZTEC));
    EXPECT_TRUE(Read(zone, BFG_DATAMATRIX | BFG_QR));
}

// Large codes are halved, small ones doubled and cut out; the caller's picture and zone serve others as well.
TEST(DPMDecoder, WorksInAFrameOfItsOwn) {
    std::mt19937 random(TestSeed(33));
    for (const double pixels : {4.0, 5.0, 30.0}) {
        Look look;
        look.modulePixels = pixels;
        look.marginModules = 2;
        const DotPicture picture = MakeDotPicture(DrawSymbol({"71", "12345", {"--vers=5"}}), look, {}, random);
        const DotZone zone(picture, {}, 0, random);
        // Deep copies: a matrix that shared its pixels with the zone would change along with it
        // and hide the difference.
        const cv::Mat grey = ToMat(*zone.grey).clone(), binary = ToMat(*zone.binary).clone();
        const OVQuadPoints corners = zone.area->GetVertices();
        const auto result = Read(zone, BFG_DATAMATRIX);
        ASSERT_TRUE(result) << pixels << " pixels";
        EXPECT_EQ(result->text, "12345");
        EXPECT_LT(FarthestCorner(*result, picture.picture), 1);
        // The tolerance grows with the module: 1.4 pixels at 4, 4 pixels at 30.
        EXPECT_NEAR(result->getModuleSize(), pixels, 1 + pixels / 10);
        EXPECT_EQ(cv::norm(grey, ToMat(*zone.grey), cv::NORM_INF), 0);
        EXPECT_EQ(cv::norm(binary, ToMat(*zone.binary), cv::NORM_INF), 0);
        EXPECT_EQ(zone.area->GetVertices(), corners);
        // PrepareUprightCodeImage writes the size of its new picture to the area it works on,
        // which must not be the caller's.
        EXPECT_EQ(zone.area->imageWidth, zone.grey->GetCols());
    }
}

}  // namespace
}  // namespace orvane::lvx
