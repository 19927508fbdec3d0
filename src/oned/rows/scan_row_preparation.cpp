#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "oned/oned_decoder_base.h"
#include "oned/rows/end_records.h"
#include "oned/rows/narrow_runs.h"
#include "oned/rows/row_ends.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

OVPoint_<int> CentreOf(const SegmentInfo& element, bool reverse) {
    return {element.startX + (reverse ? -element.length / 2 : element.length / 2), element.startY};
}

// Runs below a third of the usual narrow width, rounded up a little, are specks.
int SpeckLimit(float narrowWidth) { return MathUtils::round(narrowWidth / 3 + 0.425f); }

// A flat zone that is tilted a little: rows near its ends leave the code on one side.
bool IsSlightlyTilted(LVX_CodeArea& area) {
    constexpr float kFlatRatio = 4;
    const OVQuadEdges& edges = area.GetEdges();
    return area.GetAngle() >= 2 && area.GetAngle() <= 4 &&
           edges[0].GetRealLength() > kFlatRatio * edges[1].GetRealLength();
}

}  // namespace

void LVXOnedDecoderBase::PrepareScanRows(bool reverse, bool keepRows) {
    mScanLength = GetImage()->GetCols();
    const int planned = static_cast<int>(mPlannedRows.size());
    const int rows = std::max(static_cast<int>(planned * mScoreFactor), std::min(planned, 1));
    if (ArePlannedRowsNoisy(rows)) {
        CleanRowsByMorphology(reverse, rows);
    } else {
        BuildScanRowDecoders(reverse, rows);
    }

    const unsigned knownDifferences = mWidths.differences;
    MeasureWidthSamples(true);
    if (mOwnPatterns.moduleDeviation != 0 && mHints && (mHints->formats & BF_NONSTANDARD_BARCODE)) {
        ApplyModuleDeviation();
        MeasureWidthSamples(true);
    }
    mWidths.differences |= knownDifferences;

    const float forwardWidth = GetAverageWidthSample(0), reverseWidth = GetAverageWidthSample(1);
    if (mBarcodeFormat == BF_ITF && (reverseWidth > 3 * forwardWidth || forwardWidth > 3 * reverseWidth)) return;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (IsStopRequested()) return;
        row->MergeNarrowElements(SpeckLimit(forwardWidth), SpeckLimit(reverseWidth));
        if (!keepRows) TrimToCode(*row, reverse);
    }
    if (!keepRows && mSource.area && IsSlightlyTilted(*mSource.area)) {
        std::stable_partition(mScanRows.begin(), mScanRows.end(), [](const OVRef<LVXOnedRowDecoder>& row) {
            return row->mStartUnit >= 0 && row->mStopUnit >= 0;
        });
    }
}

void LVXOnedDecoderBase::ScanAgain(const Rows& rows, bool reverse) {
    mPlannedRows.clear();
    for (const OVRef<LVXOnedRowDecoder>& row : rows) mPlannedRows.push_back(row->mRowNumber);
    PrepareScanRows(reverse, false);
}

// Cuts the row down to what lies between its start and its stop pattern.
void LVXOnedDecoderBase::TrimToCode(LVXOnedRowDecoder& row, bool reverse) {
    const bool hadStart = row.mStartUnit >= 0, hadStop = row.mStopUnit >= 0;
    OVPoint_<int> first, second;
    if (!MeasureRowCodeSpan(row, first, second, reverse) || first.x >= second.x) return;
    row.SetRowSpan(first, second, mScanWindowStart, mScanWindowEnd, reverse, true);
    if (hadStart) row.mStartAnywhere = false;
    if (hadStop) row.mStopAnywhere = false;
}

void LVXOnedDecoderBase::UpdateAverageRowSpan(bool reverse) {
    if (mBarcodeFormat == BF_GS1_DATABAR_EXPANDED) return;
    InterpolateMissingRowEnds(reverse);
    for (int side = 0; side < 2 && !IsStopRequested(); ++side) AlignRowEdgesOnSide(side, reverse);

    const bool hasNoStop = (mBarcodeFormat & kAddOnFormats) != 0;
    int64_t pixels = 0;
    int rows = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (!row->mStartConfirmed || !(row->mStopConfirmed || hasNoStop) || row->mUnitList.empty()) continue;
        pixels += std::abs(row->mStartPoint.x - row->mEndPoint.x) + 1;
        ++rows;
    }
    if (rows > 0) mScanLength = static_cast<int>(std::lround(static_cast<double>(pixels) / rows));
}

void LVXOnedDecoderBase::InterpolateMissingRowEnds(bool reverse) {
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (row->mStartUnit >= 0) row->mStartConfirmed = true;
        if (row->mStopUnit >= 0) row->mStopConfirmed = true;
    }
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        OVPoint_<int> ends[2] = {row->mStartPoint, row->mEndPoint};
        bool isFound[2] = {false, false};
        for (int side = 0; side < 2; ++side) {
            if ((side == 0 ? row->mStartUnit : row->mStopUnit) >= 0) continue;
            const ReferenceRows references = FindReferenceRows(mRowsByPosition, *row, side, false);
            if (!references.first) continue;
            ends[side].x = InterpolateRowEndX(*references.first, *references.second, side, row->mRowNumber);
            isFound[side] = true;
        }
        if (!isFound[0] && !isFound[1]) continue;
        if (reverse) std::swap(ends[0], ends[1]);
        if (ends[0].x < ends[1].x) row->SetRowSpan(ends[0], ends[1], mScanWindowStart, mScanWindowEnd, reverse, false);
        for (int side = 0; side < 2; ++side) {
            if (isFound[side]) EndMark(*row, side) = true;
        }
    }
}

void LVXOnedDecoderBase::SettleEndInRows(const OnedPositionRecord& end) {
    if (end.tag < 0) return;
    for (const OVRef<LVXOnedRowDecoder>& row : mRows) row->mEndStates[end.tag] = kSettledEnd;
}

int LVXOnedDecoderBase::ChainRowStep(const Rows& rows, int rowIndex, int unitPos, int step, bool reverse,
                                     RowGroup& chain, const int* visited) {
    const LVXOnedRowDecoder& row = *rows[rowIndex];
    if (unitPos < 0 || unitPos >= static_cast<int>(row.mUnitList.size())) return -1;
    const OnedUnit& unit = mUnits[row.mUnitList[unitPos]];
    const OnedPattern& pattern = unit.mCandidates[0];
    if (unit.mKind == OUK_GAP || pattern.mScore == 0) return -1;
    const OVPoint_<int> centre = CentreOf(row.mElements[unit.mFirstElement], reverse);

    for (int next = rowIndex + step; next >= 0 && next < static_cast<int>(rows.size()); next += step) {
        if (visited[next] == 1) continue;
        const LVXOnedRowDecoder& other = *rows[next];
        for (size_t i = 0; i < other.mUnitList.size(); ++i) {
            const OnedUnit& candidate = mUnits[other.mUnitList[i]];
            const OnedPattern& otherPattern = candidate.mCandidates[0];
            if (candidate.mKind == OUK_GAP || otherPattern.mScore == 0 ||
                otherPattern.mSymbolValue != pattern.mSymbolValue) {
                continue;
            }
            const OVPoint_<int> otherCentre = CentreOf(other.mElements[candidate.mFirstElement], reverse);
            if (!IsLineMostlyBar(centre, otherCentre, false)) continue;
            chain.push_back({rows[next], -1, static_cast<int>(i), false});
            return next;
        }
    }
    return -1;
}

bool LVXOnedDecoderBase::AreRowGroupsCompatible(const RowGroup& a, const RowGroup& b, int side, bool reverse) {
    constexpr double kConnectedShare = 0.6;
    if (a.empty() || b.empty()) return false;
    const auto edgeOf = [&](const RowGroupEntry& entry) {
        const LVXOnedRowDecoder& row = *entry.row;
        const OVPoint_<int> probePoint = side == 0 ? row.mStartPoint : row.mEndPoint;
        const int unit = side == 0 ? row.mStartUnit : row.mStopUnit;
        if (unit < 0) return probePoint;
        return OVPoint_<int>(CentreOf(row.mElements[mUnits[unit].mFirstElement], reverse).x, probePoint.y);
    };
    const auto connected = std::count_if(b.begin(), b.end(), [&](const RowGroupEntry& entry) {
        const OVPoint_<int> edge = edgeOf(entry);
        return std::any_of(a.begin(), a.end(),
                           [&](const RowGroupEntry& other) { return IsLineMostlyBar(edgeOf(other), edge, false); });
    });
    return connected >= std::lround(kConnectedShare * b.size()) || HasVerticalRowPair(a, b, side);
}

}  // namespace orvane::lvx
