/*
 * Makes the planned rows fit for decoding and narrows them to the code they cross. PrepareScanRows
 * builds the rows, measures the usual narrow widths, merges specks away and trims each row to its
 * start and stop pattern; ScanAgain does the same for a given choice of rows. UpdateAverageRowSpan
 * works on rows prepared before: it fills in missing ends from neighbouring rows, aligns the edges
 * and sets mScanLength to the mean width. The row ends are the state that these steps hand on.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "oned/oned_decoder_base.h"
#include "oned/rows/end_records.h"
#include "oned/rows/noisy_rows.h"
#include "oned/rows/row_edge_alignment.h"
#include "oned/rows/row_ends.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Runs below a third of the usual narrow width, rounded up a little, are specks.
int SpeckLimit(float narrowWidth) { return MathUtils::round(narrowWidth / 3 + 0.425f); }

// A flat zone that is tilted a little: rows near its ends leave the code on one side.
bool IsSlightlyTilted(LVX_CodeArea& area) {
    constexpr float kFlatRatio = 4;
    const OVQuadEdges& edges = area.GetEdges();
    return area.GetAngle() >= 2 && area.GetAngle() <= 4 &&
           edges[0].GetRealLength() > kFlatRatio * edges[1].GetRealLength();
}

// Where the last bar of a row ends: an add-on has no stop pattern.
OVPoint_<int> FindLastBarEnd(const LVXOnedRowDecoder& row) {
    // Searches from the last element backwards; a row without a bar gives a default point.
    const auto bar = std::find_if(row.mElements.rbegin(), row.mElements.rend(),
                                  [](const SegmentInfo& element) { return element.colour != kPaper; });
    return bar == row.mElements.rend() ? OVPoint_<int>() : OVPoint_<int>(bar->endX, bar->endY);
}

// From the start to the stop pattern of the row, as far as it shows them.
std::pair<OVPoint_<int>, OVPoint_<int>> FindCode(LVXOnedRowDecoder& row, bool reverse) {
    const LVXOnedDecoderBase& decoder = *row.mDecoder;
    const std::pair<int, int> units = row.DecodeRow();
    // A side whose pattern isn't found keeps the present end of the row.
    OVPoint_<int> start = row.mStartPoint, end = row.mEndPoint;
    if (units.first >= 0) {
        const SegmentInfo& element = row.mElements[decoder.mUnits[units.first].mFirstElement];
        start = {element.startX, element.startY};
    }
    if (units.second >= 0) {
        const SegmentInfo& element = row.mElements[decoder.mUnits[units.second].mLastElement];
        // A reversed row runs to the left, so its element ends below startX: with startX 50 and a
        // length of 4 the end is 47, in a forward row 53.
        const int width = element.length - 1;
        end = {element.startX + (reverse ? -width : width), element.startY};
    } else if (decoder.mBarcodeFormat & kAddOnFormats) {
        end = FindLastBarEnd(row);
    }
    // Puts the left end first, which TrimToCode relies on when it compares the two.
    return reverse ? std::pair(end, start) : std::pair(start, end);
}

// Rows without a start or a stop pattern begin or end where their neighbours let expect it.
void InterpolateMissingRowEnds(LVXOnedDecoderBase& decoder, bool reverse) {
    // A pass of its own, so that the marks of later rows are set before the next loop looks for
    // neighbours.
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        if (row->mStartUnit >= 0) row->mStartConfirmed = true;
        if (row->mStopUnit >= 0) row->mStopConfirmed = true;
    }
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        OVPoint_<int> ends[2] = {row->mStartPoint, row->mEndPoint};
        bool isFound[2] = {false, false};
        for (int side = 0; side < 2; ++side) {
            if ((side == 0 ? row->mStartUnit : row->mStopUnit) >= 0) continue;
            const ReferenceRows references = FindReferenceRows(decoder.mRowsByPosition, *row, side, false);
            if (!references.first) continue;
            ends[side].x = InterpolateRowEndX(*references.first, *references.second, side, row->mRowNumber);
            isFound[side] = true;
        }
        if (!isFound[0] && !isFound[1]) continue;
        // Up to here the ends are in reading order, but the span is set with the left one first.
        if (reverse) std::swap(ends[0], ends[1]);
        if (ends[0].x < ends[1].x) row->SetRowSpan(ends[0], ends[1], reverse, false);
        for (int side = 0; side < 2; ++side) {
            if (isFound[side]) EndMark(*row, side) = true;
        }
    }
}

}  // namespace

void LVXOnedDecoderBase::PrepareScanRows(bool reverse, bool keepRows) {
    mScanLength = GetImage()->GetCols();
    const int planned = static_cast<int>(mPlannedRows.size());
    // Takes a share of the plan but at least one row if there is any: 17 planned rows and a factor
    // of 0.5 give 8, a factor of 0.01 gives 1.
    const int rows = std::max(static_cast<int>(planned * mScoreFactor), std::min(planned, 1));
    if (ArePlannedRowsNoisy(*this, rows)) {
        CleanRowsByMorphology(*this, reverse, rows);
    } else {
        BuildScanRowDecoders(reverse, rows);
    }

    // Measuring may change these flags, so the ones known before are added again afterwards.
    const unsigned knownDifferences = mWidths.differences;
    MeasureWidthSamples(true);
    if (mOwnPatterns.moduleDeviation != 0 && mHints && (mHints->formats & BF_NONSTANDARD_BARCODE)) {
        ApplyModuleDeviation();
        MeasureWidthSamples(true);
    }
    mWidths.differences |= knownDifferences;

    const float forwardWidth = GetAverageWidthSample(0), reverseWidth = GetAverageWidthSample(1);
    // Averages of 2 and 7 are too far apart for ITF, as 7 exceeds 3 times 2. The rows then stay as
    // built, neither merged nor trimmed.
    if (mBarcodeFormat == BF_ITF && (reverseWidth > 3 * forwardWidth || forwardWidth > 3 * reverseWidth)) return;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (IsStopRequested()) return;
        // A narrow width of 3 gives 1.425 and a limit of 1, a width of 4 gives 1.758 and a limit
        // of 2.
        row->MergeNarrowElements(SpeckLimit(forwardWidth), SpeckLimit(reverseWidth));
        if (!keepRows) TrimToCode(*row, reverse);
    }
    if (!keepRows && mSource.area && IsSlightlyTilted(*mSource.area)) {
        // Rows that show both patterns move to the front; within both groups the planned order
        // stays.
        std::stable_partition(mScanRows.begin(), mScanRows.end(), [](const OVRef<LVXOnedRowDecoder>& row) {
            return row->mStartUnit >= 0 && row->mStopUnit >= 0;
        });
    }
}

// The row numbers are copied before PrepareScanRows rebuilds mScanRows. Their order matters,
// because with a low mScoreFactor only the first ones are scanned.
void LVXOnedDecoderBase::ScanAgain(const Rows& rows, bool reverse) {
    mPlannedRows.clear();
    for (const OVRef<LVXOnedRowDecoder>& row : rows) mPlannedRows.push_back(row->mRowNumber);
    PrepareScanRows(reverse, false);
}

// Cuts the row down to what lies between its start and its stop pattern.
void LVXOnedDecoderBase::TrimToCode(LVXOnedRowDecoder& row, bool reverse) {
    // Noted before FindCode decodes the row, so that they tell what was known until then.
    const bool hadStart = row.mStartUnit >= 0, hadStop = row.mStopUnit >= 0;
    const auto [first, second] = FindCode(row, reverse);
    // Ends that meet or cross leave the row as it was.
    if (first.x >= second.x) return;
    row.SetRowSpan(first, second, reverse, true);
    if (hadStart) row.mStartAnywhere = false;
    if (hadStop) row.mStopAnywhere = false;
}

void LVXOnedDecoderBase::UpdateAverageRowSpan(bool reverse) {
    if (mBarcodeFormat == BF_GS1_DATABAR_EXPANDED) return;
    InterpolateMissingRowEnds(*this, reverse);
    // Follows the interpolation, so that the edges are aligned with the filled-in ends in place.
    for (int side = 0; side < 2 && !IsStopRequested(); ++side) AlignRowEdges(*this, side, reverse);

    const bool hasNoStop = (mBarcodeFormat & kAddOnFormats) != 0;
    int64_t pixels = 0;
    int rows = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (!row->mStartConfirmed || !(row->mStopConfirmed || hasNoStop) || row->mUnitList.empty()) continue;
        // Both ends belong to the row: from 10 to 109 there are 100 pixels.
        pixels += std::abs(row->mStartPoint.x - row->mEndPoint.x) + 1;
        ++rows;
    }
    // If no row qualifies, mScanLength keeps its value.
    if (rows > 0) mScanLength = static_cast<int>(std::lround(static_cast<double>(pixels) / rows));
}

void LVXOnedDecoderBase::SettleEndInRows(const OnedPositionRecord& end) {
    // The tag serves as index into mEndStates, so a negative one has no state to settle.
    if (end.tag < 0) return;
    for (const OVRef<LVXOnedRowDecoder>& row : mRows) row->mEndStates[end.tag] = kUnreadEnd;
}

}  // namespace orvane::lvx
