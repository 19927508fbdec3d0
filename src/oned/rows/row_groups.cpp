/*
 * Sorts the scan rows into groups whose start or stop lies on the same bar. The first way counts
 * the marked ends per image column, gathers the rows around each peak and cuts such a group where
 * the bar is interrupted. If that yields no group, rows are chained from the middle outwards by
 * finding the same character on the same bar in other rows, which reads rows again and changes
 * their unit lists. A separate test tells whether two groups belong together, by bars that connect
 * them or by ends that stand upright above each other.
 */
#include "oned/rows/row_groups.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "oned/characters/element_structure.h"
#include "oned/rows/bar_pixels.h"
#include "oned/rows/row_ends.h"
#include "platform/base/ovstatisticalindicator.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Rows = LVXOnedDecoderBase::Rows;

// On a reversed row the element extends to the left of its startX. With startX 50 and length 7 the
// centre is 53, or 47 when reversed.
OVPoint_<int> CentreOf(const SegmentInfo& element, bool reverse) {
    return {element.startX + (reverse ? -element.length / 2 : element.length / 2), element.startY};
}

// Works on its own copy of the list, so the caller's order stays.
Rows SortByRowNumber(Rows rows) {
    std::stable_sort(rows.begin(), rows.end(),
                     [](const OVRef<LVXOnedRowDecoder>& a, const OVRef<LVXOnedRowDecoder>& b) {
                         return a->mRowNumber < b->mRowNumber;
                     });
    return rows;
}

// The weighted mean position of the edges around a peak.
int CentreOfPeak(const std::vector<int>& edges, int peak, int reach) {
    // The window is cut off at the image's borders. With peak 50, reach 2 and counts of 5, 3 and 4
    // at columns 50 to 52, the mean is 611 / 12 = 50.9, so 51.
    const int first = std::max(peak - reach, 0), last = std::min(peak + reach, static_cast<int>(edges.size()) - 1);
    int64_t sum = 0, count = 0;
    for (int x = first; x <= last; ++x) {
        sum += static_cast<int64_t>(x) * edges[x];
        count += edges[x];
    }
    return count > 0 ? static_cast<int>(std::lround(static_cast<double>(sum) / count)) : peak;
}

Rows FindRowsNear(const LVXOnedDecoderBase& decoder, int xPixel, int side) {
    const int halfModule = static_cast<int>(std::lround(decoder.GetAverageWidthSample(-1) * 0.5f));
    // The comparison below is strict, so the 1 added here lets a row lie up to half a module away,
    // and at least 1 pixel. A module of 6 gives 4, which admits distances up to 3.
    const int tolerance = std::max(halfModule, 1) + 1;
    Rows rows;
    // Rows without a mark are taken in too, although only marked ones form the peaks.
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        if (std::abs(EndPointOf(*row, side).x - xPixel) < tolerance) rows.push_back(row);
    }
    return rows;
}

// The bar at which the code begins or ends on the row: its centre, and as result its width in pixels, -1 without any.
int EdgePointOfRow(const LVXOnedDecoderBase& decoder, const LVXOnedRowDecoder& row, int side, bool reversed,
                   OVPoint_<int>& point) {
    point = {0, row.mRowNumber};
    // A negative index means that the row has no such unit; the edge is then the first dark
    // element met from that end of the span inwards.
    const int unit = side == 0 ? row.mStartUnit : row.mStopUnit;
    int edge = -1;
    if (unit >= 0) {
        edge = side == 0 ? decoder.mUnits[unit].mFirstElement : decoder.mUnits[unit].mLastElement;
    } else {
        const int step = side == 0 ? 1 : -1;
        edge = side == 0 ? row.mSpanFirst : row.mSpanLast;
        while (edge >= row.mSpanFirst && edge <= row.mSpanLast && row.mElements[edge].colour != kInk) edge += step;
    }
    // Reached when the span holds no dark element, or when the unit's element lies outside the
    // span. The point then keeps x = 0.
    if (edge < row.mSpanFirst || edge > row.mSpanLast) return -1;
    const SegmentInfo& element = row.mElements[edge];
    point.x = CentreOf(element, reversed).x;
    return element.length;
}

// Cuts the group where the bar is interrupted from one row to the next.
std::vector<Rows> SplitAtBreaks(const LVXOnedDecoderBase& decoder, const Rows& group, int side, bool reversed) {
    constexpr int kFragileWidth = 2;
    const Rows rows = SortByRowNumber(group);
    std::vector<Rows> pieces(1);
    for (size_t i = 0; i < rows.size(); ++i) {
        // Each row goes into exactly one piece. A new piece is opened only if another row follows,
        // so a group with rows never yields an empty one.
        pieces.back().push_back(rows[i]);
        if (i + 1 == rows.size()) break;
        OVPoint_<int> own, next;
        const int width = EdgePointOfRow(decoder, *rows[i], side, reversed, own);
        const int nextWidth = EdgePointOfRow(decoder, *rows[i + 1], side, reversed, next);
        // The -1 for a row without a bar does not count as fragile.
        const auto isFragile = [](int pixels) { return pixels >= 1 && pixels <= kFragileWidth; };
        if (!IsLineMostlyBar(*decoder.mSource.image, own, next, isFragile(width) || isFragile(nextWidth))) {
            pieces.emplace_back();
        }
    }
    return pieces;
}

std::vector<Rows> GroupByEdgePeaks(const LVXOnedDecoderBase& decoder, int side, bool reversed) {
    constexpr int kLeastDistance = 3, kByWindow = 2;
    // A fifth of the rows, rounded down: 24 rows need 4. Below 5 rows this is 0, hence the lower
    // bound of 1 where the peaks are tested.
    const int leastRows = static_cast<int>(0.2 * decoder.mScanRows.size());
    const int reach = static_cast<int>(std::lround(0.5 * decoder.GetAverageWidthSample(-1)));
    const bool hasEnds = std::any_of(decoder.mScanRows.begin(), decoder.mScanRows.end(),
                                     [side](const OVRef<LVXOnedRowDecoder>& row) { return bool{EndMark(*row, side)}; });
    // Without a marked end there are no peaks, and the empty result makes the caller turn to
    // chaining.
    if (!hasEnds) return {};
    std::vector<int> edges(decoder.mSource.image->GetCols());
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        const int x = EndPointOf(*row, side).x;
        // Ends outside the image are left out, as they would index past the histogram.
        if (EndMark(*row, side) && x >= 0 && x < static_cast<int>(edges.size())) ++edges[x];
    }
    OVStatisticalIndicator indicator(edges.data(), static_cast<int>(edges.size()), reach, true, false, true);
    indicator.CalcPeaksOrValleys(-1, kLeastDistance, kByWindow);
    std::vector<Rows> groups;
    for (const auto& [peak, count] : indicator.SortPeaksOrValleysInfoByValue(0, true, -1.0)) {
        if (count < std::max(leastRows, 1)) continue;
        // The peak is moved to the mean of the edges around it before rows are gathered. Every
        // peak searches all scan rows, so close peaks can share rows.
        const Rows group = FindRowsNear(decoder, CentreOfPeak(edges, peak, reach), side);
        if (group.empty()) continue;
        const std::vector<Rows> pieces = SplitAtBreaks(decoder, group, side, reversed);
        if (pieces.size() == 1) {
            groups.push_back(group);
            continue;
        }
        for (const Rows& piece : pieces) {
            // Pieces of a cut group must reach the least size again, since the peak's count
            // covered them together.
            if (static_cast<int>(piece.size()) >= leastRows) groups.push_back(piece);
        }
    }
    return groups;
}

// A unit of a row: both are places in a list.
struct UnitPlace {
    int row, unit;
};

// For an empty unit list this gives unit 0 or -1. Both are out of range, and FindNextInChain
// rejects them before using them.
UnitPlace EndOf(const Rows& rows, int row, int side) {
    return {row, side == 0 ? 0 : static_cast<int>(rows[row]->mUnitList.size()) - 1};
}

// The same character on the next row that shows it on the same bar; without any the row is -1.
UnitPlace FindNextInChain(const LVXOnedDecoderBase& decoder, const Rows& rows, const UnitPlace& place, int step,
                          bool reversed, const std::vector<bool>& isVisited) {
    const LVXOnedRowDecoder& row = *rows[place.row];
    if (place.unit < 0 || place.unit >= static_cast<int>(row.mUnitList.size())) return {-1, -1};
    const OnedUnit& unit = decoder.mUnits[row.mUnitList[place.unit]];
    const OnedPattern& pattern = unit.mCandidates[0];
    // A gap or a pattern with score 0 identifies no character, so the chain ends here.
    if (unit.mKind == OUK_GAP || pattern.mScore == 0) return {-1, -1};
    const OVPoint_<int> centre = CentreOf(row.mElements[unit.mFirstElement], reversed);

    // Rows without a match are passed over and do not end the chain. The character may stand
    // anywhere in the other row's list, and the place returned is where the next search starts.
    for (int next = place.row + step; next >= 0 && next < static_cast<int>(rows.size()); next += step) {
        if (isVisited[next]) continue;
        const LVXOnedRowDecoder& other = *rows[next];
        for (size_t i = 0; i < other.mUnitList.size(); ++i) {
            const OnedUnit& candidate = decoder.mUnits[other.mUnitList[i]];
            const OnedPattern& otherPattern = candidate.mCandidates[0];
            if (candidate.mKind == OUK_GAP || otherPattern.mScore == 0 ||
                otherPattern.mSymbolValue != pattern.mSymbolValue) {
                continue;
            }
            const OVPoint_<int> otherCentre = CentreOf(other.mElements[candidate.mFirstElement], reversed);
            if (IsLineMostlyBar(*decoder.mSource.image, centre, otherCentre, false)) return {next, static_cast<int>(i)};
        }
    }
    return {-1, -1};
}

std::vector<Rows> GroupByChaining(const LVXOnedDecoderBase& decoder, int side, bool reversed) {
    bool hasUnits = false;
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) {
        const int unit = side == 0 ? row->mStartUnit : row->mStopUnit;
        if (unit < 0) continue;
        // Must run for each row that has the unit, even once `hasUnits` is true, because the
        // chaining below works on the unit lists of all rows.
        row->DecodeRunBesideUnit({unit, side == 0 ? 1 : 0, -1, -1}, true);
        const std::vector<int>& list = row->mUnitList;
        hasUnits =
            hasUnits || (!list.empty() && decoder.mUnits[side == 0 ? list.front() : list.back()].mKind != OUK_GAP);
    }
    if (!hasUnits) return {};

    const Rows rows = SortByRowNumber(decoder.mScanRows);
    const int count = static_cast<int>(rows.size());
    std::vector<bool> isVisited(count);
    std::vector<Rows> groups;
    for (int i = 0; i < count; ++i) {
        // From the middle outwards, to either side in turn.
        const int seed = count / 2 + (i % 2 == 0 ? i / 2 : -(i / 2 + 1));
        if (seed < 0 || seed >= count || isVisited[seed]) continue;
        isVisited[seed] = true;
        Rows chain;
        for (int step : {1, -1}) {
            UnitPlace place = EndOf(rows, seed, side);
            // Both directions start from the seed's outer unit. The visited flags are updated at
            // each step, so a row joins no more than one chain.
            while ((place = FindNextInChain(decoder, rows, place, step, reversed, isVisited)).row >= 0) {
                isVisited[place.row] = true;
                chain.push_back(rows[place.row]);
            }
        }
        // A seed that finds no partner forms no group and stays visited, so later chains pass over
        // it.
        if (chain.empty()) continue;
        chain.push_back(rows[seed]);
        groups.push_back(chain);
    }
    return groups;
}

// Whole codes whose ends stand above each other.
bool HasVerticalRowPair(const Rows& a, const Rows& b, int side) {
    constexpr int kLargestTilt = 3;  // degrees
    for (const OVRef<LVXOnedRowDecoder>& first : a) {
        if (!HoldsWholeCharacters(*first)) continue;
        for (const OVRef<LVXOnedRowDecoder>& second : b) {
            if (!HoldsWholeCharacters(*second)) continue;
            const int angle = OV_LineSegmentEnhanced(EndPointOf(*first, side), EndPointOf(*second, side)).GetAngle(360);
            // The remainder makes the order of the two points irrelevant: 88 and 268 degrees both
            // differ from upright by 2. A single such pair is enough.
            if (std::abs(angle % 180 - 90) <= kLargestTilt) return true;
        }
    }
    return false;
}

}  // namespace

// Chaining is used both when no end is marked and when no peak gathers enough rows.
std::vector<Rows> GroupRowsByEdge(const LVXOnedDecoderBase& decoder, int side, bool reversed) {
    const std::vector<Rows> groups = GroupByEdgePeaks(decoder, side, reversed);
    return groups.empty() ? GroupByChaining(decoder, side, reversed) : groups;
}

// The test is not symmetric: it counts the rows of `b` that connect to some row of `a`, while the
// size of `a` plays no part.
bool AreRowGroupsCompatible(const LVXOnedDecoderBase& decoder, const Rows& a, const Rows& b, int side, bool reversed) {
    constexpr double kConnectedShare = 0.6;
    const auto edgeOf = [&](const LVXOnedRowDecoder& row) {
        const OVPoint_<int>& end = EndPointOf(row, side);
        const int unit = side == 0 ? row.mStartUnit : row.mStopUnit;
        // Without a unit the end point itself has to serve. Otherwise the x moves to the middle of
        // a bar, as a line drawn along the bar's edge could easily leave it.
        if (unit < 0) return end;
        return OVPoint_<int>(CentreOf(row.mElements[decoder.mUnits[unit].mFirstElement], reversed).x, end.y);
    };
    const auto connected = std::count_if(b.begin(), b.end(), [&](const OVRef<LVXOnedRowDecoder>& row) {
        const OVPoint_<int> edge = edgeOf(*row);
        return std::any_of(a.begin(), a.end(), [&](const OVRef<LVXOnedRowDecoder>& other) {
            return IsLineMostlyBar(*decoder.mSource.image, edgeOf(*other), edge, false);
        });
    });
    // Of 10 rows 6 must be connected, of 4 rows 2 (2.4 rounded). The upright pair is looked for
    // only if that fails.
    return connected >= std::lround(kConnectedShare * b.size()) || HasVerticalRowPair(a, b, side);
}

}  // namespace orvane::lvx
