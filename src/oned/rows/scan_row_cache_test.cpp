#include "oned/rows/scan_row_cache.h"

#include <gtest/gtest.h>

#include "platform/imaging/row_runs.h"

namespace orvane::lvx {
namespace {

constexpr int kColumns = 40, kRows = 9, kRow = 4;

// One bar with a gap of a row in it.
OVRef<OVMatrix> DrawBar(int x) {
    const auto image = MakeOVRefOfObject<OVMatrix>(kRows, kColumns, OVMatrix::k8U);
    for (int y = 0; y < kRows; ++y) image->ptr(y)[x] = y == kRow ? 0 : 255;
    return image;
}

// An image that only the cache still knows must not lend its address to the next one.
TEST(ScanRowCache, KeepsWhatBelongsToAnImageApart) {
    ScanRowCache cache;
    int cuts = 0;
    for (int x = 1; x + 1 < kColumns; ++x) {
        const OVRef<OVMatrix> image = DrawBar(x);
        for (int time = 0; time < 2; ++time) {
            const OVRef<OVMatrix> closed = cache.CloseGaps(image, 3);
            ASSERT_TRUE(closed);
            const auto elements = cache.GetElements(closed, {kRow, 0, kColumns - 1, 1}, [&] {
                ++cuts;
                return CutRow(*closed, kRow, 0, kColumns - 1);
            });
            ASSERT_EQ(elements.size(), 3u) << x;
            EXPECT_EQ(elements[1].startX, x);
        }
    }
    EXPECT_EQ(cuts, kColumns - 2);
}

}  // namespace
}  // namespace orvane::lvx
