#include "deblur/grid/module_grid_lines.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "deblur/grid/region_of_interest_2d.h"
#include "testing/picture_matrix.h"
#include "testing/small_image.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using testing::DrawSymbol;
using testing::Look;
using testing::SymbolPicture;

SymbolPicture DrawBlurred(const char* symbology, const char* data, double modulePixels, double blur) {
    Look look;
    look.modulePixels = modulePixels;
    look.blurModules = blur;
    std::mt19937 random(7);
    return MakePicture(DrawSymbol({symbology, data, {}}), look, random);
}

PixelRect RectOf(const testing::Corners& corners) {
    return {int(std::lround(corners[0].y)), int(std::lround(corners[2].y)), int(std::lround(corners[0].x)),
            int(std::lround(corners[2].x))};
}

TEST(ModuleGridLines, OfABlurredCodeLieOnItsModuleBorders) {
    constexpr int kModules = 25;
    constexpr float kModuleSize = 6;
    const SymbolPicture picture = DrawBlurred("58", "https://example.org/0123456", kModuleSize, 0.6);
    const OVRef<OVMatrix> grey = testing::ToMatrix(picture.image);
    const PixelRect rect = RectOf(picture.corners);
    const ModuleSizes sizes = {kModuleSize, kModuleSize};
    EdgeRegions regions;
    CreateEdgeRegionsOfInterest1D(*grey, rect, sizes, regions);
    for (const bool edgeMode : {false, true}) {
        GridLines lines;
        ASSERT_TRUE(LocateModuleGridLines(rect, sizes, regions, lines, edgeMode, false));
        for (const std::vector<int>& axis : lines) {
            ASSERT_EQ(axis.size(), kModules + 1u) << "edge mode " << edgeMode;
            for (int i = 0; i <= kModules; ++i) EXPECT_NEAR(axis[i], axis[0] + i * kModuleSize, 2);
        }
    }
}

TEST(ModuleGridEstimate, FindsModuleSizeAndSides) {
    const SymbolPicture picture = DrawBlurred("92", "https://example.org/0123456", 10, 0.2);
    const OVRef<OVMatrix> grey = testing::ToMatrix(picture.image);
    const PixelRect truth = RectOf(picture.corners);
    PixelRect rect = {truth.top + 3, truth.bottom - 3, truth.left - 3, truth.right + 3};
    const ModuleGridEstimate estimate = EstimateModuleGrid2D(*grey, rect, {9, 9}, nullptr, nullptr, 0);
    EXPECT_NEAR(estimate.moduleSizes[0], 10, 0.3);
    EXPECT_NEAR(estimate.moduleSizes[1], 10, 0.3);
    EXPECT_NEAR(rect.top, truth.top, 3);
    EXPECT_NEAR(rect.right, truth.right, 3);
    PixelRect empty = {20, 20, 0, 50};
    EXPECT_FALSE(EstimateModuleGrid2D(*grey, empty, {9, 9}, nullptr, nullptr, 0).IsFound());
}

// Two dark valleys of a grey picture, at the given rows.
EdgeRegions RegionsWithExtrema(std::initializer_list<int> peaks, std::initializer_list<int> valleys) {
    EdgeRegions regions;
    for (RegionOfInterest1D& region : regions) {
        for (const int place : peaks) region.GetExtrema().peaks.push_back({place, 9});
        for (const int place : valleys) region.GetExtrema().valleys.push_back({place, -9});
    }
    return regions;
}

TEST(ModuleGridLines, SnapOnlyToWhatFitsAModule) {
    struct Case {
        const char* name;
        EdgeRegions regions;
        bool edgeMode;
        std::vector<int> expected;
    };
    for (const Case& c : std::vector<Case>{
             {"between centres", RegionsWithExtrema({}, {104, 114}), false, {100, 109, 119, 130}},
             {"centres too far apart", RegionsWithExtrema({}, {102, 116}), false, {100, 110, 120, 130}},
             {"onto the near border", RegionsWithExtrema({106, 116}, {}), true, {100, 106, 116, 126, 130}},
             {"no border near", RegionsWithExtrema({105, 115}, {}), true, {100, 110, 120, 130}},
         }) {
        GridLines lines;
        ASSERT_TRUE(LocateModuleGridLines({100, 130, 100, 130}, {10, 10}, c.regions, lines, c.edgeMode, false));
        EXPECT_EQ(lines[0], c.expected) << c.name;
        EXPECT_EQ(lines[1], c.expected) << c.name;
    }
}

TEST(ModuleGridLines, TakeTheBordersThemselvesWhenTheirNumberIsAsExpected) {
    const ModuleCounts counts = {3, 3};
    GridLines lines;
    ASSERT_TRUE(LocateModuleGridLines({0, 33, 0, 33}, {10, 10}, RegionsWithExtrema({1, 12, 20, 31}, {}), lines, true,
                                      false, &counts));
    EXPECT_EQ(lines[0], (std::vector<int>{0, 12, 20, 31}));
}

TEST(ModuleGridLines, NeedAnAreaAndAStep) {
    const float kNoNumber = std::numeric_limits<float>::quiet_NaN(), kEndless = std::numeric_limits<float>::infinity();
    for (const float size : {0.0f, -3.0f, kNoNumber, kEndless}) {
        GridLines lines;
        EXPECT_FALSE(LocateModuleGridLines({0, 50, 0, 50}, {5, size}, {}, lines, false, true)) << size;
        EXPECT_TRUE(lines[0].empty());
    }
    GridLines lines;
    EXPECT_FALSE(LocateModuleGridLines({50, 50, 0, 50}, {5, 5}, {}, lines, false, false));
    EXPECT_TRUE(LocateModuleGridLines({0, 50, 0, 50}, {0.3f, 0.3f}, {}, lines, true, true)) << "must end";
    EXPECT_FALSE(BuildUniformGridLines({0, 50, 0, 50}, {0, 5}, lines));
}

TEST(ModuleGridLines, AreCompletedToTheExpectedCount) {
    GridLines lines = {std::vector<int>{10, 110}, {10, 35, 60, 85, 110}};
    CompleteGridLines({10, 110, 10, 110}, {4, 4}, lines, 0);
    EXPECT_EQ(lines[0], (std::vector<int>{10, 35, 60, 85, 110}));

    std::vector<int> finderEnds;
    for (int i = 0; i < 8; ++i) finderEnds.push_back(i * 11);
    for (int i = 0; i < 8; ++i) finderEnds.push_back(133 + i * 11);
    lines = {finderEnds, finderEnds};
    CompleteGridLines({0, 210, 0, 210}, {21, 21}, lines, 8);
    ASSERT_EQ(lines[0].size(), 22u);
    EXPECT_EQ(lines[0][7], 77) << "the finder patterns' own lines stay";
    EXPECT_EQ(lines[0][8], 85);
    EXPECT_EQ(lines[0][14], 133);
}

TEST(RegionOfInterest, OfATinyImageHasNoExtrema) {
    const OVMatrix grey = testing::MakeGrey({{0, 255, 0, 255, 0, 255}, {255, 0, 255, 0, 255, 0}});
    const RegionOfInterest1D region(grey, {0, 1, 0, 5}, ProfileAxis::kDownRows, ProfileKind::kGradient, -1);
    EXPECT_EQ(region.GetExtremumCount(), 0);
    EXPECT_EQ(region.GetModuleSize(), 0);
}

TEST(RegionOfInterest, MissingLinesStayWithinTheProfile) {
    // Much wider than high: the columns' extent must not be taken for the rows' end.
    OVMatrix grey(60, 200, OVMatrix::k8U, 255);
    for (int y = 0; y < 60; y += 20) testing::FillRect(grey, 0, y, 200, 10, 0);
    EdgeRegions regions;
    CreateEdgeRegionsOfInterest1D(grey, {0, 59, 0, 199}, {10, 10}, regions);
    ASSERT_FALSE(regions[0].GetPeaks().empty());
    EXPECT_LT(regions[0].GetPeaks().back().position, 60);
}

TEST(ModulePitch, OfALargeImageIsInPixels) {
    OVMatrix binary(600, 600, OVMatrix::k8U);
    for (int y = 0; y < 600; ++y) {
        for (int x = 0; x < 600; ++x) binary.ptr(y)[x] = (x / 10 + y / 10) % 2 ? 255 : 0;
    }
    for (const float pitch : EstimateModulePitchFromRunLengths(binary)) EXPECT_NEAR(pitch, 10, 3);
}

}  // namespace
}  // namespace orvane::lvx
