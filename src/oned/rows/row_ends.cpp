/*
 * Reads the rows for their start and stop patterns and supplies the geometry for correcting row
 * ends. The collecting part lists the rows that show such a pattern, narrows their span to it and
 * rescales the pattern's fine units so that it begins at 0 or ends at kFineRowLength. The
 * geometric part picks two marked rows for a given row and lays a line through their ends; the
 * pair has to be checked for null before it is passed on to the interpolation.
 */
#include "oned/rows/row_ends.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <numeric>

#include "oned/oned_decoder_base.h"
#include "oned/rows/fine_units.h"

namespace orvane::lvx {
namespace {

// One past the last pixel.
int PixelEnd(const SegmentInfo& element) { return element.startOffset + element.length; }

// Width of a module in fine units, by the elements of a pattern.
int MeasureModule(const LVXOnedRowDecoder& row, const OnedPattern& pattern) {
    // The pattern's values add up to its width in modules: 1100 fine units over 11 modules give
    // 100. The division drops the remainder, and a sum of 0 gives 0 instead of a division by zero.
    const int modules = std::accumulate(std::begin(pattern.mValues), std::end(pattern.mValues), 0);
    const int width = FineEnd(row.mElements[pattern.mLastElement]) - row.mElements[pattern.mFirstElement].finerStart;
    return modules > 0 ? width / modules : 0;
}

// The start unit begins at 0 and keeps its end.
void AnchorStart(LVXOnedRowDecoder& row, const OnedUnit& unit) {
    // Both are copies, because the loop overwrites these elements while the scale still depends on
    // their old values.
    const SegmentInfo first = row.mElements[unit.mFirstElement], last = row.mElements[unit.mLastElement];
    const int pixels = PixelEnd(last) - 1 - first.startOffset;
    for (int i = unit.mFirstElement; i <= unit.mLastElement; ++i) {
        SegmentInfo& element = row.mElements[i];
        element.finerStart = ScaleRounded(element.startOffset - first.startOffset, FineEnd(last) - 1, pixels);
        element.finerLength = ScaleRounded(element.length, FineEnd(last) - 1, pixels);
    }
}

// The stop unit ends at the row's end and keeps its start.
void AnchorStop(LVXOnedRowDecoder& row, const OnedUnit& unit) {
    const SegmentInfo first = row.mElements[unit.mFirstElement], last = row.mElements[unit.mLastElement];
    // Positions are counted back from the row's end. For the first element the distance is the
    // whole of `pixels`, which scales to `fineSpan` and so gives its old start again.
    const int fineSpan = kFineRowLength - first.finerStart, pixels = PixelEnd(last) - first.startOffset;
    for (int i = unit.mFirstElement; i <= unit.mLastElement; ++i) {
        SegmentInfo& element = row.mElements[i];
        element.finerStart = kFineRowLength - ScaleRounded(PixelEnd(last) - element.startOffset, fineSpan, pixels);
        element.finerLength = ScaleRounded(element.length, fineSpan, pixels);
    }
}

}  // namespace

int LVXOnedDecoderBase::CollectRowEnds(std::vector<int>& startRows, std::vector<int>& stopRows, int direction) {
    // Any other direction reads the row both ways and collects both kinds of ends.
    constexpr int kForward = 1, kBackward = 2;
    for (size_t i = 0; i < mRows.size(); ++i) {
        LVXOnedRowDecoder& row = *mRows[i];
        if (direction != kBackward) row.DecodeRowsFrom(kForward);
        if (direction != kForward) row.DecodeRowsFrom(kBackward);
        // Without this, front() and back() would be called on an empty list.
        if (row.mUnitList.empty()) continue;
        OnedUnit &first = mUnits[row.mUnitList.front()], &last = mUnits[row.mUnitList.back()];
        const bool hasStart = first.mKind == OUK_START, hasStop = last.mKind == OUK_STOP;
        if (mBarcodeFormat == BF_CODE_128) {
            // Measured before the anchoring below, which changes the fine positions this width is
            // taken from.
            if (hasStart) first.mCandidates[0].mAuxFlags = MeasureModule(row, first.mCandidates[0]);
            if (hasStop) last.mCandidates[0].mAuxFlags = MeasureModule(row, last.mCandidates[0]);
        }
        if (hasStart && direction != kBackward) {
            if (row.mSpanFirst != first.mFirstElement) {
                row.mSpanFirst = first.mFirstElement;
                AnchorStart(row, first);
            }
            // The lists hold indices into mRows and are appended to, not cleared.
            startRows.push_back(static_cast<int>(i));
        }
        if (hasStop && direction != kForward) {
            row.mSpanLast = last.mLastElement;
            AnchorStop(row, last);
            stopRows.push_back(static_cast<int>(i));
        }
    }
    // The number of rows examined, not of those with a pattern.
    return static_cast<int>(mRows.size());
}

// Both pointers are set or both are null, so testing `first` is enough. With marks on rows 10, 20
// and 30, row 20 gets 10 and 30, its own mark being left out. Row 5 gets 10 and 20, but only if
// extrapolation is allowed.
ReferenceRows FindReferenceRows(const LVXOnedDecoderBase::Rows& rows, const LVXOnedRowDecoder& row, int endIndex,
                                bool mayExtrapolate) {
    const auto own = std::find_if(rows.begin(), rows.end(), [&row](const OVRef<LVXOnedRowDecoder>& other) {
        return other->mRowNumber == row.mRowNumber;
    });
    if (own == rows.end()) return {};
    const auto isMarked = [endIndex](const OVRef<LVXOnedRowDecoder>& other) { return EndMark(*other, endIndex); };
    const auto findTwo = [&isMarked](auto from, auto end) {
        ReferenceRows found;
        from = std::find_if(from, end, isMarked);
        if (from == end) return found;
        found.first = from->get();
        from = std::find_if(from + 1, end, isMarked);
        if (from != end) found.second = from->get();
        return found;
    };
    // The reversed iterator starts at the row just before `own`, so both searches run outwards and
    // meet the nearest mark first.
    const ReferenceRows before = findTwo(std::make_reverse_iterator(own), rows.rend());
    const ReferenceRows behind = findTwo(own + 1, rows.end());
    if (before.first && behind.first) return {before.first, behind.first};
    const ReferenceRows& only = before.first ? before : behind;
    return mayExtrapolate && only.second ? only : ReferenceRows();
}

int InterpolateRowEndX(const LVXOnedRowDecoder& a, const LVXOnedRowDecoder& b, int endIndex, int y) {
    const OVPoint_<int>&first = EndPointOf(a, endIndex), &second = EndPointOf(b, endIndex);
    // Two ends at the same height would lead to a division by zero.
    if (first.y == second.y) return first.x;
    // Through (100, 10) and (110, 30), row 15 gives 102.5, cut to 102, and row 40 beyond both
    // gives 115. The cast to float keeps the slope of 0.5 from becoming 0.
    return static_cast<int>(first.x + static_cast<float>(second.x - first.x) / (second.y - first.y) * (y - first.y));
}

}  // namespace orvane::lvx
