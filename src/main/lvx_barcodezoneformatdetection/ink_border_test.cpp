/*
 * Checks the border search on drawn pictures whose ink ends at known pixels: a plain block, a
 * single module that stands out, and separate bars. The edges are shorter than 256 pixels, so each
 * of their pixels is a place of its own.
 */
#include "main/lvx_barcodezoneformatdetection/ink_border.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

constexpr int kWidth = 80, kHeight = 60;

TEST(InkBorder, LiesWhereTheInkEnds) {
    struct Case {
        const char* name;
        int top;  // of the ink
        bool isFound;
    };
    // The edge lies at y = 22 and the reach of 8 covers rows 14 to 30. Ink from 12 on leaves no
    // clear row out to 14, and ink from 40 on is never seen.
    for (const Case& c : std::vector<Case>{{"outside of the edge", 16, true},
                                           {"inside of it", 26, true},
                                           {"no paper in reach", 12, false},
                                           {"no ink in reach", 40, false}}) {
        cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
        ink(cv::Rect(10, c.top, 60, 50 - c.top)).setTo(255);
        const auto points = FindOutermostInk(*BinaryImage(ink), {{10, 22}, {69, 22}}, {0, 8, 1, false});
        EXPECT_EQ(points.size(), c.isFound ? 60u : 0u) << c.name;
        for (const OVPoint_<int>& point : points) EXPECT_EQ(point.y, c.top) << c.name;
    }
}

// The outermost row of a symbol may hold one dark module, with light ones inside of it.
TEST(InkBorder, ReachesAModuleThatStandsAlone) {
    constexpr int kModule = 4, kTop = 20;
    cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
    ink(cv::Rect(10, kTop + 2 * kModule, 60, 20)).setTo(255);
    ink(cv::Rect(40, kTop, kModule, kModule)).setTo(255);
    // The edge runs through the module's last row, 23. Its 4 ink places exceed the 1 of 60 that
    // passes as clear, so the search goes on to row 19 and finds the module's top at 20.
    const int y = kTop + kModule - 1;
    const auto points = FindOutermostInk(*BinaryImage(ink), {{10, y}, {69, y}}, {0, 10, 3, false});
    EXPECT_EQ(std::count_if(points.begin(), points.end(), [](const auto& point) { return point.y == kTop; }), kModule);
}

// The last bars of a linear code.
TEST(InkBorder, OfSeveralBarsTheNearestOrTheOutermost) {
    cv::Mat ink = cv::Mat::zeros(kHeight, kWidth, CV_8U);
    for (int x : {20, 21, 30, 31, 36, 37}) ink(cv::Rect(x, 10, 1, 40)).setTo(255);
    const OVRef<OVMatrix> image = BinaryImage(ink);
    // Column 32 is paper, so the nearest border is the bar that ends at 31. The outermost search
    // starts at 42 and meets the bar that ends at 37.
    const OV_LineSegment edge({32, 10}, {32, 49});
    const auto nearest = FindOutermostInk(*image, edge, {3, 10, 1, false});
    const auto outermost = FindOutermostInk(*image, edge, {3, 10, 1, true});
    ASSERT_FALSE(nearest.empty() || outermost.empty());
    EXPECT_EQ(nearest.front().x, 31);
    EXPECT_EQ(outermost.front().x, 37);
}

}  // namespace
}  // namespace orvane::lvx
