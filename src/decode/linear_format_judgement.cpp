/*
 * Lists the requested linear formats in the code area, each with full confidence in both
 * directions.
 */
#include "decode/linear_format_judgement.h"

#include "settings/barcode_format.h"

namespace orvane::lvx {

bool JudgeOnedPossibleFormats(const PreparedMode& mode, UnitBuildingState&, uint64_t formats) {
    constexpr uint64_t kScannedFormats = kPlainLinearFormats | BF_GS1_DATABAR;
    constexpr int kSure = 100;
    LVX_CodeArea& area = mode.codeArea;
    if (!area.formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR)) return true;
    area.linearDecodeRecords.clear();
    // Takes one set bit per round, lowest first: 0b1010 gives a record for 0b0010, then one for
    // 0b1000.
    for (uint64_t left = formats & kScannedFormats; left != 0; left &= left - 1) {
        FormatDecodeStat& record = area.linearDecodeRecords.emplace_back();
        record.format = left & -left;
        record.confidences[0] = record.confidences[1] = kSure;
    }
    return true;
}

}  // namespace orvane::lvx
