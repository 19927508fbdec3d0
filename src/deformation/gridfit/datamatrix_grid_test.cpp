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

}  // namespace
}  // namespace orvane::lvx
