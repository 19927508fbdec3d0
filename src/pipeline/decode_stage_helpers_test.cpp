#include "pipeline/decode_stage_helpers.h"

#include <gtest/gtest.h>

#include <mutex>
#include <set>
#include <vector>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

TEST(DecodeStageHelpers, SlicesCoverEveryUnitOnce) {
    for (int unitCount : {0, 1, 3, 8, 100}) {
        std::mutex mutex;
        std::vector<int> runs(unitCount, 0);
        std::set<int> threads;
        SplitDecodeUnitsOverThreads(8, unitCount, [&](int thread, int begin, int end) {
            std::lock_guard lock(mutex);
            threads.insert(thread);
            for (int i = begin; i < end; ++i) ++runs[i];
        });
        EXPECT_EQ(runs, std::vector<int>(unitCount, 1));
        EXPECT_EQ(threads.size(), static_cast<size_t>(std::min(unitCount, 8)));
    }
}

TEST(DecodeStageHelpers, CornersOfAResult) {
    matrixcore::Result result("", {}, {}, {}, 1, matrixcore::ResultSize{1});
    SetResultCornerPoints(result, {{{-3, 5}, {10, 5}, {10, 9}, {0, 9}}});
    ASSERT_EQ(result.resultPoints.size(), 4u);
    EXPECT_EQ(result.resultPoints[0]->getX(), 0);
    SetResultCornerPoints(result, {{{-3, 5}, {11, 5}, {11, 9}, {0, 9}}});
    EXPECT_EQ(result.resultPoints[0]->getX(), -3);
    EXPECT_EQ(result.resultPoints[1]->getX(), 11);
}

TEST(DecodeStageHelpers, PointsAreTruncated) {
    OVMatrix affine(2, 3, OVMatrix::k64F);
    const double values[] = {0.5, 0, -7, 0, 0.5, 0.9};
    std::copy(std::begin(values), std::end(values), affine.GetMat());
    OVPoint_<int> target(1, 1);
    PerspectiveTransformPoint({11, 20}, target, nullptr);
    EXPECT_EQ(target, (OVPoint_<int>(1, 1)));
    PerspectiveTransformPoint({11, 20}, target, &affine);
    EXPECT_EQ(target, (OVPoint_<int>(-1, 10)));
    const OVRef<OVMatrix> doubled = OVTransform::GetIdentityMatrix();
    OVTransform::AddScaleTimeToOperateMat(*doubled, 2, 2);
    PerspectiveTransformPoint({11, 20}, target, doubled.get());
    EXPECT_EQ(target, (OVPoint_<int>(22, 40)));
}

}  // namespace
}  // namespace orvane::lvx
