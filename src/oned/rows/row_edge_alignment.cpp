#include "oned/rows/row_edge_alignment.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "oned/characters/element_structure.h"
#include "oned/rows/row_ends.h"
#include "platform/base/ovstatisticalindicator.h"

namespace orvane::lvx {
namespace {

using RowGroup = LVXOnedDecoderBase::RowGroup;

const OVPoint_<int>& ProbePoint(const LVXOnedRowDecoder& row, int side) {
    return side == 0 ? row.mStartPoint : row.mEndPoint;
}

int MeanEdge(const RowGroup& group, int OVPoint_<int>::*coordinate, int side) {
    int64_t sum = 0;
    for (const RowGroupEntry& entry : group) sum += ProbePoint(*entry.row, side).*coordinate;
    return static_cast<int>(sum / static_cast<int64_t>(group.size()));
}

void SortByRowNumber(RowGroup& group) {
    std::stable_sort(group.begin(), group.end(), [](const RowGroupEntry& a, const RowGroupEntry& b) {
        return a.row->mRowNumber < b.row->mRowNumber;
    });
}

// The group whose edge lies furthest out; the first of equals.
size_t FindOutermostGroup(const std::vector<RowGroup>& groups, int side, bool reversed) {
    const bool wantsSmallest = (side == 0) != reversed;
    size_t outermost = 0;
    for (size_t i = 1; i < groups.size(); ++i) {
        const int edge = MeanEdge(groups[i], &OVPoint_<int>::x, side);
        const int best = MeanEdge(groups[outermost], &OVPoint_<int>::x, side);
        if (wantsSmallest ? edge < best : edge > best) outermost = i;
    }
    return outermost;
}

// The first group in which enough rows hold whole characters from their start to their stop pattern.
const RowGroup* FindStructuredGroup(const std::vector<RowGroup>& groups) {
    constexpr float kLeastShare = 0.35f;
    for (const RowGroup& group : groups) {
        const auto whole = std::count_if(group.begin(), group.end(),
                                         [](const RowGroupEntry& entry) { return HoldsWholeCharacters(*entry.row); });
        if (whole > kLeastShare * group.size()) return &group;
    }
    return nullptr;
}

}  // namespace

void LVXOnedDecoderBase::AlignRowEdgesOnSide(int side, bool reversed) {
    constexpr float kMergedShare = 0.6f;
    std::vector<RowGroup> groups;
    if (!GroupRowsByEdgePeaks(side, reversed, groups)) GroupRowsByChaining(side, reversed, groups);
    std::erase_if(groups, [](const RowGroup& group) { return group.empty(); });
    if (groups.empty()) return;

    if (groups.size() > 1) {
        const size_t chosen = FindOutermostGroup(groups, side, reversed);
        const RowGroup outermost = groups[chosen];
        size_t merged = 0;
        for (size_t i = 0; i < groups.size(); ++i) {
            if (i == chosen || !AreRowGroupsCompatible(outermost, groups[i], side, reversed)) continue;
            groups[chosen].insert(groups[chosen].end(), groups[i].begin(), groups[i].end());
            ++merged;
        }
        if (merged > kMergedShare * (groups.size() - 1)) groups = {RowGroup(groups[chosen])};
    }
    if (groups.size() > 1 && HasFixedStructure(mBarcodeFormat)) {
        if (const RowGroup* structured = FindStructuredGroup(groups)) groups = {RowGroup(*structured)};
    }
    if (groups.size() == 1) RealignRowsToGroupEdge(groups.front(), side, reversed);
}

namespace {

// The weighted mean position of the edges around a peak.
int CentreOfPeak(const std::vector<int>& edges, int peak, int reach) {
    const int first = std::max(peak - reach, 0), last = std::min(peak + reach, static_cast<int>(edges.size()) - 1);
    int64_t sum = 0, count = 0;
    for (int x = first; x <= last; ++x) {
        sum += static_cast<int64_t>(x) * edges[x];
        count += edges[x];
    }
    return count > 0 ? static_cast<int>(std::lround(static_cast<double>(sum) / count)) : peak;
}

}  // namespace

bool LVXOnedDecoderBase::GroupRowsByEdgePeaks(int side, bool reversed, std::vector<RowGroup>& groups) {
    constexpr int kLeastDistance = 3, kByWindow = 2;
    const int leastRows = static_cast<int>(0.2 * mScanRows.size());
    const int reach = static_cast<int>(std::lround(0.5 * GetAverageWidthSample(-1)));
    std::vector<int> edges(mSource.image->GetCols());
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        const int x = ProbePoint(*row, side).x;
        if (EndMark(*row, side) && x >= 0 && x < static_cast<int>(edges.size())) ++edges[x];
    }
    OVStatisticalIndicator indicator(edges.data(), static_cast<int>(edges.size()), reach, true, false, true);
    indicator.CalcPeaksOrValleys(-1, kLeastDistance, kByWindow);
    for (const auto& [peak, count] : indicator.SortPeaksOrValleysInfoByValue(0, true, -1.0)) {
        if (count < std::max(leastRows, 1)) continue;
        RowGroup group;
        CollectRowsNearPosition(group, CentreOfPeak(edges, peak, reach), side);
        if (group.empty()) continue;
        std::vector<RowGroup> pieces;
        if (SplitRowGroupAtBreaks(group, side, reversed, pieces)) {
            groups.push_back(group);
            continue;
        }
        for (const RowGroup& piece : pieces) {
            if (static_cast<int>(piece.size()) >= leastRows) groups.push_back(piece);
        }
    }
    return !groups.empty();
}

bool LVXOnedDecoderBase::SplitRowGroupAtBreaks(const RowGroup& group, int side, bool reversed,
                                               std::vector<RowGroup>& groups) {
    constexpr int kFragileWidth = 2;
    RowGroup rows = group;
    SortByRowNumber(rows);
    std::vector<RowGroup> pieces(1);
    for (size_t i = 0; i < rows.size(); ++i) {
        pieces.back().push_back({rows[i].row, -1, -1, side != 0});
        if (i + 1 == rows.size()) break;
        OVPoint_<int> own, next;
        const int width = EdgePointOfRow(*this, *rows[i].row, side, reversed, own);
        const int nextWidth = EdgePointOfRow(*this, *rows[i + 1].row, side, reversed, next);
        const auto isFragile = [](int pixels) { return pixels >= 1 && pixels <= kFragileWidth; };
        if (!IsLineMostlyBar(own, next, isFragile(width) || isFragile(nextWidth))) pieces.emplace_back();
    }
    if (pieces.size() == 1) return true;
    groups.insert(groups.end(), pieces.begin(), pieces.end());
    return false;
}

int EdgePointOfRow(const LVXOnedDecoderBase& decoder, const LVXOnedRowDecoder& row, int side, bool reversed,
                   OVPoint_<int>& point) {
    point = {0, row.mRowNumber};
    const int unit = side == 0 ? row.mStartUnit : row.mStopUnit;
    int edge = -1;
    if (unit >= 0) {
        edge = side == 0 ? decoder.mUnits[unit].mFirstElement : decoder.mUnits[unit].mLastElement;
    } else {
        const int step = side == 0 ? 1 : -1;
        edge = side == 0 ? row.mSpanFirst : row.mSpanLast;
        while (edge >= row.mSpanFirst && edge <= row.mSpanLast && row.mElements[edge].colour != 255) edge += step;
    }
    if (edge < row.mSpanFirst || edge > row.mSpanLast) return -1;
    const SegmentInfo& element = row.mElements[edge];
    point.x = element.startX + (reversed ? -element.length / 2 : element.length / 2);
    return element.length;
}

namespace {

int PositionOfEnd(const LVXOnedRowDecoder& row, int side) {
    return side == 0 ? 0 : static_cast<int>(row.mUnitList.size()) - 1;
}

}  // namespace

void LVXOnedDecoderBase::GroupRowsByChaining(int side, bool reversed, std::vector<RowGroup>& groups) {
    bool hasUnits = false;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        const int unit = side == 0 ? row->mStartUnit : row->mStopUnit;
        if (unit < 0) continue;
        row->DecodeRunBesideUnit({unit, side == 0 ? 1 : 0, -1, -1}, true);
        const std::vector<int>& list = row->mUnitList;
        hasUnits = hasUnits || (!list.empty() && mUnits[side == 0 ? list.front() : list.back()].mKind != OUK_GAP);
    }
    if (!hasUnits) return;

    Rows rows = mScanRows;
    std::stable_sort(rows.begin(), rows.end(),
                     [](const OVRef<LVXOnedRowDecoder>& a, const OVRef<LVXOnedRowDecoder>& b) {
                         return a->mRowNumber < b->mRowNumber;
                     });
    const int count = static_cast<int>(rows.size());
    std::vector<int> visited(count);
    for (int i = 0; i < count; ++i) {
        // From the middle outwards, to either side in turn.
        const int seed = count / 2 + (i % 2 == 0 ? i / 2 : -(i / 2 + 1));
        if (seed < 0 || seed >= count || visited[seed]) continue;
        visited[seed] = 1;
        RowGroup chain;
        for (int step : {1, -1}) {
            int rowIndex = seed, unitPos = PositionOfEnd(*rows[seed], side);
            while ((rowIndex = ChainRowStep(rows, rowIndex, unitPos, step, reversed, chain, visited.data())) >= 0) {
                visited[rowIndex] = 1;
                unitPos = chain.back().unitPos;
            }
        }
        if (chain.empty()) continue;
        chain.push_back({rows[seed], -1, PositionOfEnd(*rows[seed], side), side != 0});
        groups.push_back(chain);
    }
}

void LVXOnedDecoderBase::RealignRowsToGroupEdge(const RowGroup& group, int side, bool reversed) {
    constexpr float kSmallModule = 3;
    if (group.empty()) return;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) EndMark(*row, side) = false;
    for (const RowGroupEntry& entry : group) EndMark(*entry.row, side) = true;

    const float module = GetAverageWidthSample(-1);
    const bool isSmall = module <= kSmallModule;
    const int nearDistance = std::max(1, static_cast<int>(std::lround((isSmall ? 1.5 : 0.5) * module)));
    const int farDistance = std::max(2, static_cast<int>(std::lround(isSmall ? module + 3 : module)));

    const int meanY = MeanEdge(group, &OVPoint_<int>::y, side);
    const auto distance = [&](const OVRef<LVXOnedRowDecoder>& row) {
        return std::abs(ProbePoint(*row, side).y - meanY);
    };
    Rows rows;
    std::copy_if(mScanRows.begin(), mScanRows.end(), std::back_inserter(rows),
                 [side](const OVRef<LVXOnedRowDecoder>& row) { return !EndMark(*row, side); });
    std::stable_sort(rows.begin(), rows.end(),
                     [&](const OVRef<LVXOnedRowDecoder>& a, const OVRef<LVXOnedRowDecoder>& b) {
                         return distance(a) < distance(b);
                     });
    for (const OVRef<LVXOnedRowDecoder>& row : rows) {
        const ReferenceRows references = FindReferenceRows(mRowsByPosition, *row, side, true);
        OVPoint_<int> edge;
        int moved = 0;
        if (references.first && ExtrapolateRowEnd(*references.first, *references.second, *row, side, edge, moved,
                                                  nearDistance, farDistance)) {
            AimRowAt(*row, edge, side, reversed);
        }
    }
}

// Reads the row again between its other end and the new one.
void LVXOnedDecoderBase::AimRowAt(LVXOnedRowDecoder& row, OVPoint_<int> edge, int side, bool reversed) {
    OVPoint_<int> first = side == 0 ? edge : row.mStartPoint, second = side == 0 ? row.mEndPoint : edge;
    if (reversed) std::swap(first, second);
    if (first.x >= second.x) return;
    row.SetRowSpan(first, second, mScanWindowStart, mScanWindowEnd, reversed, false);
    row.mStartAnywhere = row.mStopAnywhere = false;
    row.DecodeRow();
}

}  // namespace orvane::lvx
