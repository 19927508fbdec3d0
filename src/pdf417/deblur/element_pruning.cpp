/*
 * Thins out the edge centres found in one cell until about as many elements remain as a codeword
 * has. Each centre gets a strength from how far its darkness differs from its neighbours', and the
 * faintest are tried first. A merge takes three live centres in a row and leaves the stronger of
 * the outer two, so the live count drops by two and keeps its parity. State, span and strength are
 * stored under a centre's index in the input list and change in place, so one object serves one
 * run.
 */
#include "pdf417/deblur/element_pruning.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdlib>
#include <numeric>

namespace matrixcore::pdf417 {
namespace {

// Holds references to the cell and the list of centres, so both must outlive it. The list must not
// be empty.
class Pruning {
public:
    Pruning(const CellElements& cell, const std::vector<int>& centres)
        : mCell(cell), mCentres(centres), mStates(centres.size(), State::kLive), mStrengths(centres.size()) {
        for (int centre : centres) mElements.push_back({centre, centre, centre});
        const int last = static_cast<int>(centres.size()) - 1;
        const auto difference = [&](int a, int b) {
            return a < 0 || b > last ? 0 : std::abs(cell.darkness[centres[a]] - cell.darkness[centres[b]]);
        };
        // A missing neighbour counts as 0, so an outermost centre is judged by its one inner
        // neighbour. Darkness of 20, 200 and 60 gives 180, 180 and 140, scaled below to 100, 100
        // and about 78.
        for (int k = 0; k <= last; ++k) mStrengths[k] = std::max(difference(k - 1, k), difference(k, k + 1));
        const float strongest = *std::max_element(mStrengths.begin(), mStrengths.end());
        for (float& strength : mStrengths) strength = strongest > 0 ? strength / strongest * 100 : 0;
        mLast = last;
    }

    std::vector<ElementCentre> Run(int wanted) {
        std::vector<int> order(mCentres.size());
        std::iota(order.begin(), order.end(), 0);
        const std::vector<float> strengths = mStrengths;
        // The order is fixed by the strengths before any merge; equal ones keep their order from
        // left to right.
        std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return strengths[a] < strengths[b]; });
        int count = static_cast<int>(mCentres.size());
        for (size_t i = 0; i < order.size() && count > wanted;) {
            const int edge = order[i];
            if (edge == mFirst || edge == mLast || mStates[edge] != State::kLive) {
                ++i;
                continue;
            }
            const int middle = ChooseMiddle(edge);
            const bool isMerged = Merge(middle);
            // Middle and weaker side both stop being live: 12 centres go to 10 and 8, but 11 go to
            // 9 and 7.
            if (isMerged) count -= 2;
            if (!isMerged || middle == edge) ++i;  // else the same one is still there
        }
        std::vector<ElementCentre> left;
        for (size_t k = 0; k < mCentres.size(); ++k) {
            if (mStates[k] == State::kLive) left.push_back(mElements[k]);
        }
        return left;
    }

private:
    // A merged centre gave way to the stronger one beside it, but still bounds the gaps between elements.
    enum class State { kLive, kMerged, kRemoved };

    int FindFrom(int k, int step, bool alsoMerged) const {
        while (k >= 0 && k < static_cast<int>(mStates.size())) {
            if (mStates[k] == State::kLive || (alsoMerged && mStates[k] == State::kMerged)) return k;
            k += step;
        }
        return -1;
    }

    // The steepest place between an edge and the next one that isn't removed, `gaps` away.
    int FindPeakOfGap(int edge, int gaps) const {
        const int step = gaps < 0 ? -1 : 1;
        int from = edge, to = edge;
        for (int i = 0; i != gaps; i += step) {
            from = to;
            to = FindFrom(from + step, step, true);
            if (to < 0) return -1;
        }
        int best = -1;
        for (int i = std::min(mCentres[from], mCentres[to]); i < std::max(mCentres[from], mCentres[to]); ++i) {
            if (best < 0 || std::abs(mCell.SlopeAt(i)) > std::abs(mCell.SlopeAt(best))) best = i;
        }
        return best;
    }
    // Of the element that a merge would create; 0 = none.
    int GapWidth(int edge, int side) const {
        // Side 0 measures the edge's own element, between the steepest places left and right of
        // it; -1 and 1 measure the element next to it. Steepest places at 40 and 52 give 12.
        const int from = FindPeakOfGap(edge, side < 0 ? -2 : side > 0 ? 1 : -1);
        const int to = FindPeakOfGap(edge, side > 0 ? 2 : side < 0 ? -1 : 1);
        return from < 0 || to < 0 ? 0 : to - from;
    }

    // Edges of about the same strength as a neighbour may as well be merged around that one: where the gap is smaller.
    int ChooseMiddle(int edge) const {
        constexpr float kAlike = 10;
        const int left = std::max(FindFrom(edge - 1, -1, false), mFirst);
        const int right = FindFrom(edge + 1, 1, false) < 0 ? mLast : FindFrom(edge + 1, 1, false);
        const bool isLeftAlike = std::abs(mStrengths[edge] - mStrengths[left]) < kAlike;
        const bool isRightAlike = std::abs(mStrengths[edge] - mStrengths[right]) < kAlike;
        int middle = edge, narrowest = GapWidth(edge, 0);
        // An unmeasurable width must not win as the smallest, so any measured neighbour beats it.
        if (narrowest == 0) narrowest = INT_MAX;
        const auto consider = [&](int candidate, int width, bool isOuter, bool winsTies) {
            // The first and last centres can't be a middle, since a merge needs a live centre on
            // both sides.
            if (isOuter || width == 0 || width > narrowest || (width == narrowest && !winsTies)) return;
            narrowest = width;
            middle = candidate;
        };
        // With widths of 6 for all three, left wins the tie if right is alike too; otherwise the
        // edge itself stays the middle.
        if (isLeftAlike) consider(left, GapWidth(edge, -1), left == mFirst, isRightAlike);
        if (isRightAlike) consider(right, GapWidth(edge, 1), right == mLast, false);
        return middle;
    }

    bool Merge(int middle) {
        const int left = FindFrom(middle - 1, -1, false), right = FindFrom(middle + 1, 1, false);
        if (left < mFirst || right < 0 || right > mLast) return false;
        for (int k = left + 1; k < right; ++k) mStates[k] = State::kRemoved;
        // With centres 10, 14 and 18 of strengths 40, 5 and 90, the left one is weaker, and the
        // element at 18 then spans 10 to 18.
        const int weaker = mStrengths[left] <= mStrengths[right] ? left : right;
        mElements[weaker == left ? right : left].first = mElements[left].first;
        mElements[weaker == left ? right : left].last = mElements[right].last;
        mStrengths[weaker] = std::max(mStrengths[left], mStrengths[right]);
        const int last = static_cast<int>(mStates.size()) - 1, outer = weaker == left ? weaker - 1 : weaker + 1;
        // Must be worked out before the ends move below, as it compares with the present first and
        // last.
        const bool isBorder = (weaker == mFirst && mFirst != 0) || (weaker == mLast && mLast != last);
        const bool isIsolated = outer > mFirst && outer < mLast && mStates[outer] == State::kRemoved;
        mStates[weaker] = isBorder || isIsolated ? State::kRemoved : State::kMerged;
        if (weaker == mFirst) mFirst = right;
        if (weaker == mLast) mLast = left;
        return true;
    }

    const CellElements& mCell;
    const std::vector<int>& mCentres;
    std::vector<State> mStates;
    std::vector<ElementCentre> mElements;
    std::vector<float> mStrengths;  // hundredths of the strongest
    // Outermost live centres; they move inwards when one of them loses a merge.
    int mFirst = 0, mLast;
};

}  // namespace

std::vector<ElementCentre> PruneEdges(const CellElements& cell, const std::vector<int>& centres) {
    // Four bars and four spaces.
    constexpr int kWanted = 8;
    return Pruning(cell, centres).Run(kWanted);
}

}  // namespace matrixcore::pdf417
