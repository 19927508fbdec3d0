#include "main/lvx_barcodezoneformatdetection/ink_border.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

constexpr int kWidth = 80, kHeight = 60;

// Teeth that hang from a line, with a tip every fourth pixel.
cv::Mat DrawTeeth(int left, int yLeft, int yRight) {
    cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
    for (int x = left; x < kWidth - 10; ++x) {
        const int top = yLeft + (yRight - yLeft) * (x - left) / (kWidth - 10 - left) + (x % 4 < 2 ? 0 : 5);
        ink(cv::Rect(x, top, 1, kHeight - 10 - top)).setTo(255);
    }
    return ink;
}

TEST(InkBorder, LiesWhereTheInkEnds) {
    const OV_LineSegment edge({10, 22}, {69, 22});
    struct Case {
        const char* name;
        int yLeft, yRight;  // of the ink's border
        int reach;
        bool isFound;
    };
    for (const Case& c : std::vector<Case>{
             {"outside of the edge", 16, 16, 8, true},
             {"inside of it", 26, 26, 8, true},
             {"tilted", 18, 25, 8, true},
             {"no paper in reach", 12, 12, 8, false},
             {"no ink in reach", 40, 40, 8, false},
         }) {
        const OVRef<OVMatrix> image = BinaryImage(DrawTeeth(10, c.yLeft, c.yRight));
        const auto border = FindInkBorder(*image, edge, {0, c.reach, 1, false});
        ASSERT_EQ(border.has_value(), c.isFound) << c.name;
        if (!border) continue;
        EXPECT_NEAR(border->GetStartPoint().y, c.yLeft, 1) << c.name;
        EXPECT_NEAR(border->GetEndPoint().y, c.yRight, 1) << c.name;
        EXPECT_EQ(border->GetStartPoint().x, 10) << c.name;
    }
}

TEST(InkBorder, OverlooksSpecks) {
    cv::Mat ink = DrawTeeth(10, 20, 20);
    ink.at<uchar>(15, 30) = ink.at<uchar>(17, 50) = 255;
    const OVRef<OVMatrix> image = BinaryImage(ink);
    for (int thinnestInk : {1, 3}) {
        const auto border = FindInkBorder(*image, {{10, 22}, {69, 22}}, {0, 8, thinnestInk, false});
        ASSERT_TRUE(border);
        EXPECT_NEAR(border->GetStartPoint().y, 20, 1);
        EXPECT_NEAR(border->GetEndPoint().y, 20, 1);
    }
}

// The outermost row of a symbol may hold one dark module, with light ones inside of it.
TEST(InkBorder, ReachesAModuleThatStandsAlone) {
    constexpr int kModule = 4, kTop = 20;
    cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
    ink(cv::Rect(10, kTop + 2 * kModule, 60, 20)).setTo(255);
    ink(cv::Rect(40, kTop, kModule, kModule)).setTo(255);
    const int y = kTop + kModule - 1;
    const auto points = FindOutermostInk(*BinaryImage(ink), {{10, y}, {69, y}}, {0, 10, 3, false});
    EXPECT_EQ(std::count_if(points.begin(), points.end(), [](const auto& point) { return point.y == kTop; }), kModule);
}

// The last bars of a linear code.
TEST(InkBorder, OfSeveralBarsTheNearestOrTheOutermost) {
    cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
    for (int x : {20, 21, 30, 31, 36, 37}) ink(cv::Rect(x, 10, 1, 40)).setTo(255);
    const OVRef<OVMatrix> image = BinaryImage(ink);
    const OV_LineSegment edge({32, 10}, {32, 49});
    const auto nearest = FindInkBorder(*image, edge, {3, 10, 1, false});
    const auto outermost = FindInkBorder(*image, edge, {3, 10, 1, true});
    ASSERT_TRUE(nearest && outermost);
    EXPECT_EQ(nearest->GetStartPoint().x, 31);
    EXPECT_EQ(outermost->GetStartPoint().x, 37);
}

}  // namespace
}  // namespace orvane::lvx
