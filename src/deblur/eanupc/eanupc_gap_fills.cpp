/*
 * Gives a colour to the modules left undecided between two seeds. A sweep first walks the grid to
 * list the gaps, then fills them in falling order of score, so that a sharp edge is settled before
 * a doubtful one. Two bounding extrema of the same kind leave only the layout to go by; unlike
 * kinds are settled by the edges in between or, if these tell nothing, by the grey levels. The
 * grid is the shared state, and the gap list has to be complete before the first fill.
 */
#include <algorithm>
#include <cmath>

#include "deblur/eanupc/eanupc_gaps.h"
#include "deblur/eanupc/eanupc_modules.h"

namespace orvane::lvx {

namespace {

constexpr float kSameColourScore = -255;

// Even records are peaks and give 1, odd ones valleys and give 0: record 4 gives 1, record 5 gives
// 0. A missing record, -1, would come out as 2, so Fill checks for it first.
int ColourOfExtremum(int k) { return 1 - k % 2; }

class GapFiller {
public:
    GapFiller(EanUpcGrid& grid, bool isFirstSweep) : grid(grid), isFirstSweep(isFirstSweep) {}

    void Run();

private:
    bool IsElement(int e) const { return e >= 0 && e < int(grid.refinedElements.size()); }

    GapSide LookTowards(int start, int step, int& gapEnd, int& spanEnd) const;
    void CollectGaps();
    float EdgeScore(const GapRecord& gap) const;
    void Fill(GapRecord gap);
    void FillFromLayout(const GapRecord& gap);
    void AdvanceSide(GapSide& side, int gapEnd, int step) const;
    void FillOddGap(const GapRecord& gap);
    EdgeList CollectEdges(const GapRecord& gap) const;
    bool PruneEdges(EdgeList& edges) const;
    void FillByGrey(const GapRecord& gap);
    void Write(const GapRecord& gap, const GapBoundaries& boundaries);

    EanUpcGrid& grid;
    bool isFirstSweep;
    std::vector<GapRecord> gaps;
};

// Walks away from an undecided module until it meets a seed. The side's colour may come from a
// module nearer than the seed and so differ from the seed's own. Without a seed before the grid
// ends, side.seed stays -1 and CollectGaps drops the gap.
GapSide GapFiller::LookTowards(int start, int step, int& gapEnd, int& spanEnd) const {
    GapSide side;
    for (int m = start; grid.Has(m); m += step) {
        if (side.colour == -1 && grid.HasFlag(m, EUF_SEEDED | EUF_LAYOUT_FILLED)) side.colour = grid.ColourAt(m);
        if (grid.IsSeeded(m)) {
            side.seed = m;
            if (side.colour == -1) side.colour = grid.ColourAt(m);
            side.element = grid.elementOfModule[m];
            side.extremum = grid.modules[m].recordIndex;
            break;
        }
        if (grid.IsUndecided(m)) gapEnd = spanEnd = m;
        // With module 10 undecided, 11 filled from the layout and 12 the seed, gapEnd stays at 10
        // while spanEnd goes to 11.
        if (!grid.HasFlag(m, EUF_SEEDED | EUF_PROVISIONAL)) spanEnd = m;
    }
    return side;
}

// The sharpest edge between the seeds that leads from the left colour to the right one.
float GapFiller::EdgeScore(const GapRecord& gap) const {
    float score = kSameColourScore;
    // A change from 0 to 1 counts with its derivative negated, so a value of -40 scores 40 there
    // and -40 for a change from 1 to 0.
    const float sign = gap.left.colour == 0 && gap.right.colour == 1 ? -1.0f : 1.0f;
    for (int e = gap.left.element + 1; e < gap.right.element; ++e) {
        score = std::max(score, sign * float(grid.derivative[grid.refinedElements[e].end]));
    }
    return score;
}

void GapFiller::CollectGaps() {
    for (int m = 0; m < grid.Size(); ++m) {
        if (!grid.IsUndecided(m)) continue;
        GapRecord gap;
        gap.gapStart = gap.gapEnd = gap.spanStart = gap.spanEnd = m;
        gap.left = LookTowards(m - 1, -1, gap.gapStart, gap.spanStart);
        gap.right = LookTowards(m + 1, 1, gap.gapEnd, gap.spanEnd);
        if (gap.left.seed < 0 || gap.right.seed < 0) continue;

        const bool isSameColour = gap.left.colour == gap.right.colour;
        if (!isSameColour && !(IsElement(gap.left.element) && IsElement(gap.right.element))) continue;
        gap.score = isSameColour ? kSameColourScore : EdgeScore(gap);
        gap.index = int(gaps.size());
        gaps.push_back(gap);
        m = gap.right.seed;
    }
}

void GapFiller::FillFromLayout(const GapRecord& gap) {
    for (int m = gap.spanStart; m <= gap.spanEnd; ++m) {
        const int forced = grid.ForcedColour(m);
        if (!grid.IsUndecided(m) || forced == -1) continue;
        grid.Decide(m, forced, EUF_LAYOUT_FILLED);
        // A forced module is taken as one module wide, so a forced 1 at module 46 puts 0 on 45 and
        // 47. The span lies strictly between the seeds, which keeps both neighbours inside the
        // grid.
        for (int neighbour : {m - 1, m + 1}) {
            if (grid.IsUndecided(neighbour)) grid.Decide(neighbour, 1 - forced, EUF_LAYOUT_FILLED);
        }
    }
}

// Moves the side on to the last extremum before the gap: the seed's own run may hold more of them.
void GapFiller::AdvanceSide(GapSide& side, int gapEnd, int step) const {
    const int limit = grid.CentrePixel(gapEnd);
    for (int next = side.extremum + step; next >= 0 && next < int(grid.extrema.size()); next += step) {
        const int place = grid.extrema[next].extremumIndex;
        if (step > 0 ? place > limit : place < limit) break;
        side.extremum = next;
    }
    const int place = grid.extrema[side.extremum].extremumIndex;
    const auto holds = [&](const OneDDeblurElement& element) { return element.start <= place && place <= element.end; };
    const auto found = std::find_if(grid.refinedElements.begin(), grid.refinedElements.end(), holds);
    if (found != grid.refinedElements.end()) side.element = int(found - grid.refinedElements.begin());

    const int colour = ColourOfExtremum(side.extremum);
    if (colour == side.colour) return;
    const auto near = FindModulesNear(grid, place, grid.moduleWidth);
    if (near.empty() || grid.IsOfColour(near[0].module, 1 - colour)) return;
    side.seed = near[0].module;
    side.colour = colour;
}

EdgeList GapFiller::CollectEdges(const GapRecord& gap) const {
    EdgeList edges;
    for (int e = gap.left.element; e < gap.right.element; ++e) {
        edges.push_back({e, float(grid.derivative[grid.refinedElements[e].end])});
    }
    // Taking out a pair makes new neighbours, which may be weak in their turn. Each round that
    // goes on has removed two edges at least, so this ends, and the count stays odd or even as it
    // was.
    while (edges.size() > 3 && PruneEdges(edges)) {
    }
    return edges;
}

// Removes pairs of edges that are weak against the next edges of their kind. True when any went.
bool GapFiller::PruneEdges(EdgeList& edges) const {
    constexpr int kFarPixels = 5;
    const auto strength = [&](int j) { return std::abs(edges[j].value); };
    const auto placeOf = [&](int j) { return grid.refinedElements[edges[j].index].end; };
    bool hasRemoved = false;
    // Only even places are tested, thus edges of the first edge's kind. After a removal j already
    // stands on the next of them.
    for (int j = 0; j < int(edges.size());) {
        const int last = int(edges.size()) - 1;
        bool isSignificant = false, isPeer = true;
        for (int i : {j - 2, j + 2}) {
            if (i < 0 || i > last) continue;
            if (strength(j) > 0.15f * strength(i)) isSignificant = true;
            if (strength(j) <= strength(i) && std::abs(placeOf(j) - placeOf(i) + 1) <= kFarPixels) isPeer = false;
        }
        int partner = -1;
        if (j == 0 && last > 0) {
            partner = 1;
        } else if (j == last) {
            partner = j - 1;
        } else if (strength(j - 1) != strength(j + 1)) {
            // Strengths 40, 35, 3, 10, 38: the 3 is below 0.15 * 38 = 5.7, so it goes with its
            // stronger neighbour 35 and leaves 40, 10, 38. Between equal neighbours partner stays
            // -1 and the edge is kept.
            partner = strength(j - 1) > strength(j + 1) ? j - 1 : j + 1;
        }
        if ((isSignificant && isPeer) || partner < 0) {
            j += 2;
            continue;
        }
        const int first = std::min(j, partner);
        edges.erase(edges.begin() + first, edges.begin() + first + 2);
        hasRemoved = true;
    }
    return hasRemoved;
}

// Carries the colour of a seed up to the modules whose grey level is of that colour.
void GapFiller::FillByGrey(const GapRecord& gap) {
    // A lone undecided module waits for the second sweep, by which time the other gaps have had
    // their turn.
    if (isFirstSweep && gap.gapStart == gap.gapEnd) return;
    for (int m = gap.spanStart; m <= gap.spanEnd; ++m) {
        const int colour =
            grid.IsUndecided(m) ? ClassifyGreyLevel(grid.CentreValue(m), grid.levels.mean) : grid.ColourAt(m);
        if (colour == -1) continue;
        // The left seed has precedence. With seeds 10 of colour 1 and 16 of colour 0, a 1 read at
        // 13 is carried over 10 to 13, a 0 read there over 13 to 16; modules decided earlier keep
        // their colour.
        const bool isLeft = grid.IsOfColour(gap.left.seed, colour);
        if (!isLeft && !grid.IsOfColour(gap.right.seed, colour)) continue;
        const int first = isLeft ? gap.left.seed : m, last = isLeft ? m : gap.right.seed;
        for (int u = first; u <= last; ++u) {
            if (grid.IsUndecided(u)) grid.Decide(u, colour, EUF_GAP_FILLED);
        }
    }
}

void GapFiller::Write(const GapRecord& gap, const GapBoundaries& boundaries) {
    const auto& left = boundaries.left;
    auto right = boundaries.right;
    if (left.module >= 0 && right.module >= 0 && left.colour != right.colour && left.module >= right.module) {
        right.module = left.module + 1;
    }
    const int leftColour = grid.ColourAt(gap.left.seed), rightColour = grid.ColourAt(gap.right.seed);
    for (int m = gap.spanStart; m <= gap.spanEnd; ++m) {
        int colour = -1;
        if (left.module >= 0 && m < left.module) colour = leftColour;
        if (left.module == m) colour = left.colour;
        // The right boundary is applied after the left one and wins where they overlap. Modules
        // between the two stay as they were, while decided ones outside them are written again.
        if (right.module >= 0 && m > right.module) colour = rightColour;
        if (right.module == m) colour = right.colour;
        if (colour != -1) grid.Decide(m, colour, grid.modules[m].flags | EUF_GAP_FILLED);
    }
}

// Seeds of different kinds: the colour changes an odd number of times in between.
void GapFiller::FillOddGap(const GapRecord& gap) {
    for (int m = gap.spanStart; m <= gap.spanEnd; ++m) grid.modules[m].keep = false;
    if (gap.spanStart == gap.spanEnd) return;

    const EdgeList edges = CollectEdges(gap);
    const GapBoundaries boundaries =
        edges.empty() ? GapBoundaries{{}, {}, true} : FindGapBoundaries(grid, gap, edges, gaps);
    if (boundaries.needsGreyFill) {
        FillByGrey(gap);
    } else {
        Write(gap, boundaries);
    }
}

// Works on its own copy, as AdvanceSide changes the sides while the list still has to describe the
// original gaps. Seeds from extrema 4 and 8 are of one kind; if extremum 5 also lies before the
// gap and the right side stays at 8, the left one moves to 5 and the gap turns odd.
void GapFiller::Fill(GapRecord gap) {
    const auto isOdd = [&] { return (gap.left.extremum + gap.right.extremum) % 2 != 0; };
    if (gap.left.extremum >= 0 && gap.right.extremum >= 0 && !isOdd()) {
        AdvanceSide(gap.left, gap.gapStart, 1);
        AdvanceSide(gap.right, gap.gapEnd, -1);
    }
    if (gap.left.extremum < 0 || gap.right.extremum < 0 || !isOdd()) {
        FillFromLayout(gap);
    } else if (IsElement(gap.left.element) && IsElement(gap.right.element)) {
        FillOddGap(gap);
    }
}

void GapFiller::Run() {
    CollectGaps();
    // Sorted as a copy, because FindGapBoundaries gets the list itself, which stays in order of
    // place to match each gap's index.
    std::vector<GapRecord> sorted = gaps;
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const GapRecord& a, const GapRecord& b) { return a.score > b.score; });
    for (const GapRecord& gap : sorted) Fill(gap);
}

}  // namespace

void FillGapsBetweenSeeds(EanUpcGrid& grid) {
    GapFiller(grid, true).Run();
    GapFiller(grid, false).Run();
}

}  // namespace orvane::lvx
