/*
 * Compares the paper on either side of a symbol with the widest space inside it, scan row by scan
 * row, and takes a majority of rows on one side as a sign that the code goes on there.
 */
#include "oned/symbol_surroundings.h"

#include <algorithm>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

int SpaceAt(const LVXOnedRowDecoder& row, int element) {
    // Beyond the row's ends there is no paper, so a code that touches the edge gets 0.
    return element >= 0 && element < static_cast<int>(row.mElements.size()) ? row.mElements[element].length : 0;
}

int FindWidestSpace(const LVXOnedRowDecoder& row, int first, int last) {
    int widest = 0;
    for (int i = first; i <= last; ++i) {
        if (row.mElements[i].colour == 0) widest = std::max(widest, row.mElements[i].length);
    }
    return widest;
}

}  // namespace

bool MayBelongToLongerCode(const LVXOnedDecoderBase& decoder) {
    constexpr uint64_t kCommonEnds = BF_ITF | BF_INDUSTRIAL_25 | BF_MATRIX_25 | BF_MSI_CODE;
    constexpr float kLeastPaper = 1.2f;  // of the widest space inside
    if (!(decoder.mBarcodeFormat & kCommonEnds) || decoder.mNoStartStop) return false;
    int rows = 0, hemmedIn[2] = {0, 0};
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        if (row->mStartUnit < 0 || row->mStopUnit < 0) continue;
        const int first = decoder.mUnits[row->mStartUnit].mFirstElement;
        const int last = decoder.mUnits[row->mStopUnit].mLastElement;
        const float leastPaper = kLeastPaper * FindWidestSpace(*row, first, last);
        ++rows;
        if (SpaceAt(*row, first - 1) < leastPaper) ++hemmedIn[0];
        if (SpaceAt(*row, last + 1) < leastPaper) ++hemmedIn[1];
    }
    // The sides aren't added up: of 5 usable rows, 3 must be hemmed in on the same side. Without
    // usable rows 0 > 0 is false.
    return 2 * std::max(hemmedIn[0], hemmedIn[1]) > rows;
}

}  // namespace orvane::lvx
