#include "decode/modes/bar_edge_repair.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>

#include "decode/modes/bar_edge_lines.h"
#include "decode/units/binarization_keys.h"
#include "main/lvx_img_readbarcode/binarizer.h"
#include "platform/imaging/ov_image_process.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"
#include "testing/picture_matrix.h"

namespace orvane::lvx {
namespace {

struct BlurredBars {
    BlurredBars(const testing::Look& look, uint64_t format, std::mt19937& random)
        : picture(testing::MakePicture(testing::DrawSymbol(testing::GetLinearCode(format).request), look, random)),
          zone(picture),
          grey(testing::ToMatrix(picture.image)) {
        zone.area.formats.groups = BFG_LINEAR;
        std::vector<int> thresholds;
        std::vector<uint8_t> kinds;
        CalcCodeAreaGreyThresholds(*grey, zone.area, thresholds, kinds, statistics);
        block = matrixcore::HybridBinarizer(grey, 5, true).getMatrix();
    }
    void Repair() {
        const auto low = OV_ImageProcess::BinarizeImageByThresholdValue(*grey, statistics.firstThreshold);
        const auto high = OV_ImageProcess::BinarizeImageByThresholdValue(*grey, statistics.secondThreshold);
        RepairBarEdges(*grey, block, *low, *high, zone.area, statistics);
    }

    testing::SymbolPicture picture;
    testing::LinearZone zone;
    OVRef<OVMatrix> grey, block;
    ThresholdStatistics statistics;
};

TEST(RepairBarEdges, PartsBarsThatRanTogether) {
    std::mt19937 random(testing::TestSeed(1));
    int before = 0, after = 0;
    for (double modulePixels : {5.0, 9.0}) {
        testing::Look look{.modulePixels = modulePixels, .degrees = 4};
        const BlurredBars sharp(look, BF_CODE_128, random);
        look.blurModules = 0.6;
        BlurredBars blurred(look, BF_CODE_128, random);
        const auto countWrong = [&] {
            const int row = blurred.block->GetRows() / 2, columns = blurred.block->GetCols();
            const uint8_t *found = blurred.block->ptr(row), *truth = sharp.zone.binary->ptr(row);
            return columns - static_cast<int>(std::inner_product(found, found + columns, truth, 0, std::plus<>(),
                                                                 std::equal_to<>()));
        };
        before += countWrong();
        blurred.Repair();
        ASSERT_TRUE(blurred.block);
        after += countWrong();
    }
    EXPECT_LT(after, 0.9 * before);
}

TEST(RepairBarEdges, NeedsAMeasuredModuleWidth) {
    std::mt19937 random(1);
    BlurredBars code({.modulePixels = 5, .blurModules = 0.6}, BF_CODE_128, random);
    const OVMatrix before(*code.block);
    for (float moduleSize : {-1.0f, 0.0f}) {
        code.zone.area.moduleSize = moduleSize;
        code.Repair();
        ASSERT_TRUE(code.block);
        for (int y = 0; y < before.GetRows(); ++y) {
            ASSERT_TRUE(std::equal(before.ptr(y), before.ptr(y) + before.GetCols(), code.block->ptr(y)));
        }
    }
}

TEST(EstimateBarEdgeAngle, FollowsTheSlantOfTheBars) {
    ThresholdStatistics statistics;
    statistics.innerBottom = 119;
    for (int angle : {75, 90, 105, 5}) {
        OVMatrix image(120, 200, OVMatrix::k8U);
        for (int y = 0; y < 120; ++y) {
            for (int x = 0; x < 200; ++x) {
                const double across = (x - 100) * std::sin(angle * 0.0174533) - (y - 60) * std::cos(angle * 0.0174533);
                image.ptr(y)[x] = across >= -8 && across < 0 ? 255 : 0;
            }
        }
        const int expected = angle == 5 ? -1 : angle;
        EXPECT_NEAR(EstimateBarEdgeAngle(image, statistics, 60, 99, 8), expected, 2) << angle;
    }
}

}  // namespace
}  // namespace orvane::lvx
