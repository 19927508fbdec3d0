/*
 * Looks for columns of equal width in a group of parallel edges, as a stacked code shows them.
 * Edges with few disturbances count as clean, and the distances between them are sorted by width.
 * The columns are those close to the median, provided that nearly all their edges are of one kind
 * and that they cover enough of the span. If this fails, or the seed is too long for such columns,
 * and wide stretches were seen in the middle of the group, a second way measures from edge to edge
 * of one kind alone.
 */
#include "localization/locators/scans/stacked_columns.h"

#include <algorithm>
#include <cmath>

#include "pipeline/geometry_helpers.h"

namespace orvane::lvx {
namespace {

// From a clean edge to the next clean one.
struct Stretch {
    // The member where the stretch begins; `NextClean` gives the one where it ends.
    int member;
    float width;
};
using Stretches = std::vector<Stretch>;

void SortByWidth(Stretches& stretches) {
    std::sort(stretches.begin(), stretches.end(), [](const Stretch& a, const Stretch& b) { return a.width > b.width; });
}

// Drops the narrow ones where the widths differ greatly; the outermost eighths don't count.
void TrimNarrow(Stretches& stretches, float mostUnequal, float leastKept) {
    // The list must be sorted from wide to narrow and not be empty. Of 16 widths, places 2 and 13
    // are compared.
    const int count = static_cast<int>(stretches.size()), eighth = count >> 3;
    // The added one keeps the limit above 0 when the narrow width is 0.
    const float narrow = stretches[count - eighth - 1].width + 1, wide = stretches[eighth].width + 1;
    if (wide <= mostUnequal * narrow) return;
    while (!stretches.empty() && stretches.back().width < leastKept * narrow) stretches.pop_back();
}

class ColumnSearch {
public:
    ColumnSearch(const LVXBarcodeZoneLocatorBase& locator, const std::vector<GroupMember>& group, float span,
                 const OV_LineSegmentEnhanced& seed)
        : mGroup(group), mSpan(span), mSeedLength(seed.GetRealLength()) {
        constexpr int kPixelsOfDeviation = 55, kLeastLimit = 2;
        // A seed of 220 pixels allows a limit of 4, and short ones get 2.
        const int limit = std::max(seed.GetPixelLength() / kPixelsOfDeviation, kLeastLimit);
        for (const GroupMember& member : group) {
            mIsClean.push_back(LineCountsBelowThresholds(locator, member.index, limit, limit + 1));
        }
    }

    StackedColumns Run() {
        constexpr int kFewestStretches = 3, kManyStretches = 10, kSeedInColumns = 8;
        CollectStretches();
        const int count = static_cast<int>(mStretches.size());
        if (count < kFewestStretches) return {};
        // This must come before sorting, because it needs the stretches in the order of the group.
        const bool isWide = FindWideColumns();
        SortByWidth(mStretches);
        TrimNarrow(mStretches, count > kManyStretches ? 10 : 9, count > kManyStretches ? 10 : 8);
        if (mStretches.empty()) return {};
        const float median = mStretches[(mStretches.size() - 1) / 2].width;
        // A seed more than eight times as long as a column is wide doesn't fit such columns, so
        // only the wide ones are left to try.
        if (mSeedLength > kSeedInColumns * median) return isWide ? AnalyzeWideColumns() : StackedColumns();
        TakeEqualColumns(mStretches);
        if (mTotal < 0.25f * mSpan) return isWide ? AnalyzeWideColumns() : StackedColumns();

        // From `mLow` + 1 up to `mUp` lie just the columns taken as equal, with the median among
        // them.
        const auto [ofSeedsKind, ofOtherKind] = CountEdges(mLow + 1, mUp);
        const int edges = ofSeedsKind + ofOtherKind;
        // Of 20 edges, 2 may be of the rarer kind, but 3 refuse the group.
        if (std::min(ofSeedsKind, ofOtherKind) > edges / 10) return {};
        mColumns.areMany = mStretches.size() > kFewestStretches;
        // Double columns come after the edges are counted, so they have no say in the kind, but
        // before `Finish`, where they add to the covered width.
        TakeDoubleColumns(median);
        return Finish(ofSeedsKind < edges / 2);
    }

private:
    void CollectStretches() {
        const int count = static_cast<int>(mGroup.size());
        int from = mIsClean[0] ? 0 : 1;
        float width = 0;
        for (int i = from; i + 1 < count; ++i) {
            // A member's offset leads to the next member. Offsets of 5, 7 and 6 with an unclean
            // member 1 give a stretch of 12 from member 0 and one of 6 from member 2.
            width += mGroup[i].offset;
            if (!mIsClean[i + 1]) continue;
            mStretches.push_back({from, width});
            from = i + 1;
            width = 0;
        }
    }

    // Wide stretches in the middle of a long group, between narrow ones at both ends.
    bool FindWideColumns() {
        constexpr int kFewestStretches = 20, kFewestNarrow = 6;
        const int count = static_cast<int>(mStretches.size()), eighth = count >> 3;
        const Stretch widest = *std::max_element(mStretches.begin(), mStretches.end(),
                                                 [](const auto& a, const auto& b) { return a.width < b.width; });
        if (count <= kFewestStretches || widest.member <= eighth || widest.member >= count - eighth - 1 ||
            widest.width <= 0.15f * mSpan) {
            return false;
        }
        const auto isWide = [limit = 0.33f * widest.width](const Stretch& stretch) { return stretch.width > limit; };
        // The first wide stretch is looked for from both ends, and at least six narrow ones must
        // lie outside it on either side.
        const auto before = std::find_if(mStretches.begin(), mStretches.end(), isWide) - mStretches.begin();
        const auto behind = std::find_if(mStretches.rbegin(), mStretches.rend(), isWide) - mStretches.rbegin();
        if (before < kFewestNarrow || behind < kFewestNarrow) return false;
        SortByWidth(mStretches);
        float total = widest.width;
        // The widest is at place 0 after sorting and is already in the total, so the count begins
        // behind it.
        for (size_t i = 1; i < mStretches.size() && mStretches[i].width >= 0.8f * widest.width; ++i) {
            total += mStretches[i].width;
            ++mWideColumns;
        }
        return total > 0.4f * mSpan;
    }

    // Those around the median that are about as wide.
    void TakeEqualColumns(const Stretches& sorted) {
        const int middle = (static_cast<int>(sorted.size()) - 1) / 2;
        const float median = sorted[middle].width;
        // Everything is set anew from the median, so a second call for wide columns keeps nothing
        // of the first.
        mColumns.widest = mColumns.narrowest = mTotal = median;
        mColumns.first = mColumns.last = sorted[middle].member;
        const auto isEqual = [median](const Stretch& s) { return std::fabs(s.width - median) / median < 0.1; };
        // The widths are sorted, so the first one that is off by a tenth of the median ends the
        // search. `mUp` goes towards the narrower ones and `mLow` towards the wider ones.
        for (mUp = middle + 1; mUp < static_cast<int>(sorted.size()) && isEqual(sorted[mUp]); ++mUp) {
            Take(sorted[mUp].member, sorted[mUp].width, sorted[mUp].width);
        }
        for (mLow = middle - 1; mLow >= 0 && isEqual(sorted[mLow]); --mLow) {
            Take(sorted[mLow].member, sorted[mLow].width, sorted[mLow].width);
        }
    }

    // For a double column, the width is that of one half while both halves count as covered.
    void Take(int member, float columnWidth, float covered) {
        mColumns.widest = std::max(mColumns.widest, columnWidth);
        mColumns.narrowest = std::min(mColumns.narrowest, columnWidth);
        mColumns.first = std::min(mColumns.first, member);
        mColumns.last = std::max(mColumns.last, member);
        mTotal += covered;
    }

    // Where the edge between two columns was missed.
    void TakeDoubleColumns(float median) {
        for (int i = 0; i <= mLow; ++i) {
            const float half = mStretches[i].width / 2;
            // With a median of 20, widths between 36 and 44 pass as two columns. The widest comes
            // first, and one that doesn't fit ends the search, even if others behind it would.
            if (!(std::fabs(half - median) / median < 0.1)) return;
            Take(mStretches[i].member, half, mStretches[i].width);
        }
    }

    int NextClean(int member) const {
        for (size_t i = member + 1; i < mGroup.size(); ++i) {
            if (mIsClean[i]) return static_cast<int>(i);
        }
        // Without a clean member behind it, the member itself is returned, so the result is always
        // a valid place.
        return member;
    }

    struct EdgeCount {
        int ofSeedsKind, ofOtherKind;
    };
    // Of the edges at both ends of some stretches, each once.
    EdgeCount CountEdges(int first, int end) const {
        std::vector<bool> isCounted(mGroup.size(), false);
        EdgeCount edges{0, 0};
        for (int i = first; i < end; ++i) {
            for (const int member : {mStretches[i].member, NextClean(mStretches[i].member)}) {
                if (isCounted[member]) continue;
                // Columns side by side share an edge, which would otherwise count twice.
                isCounted[member] = true;
                ++(mGroup[member].sameDirection ? edges.ofSeedsKind : edges.ofOtherKind);
            }
        }
        return edges;
    }

    // By the edges of one kind alone.
    StackedColumns AnalyzeWideColumns() {
        // The wide stretches lie in front, as the list is sorted by now. Trimming may have
        // shortened it, hence the minimum.
        const auto [ofSeedsKind, ofOtherKind] =
            CountEdges(0, std::min(mWideColumns + 1, static_cast<int>(mStretches.size())));
        const bool kind = ofSeedsKind >= ofOtherKind;
        Stretches ofKind;
        int from = -1;
        float width = 0;
        for (size_t i = 0; i < mGroup.size(); ++i) {
            // Each edge of the chosen kind closes one stretch and opens the next, so a width spans
            // everything between two of them. What lies before the first or behind the last is
            // dropped.
            if (mIsClean[i] && mGroup[i].sameDirection == kind) {
                if (from >= 0) ofKind.push_back({from, width});
                from = static_cast<int>(i);
                width = 0;
            }
            width += mGroup[i].offset;
        }
        if (ofKind.empty()) return {};
        SortByWidth(ofKind);
        TrimNarrow(ofKind, 4, 4);
        if (ofKind.empty()) return {};
        TakeEqualColumns(ofKind);
        return Finish(ofSeedsKind < ofOtherKind);
    }

    StackedColumns Finish(bool isReversed) {
        // Columns that cover no more than 45 percent of the span are no proof of a code.
        if (!(mTotal > 0.45f * mSpan)) return {};
        // Until here `last` is where the last column begins; now it becomes the clean edge behind
        // it.
        mColumns.last = NextClean(mColumns.last);
        mColumns.isFound = true;
        mColumns.isReversed = isReversed;
        return mColumns;
    }

    // Borrowed, which is enough because the search ends within one call.
    const std::vector<GroupMember>& mGroup;
    const float mSpan, mSeedLength;
    std::vector<bool> mIsClean;
    Stretches mStretches;
    int mWideColumns = 0;  // beside the widest
    StackedColumns mColumns;
    float mTotal = 0;
    int mLow = -1, mUp = 0;  // the places beside the equal columns
};

}  // namespace

StackedColumns AnalyzeStackedColumns(const LVXBarcodeZoneLocatorBase& locator, const std::vector<GroupMember>& group,
                                     float span, const OV_LineSegmentEnhanced& seed) {
    // A single edge bounds no column, and the search reads the first member without asking whether
    // there is one.
    if (group.size() < 2) return {};
    return ColumnSearch(locator, group, span, seed).Run();
}

}  // namespace orvane::lvx
