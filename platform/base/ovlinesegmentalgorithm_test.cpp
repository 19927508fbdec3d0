/*
 * Checks fitted lines against exact end points, then against noisy points at many angles.
 */
#include "platform/base/ovlinesegmentalgorithm.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

namespace orvane {
namespace {

using Point = OVPoint_<int>;
using Points = std::vector<Point>;

TEST(FitLine, SpansTheImageInTheDirectionOfThePoints) {
    struct Case {
        const char* name;
        Points points;
        bool fits;
        Point first, second;
    };
    for (const Case& c : std::vector<Case>{
             {"flat", {{10, 5}, {20, 5}, {30, 5}}, true, {0, 5}, {99, 5}},
             {"upward", {{7, 20}, {7, 10}}, true, {7, 49}, {7, 0}},
             {"along the border", {{0, 20}, {0, 10}}, true, {0, 49}, {0, 0}},
             {"diagonal", {{10, 10}, {20, 20}}, true, {0, 0}, {49, 49}},
             {"one place", {{4, 6}, {4, 6}}, false, {4, 6}, {4, 6}},
             {"outside", {{-20, 5}, {-20, 9}, {-20, 7}}, false, {-20, 5}, {-20, 9}},
             {"no points", {}, false, {1, 2}, {3, 4}},
         }) {
        // These starting ends show that an empty list leaves the output untouched. In the outside
        // case the last point has y 7, yet the segment must reach 9.
        OV_LineSegment line(Point(1, 2), Point(3, 4));
        EXPECT_EQ(OVLineSegmentAlgorithm::FitLine(line, c.points, 100, 50), c.fits) << c.name;
        EXPECT_EQ(line, OV_LineSegment(c.first, c.second)) << c.name;
    }
}

TEST(FitLine, FollowsNoisyPointsAtEveryAngle) {
    // The fixed seed makes each run use the same noise.
    std::mt19937 random(7);
    std::uniform_int_distribution<int> noise(-1, 1);
    for (int degrees = 0; degrees < 180; degrees += 10) {
        Points points;
        for (int i = -25; i < 25; ++i) {
            // Negative lengths place points on the other side of (100,100), so the line runs
            // through it.
            const Point onLine = OV_LineSegmentEnhanced(Point(100, 100), degrees, 3 * i).GetEndPoint();
            points.emplace_back(onLine.x, onLine.y + noise(random));
        }
        OV_LineSegmentEnhanced line;
        ASSERT_TRUE(OVLineSegmentAlgorithm::FitLine(line, points, 200, 200)) << degrees;
        // Noise moves a point by at most 1 in y; the limit of 2 also allows for rounding and the
        // fit.
        for (const Point& point : points) EXPECT_LE(std::abs(line.CalcDistanceToPoint(point)), 2) << degrees;
    }
}

}  // namespace
}  // namespace orvane
