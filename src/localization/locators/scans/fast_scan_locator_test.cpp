/*
 * Runs the locator on drawn pictures, and the row plan and the reading of lines on their own. A
 * shared loop plays the caller's part: it asks for zones until the rows are used up, has each one
 * followed and its place marked, and hands the records so far to the next try.
 */
#include "localization/locators/scans/fast_scan_locator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

std::vector<FastScanZoneRecord> FindZones(FastScanLocator& locator) {
    std::vector<FastScanZoneRecord> records;
    while (locator.HasMore()) {
        FastScanZoneRecord record;
        // A failed try is not the end, as other places may be left; only HasMore tells when to
        // stop.
        if (!locator.CreateCodeAreas(records, record)) continue;
        // The place must be marked before the next try, or a later row across the same bars could
        // yield the zone again. The number is the index that the record gets in the list.
        locator.ScanLines(record, static_cast<int>(records.size()), false);
        records.push_back(record);
    }
    return records;
}

TEST(FastScanLocator, FindsEachCodeOnce) {
    std::mt19937 random(testing::TestSeed(2));
    const testing::DrawnSymbol symbol = testing::DrawSymbol({"20", "Fast scan", {}});
    ASSERT_TRUE(symbol.error.empty()) << symbol.error;
    for (double degrees : {0, 10, 35, -35}) {
        testing::Look look;
        look.degrees = degrees;
        look.blurModules = 0.3;
        look.lightFallOff = 0.5;
        look.noiseSigma = 3;
        const OVRef<OVMatrix> grey = testing::ToMatrix(testing::MakePicture(symbol, look, random).image);
        FastScanLocator locator(grey, OV_BinarizationModeSetting(), 0, false);
        const std::vector<FastScanZoneRecord> records = FindZones(locator);
        SCOPED_TRACE(degrees);
        ASSERT_EQ(records.size(), 1u);
        // Each change between neighbouring modules starts a run, and the first run has no change
        // before it: modules 1 1 0 1 have two changes and three runs.
        const int runs =
            1 + static_cast<int>(std::count_if(symbol.modules.ptr(0) + 1, symbol.modules.ptr(0) + symbol.modules.cols,
                                               [](const uint8_t& module) { return module != *(&module - 1); }));
        EXPECT_EQ(static_cast<int>(records[0].centreLineRuns.size()), runs);
        EXPECT_GT(records[0].score, 60);
        EXPECT_NEAR(records[0].codeArea->moduleSize, look.modulePixels, 1.5);
    }
}

TEST(FastScanLocator, KnownCodesAreLeftOut) {
    std::mt19937 random(testing::TestSeed(3));
    const cv::Mat picture = testing::MakePicture(testing::DrawSymbol({"20", "known", {}}), {}, random).image;
    FastScanLocator locator(testing::ToMatrix(picture), OV_BinarizationModeSetting(), 0, false);
    // Spans the whole picture, so the code drawn in it lies on marked ground before the first try.
    locator.GetLabels().MarkKnownRegion(
        {OVPoint_<int>(-5, -5), {picture.cols, 0}, {picture.cols, picture.rows}, {0, picture.rows}});
    EXPECT_TRUE(FindZones(locator).empty());
}

TEST(FastScanRows, LieInsideOfAnyImage) {
    // The expected order goes from coarse to fine: 300 is the middle of 600, 150 and 450 are the
    // quarters, 75 is the first eighth.
    const FastScanRowPlan usual = BuildScanRows(600, 0);
    EXPECT_EQ(usual.bandStep, 12);
    EXPECT_EQ(usual.rows.size(), 15u);
    EXPECT_EQ((std::vector<int>{usual.rows.begin(), usual.rows.begin() + 4}), (std::vector<int>{300, 150, 450, 75}));
    for (int height = 1; height <= 16; ++height) {
        const FastScanRowPlan plan = BuildScanRows(height, 1);
        EXPECT_LE(plan.rows.size(), 15u) << height;
        for (int row : plan.rows) EXPECT_LT(row, height);
    }
}

// Windows of the threshold are wider than such lines.
TEST(FastScanImage, ShortLinesAreMirrored) {
    for (int width : {1, 2, 9, 10}) {
        // Even grey has no edges, so a single run must fill the line, even one a pixel wide. A
        // line of length zero has no run.
        const auto grey = MakeOVRefOfObject<OVMatrix>(3, width, OVMatrix::k8U, 100);
        const FastScanImage image(grey, OV_BinarizationModeSetting(), false);
        const RunList runs = image.GetRuns(ScanLine(1, 0, width));
        ASSERT_EQ(runs.size(), 1u) << width;
        EXPECT_EQ(runs[0].length, width);
        EXPECT_TRUE(image.GetMergedRuns(ScanLine(1, 0, 0), 2).empty());
    }
}

}  // namespace
}  // namespace orvane::lvx
