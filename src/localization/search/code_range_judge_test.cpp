#include "localization/search/code_range_judge.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>
#include <random>

#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

cv::Mat InkOf(const testing::SymbolRequest& request, int modulePixels, int margin) {
    const testing::DrawnSymbol symbol = testing::DrawSymbol(request);
    EXPECT_TRUE(symbol.error.empty()) << symbol.error;
    cv::Mat ink;
    cv::resize(symbol.modules < 128, ink, {}, modulePixels, modulePixels, cv::INTER_NEAREST);
    cv::copyMakeBorder(ink, ink, margin, margin, margin, margin, cv::BORDER_CONSTANT, 0);
    return ink;
}

TEST(CodeRangeJudge, TellsCodesFromOtherInk) {
    cv::Mat frame = cv::Mat::zeros(200, 200, CV_8U), page(200, 700, CV_8U, cv::Scalar(235));
    cv::rectangle(frame, {40, 40, 120, 120}, 255, cv::FILLED);
    for (int y = 40; y < 200; y += 40) {
        cv::putText(page, "a few lines of print", {10, y}, cv::FONT_HERSHEY_COMPLEX, 1, 20, 2);
    }
    struct Case {
        const char* name;
        cv::Mat ink;
        bool isCode;
    };
    for (const Case& c : {Case{"DataMatrix", InkOf({"71", "Judge this texture", {}}, 4, 20), true},
                          {"QR", InkOf({"58", "Judge this texture", {}}, 3, 20), true},
                          {"a solid block", frame, false},
                          {"blank paper", cv::Mat::zeros(200, 200, CV_8U), false},
                          {"a thin page", cv::Mat::zeros(3, 500, CV_8U), false}}) {
        const OVRef<OVMatrix> binary = testing::BinaryImage(c.ink);
        const CodeRange range = JudgeCodeRangeOfBlock(*binary, {0, 0, c.ink.cols, c.ink.rows}, true);
        EXPECT_EQ(range.isCode, c.isCode) << c.name;
        // Rectangles may stick out of the image, or lie beside it.
        JudgeCodeRangeOfBlock(*binary, {-30, -30, c.ink.cols + 60, c.ink.rows + 60}, false);
        EXPECT_FALSE(JudgeCodeRangeOfBlock(*binary, {c.ink.cols + 5, c.ink.rows + 5, 40, 40}, false).isCode) << c.name;
    }
}

TEST(CodeRangeJudge, CutsTheRectangleToTheCode) {
    constexpr int kMargin = 120;
    const cv::Mat ink = InkOf({"71", "Judge this texture and its place", {}}, 5, kMargin);
    const CodeRange range = JudgeCodeRangeOfBlock(*testing::BinaryImage(ink), {0, 0, ink.cols, ink.rows}, false);
    ASSERT_TRUE(range.isCode);
    const int side = ink.cols - 2 * kMargin, margin = side / 3;
    EXPECT_LE(range.rect.x, kMargin);
    EXPECT_GE(range.rect.x + range.rect.width, kMargin + side);
    EXPECT_GT(range.rect.x, kMargin - margin);
    EXPECT_GT(range.rect.y, kMargin - margin);
    EXPECT_LT(range.rect.height, side + 2 * margin);
    EXPECT_EQ(range.moreScaleLevel, 1);
}

TEST(CodeRangeJudge, LargeModulesCanBeReadSmaller) {
    const cv::Mat ink = InkOf({"58", "1", {}}, 26, 60);
    const CodeRange range = JudgeCodeRangeOfBlock(*testing::BinaryImage(ink), {0, 0, ink.cols, ink.rows}, true);
    ASSERT_TRUE(range.isCode);
    EXPECT_EQ(range.moreScaleLevel, 3);
}

}  // namespace
}  // namespace orvane::lvx
