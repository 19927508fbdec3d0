/*
 * Checks DrawSymbol and MakePicture against known symbols: the reported corners must sit on the
 * edge of the ink at several turns, and bars must have the height asked for.
 */
#include "testing/symbol_picture.h"

#include <gtest/gtest.h>

namespace orvane::testing {
namespace {

TEST(SymbolPicture, CornersFollowTheInk) {
    std::mt19937 random(7);
    const DrawnSymbol symbol = DrawSymbol({"58", "01234567", {}});
    ASSERT_EQ(symbol.modules.size(), cv::Size(21, 21)) << symbol.error;
    for (double degrees : {0.0, 30.0, 90.0, 200.0}) {
        Look look;
        look.degrees = degrees;
        const SymbolPicture picture = MakePicture(symbol, look, random);
        // Just inside the finder at the first corner there is ink, just outside paper.
        const cv::Point2f inward = (picture.corners[2] - picture.corners[0]) * (0.5 / 21);
        // The diagonal spans 21 modules each way, so `inward` is half a module along both sides,
        // two pixels each at the default size of 4.
        const cv::Point2f inside = picture.corners[0] + inward, outside = picture.corners[0] - inward;
        EXPECT_LT(picture.image.at<uint8_t>(inside), 60) << degrees;
        EXPECT_GT(picture.image.at<uint8_t>(outside), 200) << degrees;
    }
}

TEST(SymbolPicture, BarsKeepTheirHeight) {
    const DrawnSymbol code128 = DrawSymbol({"20", "abc", {}}, 30);
    EXPECT_EQ(code128.modules.rows, 30) << code128.error;
    // Start, three letters and check character take 11 modules each, the stop 13.
    EXPECT_EQ(code128.modules.cols, 11 * 5 + 13) << code128.error;
}

}  // namespace
}  // namespace orvane::testing
