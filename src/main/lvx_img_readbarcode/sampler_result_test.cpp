/*
 * Checks that a sampler result derives its size from four corners and that setting corners keeps
 * four at most.
 */
#include "main/lvx_img_readbarcode/sampler_result.h"

#include <gtest/gtest.h>

namespace orvane::lvx {
namespace {

using matrixcore::ResultPoint;

TEST(SamplerResult, SizeComesFromFourCorners) {
    const float corners[4][2] = {{0, 0}, {10, 0}, {10, 20}, {0, 20}};
    // Two points are stored but leave the size at 0; four give the mean side lengths 10 and 20.
    for (int count : {2, 4}) {
        auto points = MakeOVRefOfObject<OVArray<OVRef<ResultPoint>>>(count);
        for (int i = 0; i < count; ++i) (*points)[i] = MakeOVRefOfObject<ResultPoint>(corners[i][0], corners[i][1]);
        const LVXSamplerResult result(nullptr, points);
        EXPECT_EQ(result.GetWidth(), count == 4 ? 10 : 0);
        EXPECT_EQ(result.GetHeight(), count == 4 ? 20 : 0);
        EXPECT_EQ(result.GetCornerPoints().size(), size_t(count));
    }
}

TEST(SamplerResult, KeepsExactlyFourCorners) {
    LVXSamplerResult result({}, nullptr, 2.f, 1, 1, false);
    LVXSamplerResult::Points points(6);
    // Both coordinates equal the index, so x = 3 in the last corner shows that the first four were
    // kept in order.
    for (int i = 0; i < 6; ++i) points[i] = MakeOVRefOfObject<ResultPoint>(i, i);
    EXPECT_TRUE(result.SetCornerPoints(points));
    points.resize(3);
    // A refused call must leave the earlier four corners, which are read next.
    EXPECT_FALSE(result.SetCornerPoints(points));
    ASSERT_EQ(result.GetCornerPoints().size(), 4u);
    EXPECT_EQ(result.GetCornerPoints()[3]->getX(), 3);
}

}  // namespace
}  // namespace orvane::lvx
