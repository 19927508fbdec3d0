/*
 * Adds borders to a scan where it has a wide gap and a neighbouring scan has a border.
 * FillScanGaps goes over all scans in passes, and FillGapsOf walks through the gaps of one scan,
 * merging the offers of both neighbours into one position after the other. Each position is tested
 * against the picture: a visible edge is stored as verified, otherwise the position stays a guess.
 * What one pass inserted is what the next pass offers to the neighbours.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "deformation/splitter/module_splitter.h"
#include "platform/base/mathutils.h"

// Where two modules of one colour meet, a scan sees no border: the scans beside it tell where one must be.
namespace orvane::lvx {
namespace {

// With modules of 10 pixels a gap of 12 is left alone and one of 15 is looked at.
constexpr float kNarrowestGap = 1.3f;  // modules

// The borders that a neighbouring scan offers for one gap, one after the other.
class Offer {
public:
    Offer() = default;
    // Keeps a pointer to the positions, so the list must outlive the offer and be sorted. Borders
    // at or just behind the left end belong to that end: for 10, 21, 30, 41 with a gap from 20 to
    // 40 and a tolerance of 5, 21 is skipped and 30 comes first. 41 is then refused by HasAny,
    // being the right end's own.
    Offer(const std::vector<int>& positions, int left, int right, int tolerance)
        : mPositions(&positions), mRight(right), mTolerance(tolerance) {
        if (positions.empty() || left > positions.back() || right <= positions.front()) {
            mPositions = nullptr;
            return;
        }
        mNext = size_t(std::upper_bound(positions.begin(), positions.end(), left) - positions.begin());
        if (mNext < positions.size() && positions[mNext] - left <= tolerance) ++mNext;
    }
    bool HasAny() const {
        return mPositions && mNext < mPositions->size() && mRight - (*mPositions)[mNext] > mTolerance;
    }
    int Get() const { return (*mPositions)[mNext]; }
    void Take() { ++mNext; }

private:
    const std::vector<int>* mPositions = nullptr;
    size_t mNext = 0;
    int mRight = 0, mTolerance = 0;
};

// How far a stretch is from a whole number of modules.
float FractionOf(int length, float moduleSize) {
    const float modules = float(length) / moduleSize;
    // 27 pixels at 10 a module are 2.7 modules, which gives 0.3.
    return std::abs(modules - std::round(modules));
}

// One border from both neighbours' offers.
int ChoosePosition(Offer& before, Offer& behind, int left, int tolerance, float moduleSize, bool isOuterGap) {
    // At least one side must have something to offer, as Get does not check; the caller's loop
    // sees to that.
    if (!before.HasAny() || !behind.HasAny()) {
        Offer& only = before.HasAny() ? before : behind;
        const int position = only.Get();
        only.Take();
        return position;
    }
    const int first = before.Get(), second = behind.Get();
    // Too far apart to be one border: the nearer is taken, and the other stays on offer for the
    // next call.
    if (std::abs(first - second) > tolerance) {
        (first < second ? before : behind).Take();
        return std::min(first, second);
    }
    before.Take();
    behind.Take();
    // An outer gap has the picture's limit on one side instead of a border, so the mean is used.
    // Elsewhere the length from the left border decides: from 100 with modules of 10, offers of
    // 129 and 132 are off by 0.1 and 0.2, and 129 wins.
    if (isOuterGap) return (first + second) / 2;
    return FractionOf(first - left, moduleSize) < FractionOf(second - left, moduleSize) ? first : second;
}

}  // namespace

void ModuleSplitter::FillScanGaps(int axis) {
    const int count = int(mScans[axis].size());
    std::vector<std::vector<int>> previous(count), inserted(count);
    // Guesses spread by one scan in a pass.
    for (int pass = 1; pass <= count + 1; ++pass) {
        bool hasChanged = false;
        for (int scan = 0; scan < count; ++scan) {
            if (scan % 2 == 0 && IsTimeUp()) return;
            // After the swap this still holds what was inserted two passes ago.
            inserted[scan].clear();
            hasChanged |= FillGapsOf(axis, scan, pass, previous, inserted[scan]);
        }
        if (!hasChanged) return;
        std::swap(previous, inserted);
    }
}

bool ModuleSplitter::FillGapsOf(int axis, int index, int pass, const std::vector<std::vector<int>>& previous,
                                std::vector<int>& inserted) {
    constexpr int kLeastStep = 2;
    Scan& scan = mScans[axis][index];
    const int count = int(scan.size());
    if (axis == 1 && count == mRows + 2) return false;
    const auto positionsOf = [&](int neighbour) {
        std::vector<int> positions;
        if (neighbour < 0 || neighbour >= std::ssize(mScans[axis])) return positions;
        // Later passes offer only what is new; older borders have had their turn.
        if (pass > 1) return previous[neighbour];
        for (const ModuleLineEntry& entry : mScans[axis][neighbour]) {
            if (entry.origin <= LO_VERIFIED) positions.push_back(entry.position);
        }
        return positions;
    };
    const std::vector<int> before = positionsOf(index - 1), behind = positionsOf(index + 1);
    if (before.empty() && behind.empty()) return false;

    // With one border or none, the line is treated as a single gap across the whole picture.
    const bool isWhole = count <= 1;
    for (int gap = isWhole ? count : 0; gap <= count; ++gap) {
        const int left = gap == 0 || isWhole ? 0 : scan[gap - 1].position;
        const int right = gap == count ? Last(axis) : scan[gap].position;
        if (kNarrowestGap * mModuleSize > float(right - left)) continue;
        int crossLeft, crossRight;
        if (count > 0) {
            crossLeft = MathUtils::truncate(scan[std::max(gap - 1, 0)].cross);
            crossRight = MathUtils::truncate(scan[std::min(gap, count - 1)].cross);
        } else {
            OVPoint_<int> start, end;
            MapScanLine(axis, index, start, end);
            crossLeft = start[1 - axis];
            crossRight = end[1 - axis];
        }
        const float moduleSize = count > 0 ? LocalModuleSize(left, crossLeft, axis) : mModuleSize;
        const int tolerance = MathUtils::round(moduleSize * 0.5f);
        Offer fromBefore(before, left, right, tolerance), fromBehind(behind, left, right, tolerance);
        const bool isOuterGap = gap == 0 || gap == count;
        while (fromBefore.HasAny() || fromBehind.HasAny()) {
            const int position = ChoosePosition(fromBefore, fromBehind, left, tolerance, moduleSize, isOuterGap);
            // Follows a slanting line: if cross goes from 50 to 54 over a gap from 100 to 140, it
            // is 51 at 110. The wide integer keeps the product from overflowing.
            const int cross =
                crossLeft + int(int64_t{crossRight - crossLeft} * (position - left) / std::max(right - left, 1));
            const OVQuadPoints window = WindowAround(axis, position, cross, float(tolerance), float(tolerance));
            const std::optional<int> edge = axis == 0 ? TestVerticalEdge(window) : TestHorizontalEdge(window);
            const auto isFree = [&](int place) { return inserted.empty() || place - inserted.back() >= kLeastStep; };
            // An edge seen close to the offer replaces it and survives DropGuesses. A guess
            // carries the pass as its origin. If both would lie within a pixel of the last
            // insertion, nothing is added, but the offer is used up and the loop still ends.
            if (edge && std::abs(*edge - position) < tolerance && isFree(*edge)) {
                scan.push_back({*edge, float(cross), LO_VERIFIED});
                inserted.push_back(*edge);
            } else if (isFree(position)) {
                scan.push_back({position, float(cross), pass});
                inserted.push_back(position);
            }
        }
    }
    // New entries were appended behind the old ones, so the gap indices stayed valid; sorting has
    // to wait until here.
    SortAndClean(scan);
    return !inserted.empty();
}

}  // namespace orvane::lvx
