/*
 * Draws a symbol whose dark modules have the same mean grey as the ground, samples it and checks
 * which features the verdicts accept. The picture goes through a standardizer and a context into
 * SampleModuleCells, and its cells through FeatureGrid into EvaluateCellFeatures. The strips are
 * made by hand and must be in the context before sampling, as rows and columns are taken from
 * them.
 */
#include "dpm/cell_features.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "pipeline/format_groups.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace testing;

constexpr int kModulePixels = 12;

// Dents that are lit from the lower right: as bright as the ground in the mean.
cv::Mat DrawDents(const cv::Mat& modules) {
    // A dent is one quarter shadow, one quarter glint and half ground: (60 + 200 + 2 * 130) / 4 =
    // 130, so its mean is the ground's.
    constexpr int kGround = 130, kShadow = 60, kGlint = 200;
    cv::Mat picture(modules.size() * kModulePixels, CV_8U, cv::Scalar(kGround));
    const cv::Size quadrant(kModulePixels / 2, kModulePixels / 2);
    for (int row = 0; row < modules.rows; ++row) {
        for (int column = 0; column < modules.cols; ++column) {
            if (modules.at<uint8_t>(row, column) > 0) continue;
            const cv::Point corner(column * kModulePixels, row * kModulePixels), middle(quadrant);
            picture(cv::Rect(corner, quadrant)) = kShadow;
            picture(cv::Rect(corner + middle, quadrant)) = kGlint;
        }
    }
    return picture;
}

TEST(CellFeatures, ShadowsAcrossDentsTellDarkModules) {
    const cv::Mat modules = DrawSymbol({"71", "DENTS 42", {"--vers=6"}}).modules;
    const OVRef<OVMatrix> picture = ToMatrix(DrawDents(modules));
    const auto area = MakeOVRefOfObject<LVX_CodeArea>(picture->GetCols(), picture->GetRows());
    area->refinedBounds.peakMarkWidth = area->refinedBounds.peakMarkHeight = kModulePixels;
    CodeAreaStandardizer standardizer(picture, picture, nullptr, area);
    DPMDecodeContext context(standardizer, BFG_DATAMATRIX);
    const PointsExtent extent{0, picture->GetCols(), 0, picture->GetRows()};
    for (int axis : {0, 1}) {
        for (int i = 0; i < modules.cols; ++i) {
            ModuleStrip strip;
            strip.leadingLine = LineAcross(axis, i * kModulePixels, extent);
            // One module's trailing line is the next one's leading line. The last lies one pixel
            // beyond the picture, where the sampler skips points.
            strip.trailingLine = LineAcross(axis, (i + 1) * kModulePixels, extent);
            context.strips[size_t(axis)].push_back(strip);
        }
    }
    ModuleCells cells;
    ASSERT_TRUE(SampleModuleCells(context, cells));
    const FeatureGrid grid(cells);
    // Solid are 2 and 3, the bottom and the left; timing are 0 and 1.
    const std::vector<FeatureVerdict> verdicts = EvaluateCellFeatures(grid, {{2, 3}, {0, 1}}, false, false);
    EXPECT_FALSE(verdicts[int(CellFeature::kMeanGrey)].usable);
    const FeatureVerdict& rising = verdicts[int(CellFeature::kRisingDifference)];
    // Both quadrants on this diagonal are ground, while the other one gives about 60 - 200 = -140
    // in a dent and 0 elsewhere.
    EXPECT_NEAR(rising.darkThreshold, rising.lightThreshold, 20);
    const FeatureVerdict& falling = verdicts[int(CellFeature::kFallingDifference)];
    ASSERT_TRUE(falling.usable);
    const float middle = (falling.darkThreshold + falling.lightThreshold) / 2;
    for (int row = 0; row < modules.rows; ++row) {
        for (int column = 0; column < modules.cols; ++column) {
            // Works whichever side of the middle dark lies on.
            const bool isDark = (grid.Get(row, column, falling.feature) < middle) == (falling.darkThreshold < middle);
            EXPECT_EQ(isDark, modules.at<uint8_t>(row, column) == 0) << row << " " << column;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
