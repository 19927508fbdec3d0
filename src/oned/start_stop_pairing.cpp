/*
 * Gathers the scan rows whose start or end point lies near a given x into a RowGroup.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

void LVXOnedDecoderBase::CollectRowsNearPosition(RowGroup& rows, int xPixel, int endIndex) {
    const int halfModule = static_cast<int>(std::lround(GetAverageWidthSample(-1) * 0.5f));
    // An average of 6 gives 4, so rows up to 3 pixels off pass.
    const int tolerance = std::max(halfModule, 1) + 1;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        const int x = endIndex == 0 ? row->mStartPoint.x : row->mEndPoint.x;
        if (std::abs(x - xPixel) < tolerance) rows.push_back({row, -1, -1, endIndex != 0});
    }
}

}  // namespace orvane::lvx
