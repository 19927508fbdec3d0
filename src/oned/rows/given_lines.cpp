/*
 * Gives the decoder rows that don't come from its scan plan: lists of element widths, or one line
 * across the zone. Both ways enter the rows in mRows and mScanRows and bring mScanLength up to
 * date.
 */
#include <algorithm>
#include <cstdlib>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

void LVXOnedDecoderBase::TakeLines(const std::vector<std::vector<int>>& lines, bool reversed) {
    Reset(false);
    mScanRows.clear();
    mScanLength = 0;
    mUseAltImage = true;
    for (std::vector<int> widths : lines) {
        if (reversed) std::reverse(widths.begin(), widths.end());
        const OVRef<LVXOnedRowDecoder> row = MakeRowDecoderFromWidths(this, widths, false);
        mRows.push_back(row);
        mScanRows.push_back(row);
    }
    if (!lines.empty()) mScanLength /= static_cast<int>(lines.size());  // the rows have added theirs
}

void LVXOnedDecoderBase::AddLineAcrossZone(bool reversed, float height) {
    auto row = MakeOVRefOfObject<LVXOnedRowDecoder>(this, mAltImagePtr, mSource.area, reversed, height);
    row->mRowNumber = mLineCounter++;
    mScanRows.push_back(row);
    mRows.push_back(row);
    MeasureWidthSamples(false);
    // The new line weighs as much as the length so far: 300 pixels after 200 give 250.
    mScanLength = (std::abs(row->mStartPoint.x - row->mEndPoint.x) + mScanLength + 1) / 2;
}

}  // namespace orvane::lvx
