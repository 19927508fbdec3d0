#include "localization/locators/contours/databar_contour_locator.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "settings/barcode_format.h"
#include "testing/binary_picture.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Bars as the contour image sets them aside: upright, two pixels apart from their height.
CodeConnBlock Bar(int x, int top, int height, int angle = 0) {
    CodeConnBlock block;
    block.vertices = {{{x, top}, {x + 4, top}, {x + 4, top + height}, {x, top + height}}};
    block.centre = {x + 2, top + height / 2};
    block.longSide = height;
    block.shortSide = 4;
    block.angle = angle;
    return block;
}

// The same turned by a quarter.
CodeConnBlock FlatBar(int left, int y, int length, int angle) {
    CodeConnBlock block = Bar(0, 0, length, angle);
    block.vertices = {{{left + length, y}, {left + length, y + 4}, {left, y + 4}, {left, y}}};
    block.centre = {left + length / 2, y + 2};
    return block;
}

TEST(DataBarContourLocator, GathersBarsOfLikeLengthAndDirection) {
    struct Case {
        const char* name;
        std::vector<CodeConnBlock> blocks;
        std::vector<std::pair<int, int>> ranges;  // of x, largest zone first
    };
    for (const Case& c : {
             Case{"one bar", {Bar(100, 50, 40)}, {{100, 104}}},
             Case{"a row", {Bar(130, 50, 40), Bar(100, 50, 40), Bar(160, 50, 40)}, {{100, 164}}},
             Case{"turned by a quarter, not quite flat",
                  {FlatBar(100, 50, 40, 89), FlatBar(100, 80, 40, 90)},
                  {{100, 140}}},
             Case{"another length", {Bar(100, 50, 40), Bar(120, 50, 40), Bar(140, 40, 60)}, {{100, 124}, {140, 144}}},
             Case{"far away", {Bar(100, 50, 40), Bar(190, 50, 40), Bar(210, 50, 40)}, {{190, 214}, {100, 104}}},
         }) {
        auto binary = MakeOVRefOfObject<OVMatrix>(300, 400, OVMatrix::k8U);
        for (int y = 0; y < 300; ++y) std::fill_n(binary->ptr(y), 400, uint8_t{0});
        OVContourImg contours(binary, INT_MAX, nullptr, 1);
        contours.dataBarBlocks = c.blocks;
        OVSpatialIndexOfPolygons index(300, 400, 4);
        index.InsertBlocksToSpatialIndex(contours.dataBarBlocks, 1, nullptr);
        std::vector<OVRef<LVX_CodeArea>> areas;
        LVXDataBarContourLocator(&contours).Locate(areas, index);
        ASSERT_EQ(areas.size(), c.ranges.size()) << c.name;
        for (size_t i = 0; i < areas.size(); ++i) {
            EXPECT_EQ(areas[i]->formats.groups, uint32_t{BFG_DATABAR});
            const auto [low, high] = std::minmax_element(areas[i]->GetVertices().begin(), areas[i]->GetVertices().end(),
                                                         [](const auto& a, const auto& b) { return a.x < b.x; });
            EXPECT_NEAR(low->x, c.ranges[i].first, 1) << c.name;
            EXPECT_NEAR(high->x, c.ranges[i].second, 1) << c.name;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
