/*
 * Runs the judgement on drawn symbols and looks at the records it leaves in the zone. The helper
 * class does the whole set-up in its constructor: it draws a symbol, takes its zone, prepares a
 * mode and a state, makes one call and keeps the outcome. Blending is tested apart from this, on
 * records with given confidences, so that its arithmetic can be checked exactly.
 */
#include "decode/units/linear_format_judgement.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "decode/units/format_evidence.h"
#include "platform/imaging/ov_matrix_cv.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

// A zone around a symbol that lies straight, as the deblur modes get it.
class Judged {
public:
    explicit Judged(const testing::LinearCode& code, uint64_t formats, int deblurMode = DM_DIRECT_BINARIZATION) {
        // A fixed seed gives the same picture in each run.
        std::mt19937 random(1);
        const testing::SymbolPicture picture =
            testing::MakePicture(testing::DrawSymbol(code.request), testing::Look(), random);
        const OVRef<OVMatrix> image = MakeOVRefOfObject<OVMatrix>(FromMat(picture.image));
        LVX_CodeArea area = testing::LinearZone(picture).area;
        area.formats.groups = BFG_LINEAR;

        const OVRef<DW_DeblurModes> wrapper = MakeOVRefOfObject<DW_DeblurModes>();
        LVX_BarcodeFormatSpecification specification;
        std::vector<LVX_BarcodeFormatSpecification*> specifications{&specification};
        // The wrapper holds a pointer to a local list, which is enough because the judgement
        // finishes inside this constructor.
        wrapper->formatSpecifications = &specifications;
        const DeblurModeSetting setting(deblurMode);
        UnitBuildingState state;
        state.blockPowers = {2, 4};
        isWorthWhile =
            JudgeOnedPossibleFormats({*wrapper, {}, setting, area, image, {}, formats, true, true}, state, formats);
        // The zone and the state end with the constructor, so what the tests look at is copied
        // out.
        records = area.linearDecodeRecords;
        binaryImages = state.binaryImages;
    }

    bool isWorthWhile;
    std::vector<FormatDecodeStat> records;
    std::map<int, OVRef<OVMatrix>> binaryImages;
};

TEST(LinearFormatJudgement, TheZonesOwnFormatStandsFirst) {
    for (const testing::LinearCode& code : testing::PlainLinearCodes()) {
        const Judged judged(code, BF_ALL);
        EXPECT_TRUE(judged.isWorthWhile) << code.name;
        ASSERT_FALSE(judged.records.empty()) << code.name;
        const uint64_t best = judged.records.front().format;
        // EAN-13, EAN-8 and UPC-A leave the split with equal confidences, so a symbol of one may
        // have another of them in front. The test counts the three as one.
        const bool isEanUpc = (code.format & kEanUpcAFormats) && (best & kEanUpcAFormats);
        EXPECT_TRUE((best & code.format) || isEanUpc) << code.name << " judged as " << std::hex << best;
    }
}

// Variants are found by the format that they are printed as, also when they alone are asked for.
TEST(LinearFormatJudgement, VariantsAreJudgedAsTheirFormat) {
    for (uint64_t variant : {BF_CODE_39_EXTENDED, BF_CODE_32}) {
        const Judged judged(testing::GetLinearCode(BF_CODE_39), variant);
        ASSERT_FALSE(judged.records.empty());
        EXPECT_EQ(judged.records.front().format, BF_CODE_39);
    }
}

TEST(LinearFormatJudgement, EanAndUpcCodesAreToldApartLater) {
    const Judged judged(testing::GetLinearCode(BF_EAN_13), BF_ALL);
    const auto confidenceOf = [&judged](uint64_t format) {
        const auto record = std::find_if(judged.records.begin(), judged.records.end(),
                                         [format](const FormatDecodeStat& entry) { return entry.format == format; });
        // A missing record gives -1, which a real confidence above 0 cannot equal. The first check
        // below therefore also keeps the two comparisons from passing when all three are missing.
        return record == judged.records.end() ? -1 : BetterConfidence(*record);
    };
    EXPECT_GT(confidenceOf(BF_EAN_13), 0);
    EXPECT_EQ(confidenceOf(BF_EAN_8), confidenceOf(BF_EAN_13));
    EXPECT_EQ(confidenceOf(BF_UPC_A), confidenceOf(BF_EAN_13));
}

// Blocks have to be wider than a module of four pixels.
TEST(LinearFormatJudgement, BinarisesWithTheFirstFittingKey) {
    const Judged judged(testing::GetLinearCode(BF_CODE_128), BF_ALL);
    // The powers offered are 2 and 4. A side of 4 pixels is not wider than the module, so 16 is
    // taken, and a single image shows that no other key was tried on the way.
    ASSERT_EQ(judged.binaryImages.size(), 1u);
    EXPECT_EQ(judged.binaryImages.begin()->first, 4);
}

// Index 0 holds the forward direction and index 1 the reversed one.
FormatDecodeStat MakeRecord(uint64_t format, int forward, int reversed) {
    FormatDecodeStat record;
    record.format = format;
    record.confidences[0] = forward;
    record.confidences[1] = reversed;
    return record;
}

TEST(LinearFormatJudgement, RemembersEarlierModes) {
    struct Case {
        const char* name;
        FormatDecodeStat earlier, found;
        int forward, reversed;
    };
    // The direction that is weaker now keeps its value in each case. Read reversed, 10 stays and
    // 40 becomes 90 * 0.2 + 40 * 0.8 = 50. Another format's 90 has no effect, and a format now at
    // -1 in both directions is not brought back by an earlier success.
    for (const Case& c : std::vector<Case>{
             {"EAN and UPC most", MakeRecord(BF_EAN_13, 90, 0), MakeRecord(BF_EAN_13, 40, 10), 80, 10},
             {"others little", MakeRecord(BF_CODE_128, 90, 0), MakeRecord(BF_CODE_128, 40, 10), 50, 10},
             {"read reversed", MakeRecord(BF_CODE_128, 0, 90), MakeRecord(BF_CODE_128, 10, 40), 10, 50},
             {"another format", MakeRecord(BF_CODE_39, 90, 0), MakeRecord(BF_CODE_128, 40, 10), 40, 10},
             {"ruled out now", MakeRecord(BF_CODE_128, 90, 0), MakeRecord(BF_CODE_128, -1, -1), -1, -1},
         }) {
        // A single record on each side leaves no doubt which earlier value was blended in.
        std::vector<FormatDecodeStat> records = {c.found};
        BlendWithEarlierRecords({c.earlier}, records);
        EXPECT_EQ(records[0].confidences[0], c.forward) << c.name;
        EXPECT_EQ(records[0].confidences[1], c.reversed) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
