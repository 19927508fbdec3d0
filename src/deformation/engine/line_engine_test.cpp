/*
 * Runs the line engines on drawn pictures. The first test gives pictures without a whole,
 * upright-standing zone to the Data Matrix, QR and plain engines, and mainly asks that their
 * constructors return. The second bends real symbols and asks the plain engine for a grid of the
 * right size that lies in place, or for an upright image by the borders alone. As the work happens
 * in the constructors, the tests only read results afterwards.
 */
#include "deformation/engine/line_engine.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "deformation/gridfit/datamatrix_grid.h"
#include "deformation/gridfit/qr_grid.h"
#include "settings/mode_values.h"
#include "testing/bent_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Lines that lead round in circles must not be followed for ever, nor pixels be read beyond the picture.
TEST(LineEngine, PicturesWithoutACodeEnd) {
    cv::Mat rings(300, 300, CV_8U, cv::Scalar(255)), noise(120, 120, CV_8U);
    for (int radius = 10; radius < 140; radius += 20) cv::circle(rings, {150, 150}, radius, cv::Scalar(0), 10);
    cv::randu(noise, 0, 256);
    const BentZone zone(DrawSymbol({"58", "1", {}}), 10, 0, BFG_QR);
    const cv::Mat cut = zone.picture.image(cv::Rect(60, 60, 190, 190));  // the code touches the borders
    // The zone stays that of the drawn QR code for all four pictures, so its corners aren't
    // adapted to the rings, the noise or the tiny black square.
    for (const cv::Mat& picture : {rings, noise, cut, cv::Mat(3, 3, CV_8U, cv::Scalar(0))}) {
        for (float moduleSize : {-1.0f, 0.0f, 0.5f, 10.0f}) {
            for (int mode : {DRM_AUTO, DRM_BROAD_WARP, DRM_DEWRINKLE}) {
                const DeformationResistingModeSetting setting(mode);
                const ResistDeformationDataMatrix dataMatrix(ToMatrix(picture), moduleSize, *zone.area, 1, setting,
                                                             nullptr);
                const ResistDeformationQRCode qr(ToMatrix(picture), moduleSize, *zone.area, 1, setting, nullptr);
                const ResistDeformationByLines plain(ToMatrix(picture), moduleSize, *zone.area, 1, setting, nullptr,
                                                     true);
                // Four pictures, four sizes and three modes make 48 rounds. A grid is ruled out
                // only for module sizes of 0 and below; at 0.5 and 10 either outcome passes, as
                // long as the constructors end.
                EXPECT_FALSE(moduleSize <= 0 &&
                             (dataMatrix.GetCrossingGrid() || qr.GetCrossingGrid() || plain.GetCrossingGrid()));
            }
        }
    }
}

TEST(LineEngine, GridsOfAnyMatrixCodeAreFoundByTheirLinesAlone) {
    constexpr int kModulePixels = 10, kBendPixels = 10;
    const struct {
        const char *symbology, *version;
        uint32_t groups;
    } cases[] = {{"71", "--vers=10", BFG_DATAMATRIX}, {"58", "--vers=7", BFG_QR}, {"92", "--vers=3", BFG_AZTEC}};
    for (const auto& [symbology, version, groups] : cases) {
        const DrawnSymbol symbol = DrawSymbol({symbology, "BENT CODE 7919", {version}});
        const BentZone zone(symbol, kModulePixels, kBendPixels, groups);
        for (int mode : {DRM_DEWRINKLE, DRM_BROAD_WARP}) {
            const ResistDeformationByLines engine(zone.grey, kModulePixels, *zone.area, 1,
                                                  DeformationResistingModeSetting(mode), nullptr, true);
            // A copy, because GenerateDeskewedImage moves the zone and the next mode starts from
            // the original.
            LVX_CodeArea area = *zone.area;
            OVRef<OVMatrix> upright;
            EXPECT_TRUE(engine.GenerateDeskewedImage(area, upright, 1)) << symbology << " " << mode;
            if (mode == DRM_BROAD_WARP) {  // goes by the borders
                EXPECT_EQ(upright->GetCols(), upright->GetRows()) << symbology;
                continue;
            }
            // Leaves the test when there is no grid, as the checks below dereference it.
            ASSERT_TRUE(engine.GetCrossingGrid()) << symbology;
            // A code of 45 module rows has 46 row lines, and the ring of points one module outside
            // adds one on either side: 48.
            EXPECT_EQ(engine.GetCrossingGrid()->rowCount, symbol.modules.rows + 3) << symbology;
            EXPECT_EQ(engine.GetCrossingGrid()->columnCount, symbol.modules.cols + 3) << symbology;
            EXPECT_GT(zone.ShareInPlace(*engine.GetCrossingGrid()), 0.95) << symbology;
            EXPECT_TRUE(engine.HasOutputCorners()) << symbology;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
