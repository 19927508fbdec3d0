/*
 * Checks both sorts of binarization key on small made-up zones. Block powers are compared as whole
 * lists, so their order counts too. Thresholds are checked by range, because their exact values
 * depend on the histogram analysis, while the bounds they were measured from are checked exactly.
 */
#include "decode/units/binarization_keys.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace orvane::lvx {
namespace {

LVX_CodeArea MakeArea(uint32_t groups, float moduleSize, const OVQuadPoints& vertices = {}) {
    LVX_CodeArea area(1000, 1000);
    area.formats.groups = groups;
    area.moduleSize = moduleSize;
    area.SetVertices(vertices);
    return area;
}

TEST(BinarizationKeys, BlockPowersSuitImageAndModules) {
    struct Case {
        const char* name;
        int rows, columns;
        LVX_CodeArea area;
        std::vector<int> powers;
    };
    const std::vector<int> untouched = {7};
    // A module size of -1 or 0 leaves the powers from the image alone. In the last case the zone
    // is 0.99 modules across, under the 8 that the formula starts from, so the block size turns
    // out negative and best is raised to 2. A side of 4 is no larger than a module of 100, so the
    // list grows upwards from there.
    for (const Case& c : std::vector<Case>{
             {"too small", 2, 100, MakeArea(BFG_QR, -1), untouched},
             {"4 pixels", 4, 90, MakeArea(BFG_QR, -1), {1}},
             {"12 pixels", 12, 90, MakeArea(BFG_QR, -1), {3}},
             {"30 pixels", 90, 30, MakeArea(BFG_QR, -1), {1, 4}},
             {"100 pixels", 100, 120, MakeArea(BFG_QR, -1), {2, 3, 4, 6}},
             {"bars", 100, 60, MakeArea(BFG_LINEAR, 2), {2, 3, 5, 4}},
             {"QR code of 70 modules across",
              60,
              60,
              MakeArea(BFG_QR, 3, {{{5, 5}, {215, 5}, {215, 215}, {5, 215}}}),
              {4, 3, 2}},
             {"unmeasured zone", 60, 60, MakeArea(BFG_QR, 0), {2, 3, 5}},
             {"modules as large as the zone",
              100,
              100,
              MakeArea(BFG_DATAMATRIX, 100, {{{0, 0}, {99, 0}, {99, 99}, {0, 99}}}),
              {2, 3, 4, 5}},
         }) {
        std::vector<int> powers = untouched;
        BuildBinarizationBlockPowers(c.rows, c.columns, powers, c.area);
        EXPECT_EQ(powers, c.powers) << c.name;
    }
}

// Paper 200 and ink 40 in stripes inside the zone, white around it.
TEST(BinarizationKeys, ThresholdsPartInkAndPaperInsideTheZone) {
    // The surrounding 255 would add a third grey level if rows or columns outside the stripes were
    // counted.
    OVMatrix grey(100, 200, OVMatrix::k8U, 255);
    for (int y = 20; y < 80; ++y) {
        for (int x = 30; x < 170; ++x) grey.ptr(y)[x] = (x / 5) % 2 ? 40 : 200;
    }
    const LVX_CodeArea area = MakeArea(BFG_LINEAR, 5, {{{30, 18}, {169, 20}, {169, 82}, {30, 79}}});
    std::vector<int> thresholds;
    std::vector<uint8_t> kinds;
    ThresholdStatistics statistics;
    const int count = CalcCodeAreaGreyThresholds(grey, area, thresholds, kinds, statistics);
    ASSERT_EQ(count, static_cast<int>(thresholds.size()));
    ASSERT_EQ(kinds.size(), thresholds.size());
    for (size_t i = 0; i < thresholds.size(); ++i) {
        EXPECT_GE(thresholds[i], 40);
        EXPECT_LT(thresholds[i], 200);
        EXPECT_EQ(kinds[i], i == 0 ? 0 : thresholds[i] <= thresholds[0] ? 2 : 1);
    }
    // The upper corners lie at 18 and 20, the lower ones at 82 and 79. The inner bounds take the
    // nearer of each pair, the outer bounds the farther.
    EXPECT_EQ(statistics.innerTop, 20);
    EXPECT_EQ(statistics.innerBottom, 79);
    EXPECT_EQ(statistics.outerTop, 18);
    EXPECT_EQ(statistics.outerBottom, 82);
    EXPECT_EQ(statistics.rowStep, 3);

    // With a single grey level there is nothing to part, and that level itself comes back as the
    // one threshold.
    const OVMatrix blank(100, 200, OVMatrix::k8U, 90);
    EXPECT_EQ(CalcCodeAreaGreyThresholds(blank, area, thresholds, kinds, statistics), 1);
    EXPECT_EQ(thresholds, std::vector<int>{90});
}

TEST(BinarizationKeys, ZonesBeyondTheImage) {
    const OVMatrix grey(50, 60, OVMatrix::k8U, 128);
    std::vector<int> thresholds;
    std::vector<uint8_t> kinds;
    ThresholdStatistics statistics;
    // The second zone is the first turned by half, which takes the other branch of the corner
    // choice. The last two lie wholly past one corner of the image, and each of the four ends up
    // with bounds that span the whole image.
    for (const OVQuadPoints& vertices : std::vector<OVQuadPoints>{
             {{{-20, -30}, {90, -10}, {95, 80}, {-5, 90}}},
             {{{95, 80}, {-5, 90}, {-20, -30}, {90, -10}}},
             {{{500, 500}, {600, 500}, {600, 600}, {500, 600}}},
             {{{-9, -9}, {-5, -9}, {-5, -5}, {-9, -5}}},
         }) {
        EXPECT_EQ(CalcCodeAreaGreyThresholds(grey, MakeArea(BFG_QR, 2, vertices), thresholds, kinds, statistics), 1);
        EXPECT_GE(statistics.left, 0);
        EXPECT_LT(statistics.right, 60);
        EXPECT_LT(statistics.innerBottom, 50);
    }
}

}  // namespace
}  // namespace orvane::lvx
