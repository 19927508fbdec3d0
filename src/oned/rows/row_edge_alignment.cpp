/*
 * Moves one end of the scan rows, start or stop, onto a common edge. The rows are grouped by where
 * they end, and the groups are merged or narrowed down; if more than one is left, no row is
 * realigned. The rows of the one group get their end marked, and the other rows are visited by
 * growing distance from it. A row that finds two marked rows takes its target from the line
 * through them, is read again if its own end is too far off, and serves as a mark for the rows
 * after it.
 */
#include "oned/rows/row_edge_alignment.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <optional>
#include <utility>

#include "oned/characters/element_structure.h"
#include "oned/rows/bar_pixels.h"
#include "oned/rows/row_ends.h"
#include "oned/rows/row_groups.h"

namespace orvane::lvx {
namespace {

using Rows = LVXOnedDecoderBase::Rows;

// The group must not be empty, as the sum is divided by its size. The mean loses its fraction.
int MeanEdge(const Rows& group, int OVPoint_<int>::*coordinate, int side) {
    int64_t sum = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : group) sum += EndPointOf(*row, side).*coordinate;
    return static_cast<int>(sum / static_cast<int64_t>(group.size()));
}

// The group whose edge lies furthest out; the first of equals.
size_t FindOutermostGroup(const std::vector<Rows>& groups, int side, bool reversed) {
    // A start lies furthest out at the smallest x and a stop at the largest; `reversed` swaps the
    // two.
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
const Rows* FindStructuredGroup(const std::vector<Rows>& groups) {
    constexpr float kLeastShare = 0.35f;
    for (const Rows& group : groups) {
        const auto whole = std::count_if(
            group.begin(), group.end(), [](const OVRef<LVXOnedRowDecoder>& row) { return HoldsWholeCharacters(*row); });
        // The share must be exceeded: of 10 rows, 4 are enough (4 > 3.5) and 3 are not.
        if (whole > kLeastShare * group.size()) return &group;
    }
    return nullptr;
}

// How far an end may lie off the line through others, in pixels.
struct EndTolerance {
    // A module of 2 pixels gives near = 3 and far = 5, one of 10 pixels gives 5 and 10. Small
    // modules get more slack in proportion, since a single pixel is a larger part of them.
    explicit EndTolerance(float module)
        : near(std::max(1, static_cast<int>(std::lround((IsSmall(module) ? 1.5 : 0.5) * module)))),
          far(std::max(2, static_cast<int>(std::lround(IsSmall(module) ? module + 3 : module)))) {}
    static bool IsSmall(float module) {
        constexpr float kSmallModule = 3;
        return module <= kSmallModule;
    }

    int near;  // always
    int far;   // within the same bar
};

// Where the row ought to end by the line through the ends of two others; nothing when it does.
std::optional<OVPoint_<int>> FindBetterEnd(const OVMatrix& image, const LVXOnedRowDecoder& row,
                                           const ReferenceRows& references, int side, const EndTolerance& tolerance) {
    const int y = row.mRowNumber, ownX = EndPointOf(row, side).x;
    const int x = InterpolateRowEndX(*references.first, *references.second, side, y), distance = std::abs(x - ownX);
    if (distance <= tolerance.near) return {};

    const auto isBar = [&](int column) { return IsBarPixel(image, column, y); };
    // Within `far` both positions may lie in one bar. If there is no light column between them,
    // the row keeps its end.
    if (distance <= tolerance.far) {
        int column = std::min(x, ownX);
        while (column <= std::max(x, ownX) && isBar(column)) ++column;
        if (column > std::max(x, ownX)) return {};  // the same bar
    }
    if (!isBar(x)) return OVPoint_<int>(x, y);

    // The end lies in a bar: it belongs at the bar's outer edge.
    const bool isLeftToRight = row.mStartPoint.x <= row.mEndPoint.x;
    // The row's own points give the direction: -1 for the start of a row running left to right, 1
    // for its stop, and the opposite for a row running right to left.
    const int outward = (side == 0) == isLeftToRight ? -1 : 1;
    int edge = x;
    while (isBar(edge + outward)) edge += outward;
    // With far = 5, an edge 4 pixels further out is taken; for one 9 pixels out the interpolated x
    // is used instead.
    return OVPoint_<int>(std::abs(edge - x) <= tolerance.far ? edge : x, y);
}

// Reads the row again between its other end and the new one.
void AimRowAt(LVXOnedRowDecoder& row, OVPoint_<int> edge, int side, bool reversed) {
    OVPoint_<int> first = side == 0 ? edge : row.mStartPoint, second = side == 0 ? row.mEndPoint : edge;
    if (reversed) std::swap(first, second);
    // After the swap `first` has to be the left point. If the new edge would meet or pass the
    // other end, the row keeps its span and its reading.
    if (first.x >= second.x) return;
    row.SetRowSpan(first, second, reversed, false);
    row.mStartAnywhere = row.mStopAnywhere = false;
    row.DecodeRow();
}

// The rows beside the group end where the line through its ends meets them, the nearest ones first.
void RealignRowsToGroup(LVXOnedDecoderBase& decoder, const Rows& group, int side, bool reversed) {
    // Earlier marks on this side must go first, or the lines would also run through rows outside
    // the group.
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) EndMark(*row, side) = false;
    for (const OVRef<LVXOnedRowDecoder>& row : group) EndMark(*row, side) = true;

    const int meanY = MeanEdge(group, &OVPoint_<int>::y, side);
    const auto distance = [&](const OVRef<LVXOnedRowDecoder>& row) {
        return std::abs(EndPointOf(*row, side).y - meanY);
    };
    Rows others;
    std::copy_if(decoder.mScanRows.begin(), decoder.mScanRows.end(), std::back_inserter(others),
                 [side](const OVRef<LVXOnedRowDecoder>& row) { return !EndMark(*row, side); });
    // Near rows come first because each one handled can be a reference for the next, so the line
    // is carried outwards step by step.
    std::stable_sort(others.begin(), others.end(),
                     [&](const OVRef<LVXOnedRowDecoder>& a, const OVRef<LVXOnedRowDecoder>& b) {
                         return distance(a) < distance(b);
                     });
    const EndTolerance tolerance(decoder.GetAverageWidthSample(-1));
    for (const OVRef<LVXOnedRowDecoder>& row : others) {
        const ReferenceRows references = FindReferenceRows(decoder.mRowsByPosition, *row, side, true);
        if (!references.first) continue;
        // The mark is set even if the end stays in place, since it then already agrees with the
        // line closely enough.
        EndMark(*row, side) = true;
        const auto edge = FindBetterEnd(*decoder.mSource.image, *row, references, side, tolerance);
        if (edge) AimRowAt(*row, *edge, side, reversed);
    }
}

}  // namespace

void AlignRowEdges(LVXOnedDecoderBase& decoder, int side, bool reversed) {
    constexpr float kMergedShare = 0.6f;
    std::vector<Rows> groups = GroupRowsByEdge(decoder, side, reversed);
    if (groups.empty()) return;

    if (groups.size() > 1) {
        const size_t chosen = FindOutermostGroup(groups, side, reversed);
        // A copy, because groups[chosen] grows in the loop: the other groups are compared with the
        // original rows, not with those merged in.
        const Rows outermost = groups[chosen];
        size_t merged = 0;
        for (size_t i = 0; i < groups.size(); ++i) {
            if (i == chosen || !AreRowGroupsCompatible(decoder, outermost, groups[i], side, reversed)) continue;
            groups[chosen].insert(groups[chosen].end(), groups[i].begin(), groups[i].end());
            ++merged;
        }
        // Of 4 groups, 2 of the 3 others must have merged (2 > 1.8). Otherwise all groups stay,
        // the chosen one with the rows it gained.
        if (merged > kMergedShare * (groups.size() - 1)) groups = {Rows(groups[chosen])};
    }
    if (groups.size() > 1 && HasFixedStructure(decoder.mBarcodeFormat)) {
        if (const Rows* structured = FindStructuredGroup(groups)) groups = {Rows(*structured)};
    }
    if (groups.size() == 1) RealignRowsToGroup(decoder, groups.front(), side, reversed);
}

}  // namespace orvane::lvx
