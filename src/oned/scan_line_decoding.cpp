/*
 * Draws a list of module counts as a bit matrix one row high; the two scan-line methods beside it
 * yield no result and no units.
 */
#include <algorithm>
#include <numeric>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

void LVXOnedDecoderBase::DecodeByScanLine(OVRef<matrixcore::Result>& out, const Elements&, const Edges&, bool, int,
                                          uint64_t, OnedScanRange&, bool, int) {
    out.Reset();
}

bool LVXOnedDecoderBase::CollectScanLineUnits(const Elements&, int, uint64_t, bool, int) { return false; }

OVRef<matrixcore::BitMatrix> LVXOnedDecoderBase::WidthsToBitMatrix(const std::vector<int>& moduleCounts) {
    const bool hasBarsOnly = mBarcodeFormat == BF_INDUSTRIAL_25;  // a space of one module stands between them
    const int spaces = hasBarsOnly && !moduleCounts.empty() ? static_cast<int>(moduleCounts.size()) - 1 : 0;
    // The sum starts from the spaces between the bars: for Industrial 2 of 5, counts of 1, 3 and 1
    // need 5 + 2 = 7 columns.
    const int width = std::accumulate(moduleCounts.begin(), moduleCounts.end(), spaces);
    auto matrix = MakeOVRefOfObject<matrixcore::BitMatrix>(static_cast<uint64_t>(std::max(width, 0)), uint64_t(1));
    // The first count is a bar, except in GS1 DataBar, where it is a space.
    bool isBar = hasBarsOnly || !(mBarcodeFormat & BF_GS1_DATABAR);
    uint64_t x = 0;
    for (int count : moduleCounts) {
        for (int i = 0; i < count; ++i, ++x) {
            if (isBar) matrix->set(x, 0);
        }
        if (hasBarsOnly) {
            ++x;
        } else {
            isBar = !isBar;
        }
    }
    return matrix;
}

}  // namespace orvane::lvx
