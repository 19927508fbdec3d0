/*
 * Checks the row measurements against a drawn EAN-13 symbol whose bars and ink are known, and the
 * conversion of module counts into positioned runs in both directions.
 */
#include "oned/linear_services.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>

#include "oned/characters/module_count_runs.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

TEST(LinearServices, RowsAreMeasuredByElementsAndInk) {
    constexpr int kModulePixels = 3;
    const testing::DrawnSymbol symbol = testing::DrawSymbol({"13", "590123412345", {"--guarddescent=0"}}, 60);
    // Ink is zero in the drawn modules, hence the subtraction of the nonzero ones.
    const int inkModules = symbol.modules.cols - cv::countNonZero(symbol.modules.row(0));
    std::mt19937 random(1);
    testing::Look look;
    look.modulePixels = kModulePixels;
    look.marginModules = 2;
    const testing::LinearZone zone(testing::MakePicture(symbol, look, random));

    std::vector<int> elementCounts, barWidths;
    int rows = 0;
    MeasureScanRowProfile(elementCounts, barWidths, rows, zone.binary.get(), 0);
    EXPECT_EQ(rows, 8);
    // EAN-13 has 59 bars and spaces, and the margins left and right add two.
    EXPECT_EQ(elementCounts, std::vector<int>(8, 59 + 2));
    ASSERT_EQ(barWidths.size(), 8u);
    // Allows an error of one pixel for each of the 59 elements.
    for (int width : barWidths) EXPECT_NEAR(width, inkModules * kModulePixels, 59);

    MeasureScanRowProfile(elementCounts, barWidths, rows, nullptr, 0);
    EXPECT_EQ(rows, 0);
    // The null image appended nothing, so the eight entries of the first call remain.
    EXPECT_EQ(elementCounts.size(), 8u);
}

TEST(ModuleCountRuns, PositionsFollowTheDirection) {
    struct Case {
        int direction;
        std::vector<int> starts;
    };
    // Backwards, positions count down from the total of 6: 6 - 1 = 5, 5 - 2 = 3, 3 - 3 = 0.
    for (const Case& c : std::vector<Case>{{1, {0, 1, 3}}, {-1, {5, 3, 0}}}) {
        // Starts longer than needed, to show that the list is cut to three runs.
        std::vector<SegmentInfo> runs(5);
        int total = 0;
        ModuleCountsToScanSegments({1, 2, 3}, runs, total, c.direction);
        ASSERT_EQ(runs.size(), 3u);
        EXPECT_EQ(total, 6);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(runs[i].length, i + 1);
            EXPECT_EQ(runs[i].finerLength, 10 * (i + 1));
            EXPECT_EQ(runs[i].startOffset, c.starts[i]);
            EXPECT_EQ(runs[i].finerStart, 10 * c.starts[i]);
            EXPECT_EQ(runs[i].colour, i == 1 ? 0 : 255);
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
