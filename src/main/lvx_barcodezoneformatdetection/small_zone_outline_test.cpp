/*
 * Draws a filled shape and a separate blot of ink, and checks whether the shape's corners come
 * back in the zone's order.
 */
#include "main/lvx_barcodezoneformatdetection/small_zone_outline.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>
#include <vector>

#include "testing/binary_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(SmallZoneOutline, HoldsAllInkOfTheZone) {
    const OVQuadPoints square = {{{20, 24}, {46, 14}, {56, 40}, {30, 50}}};
    const OVQuadPoints trapezium = {{{20, 20}, {50, 20}, {46, 50}, {24, 50}}};
    struct Case {
        const char* name;
        OVQuadPoints ink, zone;
        // At (5, 5) it lies far from the zones and must not matter. At (46, 48) its first pixel is
        // about 3.6 pixels beyond the lower right edge, so in the strip between 3 and 5 where ink
        // stops the search.
        cv::Point blot;
        bool isFound;
    };
    for (const Case& c : std::vector<Case>{
             {"tilted edges", square, {{{18, 26}, {45, 16}, {56, 38}, {32, 52}}}, {5, 5}, true},
             {"something beside it", square, {{{18, 26}, {45, 16}, {56, 38}, {32, 52}}}, {46, 48}, false},
             {"in perspective", trapezium, trapezium, {5, 5}, false},
             {"no ink", {}, square, {5, 5}, false},
         }) {
        cv::Mat ink = cv::Mat::zeros(70, 70, CV_8U);
        std::vector<cv::Point> corners;
        for (const OVPoint_<int>& corner : c.ink) corners.emplace_back(corner.x, corner.y);
        cv::fillConvexPoly(ink, corners, 255);
        ink(cv::Rect(c.blot, cv::Size(5, 5))).setTo(255);
        const auto outline = FindSmallZoneOutline(*BinaryImage(ink), OV_Quad(c.zone), 3);
        ASSERT_EQ(outline.has_value(), c.isFound) << c.name;
        if (!outline) continue;
        // Found corners are whole pixels, so a small distance is allowed.
        for (int i = 0; i < 4; ++i) EXPECT_LT((*outline)[i].DistanceTo(c.ink[i]), 1.5) << c.name << ", corner " << i;
    }
}

}  // namespace
}  // namespace orvane::lvx
