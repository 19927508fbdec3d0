/*
 * Samples up to eight rows of a binary image with the row setup of the linear decoder, and appends
 * the element count and summed bar width of each row to the caller's lists.
 */
#include "oned/linear_services.h"

#include <algorithm>

#include "oned/oned_decoder.h"

namespace orvane::lvx {

void MeasureScanRowProfile(std::vector<int>& elementCounts, std::vector<int>& barWidths, int& rowCount,
                           OVMatrix* binaryImage, uint64_t) {
    constexpr int kMostRows = 8;
    // Set before the early return, so a null or empty image reports 0 rows and leaves both lists
    // untouched.
    rowCount = 0;
    if (!binaryImage || binaryImage->empty()) return;
    LVXOnedDecoderBase decoder({nullptr, OVRef<OVMatrix>(binaryImage)});
    decoder.PlanScanRows();
    decoder.BuildScanRowDecoders(false, kMostRows);
    rowCount = static_cast<int>(decoder.mScanRows.size());
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        elementCounts.push_back(row->mElementCount);
        barWidths.push_back(row->mBarWidthSum);
    }
}

void CreateAndDestroyOnedDecoder(uint64_t, OVMatrix*, LVX_CodeArea* codeArea) { LVXOnedDecoder decoder(codeArea); }

}  // namespace orvane::lvx
