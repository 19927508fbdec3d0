/*
 * Matches each end of the barcode across the rows, start first, and stores an agreed unit as that
 * end's new position; with fewer than two candidates or no agreed unit the end yields -1 and its
 * position stays.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "oned/oned_decoder_base.h"
#include "oned/rows/end_records.h"

namespace orvane::lvx {

OnedPositionRecord MakeEndRecord(const LVXOnedDecoderBase& decoder, int unit, int direction, int tag, int cycle) {
    const OnedUnit& end = decoder.mUnits[unit];
    // A range of 4 to 4 gives row 4, while 4 to 6 or a negative start gives -1.
    const bool isOfOneRow = end.mRangeStart >= 0 && end.mRangeStart == end.mRangeEnd;
    return {unit, direction, isOfOneRow ? end.mRangeStart : -1, tag, cycle};
}

std::pair<int, int> LVXOnedDecoderBase::PairStartStopPatterns(int direction) {
    constexpr int kStartTag = 0, kStopTag = 3;
    std::vector<int> startRows, stopRows;
    CollectRowEnds(startRows, stopRows, direction);

    const auto confirm = [this](const std::vector<int>& rows, int kind, int tag) {
        std::vector<std::pair<int, int>> candidates;
        BuildRowUnitCandidates(candidates, rows, kind);
        if (candidates.size() < 2) return -1;
        OnedPositionRecord& end = mEnds[tag].position;
        const int unit = MatchUnitsAcrossRows(end, candidates);
        if (unit < 0) return -1;
        // The matcher has read tag and direction from the old record, so it is overwritten only
        // now.
        end = MakeEndRecord(*this, unit, tag == kStartTag ? 1 : 0, tag, 0);
        SettleEndInRows(end);
        return unit;
    };
    const int start = confirm(startRows, OUK_START, kStartTag);
    return {start, confirm(stopRows, OUK_STOP, kStopTag)};
}

}  // namespace orvane::lvx
