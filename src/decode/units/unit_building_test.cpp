#include "decode/units/unit_building.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "settings/format_families.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

using Formats = std::vector<std::pair<uint64_t, uint64_t>>;  // of the unit, and what it may report

struct Evidence {
    uint64_t format;
    int forward, reversed;
};

// A zone ready for its units.
class Zone {
public:
    explicit Zone(uint32_t groups, const std::vector<Evidence>& evidence = {}) {
        area.formats.groups = groups;
        area.moduleSize = 3;
        area.SetVertices({{{10, 10}, {280, 10}, {280, 110}, {10, 110}}});
        area.linearClassificationState = LCS_MAY_BE_MATRIX_CODE;
        for (const Evidence& found : evidence) {
            FormatDecodeStat& record = area.linearDecodeRecords.emplace_back();
            record.format = found.format;
            record.confidences[0] = found.forward;
            record.confidences[1] = found.reversed;
        }
        for (int y = 0; y < 120; ++y) std::fill_n(image->ptr(y) + 100, 60, uint8_t(30));
        wrapper->localizedBarcode =
            MakeOVRefOfObject<LocalizedBarcodeObject>(area, BF_ALL, OVRef<OVRegionImageInfo>(), 2);
        wrapper->formatSpecifications = &specifications;
        wrapper->grayImageRecords = {{DM_DIRECT_BINARIZATION | DM_THRESHOLD_BINARIZATION, {}}};
    }
    std::vector<MultiThreadUnit> Build(int mode, uint64_t formats, int level = 4, bool isFirstThresholdMode = true) {
        DeblurModeSetting setting(mode);
        setting.level = level;
        std::vector<MultiThreadUnit> units;
        BuildModeDecodeUnits({*wrapper, {}, setting, area, image, {}, formats, isFirstThresholdMode, false}, state,
                             units);
        return units;
    }
    Formats FormatsOfOneBin(uint64_t formats) {
        std::vector<MultiThreadUnit> units;
        const DeblurModeSetting setting(DM_DIRECT_BINARIZATION);
        AddBinDecodeUnits({*wrapper, {}, setting, area, image, {}, formats, true, false}, state, formats, 0, units);
        Formats result;
        for (const MultiThreadUnit& unit : units) result.emplace_back(unit.unitFormat, unit.hints.formats);
        return result;
    }

    LVX_CodeArea area{300, 120};
    OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>(120, 300, OVMatrix::k8U, 220);
    LVX_BarcodeFormatSpecification specification;
    std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
    OVRef<DW_DeblurModes> wrapper = MakeOVRefOfObject<DW_DeblurModes>();
    UnitBuildingState state;
};

TEST(UnitBuilding, RelatedFormatsShareAUnit) {
    const std::vector<Evidence> all = {{BF_CODE_39, 90, 80}, {BF_CODE_128, 50, 40},    {BF_EAN_13, 60, 0},
                                       {BF_UPC_E, 10, 10},   {BF_GS1_DATABAR, 70, 70}, {BF_TELEPEN, 60, 60}};
    struct Case {
        const char* name;
        uint32_t groups;
        uint64_t wanted;
        Formats units;
    };
    for (const Case& c : std::vector<Case>{
             {"Code 39 family",
              BFG_LINEAR,
              kCode39Formats | BF_CODE_32,
              {{BF_CODE_39_EXTENDED, kCode39Formats | BF_CODE_32}}},
             {"Code 32 beside full ASCII",
              BFG_LINEAR,
              BF_CODE_39_EXTENDED | BF_CODE_32,
              {{BF_CODE_39_EXTENDED, BF_CODE_39_EXTENDED | BF_CODE_32}}},
             {"Code 32 alone", BFG_LINEAR, BF_CODE_32, {{BF_CODE_39, BF_CODE_39 | BF_CODE_32}}},
             {"UPC-A is an EAN-13",
              BFG_LINEAR,
              BF_EAN_13 | BF_UPC_A | BF_CODE_128,
              {{BF_CODE_128, BF_CODE_128}, {BF_EAN_13, BF_EAN_13}}},
             {"unlikely format",
              BFG_LINEAR,
              BF_UPC_E | BF_CODE_39 | BF_CODE_128,
              {{BF_CODE_39, BF_CODE_39}, {BF_CODE_128, BF_CODE_128}}},
             {"Telepen", BFG_LINEAR, BF_TELEPEN | BF_TELEPEN_NUMERIC, {{BF_TELEPEN, BF_TELEPEN | BF_TELEPEN_NUMERIC}}},
             {"truncated DataBar",
              BFG_DATABAR,
              BF_GS1_DATABAR_OMNIDIRECTIONAL | BF_GS1_DATABAR_TRUNCATED,
              {{BF_GS1_DATABAR_OMNIDIRECTIONAL, BF_GS1_DATABAR_OMNIDIRECTIONAL}}},
             {"no DataBar in a linear zone", BFG_LINEAR, BF_GS1_DATABAR_EXPANDED, {}},
             {"postal", BFG_POSTAL, BF_POSTNET | BF_KIX | BF_QR_CODE, {{BF_POSTNET | BF_KIX, BF_POSTNET | BF_KIX}}},
             {"first matrix group", BFG_QR | BFG_AZTEC, BF_ALL, {{BF_QR_CODE, BF_QR_CODE}}},
             {"no group", 0, BF_ALL, {}},
         }) {
        EXPECT_EQ(Zone(c.groups, all).FormatsOfOneBin(c.wanted), c.units) << c.name;
    }
}

TEST(UnitBuilding, EvidenceDecidesAgainstTheBestFormat) {
    constexpr uint64_t kWanted = BF_CODE_128 | BF_CODE_93;
    const auto hasCode93 = [](int confidence, int addOns, uint64_t wanted) {
        Zone zone(BFG_LINEAR, {{BF_CODE_128, 10, 0}, {BF_CODE_93, confidence, confidence}});
        zone.specification.enableAddOnCode = addOns;
        const Formats units = zone.FormatsOfOneBin(wanted);
        return std::find(units.begin(), units.end(), Formats::value_type(BF_CODE_93, BF_CODE_93)) != units.end();
    };
    EXPECT_TRUE(hasCode93(3, 0, kWanted));
    EXPECT_FALSE(hasCode93(2, 0, kWanted));
    EXPECT_TRUE(hasCode93(2, 1, kWanted)) << "add-ons are wanted";
    EXPECT_TRUE(hasCode93(2, 0, BF_CODE_93)) << "nothing else is looked for";
    EXPECT_FALSE(hasCode93(-1, 0, BF_CODE_93));
    EXPECT_FALSE(hasCode93(0, 0, BF_CODE_93));
}

TEST(UnitBuilding, ScanDirectionsFollowTheConfidences) {
    struct Case {
        int forward, reversed;
        unsigned first, second;
    };
    for (const Case& c : std::vector<Case>{{80, 40, 0, 1}, {80, 39, 0, 2}, {40, 80, 1, 0}, {-1, 80, 1, 2}}) {
        const auto units = Zone(BFG_LINEAR, {{BF_CODE_128, c.forward, c.reversed}}).Build(DM_SMOOTHING, BF_CODE_128);
        ASSERT_FALSE(units.empty());
        EXPECT_EQ(units[0].scanDirections[0], c.first) << c.forward;
        EXPECT_EQ(units[0].scanDirections[1], c.second) << c.forward;
        EXPECT_EQ(units[0].directionConfidence, std::max(c.forward, c.reversed));
        EXPECT_EQ(units[0].statisticsIndex, 0);
    }
}

TEST(UnitBuilding, KeysOfAMode) {
    const std::vector<Evidence> evidence = {{BF_CODE_128, 80, 70}};
    struct Case {
        const char* name;
        int mode, level;
        LinearClassificationState classification;
        bool isFirstThresholdMode;
        size_t units;
    };
    for (const Case& c : std::vector<Case>{
             {"two keys however many suit", DM_SMOOTHING, 4, LCS_MAY_BE_MATRIX_CODE, true, 2},
             {"all keys", DM_DIRECT_BINARIZATION, 4, LCS_MAY_BE_MATRIX_CODE, true, 4},
             {"limited by the setting", DM_DIRECT_BINARIZATION, 3, LCS_MAY_BE_MATRIX_CODE, true, 3},
             {"zone that nobody classified", DM_DIRECT_BINARIZATION, 4, LCS_NOT_CLASSIFIED, true, 2},
             {"thresholds", DM_THRESHOLD_BINARIZATION, 4, LCS_MAY_BE_MATRIX_CODE, true, 3},
             {"second threshold mode", DM_THRESHOLD_BINARIZATION, 4, LCS_MAY_BE_MATRIX_CODE, false, 1},
             {"image of localization", DM_BASED_ON_LOC_BIN, 4, LCS_MAY_BE_MATRIX_CODE, true, 1},
             {"deep analysis", DM_DEEP_ANALYSIS, 4, LCS_MAY_BE_MATRIX_CODE, true, 1},
         }) {
        Zone zone(BFG_LINEAR, evidence);
        zone.area.linearClassificationState = c.classification;
        const auto units = zone.Build(c.mode, BF_CODE_128, c.level, c.isFirstThresholdMode);
        EXPECT_EQ(units.size(), c.units) << c.name;
        for (size_t i = 0; i < units.size() && units.size() > 1; ++i) EXPECT_EQ(units[i].binIndex, int(i)) << c.name;
    }
}

TEST(UnitBuilding, DeepAnalysisOfShortZonesWithEvidence) {
    Zone zone(BFG_QR);
    ASSERT_EQ(zone.Build(DM_DEEP_ANALYSIS, BF_ALL).size(), 1u);
    zone.area.SetVertices({{{0, 0}, {5001, 0}, {5001, 50}, {0, 50}}});
    EXPECT_TRUE(zone.Build(DM_DEEP_ANALYSIS, BF_ALL).empty());
    EXPECT_TRUE(Zone(BFG_LINEAR, {{BF_CODE_128, 0, 0}}).Build(DM_DEEP_ANALYSIS, BF_ALL).empty());
}

// One unit that deblurs EAN and UPC codes stands before the first plain one, once for a group of modes.
TEST(UnitBuilding, EanUpcDeblurUnit) {
    constexpr uint64_t kWanted = BF_UPC_A | BF_CODE_128;
    Zone zone(BFG_LINEAR, {{BF_CODE_128, 90, 90}, {BF_UPC_A, 60, 60}});
    const auto units = zone.Build(DM_DIRECT_BINARIZATION, kWanted, 1);
    ASSERT_EQ(units.size(), 3u);
    EXPECT_EQ(units[0].unitFormat, BF_CODE_128);
    EXPECT_EQ(units[1].unitType, int(DUT_EAN_UPC_DEBLUR));
    EXPECT_EQ(units[1].hints.formats, BF_UPC_A | BF_EAN_13);
    EXPECT_EQ(units[2].unitFormat, BF_UPC_A);
    EXPECT_EQ(zone.Build(DM_THRESHOLD_BINARIZATION, kWanted, 1).size(), 2u) << "built before";

    zone.wrapper->grayImageRecords[0].second.elementVerdict = 1;
    for (const MultiThreadUnit& unit : zone.Build(DM_DIRECT_BINARIZATION, kWanted)) {
        EXPECT_EQ(unit.unitFormat, BF_UPC_A) << "the code is known to be one of these";
    }
}

}  // namespace
}  // namespace orvane::lvx
