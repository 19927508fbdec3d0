#include "deformation/gridfit/datamatrix_grid.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "settings/mode_values.h"
#include "testing/bent_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(DataMatrixGrid, LinesOfBentCodesAreFound) {
    const struct {
        const char* version;
        int modulePixels, bendPixels;
    } cases[] = {
        {"--vers=5", 12, 5},    // 18 x 18
        {"--vers=9", 10, 15},   // 26 x 26, the largest with a single region
        {"--vers=10", 12, 15},  // 32 x 32 in four regions
        {"--vers=14", 14, 20},  // 48 x 48
    };
    for (const auto& [version, modulePixels, bendPixels] : cases) {
        const DrawnSymbol symbol = DrawSymbol({"71", "BENT CODE 7919", {version}});
        const BentZone zone(symbol, modulePixels, bendPixels, BFG_DATAMATRIX);
        const ResistDeformationDataMatrix engine(zone.grey, float(modulePixels), *zone.area, 1,
                                                 DeformationResistingModeSetting(DRM_DEWRINKLE), nullptr);
        ASSERT_TRUE(engine.GetCrossingGrid()) << version;
        // A line on each side of every module, and a ring around them.
        EXPECT_EQ(engine.GetCrossingGrid()->rowCount, symbol.modules.rows + 3) << version;
        EXPECT_EQ(engine.GetCrossingGrid()->columnCount, symbol.modules.cols + 3) << version;
        EXPECT_GT(zone.ShareInPlace(*engine.GetCrossingGrid()), 0.95) << version;
    }
}

// Lines that lead round in circles must not be followed for ever.
TEST(DataMatrixGrid, RingsAndEmptyPicturesEnd) {
    cv::Mat rings(400, 400, CV_8U, cv::Scalar(255));
    const BentZone paper(DrawSymbol({"71", "1", {}}), 10, 0, BFG_DATAMATRIX);
    for (int radius = 10; radius < 190; radius += 20) cv::circle(rings, {200, 200}, radius, cv::Scalar(0), 10);
    for (const cv::Mat& picture :
         {rings, cv::Mat(400, 400, CV_8U, cv::Scalar(255)), cv::Mat(3, 3, CV_8U, cv::Scalar(0))}) {
        for (float moduleSize : {-1.0f, 0.0f, 0.5f, 10.0f}) {
            const ResistDeformationDataMatrix engine(ToMatrix(picture), moduleSize, *paper.area, 1,
                                                     DeformationResistingModeSetting(DRM_DEWRINKLE), nullptr);
            EXPECT_FALSE(moduleSize <= 0 && engine.GetCrossingGrid());
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
