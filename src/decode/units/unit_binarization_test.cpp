/*
 * Checks the binarisation on a ramp whose columns equal their grey levels, so that the ink in a
 * row tells the threshold directly. Further tests cover which answers the building state
 * remembers, and when two bar profiles count as the same.
 */
#include "decode/units/unit_binarization.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Ramp from 0 to 255 in every row.
OVRef<OVMatrix> MakeRamp() {
    const auto image = MakeOVRefOfObject<OVMatrix>(40, 256, OVMatrix::k8U);
    for (int y = 0; y < 40; ++y) {
        for (int x = 0; x < 256; ++x) image->ptr(y)[x] = static_cast<uint8_t>(x);
    }
    return image;
}

// One row is enough, as all rows of the ramp are alike.
int CountInk(const OVMatrix& binary) { return static_cast<int>(std::count(binary.ptr(5), binary.ptr(5) + 256, 255)); }

TEST(UnitBinarization, ThresholdsAndTheirRepair) {
    LVX_CodeArea area(256, 40);
    area.formats.groups = BFG_QR;
    area.moduleSize = 10;  // a kernel of 5: two pixels more or less on a side
    struct Case {
        BinarizationKey key;
        int ink;
    };
    // Levels 0 to 100 make 101 inked pixels. The ink starts at the image border, so only its right
    // edge moves: by two pixels inwards to 99 or outwards to 103. The 300 wraps to 44 and inks 45.
    for (const Case& c :
         std::vector<Case>{{{100, true, 0}, 101}, {{100, true, 1}, 99}, {{100, true, 2}, 103}, {{300, true, 0}, 45}}) {
        // A shared state would answer the second and third case with the image of the first, as
        // their key values are equal.
        UnitBuildingState state;
        const auto binary = BinarizeUnitImage(c.key, DM_THRESHOLD_BINARIZATION, MakeRamp(), area, nullptr, state);
        ASSERT_TRUE(binary);
        EXPECT_EQ(CountInk(*binary), c.ink) << c.key.value << " " << int(c.key.morphologyKind);
    }
}

TEST(UnitBinarization, EachKeyOnce) {
    LVX_CodeArea area(256, 40);
    area.formats.groups = BFG_QR;
    UnitBuildingState state;
    const auto binarize = [&](int key, int mode, const OVRef<OVMatrix>& grey) {
        return BinarizeUnitImage({key, false}, mode, grey, area, nullptr, state);
    };
    const OVRef<OVMatrix> first = binarize(3, DM_DIRECT_BINARIZATION, MakeRamp());
    ASSERT_TRUE(first);
    // The mode differs, but the value is known, so the stored image comes back.
    EXPECT_EQ(binarize(3, DM_SMOOTHING, MakeRamp()), first);
    // This mode binarises nothing, and the empty answer stays with key 4 even when the next line
    // asks in a mode that could make an image.
    EXPECT_FALSE(binarize(4, DM_BASED_ON_LOC_BIN, MakeRamp()));
    EXPECT_FALSE(binarize(4, DM_DIRECT_BINARIZATION, MakeRamp())) << "no image is an answer too";
    EXPECT_FALSE(binarize(5, DM_DIRECT_BINARIZATION, {}));
    // Key 3 has an image by now, yet this mode must not get it.
    EXPECT_FALSE(binarize(3, DM_DEEP_ANALYSIS, MakeRamp()));
    EXPECT_FALSE(binarize(6, DM_THRESHOLD_BINARIZATION, MakeRamp())) << "thresholds weren't measured";
}

TEST(UnitBinarization, RepeatedBars) {
    struct Case {
        const char* name;
        uint32_t group;
        // The first number is the count of rows, the second how many of them keep equal run
        // counts.
        int lines, equal;
        int widthDifference;
        bool isSame;
    };
    for (const Case& c : std::vector<Case>{
             {"8 of 10 rows", BFG_LINEAR, 10, 8, 5, true},
             {"7 of 10 rows", BFG_LINEAR, 10, 7, 5, false},
             {"two modules wider", BFG_LINEAR, 10, 10, 6, false},
             {"all postal lines", BFG_POSTAL, 4, 4, 0, true},
             {"3 of 4 postal lines", BFG_POSTAL, 4, 3, 0, false},
         }) {
        LVX_CodeArea area(100, 100);
        area.formats.groups = c.group;
        area.moduleSize = 3;
        BarCountProfile a{c.lines, std::vector<int>(c.lines, 21), std::vector<int>(c.lines, 80)}, b = a;
        // One run more is enough to make a row differ.
        for (int i = c.equal; i < c.lines; ++i) ++b.runCounts[i];
        for (int& width : b.barWidths) width += c.widthDifference;
        EXPECT_EQ(SameBarCountProfiles(a, b, area), c.isSame) << c.name;
        // An empty profile has no lines and matches nothing.
        EXPECT_FALSE(SameBarCountProfiles(a, {}, area));
    }
}

}  // namespace
}  // namespace orvane::lvx
