/*
 * Tests CodeAreaStandardizer on drawn pictures whose true corners are known, and on bare bounds
 * without a picture. The refinement tests lay a zone over a picture, run RefineEdges and read the
 * outcome from the code area they share with the standardizer. One demands that picture, frame
 * size and pitch come back unchanged, another that a refused search keeps its corners. The last
 * test runs no search and checks only how the direction of an edge decides which pitch it gets.
 */
#include <gtest/gtest.h>

#include <opencv2/core.hpp>
#include <random>

#include "dpm/code_area_standardizer.h"
#include "testing/dot_picture.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace testing;

DrawnSymbol DrawDotCode() { return DrawSymbol({"115", "DotCode 1234567890", {}}); }

// Every corner is up to most of a module away, and the edges turned by as much. The specks of a brushed ground must not
// lead the edges away.
TEST(StandardizerRefinement, FindsTheCornersOfADotCode) {
    std::mt19937 random(TestSeed(8));
    const DrawnSymbol symbol = DrawDotCode();
    ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
    for (const double textureLevels : {0.0, 8.0}) {
        for (const double degrees : {0.0, 5.0, -5.0, 90.0, 180.0, 37.0}) {
            // Whole sizes from 6 to 14 pixels. One generator serves all passes, so adding or
            // reordering cases changes the pictures of the later ones.
            const double pixels = 6 + random() % 9;
            SCOPED_TRACE(::testing::Message()
                         << pixels << " pixels, " << degrees << " degrees, texture " << textureLevels);
            const Look look{.modulePixels = pixels, .degrees = degrees, .dark = 40, .light = 200};
            const DotLook dots{.textureLevels = textureLevels};
            const DotPicture picture = MakeDotPicture(symbol, look, dots, random);
            const DotZone zone(picture, dots, 0.7, random);
            CodeAreaStandardizer standardizer(zone.binary, zone.binary, nullptr, zone.area);
            EXPECT_TRUE(standardizer.RefineEdges());
            EXPECT_LT(CornersOff(picture, zone.area->GetVertices()), textureLevels > 0 ? 3 : 0.6);
            EXPECT_EQ(zone.area->refinedBounds.vertices, zone.area->GetVertices());
        }
    }
}

// The picture belongs to every zone on it, and small codes are worked on in a frame of their own.
TEST(StandardizerRefinement, LeavesPictureAndFrameAsTheyWere) {
    std::mt19937 random(TestSeed(7));
    Look look;
    look.modulePixels = 4;
    look.marginModules = 1;  // the frame reaches beyond the picture
    const DotPicture picture = MakeDotPicture(DrawDotCode(), look, {}, random);
    const DotZone zone(picture, {}, 0.5, random);
    cv::Mat binary = ToMat(*zone.binary);
    // Both corners belong to a filled rectangle, so columns 20 to 23 are covered, exactly one
    // module of 4 pixels; what reaches below the last row is clipped.
    cv::rectangle(binary, {20, 0}, {23, binary.rows}, 255, cv::FILLED);  // a scratch, to be erased while searching
    const OVRef<OVMatrix> scratched = ToOVMatrix(binary);
    const int pitch = zone.area->refinedBounds.pitchA;
    CodeAreaStandardizer(scratched, scratched, nullptr, zone.area).RefineEdges();

    // NORM_INF is the largest difference of a single pixel, so 0 demands that every pixel agrees.
    EXPECT_EQ(cv::norm(binary, ToMat(*scratched), cv::NORM_INF), 0);
    EXPECT_EQ(zone.area->imageWidth, scratched->GetCols());
    EXPECT_EQ(zone.area->imageHeight, scratched->GetRows());
    EXPECT_EQ(zone.area->refinedBounds.pitchA, pitch);
}

TEST(StandardizerRefinement, RefusesWhatHoldsNoMarks) {
    const auto blank = MakeOVRefOfObject<OVMatrix>(100, 100, OVMatrix::k8U);
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(100, 100);
    const OVQuadPoints corners = {OVPoint_<int>(20, 20), OVPoint_<int>(80, 20), OVPoint_<int>(80, 80),
                                  OVPoint_<int>(20, 80)};
    area->SetVertices(corners);
    area->refinedBounds.vertices = corners;
    // The second mark lies outside the picture of 100 by 100 pixels, so the search has to cope
    // with marks it cannot look up.
    area->refinedBounds.marks = {{30, 30}, {-5, 200}, {50, 50}};
    EXPECT_FALSE(CodeAreaStandardizer(blank, blank, nullptr, area).RefineEdges());
    EXPECT_EQ(area->GetVertices(), corners);
}

// An edge along A is crossed by pitchB, and the other way round. The edge to (594, 534) runs 94
// right and 34 down, about 20 degrees: with directionA 20 it lies along A and expects 9, with
// directionA 110 it lies along B and expects 6.
TEST(CodeAreaStandardizer, GivesPitchesToTheEdgesTheyCross) {
    struct Case {
        const char* name;
        int pitchA, pitchB, directionA;
        OVPoint_<int> end;  // of edge 0, which starts at (500, 500)
        int acrossFirst, acrossSecond;
    };
    for (const Case& c : std::vector<Case>{
             {"along A", 6, 9, 20, {594, 534}, 9, 6},
             {"along A the other way", 6, 9, 20, {406, 466}, 9, 6},
             {"along A beyond the turn of angles", 6, 9, 179, {600, 500}, 9, 6},
             {"along B", 6, 9, 110, {594, 534}, 6, 9},
             {"one pitch far too large", 6, 13, 20, {594, 534}, 6, 6},
         }) {
        const auto area = MakeOVRefOfObject<LVX_CodeArea>(1000, 1000);
        CodeAreaRefinedBounds& bounds = area->refinedBounds;
        bounds.pitchA = c.pitchA;
        bounds.pitchB = c.pitchB;
        bounds.directionA = c.directionA;
        // Only the direction of edge 0 is of interest, so the other three vertices coincide.
        bounds.vertices = {OVPoint_<int>(500, 500), c.end, c.end, c.end};
        CodeAreaStandardizer standardizer(nullptr, nullptr, nullptr, area);
        standardizer.InitEdgeModuleSizes();
        EXPECT_EQ(standardizer.ModuleSizeAt(0), c.acrossFirst) << c.name;
        EXPECT_EQ(standardizer.ModuleSizeAt(3), c.acrossSecond) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
