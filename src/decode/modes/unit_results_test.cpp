#include "decode/modes/unit_results.h"

#include <gtest/gtest.h>

#include <string>

#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using matrixcore::Result;

OVRef<LVX_CodeArea> MakeZone(uint32_t groups, int width, int height, float moduleSize) {
    auto zone = MakeOVRefOfObject<LVX_CodeArea>(2000, 2000);
    zone->SetVertices({{{0, 0}, {width, 0}, {width, height}, {0, height}}});
    zone->formats.AddFormats(groups);
    zone->moduleSize = moduleSize;
    return zone;
}

struct Step : DP_CommonBase {};

MultiThreadUnit UnitWith(LVX_CodeArea* area, const std::string& text, uint64_t format) {
    MultiThreadUnit unit(area, DM_DIRECT_BINARIZATION, 0);
    unit.success = true;
    unit.unitId = 7;
    unit.result = MakeOVRefOfObject<Result>(text, nullptr, nullptr, std::vector<OVRef<matrixcore::ResultPoint>>(),
                                            format, matrixcore::ResultSize{3});
    return unit;
}

TEST(CollectUnitResults, ReportsEan13WithLeadingZeroAsUpcA) {
    const OVRef<LVX_CodeArea> area = MakeZone(BFG_LINEAR, 100, 50, 2);
    struct Case {
        const char *text, *reported;
        uint64_t format;
        bool asUpcA;
    };
    for (const Case& c : {
             Case{"0012345678905", "012345678905", BF_UPC_A, true},
             Case{"0012345678905-12", "012345678905-12", BF_UPC_A, true},
             Case{"4006381333931", "4006381333931", BF_EAN_13, true},
             Case{"0012345678905", "0012345678905", BF_EAN_13, false},
         }) {
        Step step;
        std::vector<MultiThreadUnit> units = {UnitWith(area.get(), c.text, BF_EAN_13)};
        std::vector<DecodeResultImageRecord> records;
        CollectUnitResults(&step, DM_DIRECT_BINARIZATION, units, records, c.asUpcA);
        ASSERT_EQ(records.size(), 1u);
        EXPECT_EQ(records[0].result->text, c.reported);
        EXPECT_EQ(records[0].result->format, c.format);
    }
}

TEST(CollectUnitResults, GivesResultsWithoutPlaceThatOfTheirZone) {
    const OVRef<LVX_CodeArea> area = MakeZone(BFG_QR, 100, 100, 4.4f);
    area->SetVertices({{{100, 0}, {100, 100}, {0, 100}, {0, 0}}});
    std::vector<MultiThreadUnit> units(3, UnitWith(area.get(), "A", BF_QR_CODE));
    units[0].success = false;
    units[2] = UnitWith(area.get(), "B", BF_CODE_128);
    Step step;
    std::vector<DecodeResultImageRecord> records;
    CollectUnitResults(&step, DM_DIRECT_BINARIZATION, units, records, false);
    ASSERT_EQ(records.size(), 2u);
    const Result& qr = *records[0].result;
    ASSERT_EQ(qr.resultPoints.size(), 4u);
    EXPECT_EQ(qr.resultPoints[2]->getY(), 100);
    EXPECT_EQ(qr.orientation, 90);
    EXPECT_EQ(qr.moduleSize, 4);
    EXPECT_EQ(qr.resultOrderValue, 7);
    EXPECT_EQ(qr.resultIndex, -1);
    EXPECT_EQ(records[1].result->resultIndex, 1);
}

TEST(CollectUnitResults, MeasuresDataMatrixModulesAlongTheWholeSides) {
    const OVRef<LVX_CodeArea> area = MakeZone(BFG_DATAMATRIX, 180, 60, 4.4f);
    std::vector<MultiThreadUnit> units(1, UnitWith(area.get(), "A", BF_DATAMATRIX));
    units[0].result->dataMatrixDetails.rows = 12;
    units[0].result->dataMatrixDetails.columns = 36;
    Step step;
    std::vector<DecodeResultImageRecord> records;
    CollectUnitResults(&step, DM_DIRECT_BINARIZATION, units, records, false);
    ASSERT_EQ(records.size(), 1u);
    EXPECT_EQ(records[0].result->moduleSize, 5);
}

}  // namespace
}  // namespace orvane::lvx
