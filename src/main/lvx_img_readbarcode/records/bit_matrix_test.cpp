/*
 * Checks that setRegion fills a region completely or not at all, and that getRow reuses or
 * replaces the array it is given. Bits are counted over the whole matrix, so a stray or partial
 * write shows up too.
 */
#include "main/lvx_img_readbarcode/records/bit_matrix.h"

#include <gtest/gtest.h>

namespace matrixcore {
namespace {

int CountBits(const BitMatrix& matrix) {
    int count = 0;
    for (uint64_t y = 0; y < matrix.height; ++y) {
        for (uint64_t x = 0; x < matrix.width; ++x) count += matrix.get(x, y);
    }
    return count;
}

TEST(BitMatrix, RegionMustLieInside) {
    struct Case {
        const char* name;
        int left, top;
        uint64_t width, height;
        int bitsSet;
    };
    // The last width is 2^64 - 4; added to left 8 it would wrap to 4 and seem to fit into 40
    // columns.
    for (const Case& c : {
             Case{"across a word border", 30, 1, 5, 2, 10},
             Case{"whole matrix", 0, 0, 40, 3, 120},
             Case{"no width", 3, 1, 0, 2, 0},
             Case{"no height", 3, 1, 2, 0, 0},
             Case{"one column too far", 36, 0, 5, 1, 0},
             Case{"one row too far", 0, 1, 1, 3, 0},
             Case{"negative left", -1, 0, 5, 1, 0},
             Case{"width that wraps round", 8, 0, ~uint64_t(0) - 3, 1, 0},
         }) {
        BitMatrix matrix(40, 3);
        // A count of 0 also marks the cases that must be refused.
        EXPECT_EQ(matrix.setRegion(c.left, c.top, c.width, c.height), c.bitsSet > 0) << c.name;
        EXPECT_EQ(CountBits(matrix), c.bitsSet) << c.name;
    }
}

TEST(BitMatrix, RowIsCopiedIntoALongEnoughArray) {
    BitMatrix matrix(33, 2);
    matrix.set(0, 1);
    matrix.set(32, 1);

    auto longer = orvane::MakeOVRefOfObject<BitArray>(100);
    // Bit 99 lies in the fourth word, while a row of 33 columns fills two, so it must survive the
    // copy.
    longer->set(99);
    const auto reused = matrix.getRow(1, longer);
    EXPECT_EQ(reused, longer);
    EXPECT_TRUE(reused->get(0) && reused->get(32) && reused->get(99));
    EXPECT_FALSE(reused->get(1));

    // One bit too short for 33 columns, so a new array is expected.
    const auto replaced = matrix.getRow(1, orvane::MakeOVRefOfObject<BitArray>(32));
    EXPECT_EQ(replaced->size, 33u);
    EXPECT_TRUE(replaced->get(32));
}

}  // namespace
}  // namespace matrixcore
