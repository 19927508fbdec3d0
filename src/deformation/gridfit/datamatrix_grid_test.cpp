#include "deformation/gridfit/datamatrix_grid.h"

#include <gtest/gtest.h>

#include "settings/mode_values.h"
#include "testing/bent_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// The share of the grid's inner crossings that lie within `modules` of a true one, all in their places.
double ShareInPlace(const GridPointPositionInfo& grid, const BentPicture& picture, double pixels) {
    int inPlace = 0;
    for (int row = 1; row + 1 < grid.rowCount; ++row) {
        for (int column = 1; column + 1 < grid.columnCount; ++column) {
            const cv::Point2d truth = picture.PlaceOf(column - 1, row - 1);
            inPlace += std::hypot(grid[row][column].x - truth.x, grid[row][column].y - truth.y) <= pixels;
        }
    }
    return double(inPlace) / ((grid.rowCount - 2) * (grid.columnCount - 2));
}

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
        const BentPicture picture(symbol, modulePixels, bendPixels);
        const ResistDeformationDataMatrix engine(ToMatrix(picture.image), float(modulePixels),
                                                 *picture.MakeZone(BFG_DATAMATRIX), 1,
                                                 DeformationResistingModeSetting(DRM_DEWRINKLE), nullptr);
        ASSERT_TRUE(engine.GetCrossingGrid()) << version;
        // A line on each side of every module, and a ring around them.
        EXPECT_EQ(engine.GetCrossingGrid()->rowCount, symbol.modules.rows + 3) << version;
        EXPECT_EQ(engine.GetCrossingGrid()->columnCount, symbol.modules.cols + 3) << version;
        EXPECT_GT(ShareInPlace(*engine.GetCrossingGrid(), picture, 0.35 * modulePixels), 0.95) << version;
    }
}

// Lines that lead round in circles must not be followed for ever.
TEST(DataMatrixGrid, RingsAndEmptyPicturesEnd) {
    cv::Mat rings(400, 400, CV_8U, cv::Scalar(255));
    const BentPicture paper(DrawSymbol({"71", "1", {}}), 10, 0);
    for (int radius = 10; radius < 190; radius += 20) cv::circle(rings, {200, 200}, radius, cv::Scalar(0), 10);
    for (const cv::Mat& picture :
         {rings, cv::Mat(400, 400, CV_8U, cv::Scalar(255)), cv::Mat(3, 3, CV_8U, cv::Scalar(0))}) {
        for (float moduleSize : {-1.0f, 0.0f, 0.5f, 10.0f}) {
            const ResistDeformationDataMatrix engine(ToMatrix(picture), moduleSize, *paper.MakeZone(BFG_DATAMATRIX), 1,
                                                     DeformationResistingModeSetting(DRM_DEWRINKLE), nullptr);
            if (moduleSize <= 0) EXPECT_FALSE(engine.GetCrossingGrid());
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
