/*
 * Checks the order of three finder patterns, the handling of negative coordinates, and how
 * alignment patterns are compared and merged. The values are small enough to work out by hand.
 */
#include "main/lvx_img_readbarcode/qr/pattern_records.h"

#include <gtest/gtest.h>

namespace matrixcore {
namespace {

using orvane::MakeOVRefOfObject;

TEST(ResultPoint, BestPatternsStartLeftOfTheCorner) {
    struct Case {
        const char* name;
        float points[3][2];
        float ordered[3][2];
    };
    // Image coordinates: y grows downwards.
    for (const Case& c : {
             // The corner belongs in the middle, opposite the longest side. In the first two cases
             // that side joins (50, 0) and (0, 50). In the third, two sides tie at the root of 85,
             // and the one from (2, 9) to (4, 0) is taken, which makes (0, 0) the corner.
             Case{"corner last", {{50, 0}, {0, 50}, {0, 0}}, {{0, 50}, {0, 0}, {50, 0}}},
             Case{"corner first, arms exchanged", {{0, 0}, {50, 0}, {0, 50}}, {{0, 50}, {0, 0}, {50, 0}}},
             Case{"two longest sides: the first test wins", {{0, 0}, {2, 9}, {4, 0}}, {{2, 9}, {0, 0}, {4, 0}}},
         }) {
        std::vector<OVRef<ResultPoint>> points;
        for (const auto& p : c.points) points.push_back(MakeOVRefOfObject<ResultPoint>(p[0], p[1]));
        ResultPoint::orderBestPatterns(points);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(points[i]->getX(), c.ordered[i][0]) << c.name << " " << i;
            EXPECT_EQ(points[i]->getY(), c.ordered[i][1]) << c.name << " " << i;
        }
    }
}

TEST(FinderPattern, CentresKeepNegativeCoordinatesThePositionDoesNot) {
    // The last centre, at -1, has no estimate, whereas -0.5 in the first is a real coordinate that
    // the position raises to 0.
    const float xs[3] = {-0.5f, 1, -1}, ys[3] = {4, 5, -1}, moduleSizes[2] = {2, 3};
    const qrcode::FinderPattern pattern(xs, ys, moduleSizes);
    EXPECT_EQ(pattern.getX(), 0);
    EXPECT_EQ(pattern.centers[0].getX(), -0.5f);
    EXPECT_EQ(pattern.centers[2].getX(), -1);
    EXPECT_EQ(pattern.getEstimatedModuleSize(), 2.5f);
}

TEST(AlignmentPattern, NearnessComparesPlaceAndModuleSize) {
    struct Case {
        const char* name;
        float estimated, moduleSize, row, column;
        bool near;
    };
    // The pattern lies at column 10, row 20. In the third case the difference of 1 exceeds the
    // estimate of 0.5 and passes by the one-pixel rule alone; in the fourth the row is 7 away with
    // 6 allowed.
    for (const Case& c : {
             Case{"size off by more than the estimate", 4, 10, 20, 10, false},
             Case{"size off by less than the estimate", 6, 10, 20, 10, true},
             Case{"size off by one pixel", 0.5f, 1.5f, 20, 10, true},
             Case{"row too far", 6, 6, 27, 10, false},
             Case{"row and column exchanged", 6, 6, 10, 20, false},
         }) {
        EXPECT_EQ(qrcode::AlignmentPattern(10, 20, c.estimated).isNearPattern(c.moduleSize, c.row, c.column), c.near)
            << c.name;
    }
}

TEST(AlignmentPattern, MergedEstimatesAverageAndShareRingPoints) {
    // The rows in is pair with ys and the columns in js with xs, so x is (10 + 14) / 2 = 12 and y
    // is (20 + 22) / 2 = 21.
    const float xs[2] = {10, 12}, ys[2] = {20, 22}, is[2] = {22, 24}, js[2] = {14, 16};
    const qrcode::AlignmentPattern pattern(xs, ys, 4);
    const auto merged = pattern.mergeEstimate(is, js, 6);
    EXPECT_EQ(merged->getX(), 12);
    EXPECT_EQ(merged->getY(), 21);
    EXPECT_EQ(merged->centers[1].getX(), 14);
    EXPECT_EQ(merged->centers[1].getY(), 23);
    EXPECT_EQ(merged->getEstimatedModuleSize(), 5);
    EXPECT_EQ(merged->ringPoints, pattern.ringPoints);
}

}  // namespace
}  // namespace matrixcore
