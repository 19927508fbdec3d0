/*
 * Checks the search for a code's borders against pictures whose answer is known beforehand.
 * Symbols are drawn turned and blurred, and the corners found must land within a module of the
 * true ones; warping along them must then give an upright square. A two-tone image tests a single
 * line, and the last test holds input that has to be refused.
 */
#include "deblur/grid/boundary_refiner.h"

#include <gtest/gtest.h>

#include <cmath>

#include "pipeline/format_groups.h"
#include "testing/picture_matrix.h"
#include "testing/small_image.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

TEST(BoundaryRefiner, FindsTheSidesOfTurnedBlurredCodes) {
    struct Case {
        const char* name;
        const char* symbology;
        int formatGroup;
        bool thresholded;
        int sureCorners;  // the border of a QR code ends in data at the bottom right
    };
    for (const Case& c : std::vector<Case>{
             {"QR", "58", BFG_QR, true, 3},
             {"DataMatrix", "71", BFG_DATAMATRIX, true, 4},
             {"by grey steps alone", "58", 0, false, 3},
         }) {
        testing::Look look;
        look.modulePixels = 6;
        look.blurModules = 0.6;
        look.degrees = 2;
        std::mt19937 random(5);
        const testing::SymbolPicture picture =
            MakePicture(testing::DrawSymbol({c.symbology, "Blurred 42", {}}), look, random);
        const OVRef<OVMatrix> grey = testing::ToMatrix(picture.image);
        const testing::Corners& truth = picture.corners;  // clockwise from the top left
        // PixelRect takes top, bottom, left, right. The symbol is turned, so each side uses the
        // outer one of its two corners.
        const PixelRect rect{int(std::min(truth[0].y, truth[1].y)), int(std::max(truth[2].y, truth[3].y)),
                             int(std::min(truth[0].x, truth[3].x)), int(std::max(truth[1].x, truth[2].x))};
        BoundaryRefineContext context(grey.get(), nullptr);
        context.scoringMode = 1;
        float corners[4][2];
        ASSERT_TRUE(RefineCodeRegionBoundary(context, rect, {18, c.thresholded, c.formatGroup}, corners)) << c.name;
        for (int i = 0; i < c.sureCorners; ++i) {
            // The found corners run the other way round from the truth: i = 0, 1, 2, 3 picks 1, 0,
            // 3, 2. The bottom right comes last, so a sureCorners of 3 leaves out just that one.
            const cv::Point2f expected = truth[size_t((5 - i) % 4)];  // top right, top left, bottom left, bottom right
            EXPECT_NEAR(corners[i][0], expected.x, look.modulePixels) << c.name << " corner " << i;
            EXPECT_NEAR(corners[i][1], expected.y, look.modulePixels) << c.name << " corner " << i;
        }

        OVMatrix upright;
        float uprightCorners[4][2];
        OVQuadPoints quad;
        for (size_t i = 0; i < 4; ++i) quad[i] = {int(corners[i][0]), int(corners[i][1])};
        ASSERT_TRUE(WarpQuadToUprightRectangle(*grey, quad, 1, upright, uprightCorners, nullptr));
        EXPECT_EQ(uprightCorners[0][1], uprightCorners[1][1]);
        EXPECT_FLOAT_EQ(uprightCorners[0][0] - uprightCorners[1][0], uprightCorners[2][1] - uprightCorners[1][1]);
    }
}

TEST(BoundaryRefiner, FindsTheSameLineWhateverItsLength) {
    // From 768 pixels on only every second one is looked at.
    for (const int length : {700, 900}) {
        // Light rows end at 32 and dark ones begin at 33, which puts the edge at 32.5. The search
        // starts on row 28 with a band of 8, so it reaches row 36; the threshold of 130 lies
        // between 220 and 40.
        OVMatrix grey(60, length, OVMatrix::k8U, 220);
        testing::FillRect(grey, 0, 33, length, 27, 40);
        BoundaryRefineContext context(&grey, nullptr);
        bool lightBelow = false;
        OV_LineSegmentEnhanced found;
        ASSERT_TRUE(
            RefineBoundaryLineOnBinaryImage(context, lightBelow, {{0, 28}, {length - 1, 28}}, {8, 130, 10}, found));
        EXPECT_NEAR(found.GetStartPoint().y, 32.5, 1) << length;
        EXPECT_EQ(found.GetStartPoint().y, found.GetEndPoint().y) << length;
    }
}

TEST(BoundaryRefiner, RefusesWhatLiesOutsideOrCollapses) {
    const OVMatrix grey(100, 100, OVMatrix::k8U, 200);
    BoundaryRefineContext context(&grey, nullptr);
    context.scoringMode = 1;
    float corners[4][2];
    EXPECT_FALSE(RefineCodeRegionBoundary(context, {-40, 50, 10, 90}, {5, true}, corners));
    EXPECT_FALSE(RefineCodeRegionBoundary(context, {10, 150, 10, 90}, {5, false}, corners));
    int first = 7, second = 8;
    // Begins at row 120 of an image that ends at 99; a refusal must leave the 7 alone.
    PixelRect outside{120, 150, 0, 50};
    EXPECT_FALSE(IdentifyCriticalGreyScaleInRect(grey, outside, first, second));
    EXPECT_EQ(first, 7);
    OVMatrix out;
    // Top left and bottom left are the same point, so the quad's left side has no length.
    EXPECT_FALSE(
        WarpQuadToUprightRectangle(grey, {{{90, 50}, {10, 50}, {10, 50}, {90, 51}}}, 1, out, corners, nullptr));
}

}  // namespace
}  // namespace orvane::lvx
