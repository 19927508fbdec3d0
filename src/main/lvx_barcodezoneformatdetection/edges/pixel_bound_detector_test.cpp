/*
 * Tests DetectEdge on drawn pictures: a filled block, a blank image and generated barcodes. Where
 * a true border is known, the search starts on it or some way off, and the answer has to come back
 * to it within a tolerance. On the blank image it must confirm nothing and stay within bounds.
 */
#include "main/lvx_barcodezoneformatdetection/edges/pixel_bound_detector.h"

#include <gtest/gtest.h>

#include "testing/small_image.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Edges of a zone go round as top, right, bottom and left, while side codes count top, bottom,
// left and right.
constexpr int kSideOfEdge[4] = {0, 3, 1, 2};

TEST(PixelBoundDetector, PutsLinesOnTheBorderOfABlock) {
    OVMatrix image(200, 300, OVMatrix::k8U);
    // Covers x 60 to 239 and y 50 to 149, which the borders below repeat.
    FillRect(image, 60, 50, 180, 100, 255);
    struct Case {
        const char* name;
        int side;
        OV_LineSegmentEnhanced line, border;
    };
    const OV_LineSegmentEnhanced top({60, 50}, {239, 50}), right({239, 50}, {239, 149});
    for (const Case& c : std::vector<Case>{
             {"on the border", 0, top, top},
             {"one pixel outside", 0, {{60, 49}, {239, 49}}, top},
             {"outside", 0, {{60, 30}, {239, 30}}, top},
             {"inside", 0, {{60, 83}, {239, 83}}, top},
             {"tilted", 0, {{60, 44}, {239, 56}}, top},
             {"right side, inside", 3, {{219, 50}, {219, 149}}, right},
             {"right side, outside and tilted", 3, {{250, 50}, {246, 149}}, right},
         }) {
        OV_LineSegmentEnhanced found = c.line;
        float innerRatio = 0;
        uint8_t isConfirmed = 0;
        // The same line is input and output here, so this also covers a caller that passes one
        // object for both.
        EXPECT_TRUE(PixBoundDetectorSet(&image).DetectEdge(found, c.side, 0, found, innerRatio, isConfirmed));
        const int axis = c.side < 2 ? 1 : 0;
        // One pixel of slack lets the line lie on either side of the border.
        EXPECT_NEAR(found.GetStartPoint()[axis], c.border.GetStartPoint()[axis], 1) << c.name;
        EXPECT_NEAR(found.GetEndPoint()[axis], c.border.GetEndPoint()[axis], 1) << c.name;
        EXPECT_TRUE(isConfirmed) << c.name;
    }
}

TEST(PixelBoundDetector, ConfirmsNothingWithoutABorder) {
    const OVMatrix image(80, 120, OVMatrix::k8U);
    for (int side = 0; side < 4; ++side) {
        // The line spans the whole image, horizontal for top and bottom, vertical for left and
        // right.
        const OV_LineSegmentEnhanced line =
            side < 2 ? OV_LineSegmentEnhanced({0, 40}, {119, 40}) : OV_LineSegmentEnhanced({60, 0}, {60, 79});
        OV_LineSegmentEnhanced found;
        float innerRatio = 0;
        uint8_t isConfirmed = 0;
        PixBoundDetectorSet(&image).DetectEdge(line, side, 0, found, innerRatio, isConfirmed);
        EXPECT_FALSE(isConfirmed) << side;
        // No border stops the line, so it is the clipping that has to keep it within 120 by 80
        // pixels.
        EXPECT_FALSE(found.IsOutOfBounds(120, 80));
    }
}

TEST(PixelBoundDetector, FindsTheEdgesOfCodes) {
    std::mt19937 random(TestSeed(8));
    for (const char* symbology : {"58", "71", "55"}) {
        const DrawnSymbol symbol = DrawSymbol({symbology, "ORVANE 0123456789", {}}, 30);
        ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
        for (double degrees : {0, 6}) {
            for (double outward : {-1.0, 1.5}) {
                Look look;
                look.modulePixels = 5;
                look.degrees = degrees;
                const SymbolZone zone(MakePicture(symbol, look, random), 0);
                for (int edge = 0; edge < 4; ++edge) {
                    const OV_LineSegmentEnhanced border = zone.area->GetEdges()[edge];
                    OV_LineSegmentEnhanced found = border;
                    // A negative distance starts inside of the code. With modules of 5 pixels the
                    // lines start 5 pixels inside or 7.5 outside.
                    found.TranslateBasedOnDirection(LSTD_LEFT, outward * look.modulePixels);
                    float innerRatio = 0;
                    uint8_t isConfirmed = 0;
                    PixBoundDetectorSet(zone.image.get())
                        .DetectEdge(found, kSideOfEdge[edge], 0, found, innerRatio, isConfirmed);
                    // Both ends must come within 5.5 pixels of the true edge, which is one module
                    // and half a pixel.
                    for (int end : {0, 1}) {
                        EXPECT_LE(std::abs(border.CalcDistanceToPoint(found.GetVertex(end))), look.modulePixels + 0.5)
                            << symbology << " at " << degrees << ", edge " << edge << " from " << outward;
                    }
                }
            }
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
