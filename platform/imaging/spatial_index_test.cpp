/*
 * Tests the cell grid and the two indexes built on it, with points whose cells can be worked out
 * by hand and with seeded random ones. The grid tests check level sizes, clamping and the cells
 * along a segment. The index tests play the caller's loop: search for a dense block, read its
 * members, take it out, and repeat until the search gives up.
 */
#include "platform/imaging/spatial_index.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "platform/imaging/spatial_index_of_mark_matrix.h"
#include "platform/imaging/spatial_index_of_polygons.h"

namespace orvane {
namespace {

using Point = OVPoint_<int>;
using Points = std::vector<Point>;

// Exponent 4 gives cells of 16 pixels, so 300 columns need 19 cells and 100 rows need 7. Each
// further level halves both and rounds up, until one cell is left.
TEST(SpatialIndex, LevelsEndWithASingleCell) {
    const OVSpatialIndex index(100, 300, 4);
    std::vector<std::pair<int, int>> levels;
    index.GetLevelIndexRowColNum(levels);
    EXPECT_EQ(levels, (std::vector<std::pair<int, int>>{{7, 19}, {4, 10}, {2, 5}, {1, 3}, {1, 2}, {1, 1}}));
    EXPECT_EQ(index.GetBlockSide(1), 32);
    // Level -1 answers like level 0: 299 / 16 is 18 and 99 / 16 is 6. Positions come as (column,
    // row), the reverse of the row and column pairs above.
    EXPECT_EQ(index.CalcPosition({299, 99}, -1), Point(18, 6));
    // Points outside are moved to the nearest cell; level 1 has 4 rows, so the last one is 3.
    EXPECT_EQ(index.CalcPosition({-5, 500}, 1), Point(0, 3));
    EXPECT_EQ(OVSpatialIndex(-1, -1, 4).GetLevelCount(), 0);
}

TEST(SpatialIndex, CellsAlongASegment) {
    const OVSpatialIndex index(400, 600, 4);
    Points cells;
    index.CalcSpatialIndexsThroughLine({{3, 3}, {40, 3}}, cells, 0);
    EXPECT_EQ(cells, (Points{{0, 0}, {1, 0}, {2, 0}}));
    // Cells follow the direction of the segment, and each call replaces what the vector held. At
    // level 1 a cell is 32 pixels wide, so x = 40 falls into column 1.
    index.CalcSpatialIndexsThroughLine({{40, 3}, {3, 3}}, cells, 1);
    EXPECT_EQ(cells, (Points{{1, 0}, {0, 0}}));
    index.CalcSpatialIndexsThroughLine({{-90, -90}, {-3, 80}}, cells, 0);
    EXPECT_TRUE(cells.empty());

    std::mt19937 random(3);
    std::vector<Point> pixels;
    for (int round = 0; round < 500; ++round) {
        const OV_LineSegmentEnhanced line(Point(random() % 600, random() % 400), Point(random() % 600, random() % 400));
        index.CalcSpatialIndexsThroughLine(line, cells, 0);
        // Keeps the walk from listing cells far off the line: one of 160 pixels may name at most 2
        // * 10 + 4 = 24.
        ASSERT_LE(cells.size(), 2 * static_cast<std::size_t>(line.GetRealLength() / 16) + 4);
        EXPECT_EQ(cells.front(), index.CalcPosition(line.GetStartPoint(), 0));
        EXPECT_EQ(cells.back(), index.CalcPosition(line.GetEndPoint(), 0));
        line.Pixelate(pixels);
        for (const Point& p : pixels) {
            // Exactly one match means that no cell under a drawn pixel is skipped and none is
            // listed twice.
            ASSERT_EQ(std::count(cells.begin(), cells.end(), index.CalcPosition(p, 0)), 1) << p.x << ',' << p.y;
        }
    }
}

TEST(SpatialIndexOfPolygons, DensestCellOfTheFinestLevel) {
    OVSpatialIndexOfPolygons index(256, 256, 4);
    int polygon = 0;
    // x from 40 to 44 falls into column 2 and y = 70 into row 4; x = 50 below falls into column 3.
    // The point at x = -1 is outside and must not be counted.
    for (int i = 0; i < 20; ++i) index.InsertCentralPointOfPolygonsToSpatialIndex({40 + i % 5, 70}, polygon++);
    for (int i = 0; i < 12; ++i) index.InsertCentralPointOfPolygonsToSpatialIndex({50, 70}, polygon++);
    index.InsertCentralPointOfPolygonsToSpatialIndex({-1, 70}, polygon);

    PolygonBlock block;
    ASSERT_TRUE(index.GetMinBlockWithGivenNumOfPolygons(15, block));
    EXPECT_EQ(std::vector<int>({block.level, block.row, block.column}), (std::vector<int>{0, 4, 2}));
    EXPECT_EQ(index.GetPolygonIndexSetInBlock(block.level, block.row, block.column).size(), 20u);
    index.SetBlockExhausted(block);
    // The coarser cells lost the 20 polygons too, so their best count is 12.
    EXPECT_FALSE(index.GetMinBlockWithGivenNumOfPolygons(15, block));
    ASSERT_TRUE(index.GetMinBlockWithGivenNumOfPolygons(12, block));
    EXPECT_EQ(block.column, 3);
    // Coarser cells hold what is left.
    index.EraseGivenPolygonsCountInfo({50, 70});
    // One erased point leaves a count of 11, while the member list below still has 12 entries.
    EXPECT_FALSE(index.GetMinBlockWithGivenNumOfPolygons(12, block));
    EXPECT_EQ(index.GetPolygonIndexSetInBlock(4, 0, 0).size(), 12u);
    EXPECT_EQ(index.GetCell(4, 2).size(), 20u);
    EXPECT_TRUE(index.GetCell(99, -1).empty());
}

TEST(SpatialIndexOfPolygons, EveryCellIsAnsweredOnce) {
    std::mt19937 random(9);
    OVSpatialIndexOfPolygons index(1000, 1500, 4);
    for (int i = 0; i < 5000; ++i) {
        index.InsertCentralPointOfPolygonsToSpatialIndex(
            {static_cast<int>(random() % 1500), static_cast<int>(random() % 1000)}, i);
    }
    constexpr int kNeeded = 15;
    std::vector<int> seen;
    PolygonBlock block;
    while (index.GetMinBlockWithGivenNumOfPolygons(kNeeded, block)) {
        const std::vector<int> members = index.GetPolygonIndexSetInBlock(block.level, block.row, block.column);
        ASSERT_GE(members.size(), static_cast<std::size_t>(kNeeded));
        if (block.level > 0) {
            // A coarse block is returned only when no finer cell has 15 left, so its four parts
            // give at most 4 * 14 = 56 members.
            ASSERT_LT(members.size(), 4u * kNeeded);
        }
        seen.insert(seen.end(), members.begin(), members.end());
        index.SetBlockExhausted(block);
    }
    std::sort(seen.begin(), seen.end());
    EXPECT_EQ(std::adjacent_find(seen.begin(), seen.end()), seen.end());
    // The search ends when the single top cell has fewer than 15 left, so at least 4986 of the
    // 5000 points were returned.
    EXPECT_GT(seen.size(), 5000u - kNeeded);
}

TEST(SpatialIndexOfPolygons, BlocksAreFoundByTheirEnds) {
    CodeConnBlock bar;
    bar.vertices = {Point(10, 10), Point(14, 10), Point(14, 90), Point(10, 90)};
    bar.centre = {12, 50};
    OVSpatialIndexOfPolygons index(100, 100, 4);
    // Type 2 records the middle of the first edge, (12, 10), in row 0. Type 3 records that of the
    // third edge, (12, 90), in row 5. The centre at y = 50 would land in row 3, which has to stay
    // empty.
    index.InsertBlocksToSpatialIndex({bar}, 2, nullptr);
    const std::vector<CodeConnBlock> second{bar};
    index.InsertBlocksToSpatialIndex({bar}, 3, &second);
    EXPECT_EQ(index.GetCell(0, 0), (std::vector<int>{0}));
    EXPECT_EQ(index.GetCell(5, 0), (std::vector<int>{0, 1}));
    EXPECT_TRUE(index.GetCell(3, 0).empty());
}

TEST(SpatialIndexOfMarkMatrix, ClearedRegionsEndTheSearch) {
    constexpr int kNeeded = 20;
    OVSpatialIndexOfMarkMatrix index(640, 640, 5);
    Points marks;
    // Makes 15 rows of 17 marks, 255 in all; the five marks added afterwards lie far off and are
    // too few for a region.
    for (int y = 100; y < 220; y += 8) {
        for (int x = 200; x < 330; x += 8) marks.emplace_back(x, y);
    }
    for (int i = 0; i < 5; ++i) marks.emplace_back(500 + 10 * i, 600);
    index.InsertSelectedContourIntoSpatialIndex(77, {5, 5});
    index.InsertSelectedContourSetIntoSpatialIndex(marks);
    index.InsertBadContourIntoSpatialIndex(3, {5, 5});
    EXPECT_TRUE(index.GetCell(0, 0).entries.empty());
    EXPECT_EQ(index.GetCell(0, 0).contours, (std::vector<int>{3}));

    IndexRegion region;
    int rounds = 0, found = 0;
    for (int score; (score = index.GetMaxScoreNeededNum(kNeeded, region, false, true)) != -1; ++rounds) {
        ASSERT_LT(rounds, 400);
        index.CalcScoreForAllLevel(score, region.level, 30);
        index.GetRegionOfInterest(region, region.level);
        if (rounds == 0) {
            ASSERT_EQ(region.level, 1);
            EXPECT_EQ(region.firstColumn, 200 / 64);
            EXPECT_EQ(region.lastColumn, 328 / 64);
            EXPECT_EQ(region.firstRow, 100 / 64);
            EXPECT_EQ(region.lastRow, 212 / 64);
        }
        // Region bounds count cells of the region's level. At level 1 each covers 2 by 2 finest
        // cells, so rows 1 to 3 become rows 2 to 7.
        const int cells = 1 << region.level;
        for (int row = region.firstRow * cells; row < (region.lastRow + 1) * cells; ++row) {
            for (int column = region.firstColumn * cells; column < (region.lastColumn + 1) * cells; ++column) {
                found += index.GetCell(row, column).good > 0
                             ? static_cast<int>(index.GetCell(row, column).entries.size())
                             : 0;
                // Without clearing, the next search would meet the same marks again; the limit on
                // rounds stops such a loop.
                index.ClearGoodContourOfIndex(row, column);
            }
        }
    }
    EXPECT_EQ(rounds, 1);
    EXPECT_EQ(found, static_cast<int>(marks.size()) - 5);
}

}  // namespace
}  // namespace orvane
