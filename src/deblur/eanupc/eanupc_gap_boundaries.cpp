/*
 * Decides where the colours change inside a gap between two seeded modules, where a narrow bar and
 * space may be hidden by blur. The gap is searched from the left seed and then from the right:
 * choosing a weak edge comes first, since it settles whether another element fits and gives the
 * later steps their starting point. A direct find names two neighbouring modules and ends the
 * search for both sides; failing that, each side gets its own boundary from the overlap of modules
 * with pixels. If the edges tell nothing, the result is only marked as such.
 */
#include <algorithm>
#include <cmath>
#include <optional>

#include "deblur/eanupc/eanupc_gaps.h"
#include "deblur/eanupc/eanupc_modules.h"

namespace orvane::lvx {

namespace {

// A digit is two bars and two spaces in seven modules, so one that already shows four runs has no
// place for more.
constexpr int kElementsPerDigit = 4;
constexpr int kFull = 0, kHasRoom = 1, kUnknown = -1;  // whether another element fits

using Boundary = GapBoundaries::Boundary;
using DirectWrite = std::optional<GapBoundaries>;

// Two neighbouring modules in the middle of the gap that have the colours of the seeds exchanged.
GapBoundaries Pair(int left, int leftColour, int right, int rightColour) {
    return {{left, leftColour}, {right, rightColour}, false};
}

// Holds references only, so the grid, the gap, the edges and the list of gaps must outlive it.
class GapView {
public:
    GapView(const EanUpcGrid& grid, const GapRecord& gap, const EdgeList& edges, const std::vector<GapRecord>& allGaps)
        : grid(grid), gap(gap), edges(edges), allGaps(allGaps) {}

    int RoomForElement() const;
    bool IsBetweenElements(int e) const { return e > gap.left.element && e < gap.right.element; }
    int SeedColour(const GapSide& side) const { return grid.ColourAt(side.seed); }
    bool HasTwoSideColours() const { return gap.left.colour != gap.right.colour; }
    DirectWrite WriteBetween(int leftEnd, int rightEnd) const;

    const EanUpcGrid& grid;
    const GapRecord& gap;
    const EdgeList& edges;
    const std::vector<GapRecord>& allGaps;

private:
    int RoomInSection(const ModuleRange& section) const;
    int CountRuns(const ModuleRange& section) const;
};

// Counts the colour runs already known in a section. Modules of unknown colour are skipped without
// ending a run: 1 ? 1 is one run, unless both parts have known positions that differ, such as 1
// and 3, which shows that another run lies between them.
int GapView::CountRuns(const ModuleRange& section) const {
    int runs = 0, lastColour = -1, lastPosition = 0;
    const auto colourOf = [&](int m) { return grid.IsUndecided(m) ? grid.ForcedColour(m) : grid.ColourAt(m); };
    for (int m = section.first; m <= section.last; ++m) {
        const int colour = colourOf(m);
        if (colour == -1) continue;
        int position = grid.modules[m].position;
        // Swallows the rest of the run; the position of its last seeded module stands for the
        // whole run.
        for (; m < section.last && colourOf(m + 1) == colour; ++m) {
            if (grid.IsSeeded(m + 1)) position = grid.modules[m + 1].position;
        }
        if (colour == lastColour && !(position > 0 && lastPosition > 0 && position != lastPosition)) continue;
        ++runs;
        lastColour = colour;
        lastPosition = position;
    }
    return runs;
}

// Judges one digit by its visible runs and its other gaps. A gap with the same colour on both
// sides must hide a run, so three runs and one such gap make 3 + 1 = 4, which is full. Below four
// there is room if all other gaps are of this kind, or if none has more elements than this one; a
// digit without other gaps therefore has room.
int GapView::RoomInSection(const ModuleRange& section) const {
    const int runs = CountRuns(section);
    // More than four runs contradict a digit, so no conclusion is drawn from them.
    if (runs > kElementsPerDigit) return kUnknown;
    if (runs == kElementsPerDigit) return kFull;

    // Needs at least one edge, since the first and the last are read.
    const int ownElements = edges.back().index - edges.front().index;
    int others = 0, sameColour = 0, asShort = 0;
    for (int step : {-1, 1}) {
        // Goes outwards from this gap. Stopping at the first gap outside the section relies on the
        // list being in module order, with gap.index as the place in it.
        for (int i = gap.index + step; i >= 0 && i < int(allGaps.size()); i += step) {
            const GapRecord& other = allGaps[i];
            if (other.spanEnd < section.first || other.spanStart > section.last) break;
            ++others;
            if (other.left.colour == other.right.colour && other.left.colour != -1) ++sameColour;
            const int elements = grid.elementOfModule[other.right.seed] - grid.elementOfModule[other.left.seed] - 1;
            if (elements <= ownElements) ++asShort;
        }
    }
    if (runs + sameColour >= kElementsPerDigit) return kFull;
    return sameColour == others || asShort == others ? kHasRoom : kUnknown;
}

// Whether the digits that the gap touches can take another element.
int GapView::RoomForElement() const {
    // Between two sides of equal colour there must be a run of the other colour, so no counting is
    // needed.
    if (!HasTwoSideColours()) return kHasRoom;
    // A gap can touch more than one digit. One with room is enough; the answer is full only if a
    // digit is full and none is unknown. A gap that touches no digit stays unknown.
    bool isAnyFull = false, isAnyUnknown = false;
    int seen = -1;
    for (int m = gap.spanStart; m <= gap.spanEnd; ++m) {
        const int section = EanUpcSectionOfModule(m, grid.layout);
        if (!grid.IsUndecided(m) || section == seen || !IsEanUpcDigit(section, grid.layout)) continue;
        seen = section;
        const int room = RoomInSection(EanUpcSectionModuleRange(section, grid.layout));
        if (room == kHasRoom) return kHasRoom;
        (room == kFull ? isAnyFull : isAnyUnknown) = true;
    }
    return isAnyFull && !isAnyUnknown ? kFull : kUnknown;
}

// When the runs that start at the seeds leave two modules, these must be one bar and one space.
DirectWrite GapView::WriteBetween(int leftEnd, int rightEnd) const {
    // With runs ending at 10 and 13, modules 11 and 12 are left. If the left seed is a bar and the
    // right one a space, 11 becomes a space and 12 a bar. Sides of equal colour need an odd number
    // of runs between them, so a pair cannot fit there.
    if (!HasTwoSideColours() || rightEnd - leftEnd != 3) return {};
    return Pair(leftEnd + 1, 1 - SeedColour(gap.left), rightEnd - 1, 1 - SeedColour(gap.right));
}

// The search as seen from one of the two seeds.
class SideSearch {
public:
    // One implementation serves both directions: step leads away from the seed, and own and other
    // change places.
    SideSearch(const GapView& view, bool isLeft)
        : view(view),
          grid(view.grid),
          gap(view.gap),
          isLeft(isLeft),
          step(isLeft ? 1 : -1),
          own(isLeft ? view.gap.left : view.gap.right),
          other(isLeft ? view.gap.right : view.gap.left) {}

    // Must come first and only once, as it appends to weakEdges and sets the elements that the two
    // searches below use.
    bool ChooseEdge();  // false: the edges tell nothing
    DirectWrite FindWrite() const;
    Boundary FindByOverlap() const;

private:
    enum class Walk { kLayout, kGrey };

    const OneDDeblurElement& Element(int e) const { return grid.refinedElements[e]; }
    // Derivative at the element's edge away from the seed.
    double FarEdge(int e) const { return grid.derivative[isLeft ? Element(e).end : Element(e).start]; }
    // Edges of opposite sign add up: 5 and -3 give 8, while a shoulder with 5 and 4 gives only 1.
    double Contrast(int e) const {
        return std::abs(grid.derivative[Element(e).start] - grid.derivative[Element(e).end]);
    }
    bool IsBefore(int e, int limit) const { return isLeft ? e < limit : e > limit; }

    bool IsLoneEdgeCredible() const;
    void ChooseBetweenEdges(int& room);
    void ChoosePartner();
    int ColourInWalk(Walk walk, const GapSide& from, int module) const;
    DirectWrite WalkFromSeed(Walk walk, bool fromLeft, int& runEnd) const;
    DirectWrite WalkFromBothSeeds(Walk walk) const;
    int FlattestModule(int e, int& pixel) const;
    DirectWrite WriteFlatModules() const;
    DirectWrite WalkByDistance() const;

    const GapView& view;
    const EanUpcGrid& grid;
    const GapRecord& gap;
    const bool isLeft;
    const int step;
    const GapSide& own;
    const GapSide& other;

    EdgeList weakEdges;                          // of the kind that lies between the two outer ones, the weakest first
    // The run of the seed ends with chosen and the run after it with partner; second is the
    // farther of two weak edges that both count. -1 means none.
    int chosen = -1, second = -1, partner = -1;  // elements
};

// Lets a single weak edge count when the digits give no answer. The outer edges must be of similar
// strength, the weaker above a fifth of the stronger: 11 against 50 passes, 9 does not. The sign
// must fit too: between a space and a bar the hidden order is space, bar, space, bar, so the
// middle edge has to fall.
bool SideSearch::IsLoneEdgeCredible() const {
    if (view.edges.size() < 3) return false;
    const float strengths[2] = {std::abs(view.edges[0].value), std::abs(view.edges[2].value)};
    if (std::min(strengths[0], strengths[1]) <= 0.2f * std::max(strengths[0], strengths[1])) return false;
    if (gap.left.colour == 0 && gap.right.colour == 1) return weakEdges[0].value < 0;
    return gap.left.colour == 1 && gap.right.colour == 0 && weakEdges[0].value > 0;
}

// With several weak edges either the weakest is noise, or the two weakest enclose an element.
void SideSearch::ChooseBetweenEdges(int& room) {
    const int low = std::min(weakEdges[0].index, weakEdges[1].index);
    const int high = std::max(weakEdges[0].index, weakEdges[1].index);
    // The strongest edge of the other kind between the two; kinds alternate, hence steps of two.
    double strongest = 0;
    for (int e = low + 1; e < high; e += 2) {
        if (std::abs(FarEdge(e)) > std::abs(strongest)) strongest = FarEdge(e);
    }
    // The second edge is dropped when it hardly differs from the one between: for 1 and 9 with 10
    // between, 1 <= 0.2 * 9, so only the edge of 1 is kept. With 8 instead of 9, 2 > 1.8 and both
    // count.
    if (std::abs(weakEdges[1].value - strongest) <= 0.2 * std::abs(weakEdges[0].value - strongest)) {
        chosen = weakEdges[0].index;
        return;
    }
    // An enclosed element settles an unknown answer, but a digit found full stays full.
    if (room == kUnknown) room = kHasRoom;
    chosen = isLeft ? low : high;
    second = isLeft ? high : low;
}

bool SideSearch::ChooseEdge() {
    // The weak edges have the odd places in the list. Edge k lies between elements k and k + 1,
    // and the one on the seed's side is stored: edge 7 becomes 7 from the left and 8 from the
    // right.
    for (size_t j = 1; j < view.edges.size(); j += 2) {
        weakEdges.push_back({view.edges[j].index + (isLeft ? 0 : 1), view.edges[j].value});
    }
    std::stable_sort(weakEdges.begin(), weakEdges.end(), [](const IndexedValue& a, const IndexedValue& b) {
        return std::abs(a.value) < std::abs(b.value);
    });

    int room = view.RoomForElement();
    if (weakEdges.size() == 1) {
        chosen = weakEdges[0].index;
        if (room == kUnknown && IsLoneEdgeCredible()) room = kHasRoom;
    } else if (weakEdges.size() >= 2) {
        ChooseBetweenEdges(room);
    }
    // With room but no weak edge, chosen stays -1 and the search still goes on.
    if (room != kHasRoom) return false;
    ChoosePartner();
    return true;
}

// The element that ends where the seed's run goes over into the next one.
void SideSearch::ChoosePartner() {
    partner = chosen + step;
    if (second >= 0) {
        // Steps of two keep to elements of the kind opposite to the chosen one, and the one with
        // the strongest far edge wins.
        double strongest = -1;
        for (int e = chosen + step; view.IsBetweenElements(e) && IsBefore(e, second); e += 2 * step) {
            if (std::abs(FarEdge(e)) <= strongest) continue;
            strongest = std::abs(FarEdge(e));
            partner = e;
        }
    } else if (view.IsBetweenElements(chosen)) {
        // Ripples are passed over in pairs, so that the kind stays the same: if the chosen element
        // has a contrast of 10, one of 2 is skipped together with its successor and one of 4 is
        // taken. If none is strong enough, the direct neighbour remains.
        int e = chosen + step;
        while (view.IsBetweenElements(e) && Contrast(e) <= 0.3 * Contrast(chosen)) e += 2 * step;
        if (view.IsBetweenElements(e)) partner = e;
    }
}

// Decided modules keep their colour in both walks. The layout walk otherwise accepts only forced
// colours and, right next to the seed, what the parity of the seed's extremum tells; -1 stops the
// walk.
int SideSearch::ColourInWalk(Walk walk, const GapSide& from, int module) const {
    if (!grid.IsUndecided(module)) return grid.ColourAt(module);
    if (walk == Walk::kGrey) return ClassifyGreyLevel(grid.CentreValue(module), grid.levels.mean);
    const int forced = grid.ForcedColour(module);
    if (forced != -1 || std::abs(module - from.seed) != 1) return forced;
    const int seedColour = view.SeedColour(from);
    return from.extremum % 2 == seedColour ? 1 - seedColour : -1;
}

// Extends the seed's run up to the first module of the other colour and makes a pair of that
// module and the next. From a bar at 10 towards a seed at 15, with 11 a bar and 12 a space, the
// pair is 12 as space and 13 as bar. runEnd is set even when nothing is found.
DirectWrite SideSearch::WalkFromSeed(Walk walk, bool fromLeft, int& runEnd) const {
    const GapSide& from = fromLeft ? gap.left : gap.right;
    const int to = fromLeft ? gap.right.seed : gap.left.seed;
    const int walkStep = fromLeft ? 1 : -1;
    const int seedColour = view.SeedColour(from);
    runEnd = from.seed;
    for (int m = from.seed + walkStep; m != to; m += walkStep) {
        const int colour = ColourInWalk(walk, from, m);
        if (colour == -1) return {};
        if (colour == seedColour) {
            runEnd = m;
            continue;
        }
        const int next = m + walkStep;
        // The other colour starts right before the far seed, which leaves no place for a second
        // module.
        if (next == to) return {};
        // Two modules of the same grey class form a wider run, which a pair would cut apart.
        if (walk == Walk::kGrey && ClassifyGreyLevel(grid.CentreValue(next), grid.levels.mean) == colour) return {};
        return fromLeft ? Pair(m, colour, next, 1 - colour) : Pair(next, 1 - colour, m, colour);
    }
    return {};
}

DirectWrite SideSearch::WalkFromBothSeeds(Walk walk) const {
    // Both run ends are kept when the walks fail, because two modules left between them still
    // settle the gap.
    int leftEnd = gap.left.seed, rightEnd = gap.right.seed;
    if (const DirectWrite found = WalkFromSeed(walk, true, leftEnd)) return found;
    if (const DirectWrite found = WalkFromSeed(walk, false, rightEnd)) return found;
    return view.WriteBetween(leftEnd, rightEnd);
}

// The module between the seeds in which the element's profile is flattest; -1 = none.
int SideSearch::FlattestModule(int e, int& pixel) const {
    double least = 1e9;
    // The derivative is large at the edges of an element and smallest at its peak or dip, so this
    // finds the pixel of that extremum; the first of equal ones wins.
    for (int i = Element(e).start; i <= Element(e).end; ++i) {
        if (std::abs(grid.derivative[i]) >= least) continue;
        least = std::abs(grid.derivative[i]);
        pixel = i;
    }
    for (int m = gap.left.seed + 1; m < gap.right.seed; ++m) {
        if (grid.modules[m].startPixel <= pixel && pixel <= grid.modules[m].endPixel) return m;
    }
    return -1;
}

DirectWrite SideSearch::WriteFlatModules() const {
    if (!view.IsBetweenElements(chosen) || !view.IsBetweenElements(partner)) return {};
    // Without a change of sign the element is a shoulder, not a peak or dip, and its flattest
    // pixel marks no centre.
    if (grid.derivative[Element(chosen).start] * grid.derivative[Element(chosen).end] >= 0) return {};
    int chosenPixel = -1, partnerPixel = -1;
    int first = FlattestModule(chosen, chosenPixel), next = FlattestModule(partner, partnerPixel);
    // Two elements cannot share a module, so the one nearer to its centre keeps it. With the
    // centre at 122, chosen at 121 and partner at 125, the partner moves on to the next module.
    if (first >= 0 && first == next) {
        const int centre = grid.CentrePixel(first);
        if (std::abs(chosenPixel - centre) < std::abs(partnerPixel - centre)) {
            ++next;
        } else {
            --first;
        }
    }
    const int firstColour = 1 - view.SeedColour(gap.left), nextColour = 1 - view.SeedColour(gap.right);
    if (first >= 0 && next == first + 1 && MatchesExpectedColour(first, firstColour, grid.layout) != 0 &&
        MatchesExpectedColour(next, nextColour, grid.layout) != 0)
        return Pair(first, firstColour, next, nextColour);
    return view.WriteBetween(gap.left.seed, gap.right.seed);
}

// Lets the runs grow from the seeds, the clearer side first, until two modules are left.
DirectWrite SideSearch::WalkByDistance() const {
    int ends[2] = {gap.left.seed, gap.right.seed};
    const int length = gap.spanEnd - gap.spanStart + 1;
    for (int distance = 1; distance <= length; ++distance) {
        const int modules[2] = {gap.left.seed + distance, gap.right.seed - distance};
        float scores[2] = {-1, -1};
        for (int side : {0, 1}) {
            const int colour = view.SeedColour(side == 0 ? gap.left : gap.right);
            if (!grid.Has(modules[side])) continue;
            const float value = grid.CentreValue(modules[side]);
            // A module of the other colour keeps the score -1, and its side does not grow at this
            // distance.
            if (ClassifyGreyLevel(value, grid.levels.mean) != colour) continue;
            scores[side] = std::abs(value - grid.levels.mean.Of(colour));
        }
        // The side whose grey value lies farther from the mean of its colour moves first, and the
        // remainder is tested after each single move. From seeds 10 and 14, one move leaves ends
        // at 11 and 14 and thus modules 12 and 13; moving both would leave only one.
        const int clearer = scores[0] >= scores[1] ? 0 : 1;
        for (int side : {clearer, 1 - clearer}) {
            if (scores[side] > 0) ends[side] = modules[side];
            if (const DirectWrite found = view.WriteBetween(ends[0], ends[1])) return found;
        }
    }
    return {};
}

DirectWrite SideSearch::FindWrite() const {
    if (const DirectWrite found = WalkFromBothSeeds(Walk::kLayout)) return found;
    // Two weak edges already outline an element, so the grey levels are not asked and the overlap
    // decides.
    if (weakEdges.size() >= 2) return {};
    if (const DirectWrite found = WalkFromBothSeeds(Walk::kGrey)) return found;
    if (const DirectWrite found = WriteFlatModules()) return found;
    return WalkByDistance();
}

// The module with most of the ground between the seed's run and the next edge.
Boundary SideSearch::FindByOverlap() const {
    const int colour = 1 - view.SeedColour(own);
    int module = other.seed;
    if (view.IsBetweenElements(chosen)) {
        if (partner < 0 || partner >= int(grid.refinedElements.size())) return {};
        const int first = isLeft ? Element(chosen).end : Element(partner).start;
        const int last = isLeft ? Element(partner).end : Element(chosen).start;
        auto near = FindOverlappingModules(grid, first, last);
        // Drops modules outside the gap and those that overlap by no more than one pixel.
        near.erase(std::remove_if(near.begin(), near.end(),
                                  [&](const ModuleOverlap& entry) {
                                      return entry.overlap <= 1 || entry.module < gap.left.seed ||
                                             entry.module > gap.right.seed;
                                  }),
                   near.end());
        if (near.empty()) return {};

        module = near[0].module;
        if (near.size() > 1) {
            const int next = near[1].module;
            const bool isFurther = isLeft ? next > module : next < module;
            // The second module is preferred if the layout rules the colour out for the first, or
            // if it is farther from the seed, may have the colour and overlaps almost as much: 3.7
            // against 4 is enough, as 0.9 * 4 = 3.6.
            if (MatchesExpectedColour(module, colour, grid.layout) == 0 ||
                (near[1].overlap > 0.9f * near[0].overlap && isFurther &&
                 MatchesExpectedColour(next, colour, grid.layout) != 0))
                module = next;
        }
    }
    // A module that already has the seed's colour still belongs to its run, so the boundary goes
    // one module further.
    if (grid.IsOfColour(module, 1 - colour)) module += step;
    return {module, colour};
}

}  // namespace

GapBoundaries FindGapBoundaries(const EanUpcGrid& grid, const GapRecord& gap, const EdgeList& edges,
                                const std::vector<GapRecord>& allGaps) {
    const GapView view(grid, gap, edges, allGaps);
    GapBoundaries boundaries;
    for (bool isLeft : {true, false}) {
        SideSearch search(view, isLeft);
        // Gives up the whole gap, including a left boundary that was already found.
        if (!search.ChooseEdge()) return {{}, {}, true};
        // A direct find covers both sides, so one made from the right also replaces the left
        // boundary found by overlap.
        if (const DirectWrite found = search.FindWrite()) return *found;
        (isLeft ? boundaries.left : boundaries.right) = search.FindByOverlap();
    }
    return boundaries;
}

}  // namespace orvane::lvx
