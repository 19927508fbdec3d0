/*
 * Draws one turned alignment pattern pixel by pixel and checks that the finder returns its centre
 * to within a pixel, and nothing when the centre is light, the window misses it or the border cuts
 * it off.
 */
#include "main/lvx_img_readbarcode/qr/alignment_finder.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

namespace matrixcore::qrcode {
namespace {

// An alignment pattern with its centre at `centre`, turned, in an 80 x 80 image; and the finder over a window.
OVRef<AlignmentPattern> FindIn(double modulePixels, double degrees, cv::Point2f centre, cv::Rect window,
                               bool lightCentre = false) {
    constexpr int kSide = 80;
    auto image = orvane::MakeOVRefOfObject<OVMatrix>(kSide, kSide, OVMatrix::k8U);
    const double turn = degrees * CV_PI / 180, c = std::cos(turn), s = std::sin(turn);
    for (int y = 0; y < kSide; y++) {
        for (int x = 0; x < kSide; x++) {
            const double dx = x + 0.5 - centre.x, dy = y + 0.5 - centre.y;
            // Distance from the centre in modules, the larger of the two along the turned axes, so
            // that equal values form a square. Below 0.5 is the centre module, 1.5 to 2.5 the dark
            // ring.
            const double ring = std::max(std::abs(c * dx + s * dy), std::abs(c * dy - s * dx)) / modulePixels;
            const bool dark = ring < 0.5 ? !lightCentre : ring > 1.5 && ring < 2.5;
            image->ptr(y)[x] = dark ? 255 : 0;
        }
    }
    return AlignmentPatternFinder(image, window.x, window.y, window.width, window.height, float(modulePixels)).find();
}

TEST(AlignmentPatternFinder, FindsTheCentre) {
    const cv::Point2f centre(41.5f, 37.5f);
    for (double modulePixels : {3.0, 4.0, 7.0, 10.0}) {
        for (double degrees : {0.0, 5.0, -8.0}) {
            const auto pattern = FindIn(modulePixels, degrees, centre, {5, 5, 70, 70});
            ASSERT_TRUE(pattern) << modulePixels << " pixels, " << degrees;
            for (const ResultPoint& found : pattern->centers) {
                // The finder gives pixel indexes while `centre` counts from pixel edges, hence the
                // 0.5.
                EXPECT_NEAR(found.getX() + 0.5, centre.x, 1) << modulePixels << " pixels, " << degrees;
                EXPECT_NEAR(found.getY() + 0.5, centre.y, 1) << modulePixels << " pixels, " << degrees;
            }
        }
    }
}

TEST(AlignmentPatternFinder, NothingWithoutCentreOrOutsideTheWindow) {
    EXPECT_FALSE(FindIn(5, 0, {40, 40}, {5, 5, 70, 70}, true));
    // The pattern reaches from 27.5 to 52.5, so this window holds only light pixels.
    EXPECT_FALSE(FindIn(5, 0, {40, 40}, {60, 5, 19, 70}));
    EXPECT_FALSE(FindIn(5, 0, {2, 2}, {0, 0, 79, 79})) << "cut off by the border";
}

}  // namespace
}  // namespace matrixcore::qrcode
