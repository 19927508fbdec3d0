/*
 * Draws DotCode symbols with random numbers as text, distorts them into pictures and checks that
 * the reader returns the same text and corners. Each case sets module size, turn, perspective or
 * dot size, and one random generator runs through them, so the order of the cases affects their
 * texts and pictures.
 */
#include "decode/readers/dotcode_reader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

// The zone begins at its top left corner, however the symbol in it is turned.
OVQuadPoints MakeZone(const testing::Corners& corners) {
    OVQuadPoints zone;
    for (int i = 0; i < 4; ++i) zone[i].Set(int(corners[i].x), int(corners[i].y));
    // The corner with the smallest x + y counts as top left. With corners (90,10), (90,90),
    // (10,90), (10,10) the sums are 100, 180, 100 and 20, so the last one moves to the front and
    // the cyclic order stays.
    const auto first = std::min_element(
        zone.begin(), zone.end(), [](const OVPoint_<int>& a, const OVPoint_<int>& b) { return a.x + a.y < b.x + b.y; });
    std::rotate(zone.begin(), first, zone.end());
    return zone;
}

struct Case {
    testing::Look look;
    double dotSize = 0.8;  // modules
};

void ExpectRead(const Case& c, std::mt19937& random) {
    constexpr double kDrawnPixels = 20;  // a module, as the encoder is asked
    const std::string text = "DOTS " + std::to_string(random());
    const auto symbol = testing::DrawSymbol({"115", text, {"--scale=10", "--dotsize=" + std::to_string(c.dotSize)}});
    ASSERT_EQ(symbol.error, "");
    testing::Look look = c.look;
    // The drawn symbol has 20 pixels to a module, so sizes in modules are converted to drawn
    // pixels: 5 wanted pixels become a scale of 0.25, and a margin of two modules becomes 40.
    look.modulePixels /= kDrawnPixels;
    look.marginModules = 2 * kDrawnPixels;
    const auto picture = testing::MakePicture(symbol, look, random);
    LVX_CodeArea area(picture.image.cols, picture.image.rows);
    area.SetVertices(MakeZone(picture.corners));
    area.moduleSize = static_cast<float>(c.look.modulePixels);
    DotCodeReader reader;
    reader.codeArea = &area;
    OVRef<matrixcore::Result> result;
    OVRef<OVMatrix> samples;
    reader.decode(result, testing::ToMatrix(picture.image < 128), testing::ToMatrix(picture.image), samples);

    const std::string name = std::to_string(c.look.modulePixels) + " pixels at " + std::to_string(look.degrees);
    ASSERT_TRUE(result) << name;
    EXPECT_EQ(result->text, text) << name;
    testing::Corners found;
    for (int i = 0; i < 4; ++i) found[i] = {result->resultPoints[i]->getX(), result->resultPoints[i]->getY()};
    // Corners are compared in the symbol's own order, not the zone's, so a wrongly reported
    // rotation fails here even if the text is right. The tolerance is one module.
    EXPECT_LE(testing::LargestCornerDistance(picture.corners, found), c.look.modulePixels) << name;
}

TEST(DotCodeReader, ReadsZonesWithTheirCorners) {
    std::mt19937 random(testing::TestSeed(6));
    for (const Case& c : {Case{{.modulePixels = 5}}, Case{{.modulePixels = 6, .degrees = 90}},
                          Case{{.modulePixels = 8, .degrees = 180}}, Case{{.modulePixels = 8, .degrees = 270}},
                          Case{{.modulePixels = 6, .degrees = 20}}, Case{{.modulePixels = 12, .perspective = 0.03}},
                          Case{{.modulePixels = 12}, 0.6}}) {
        ExpectRead(c, random);
    }
}

}  // namespace
}  // namespace orvane::lvx
