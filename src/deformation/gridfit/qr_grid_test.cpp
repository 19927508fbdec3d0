/*
 * Draws QR codes, bends them by a few pixels, and checks that the engine finds a grid of the right
 * size whose points lie where the bent modules are. Some cases surround the code with text or
 * blank out one finder pattern. Where all patterns are visible, the straightened image and the
 * moved records are checked as well.
 */
#include "deformation/gridfit/qr_grid.h"

#include <gtest/gtest.h>

#include "settings/mode_values.h"
#include "testing/bent_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(QRGrid, LinesOfBentCodesAreFound) {
    const struct {
        const char* version;
        int modulePixels, bendPixels;
        int hiddenFinder;         // by its vertex, -1 none
        double quietModules = 0;  // 0: no text around
    } cases[] = {
        {"--vers=1", 12, 5, -1},      {"--vers=3", 10, 10, -1},    {"--vers=7", 10, 20, -1}, {"--vers=14", 12, 5, -1},
        {"--vers=10", 10, 10, -1, 4}, {"--vers=5", 10, 15, -1, 4}, {"--vers=7", 12, 5, 1},   {"--vers=7", 12, 5, 0},
    };
    for (const auto& [version, modulePixels, bendPixels, hiddenFinder, quietModules] : cases) {
        DrawnSymbol symbol = DrawSymbol({"58", "BENT CODE 0123", {version}});
        // The symbol is square, so this serves as the far column and the far row alike.
        const int far = symbol.modules.cols - 7;
        if (hiddenFinder >= 0) {
            const cv::Rect finder(hiddenFinder == 1 ? far : 0, hiddenFinder == 3 ? far : 0, 7, 7);
            symbol.modules(finder).setTo(255);
        }
        const BentZone zone(symbol, modulePixels, bendPixels, BFG_QR, quietModules);
        const std::string name = std::string(version) + " bent by " + std::to_string(bendPixels) + ", without finder " +
                                 std::to_string(hiddenFinder);
        const ResistDeformationQRCode engine(zone.grey, float(modulePixels), *zone.area, 1,
                                             DeformationResistingModeSetting(DRM_DEWRINKLE), nullptr);
        ASSERT_TRUE(engine.GetCrossingGrid()) << name;
        // A line on each side of every module, and a ring around them.
        EXPECT_EQ(engine.GetCrossingGrid()->rowCount, symbol.modules.rows + 3) << name;
        EXPECT_EQ(engine.GetCrossingGrid()->columnCount, symbol.modules.cols + 3) << name;
        EXPECT_GT(zone.ShareInPlace(*engine.GetCrossingGrid()), 0.95) << name;
        if (hiddenFinder >= 0) continue;

        LVX_CodeArea& area = *zone.area;
        OVRef<OVMatrix> upright;
        ASSERT_TRUE(engine.GenerateDeskewedImage(area, upright, 1)) << name;
        // A finder pattern is 7 modules wide, so its centre lies 3.5 modules inside the vertex.
        EXPECT_NEAR(area.finderPatterns[1].centreX, area.GetVertices()[1].x - 3.5 * area.moduleSize, 2) << name;
        // The bottom right corner of a QR code has no finder pattern.
        EXPECT_EQ(area.finderPatterns[2].score, -1) << name;
    }
}

}  // namespace
}  // namespace orvane::lvx
