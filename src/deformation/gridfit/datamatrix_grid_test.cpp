#include "deformation/gridfit/datamatrix_grid.h"

#include <gtest/gtest.h>

#include "settings/mode_values.h"
#include "testing/bent_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

TEST(DataMatrixGrid, LinesOfBentCodesAreFound) {
    const struct {
        const char* version;
        int modulePixels, bendPixels;
        double quietModules;  // 0: no text around
    } cases[] = {
        {"--vers=5", 12, 5, 0},    // 18 x 18
        {"--vers=9", 10, 15, 0},   // 26 x 26, the largest with a single region
        {"--vers=10", 12, 15, 0},  // 32 x 32 in four regions
        {"--vers=14", 14, 20, 0},  // 48 x 48
        {"--vers=5", 10, 10, 2},  {"--vers=10", 12, 10, 2}, {"--vers=14", 12, 15, 2},
    };
    for (const auto& [version, modulePixels, bendPixels, quietModules] : cases) {
        const DrawnSymbol symbol = DrawSymbol({"71", "BENT CODE 7919", {version}});
        const BentZone zone(symbol, modulePixels, bendPixels, BFG_DATAMATRIX, quietModules);
        const ResistDeformationDataMatrix engine(zone.grey, float(modulePixels), *zone.area, 1,
                                                 DeformationResistingModeSetting(DRM_DEWRINKLE), nullptr);
        ASSERT_TRUE(engine.GetCrossingGrid()) << version;
        // A line on each side of every module, and a ring around them.
        EXPECT_EQ(engine.GetCrossingGrid()->rowCount, symbol.modules.rows + 3) << version;
        EXPECT_EQ(engine.GetCrossingGrid()->columnCount, symbol.modules.cols + 3) << version;
        EXPECT_GT(zone.ShareInPlace(*engine.GetCrossingGrid()), 0.95) << version;
    }
}

}  // namespace
}  // namespace orvane::lvx
