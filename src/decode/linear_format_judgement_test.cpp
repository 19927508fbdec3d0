/*
 * Checks how confidences from an earlier mode are blended into the records just found, with one
 * table row per rule and both reading directions compared.
 */
#include "decode/linear_format_judgement.h"

#include <gtest/gtest.h>

#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

// Slot 0 holds the forward confidence, slot 1 the reversed one.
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
    // The numbers fit a weighting of four to one: (4 * 90 + 40) / 5 = 80 for EAN, (90 + 4 * 40) /
    // 5 = 50 for Code 128. An earlier 0 leaves the found 10 as it is.
    for (const Case& c : std::vector<Case>{
             {"EAN and UPC most", MakeRecord(BF_EAN_13, 90, 0), MakeRecord(BF_EAN_13, 40, 10), 80, 10},
             {"others little", MakeRecord(BF_CODE_128, 90, 0), MakeRecord(BF_CODE_128, 40, 10), 50, 10},
             {"read reversed", MakeRecord(BF_CODE_128, 0, 90), MakeRecord(BF_CODE_128, 10, 40), 10, 50},
             {"another format", MakeRecord(BF_CODE_39, 90, 0), MakeRecord(BF_CODE_128, 40, 10), 40, 10},
             {"ruled out now", MakeRecord(BF_CODE_128, 90, 0), MakeRecord(BF_CODE_128, -1, -1), -1, -1},
         }) {
        std::vector<FormatDecodeStat> records = {c.found};
        BlendWithEarlierRecords({c.earlier}, records);
        EXPECT_EQ(records[0].confidences[0], c.forward) << c.name;
        EXPECT_EQ(records[0].confidences[1], c.reversed) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
