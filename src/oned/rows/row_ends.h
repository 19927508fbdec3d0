#pragma once

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {

// Whether the row's start point (end 0) or end point (end 1) is known to be that of the code.
inline bool& EndMark(LVXOnedRowDecoder& row, int endIndex) {
    return endIndex == 0 ? row.mStartConfirmed : row.mStopConfirmed;
}

inline const OVPoint_<int>& EndPointOf(const LVXOnedRowDecoder& row, int endIndex) {
    return endIndex == 0 ? row.mStartPoint : row.mEndPoint;
}

// Two rows from whose marked ends that of another row follows. None = null.
struct ReferenceRows {
    const LVXOnedRowDecoder *first = nullptr, *second = nullptr;
};
// The nearest marked rows on either side, or with `mayExtrapolate` the two nearest ones on the only side that has any.
// The rows are in the order of their numbers.
ReferenceRows FindReferenceRows(const LVXOnedDecoderBase::Rows& rows, const LVXOnedRowDecoder& row, int endIndex,
                                bool mayExtrapolate);

// The x at row `y` of the line through the ends of two rows: their start points (end 0) or their end points (end 1).
int InterpolateRowEndX(const LVXOnedRowDecoder& a, const LVXOnedRowDecoder& b, int endIndex, int y);

}  // namespace orvane::lvx
