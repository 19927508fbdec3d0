/*
 * Checks which block answers for a module, how a shifted block gives modules back and how
 * references vote on a block's place. Lines are 10 pixels apart and begin at 0, 1000 or 2000, so a
 * coordinate shows which block it came from.
 */
#include "deblur/grid/grid_blocks.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

GridBlock BlockAt(int firstRow, int firstColumn, int modules, int firstLine = 0) {
    GridBlock block;
    for (int i = 0; i <= modules; ++i) {
        for (std::vector<int>& axis : block.lines) axis.push_back(firstLine + 10 * i);
    }
    block.first = {firstRow, firstColumn};
    return block;
}

TEST(GridBlockMap, TheEarliestBlockAfterTheWholeGridCountsForAModule) {
    GridBlockMap map;
    map.InitGridBlockMap(BlockAt(0, 0, 6));
    EXPECT_EQ(map.GetModuleCellBounds(5, 5).top, 50);
    map.RegisterGridBlock(BlockAt(-2, 3, 4, 1000));
    map.RegisterGridBlock(BlockAt(0, 3, 4, 2000));
    EXPECT_EQ(map.GetBlocks()[1].coveredFrom, (ModuleCounts{2, 0})) << "rows before the symbol aren't covered";
    // Row 0 is the block's own row 2, as it begins at -2: 1000 + 2 * 10.
    EXPECT_EQ(map.GetModuleCellBounds(0, 3).top, 1020);
    EXPECT_EQ(map.GetModuleCellBounds(0, 3).left, 1000);
    EXPECT_EQ(map.GetModuleCellBounds(2, 3).top, 2020) << "beyond the first one's rows";
}

TEST(GridBlockMap, AShrunkBlockGivesModulesBack) {
    GridBlockMap map;
    map.InitGridBlockMap(BlockAt(0, 0, 6));
    map.RegisterGridBlock(BlockAt(1, 1, 3, 1000));
    map.ShrinkGridBlock(0, {1, 1});
    map.ShrinkGridBlock(1, {0, 0});
    EXPECT_EQ(map.GetModuleCellBounds(1, 1).top, 1000);

    map.ShrinkGridBlock(1, {1, 0});
    EXPECT_EQ(map.GetBlockIndexAt(1, 1), 0) << "its lines begin a module later now";
    EXPECT_EQ(map.GetModuleCellBounds(2, 1).top, 1000);
    EXPECT_EQ(map.GetModuleCellBounds(3, 1).top, 1010);

    // The block begins at row 0 and column 0 now, but doesn't win back row 1. Its three modules
    // end before 3, which leaves it row 2 with columns 1 and 2.
    map.ShrinkGridBlock(1, {-2, -1});
    EXPECT_EQ(map.GetModuleCellBounds(2, 1).top, 1020);
    EXPECT_EQ(map.GetBlockIndexAt(3, 1), 0);
    EXPECT_EQ(map.GetBlockIndexAt(2, 3), 0);
}

TEST(GridBlock, TakesThePlaceMostReferencesName) {
    GridBlock block = BlockAt(0, 0, 8);
    // The rows get votes for 3, 3, 4 and 4, as y = 75 is in cell 7 and 11 - 7 = 4. The columns get
    // 7 three times, then 99 and 0; the last point lies below the lines and votes on columns
    // alone.
    const std::vector<GridReference> centres = {{0, {5, 5}, {3, 7}},
                                                {1, {75, 5}, {3, 14}},
                                                {2, {75, 75}, {11, 14}},
                                                {3, {5, 75}, {11, 99}},
                                                {3, {5, 200}, {0, 0}}};
    EXPECT_EQ(AlignGridBlockToGridLines(block, centres, false), (std::array<bool, 2>{true, true}));
    EXPECT_EQ(block.first, (ModuleCounts{3, 7})) << "the first of equally many votes";

    const std::vector<GridReference> borders = {{0, {0, 0}, {24, 0}}, {2, {80, 80}, {32, 8}}};
    EXPECT_EQ(AlignGridBlockToGridLines(block, borders, true), (std::array<bool, 2>{true, true}));
    EXPECT_EQ(block.first, (ModuleCounts{24, 0}));

    // y = -5 is above the first line, so the row stays at 24.
    EXPECT_EQ(AlignGridBlockToGridLines(block, {{0, {5, -5}, {3, 7}}}, false), (std::array<bool, 2>{false, true}));
    EXPECT_EQ(block.first, (ModuleCounts{24, 7}));
}

}  // namespace
}  // namespace orvane::lvx
