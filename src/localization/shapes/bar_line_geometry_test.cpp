/*
 * Checks the geometry helpers with small shapes whose results can be worked out by hand. Points
 * are in image coordinates with y growing downwards, so a turn from right to down is clockwise.
 * Quads are compared corner by corner, so the tests also pin the corner a quad starts at and the
 * way it runs; the same shape begun elsewhere would fail.
 */
#include "localization/shapes/bar_line_geometry.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

using Point = OVPoint_<int>;

TEST(ClockwiseTurn, HoldsInLargeImages) {
    // The cross product is 50000 * 50000 = 2,500,000,000, more than a 32-bit int holds, so it
    // needs a wider type.
    EXPECT_TRUE(IsClockwiseTurn({0, 0}, {50000, 0}, {50000, 50000}));
    EXPECT_FALSE(IsClockwiseTurn({0, 0}, {50000, 50000}, {50000, 0}));
    EXPECT_FALSE(IsClockwiseTurn({0, 0}, {10, 10}, {20, 20}));
}

TEST(RectAroundSegment, RunsRoundFromTheFirstEnd) {
    OVQuadPoints quad;
    BuildRectAroundSegment({{10, 10}, {30, 10}}, quad, 3);
    EXPECT_EQ(quad, (OVQuadPoints{{{10, 7}, {10, 13}, {30, 13}, {30, 7}}}));
    BuildRectAroundSegment({{10, 10}, {30, 10}}, quad, -1);
    // The segment is 20 long, which gives 200 on each side of it.
    EXPECT_EQ(quad[1].y - quad[0].y, 400);
}

TEST(RotatedRect, StartsAtItsLowerLeftCorner) {
    OVQuadPoints quad;
    GetRotatedRectVertices(OVRotatedRect(10, 10, 4, 2, 0), quad);
    EXPECT_EQ(quad, (OVQuadPoints{{{8, 11}, {8, 9}, {12, 9}, {12, 11}}}));
}

TEST(BarSideLine, DependsOnTheKindOfBlock) {
    CodeConnBlock bar;
    bar.vertices = {{{10, 0}, {14, 0}, {14, 50}, {10, 50}}};
    struct Case {
        const char* name;
        int sideIndex;
        uint8_t kind;
        Point point;
        int x;
    };
    // The sides lie at x = 10 and x = 14. From x = 12 both are equally far, and the kinds settle
    // that tie differently: 14 for light, 10 for ink.
    for (const Case& c : {
             Case{"ink: the farther side", -1, 1, {0, 25}, 14},
             Case{"light: the nearer side", -1, 0, {0, 25}, 10},
             Case{"marked side", 3, 1, {0, 25}, 10},
             Case{"light, halfway", -1, 0, {12, 25}, 14},
             Case{"ink, halfway", -1, 1, {12, 25}, 10},
         }) {
        bar.sideIndex = c.sideIndex;
        bar.kindFlag = c.kind;
        OV_LineSegmentEnhanced side;
        CalcBarSideLines(bar, side, c.point);
        EXPECT_EQ(side.GetVertex(0).x, c.x) << c.name;
        EXPECT_EQ(side.GetVertex(1).x, c.x) << c.name;
    }
}

TEST(PointInQuad, BorderBelongsToEitherWinding) {
    const OVQuadPoints clockwise = {{{0, 0}, {20, 5}, {22, 30}, {2, 25}}};
    const OVQuadPoints anticlockwise = {{clockwise[0], clockwise[3], clockwise[2], clockwise[1]}};
    for (const OVQuadPoints& quad : {clockwise, anticlockwise}) {
        for (const Point& corner : quad) EXPECT_TRUE(IsPointInQuad(corner, quad));
        EXPECT_TRUE(IsPointInQuad({11, 15}, quad));
        EXPECT_FALSE(IsPointInQuad({23, 30}, quad));
        // The top edge passes x = 10 at y = 2.5, so this point is outside although the bounding
        // box holds it.
        EXPECT_FALSE(IsPointInQuad({10, 1}, quad));
    }
}

TEST(BandAroundLine, WantsTheReferenceDirection) {
    const OV_LineSegmentEnhanced down({50, 0}, {50, 100});
    // The line runs at 90 degrees. The narrow tolerance reaches 12 degrees from 90 or from the
    // opposite 270, so 102 and 258 pass while 103 and 257 don't.
    for (const auto& [reference, wide, accepted] : std::initializer_list<std::tuple<int, bool, bool>>{
             {102, false, true}, {103, false, false}, {103, true, true}, {258, false, true}, {257, false, false}}) {
        OVQuadPoints band{};
        EXPECT_EQ(BuildBandQuadAroundLine(down, band, 11, 40, reference, 0, 0, wide), accepted) << reference;
        // A refused line must leave the output untouched.
        EXPECT_EQ(band != OVQuadPoints{}, accepted) << reference;
    }

    OVQuadPoints band;
    ASSERT_TRUE(BuildBandQuadAroundLine(down, band, 11, 40, 90, 0, 0, false));
    // Centred on the line's middle (50, 50), the band is 11 wide and extends 40 to one side only.
    EXPECT_EQ(band, (OVQuadPoints{{{90, 55}, {50, 55}, {50, 44}, {90, 44}}}));
}

TEST(RunListSimilarity, ComparesProportions) {
    const auto runs = [](std::initializer_list<int> lengths) {
        std::vector<SegmentInfo> list;
        // End offsets are inclusive: lengths 2 and 4 end at 1 and 5.
        int end = -1;
        for (int length : lengths) {
            SegmentInfo run;
            run.length = length;
            run.endOffset = end += length;
            list.push_back(run);
        }
        return list;
    };
    EXPECT_FLOAT_EQ(CalcSegmentListSimilarity(runs({2, 4}), runs({4, 8}), 2), 1);
    EXPECT_NEAR(CalcSegmentListSimilarity(runs({2, 4}), runs({2, 2}), 2), 0.708, 0.001);
}

}  // namespace
}  // namespace orvane::lvx
