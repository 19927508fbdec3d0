/*
 * Moves single modules between neighbouring runs when the grey level at a run's seed says that the
 * run is a module too short or too long. Run works on a snapshot of the elements, bars before
 * spaces: two width tests vote on each run, and a clear vote leads to WidenRun or NarrowRun. Votes
 * that led to no change stay in the per-module states, and a second sweep compares them with those
 * of the runs beside. The steps write straight to the grid, and later ones read the states to
 * leave changed runs alone. Gap-filled modules that a change made doubtful are filled anew once,
 * at the end.
 */
#include "deblur/eanupc/eanupc_run_widths.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "deblur/eanupc/eanupc_gaps.h"
#include "deblur/eanupc/eanupc_modules.h"
#include "deblur/eanupc/eanupc_rebuild.h"

namespace orvane::lvx {

namespace {

// The sides index the two-element arrays below, so kNoSide has to be ruled out before a lookup.
constexpr int kNoSide = -1, kLeft = 0, kRight = 1;

// The numbers matter: Lean casts a leaning to this type, and std::max of kNone and another vote
// has to give the other vote.
enum class WidthVote { kNone = 0, kNarrower = 1, kWider = 2 };

// isDone keeps a seed out of later tests, verdict keeps the vote for the comparison with
// neighbours, and hasGrown stays with a module that changed hands, so that WidenRun doesn't take
// it back.
struct RunState {  // of a run's seed module, or of a module taken over
    bool isDone = false;
    WidthVote verdict = WidthVote::kNone;
    bool hasGrown = false;
};

// Both ends belong to the run: 4 to 6 has length 3, with 3 and 7 beside it. Beside does no bounds
// check, so at the edge of the grid it gives an index outside.
struct ModuleRun {
    int first, last;
    int Length() const { return last - first + 1; }
    int EndOn(int side) const { return side == kLeft ? first : last; }
    int Beside(int side) const { return side == kLeft ? first - 1 : last + 1; }
};

int StepOf(int side) { return side == kLeft ? -1 : 1; }

// Made for a single Run. The states are sized once from the grid and are indexed by module, not by
// element.
class RunWidthCorrection {
public:
    explicit RunWidthCorrection(EanUpcGrid& grid) : grid(grid), states(grid.Size()) {}

    bool Run();

private:
    void CorrectByWidthTests(int colour);
    void CorrectAgainstNeighbours();
    bool CorrectAgainstNeighbour(int m, const ModuleRun& run, int side);
    bool FindClosedRun(int m, ModuleRun& run) const;
    // An index below zero counts as no vote, so the seed of a neighbour can be passed without a
    // test.
    WidthVote VerdictOf(int m) const { return m < 0 ? WidthVote::kNone : states[m].verdict; }
    void MarkDone(int m) {
        if (grid.Has(m)) states[m].isDone = true;
    }
    void ReleaseGapFilled(int start, int step);

    int WidenRun(int m, const ModuleRun& run, bool isStrict, int wantedSide);
    bool IsTakeable(int side, const ModuleRun& run, const NeighbourStretch& stretch, bool isStrict) const;
    bool IsHeldByOwnRun(int m, int step, bool isStrict) const;
    int ChooseTakenSide(int m, const ModuleRun& run, const bool takeable[2], int wantedSide) const;

    bool NarrowRun(int m, const ModuleRun& run, bool isStrict, int wantedSide);
    bool CanGiveToWeakSeed(int m, int end, const NeighbourStretch& stretch, bool isStrict) const;
    bool CanGiveToOffCentreSeed(int end, const NeighbourStretch& stretch) const;
    int ChooseGivenEnd(int m, const ModuleRun& run, const NeighbourStretches& beside, const bool takeable[2], int mode,
                       int wantedSide) const;
    void GiveEnd(int m, const ModuleRun& run, const NeighbourStretch& stretch, int side, bool releasesBeyond);
    void ShiftNeighbourIn(int m, const ModuleRun& run, int neighbour);

    EanUpcGrid& grid;
    std::vector<RunState> states;
    // Built once at the start of Run and not rebuilt after a change, so the bounds of a changed
    // run are out of date here. Marking its seed as done is what keeps them from being used.
    std::vector<OneDDeblurElement> elements;
    bool hasReleased = false;  // gap-filled modules are undecided again
    bool hasChanged = false;
};

// Modules that only followed from the run's old width.
void RunWidthCorrection::ReleaseGapFilled(int start, int step) {
    // The walk ends at the first module that has more than the gap filling to support it. Released
    // modules stay undecided until the end of Run, and until then FindClosedRun turns down the
    // runs that border on them.
    for (int m = start; grid.HasOnlyFlag(m, EUF_GAP_FILLED); m += step) {
        grid.Undecide(m);
        hasReleased = true;
    }
}

// Tells whether an open seed can do without the module between it and the growing run: its run
// goes on behind it, or its centre is within 10 grey levels of a wide run. isStrict admits more,
// not less, because it is passed only after the neighbour's own vote has asked for the exchange.
bool RunWidthCorrection::IsHeldByOwnRun(int m, int step, bool isStrict) const {
    constexpr float kNearLevel = 10;
    if (isStrict) return true;
    const int colour = grid.ColourAt(m);
    return grid.IsOfColour(m + step, colour) ||
           std::abs(grid.CentreValue(m) - grid.levels.wide.Of(colour)) <= kNearLevel;
}

bool RunWidthCorrection::IsTakeable(int side, const ModuleRun& run, const NeighbourStretch& stretch,
                                    bool isStrict) const {
    const int n = run.Beside(side);
    if (!grid.Has(n) || grid.ForcesOwnColour(n)) return false;
    // A neighbour that consists of its seed alone would vanish, and the runs on both sides of it
    // would merge.
    if (stretch.Count() == 1 && grid.HasFlag(n, EUF_SEEDED)) return false;
    if (grid.HasFlag(n, EUF_GROWN | EUF_PRESET | EUF_GAP_FILLED | EUF_PROVISIONAL)) return true;
    if (!grid.HasFlag(n, EUF_EXTENDED)) return false;
    const int beyond = n + StepOf(side);
    // An extended module was given to the seed beyond it because that seed looked wide. It is
    // taken only if that seed is level-confirmed, or keeps enough without it.
    const bool isOpenSeed = grid.HasFlag(beyond, EUF_SEEDED) && !grid.HasFlag(beyond, EUF_LEVEL_CONFIRMED);
    return !isOpenSeed || IsHeldByOwnRun(beyond, StepOf(side), isStrict);
}

// With a module to take on both sides, the one nearer in grey to the seed is chosen. With a seed
// of 200 and 150 and 120 beside the run, the distances are 50 and 80, so the left one goes. Equal
// distances give no side, as nothing speaks for either.
int RunWidthCorrection::ChooseTakenSide(int m, const ModuleRun& run, const bool takeable[2], int wantedSide) const {
    if (!takeable[kLeft] && !takeable[kRight]) return kNoSide;
    if (takeable[kLeft] != takeable[kRight]) {
        const int side = takeable[kLeft] ? kLeft : kRight;
        return wantedSide == kNoSide || wantedSide == side ? side : kNoSide;
    }
    if (wantedSide != kNoSide) return wantedSide;
    const float value = grid.SeedValue(m);
    const float distances[2] = {std::abs(grid.CentreValue(run.Beside(kLeft)) - value),
                                std::abs(grid.CentreValue(run.Beside(kRight)) - value)};
    if (distances[kLeft] == distances[kRight]) return kNoSide;
    return distances[kLeft] < distances[kRight] ? kLeft : kRight;
}

// Returns the side on which the run grew, or would have grown.
int RunWidthCorrection::WidenRun(int m, const ModuleRun& run, bool isStrict, int wantedSide) {
    const NeighbourStretches beside = DescribeNeighbourRuns(grid, run.first, run.last);
    const bool takeable[2] = {IsTakeable(kLeft, run, beside.left, isStrict),
                              IsTakeable(kRight, run, beside.right, isStrict)};
    int side = ChooseTakenSide(m, run, takeable, wantedSide);
    // The test for kNoSide has to come first, since the other two use side as an index. A
    // neighbour that wants to grow itself, or a module that has just changed hands, isn't taken.
    // Bars are tested before spaces, so a space already finds the votes of its bars here.
    const bool isBlocked =
        side == kNoSide || VerdictOf(beside.On(side).seed) == WidthVote::kWider || states[run.Beside(side)].hasGrown;
    if (isBlocked) {
        // With a wanted side only the exchange with that neighbour counts, so the seeds aren't
        // slid as a substitute.
        if (wantedSide != kNoSide) return side;
        side = SlideSeedsOutward(grid, run.first, run.last);
        if (side < 0) return kNoSide;
    } else {
        const int taken = run.Beside(side);
        // What was filled in beyond the taken module rested on the old boundary. It is released
        // before the module changes colour.
        ReleaseGapFilled(taken + StepOf(side), StepOf(side));
        grid.Decide(taken, grid.ColourAt(run.first), EUF_GROWN);
        states[taken].hasGrown = true;
    }
    MarkDone(m);
    // The neighbour has changed width as well, so its vote no longer holds.
    MarkDone(beside.On(side).seed);
    return side;
}

// A wide neighbour, or one that is nearer in grey than the run's own seed, may have the end.
bool RunWidthCorrection::CanGiveToWeakSeed(int m, int end, const NeighbourStretch& stretch, bool isStrict) const {
    int lastSeed = -1;
    for (int n = stretch.first; n <= stretch.last; ++n) {
        if (grid.HasFlag(n, EUF_SEEDED) && !grid.HasFlag(n, EUF_LEVEL_CONFIRMED)) return true;
        if (grid.IsSeeded(n)) lastSeed = n;
    }
    // The comparison in grey is left to the strict case. With an end of 120, a neighbour's seed of
    // 100 and an own seed of 180, the distances are 20 and 60, and the end may go.
    if (!isStrict || !grid.HasFlag(lastSeed, EUF_LEVEL_CONFIRMED)) return false;
    const float value = grid.CentreValue(end);
    return std::abs(value - grid.SeedValue(lastSeed)) < std::abs(value - grid.SeedValue(m));
}

// A single module beside the run whose extremum reaches into the run's end.
bool RunWidthCorrection::CanGiveToOffCentreSeed(int end, const NeighbourStretch& stretch) const {
    const int n = stretch.first;
    if (stretch.Count() != 1 || !grid.HasFlag(n, EUF_LEVEL_CONFIRMED) || grid.ForcesOwnColour(n)) return false;
    // The starting values cover modules that aren't in the list: without an entry for the end the
    // answer is false, and without one for the neighbour itself a full module width is the
    // measure. With overlaps of 6 and 2 the end qualifies, as 2 is more than 1.8.
    float ownOverlap = grid.moduleWidth, endOverlap = -1;
    for (const ModuleOverlap& near : FindModulesNear(grid, grid.modules[n].position, grid.moduleWidth)) {
        if (near.module == n) ownOverlap = float(near.overlap);
        if (near.module == end) endOverlap = float(near.overlap);
    }
    return endOverlap > 0.3f * ownOverlap;
}

// A wanted side is taken or nothing is. If both ends could go, only the first mode chooses between
// them: a neighbour of one module comes first, then the end that differs more in grey from the
// run's seed. The two weaker modes give no side in that case.
int RunWidthCorrection::ChooseGivenEnd(int m, const ModuleRun& run, const NeighbourStretches& beside,
                                       const bool takeable[2], int mode, int wantedSide) const {
    if (wantedSide != kNoSide) return takeable[wantedSide] ? wantedSide : kNoSide;
    if (takeable[kLeft] != takeable[kRight]) return takeable[kLeft] ? kLeft : kRight;
    if (!takeable[kLeft] || mode != 0) return kNoSide;

    const bool isShort[2] = {beside.left.Count() <= 1, beside.right.Count() <= 1};
    if (isShort[kLeft] != isShort[kRight]) return isShort[kLeft] ? kLeft : kRight;
    const float value = grid.SeedValue(m);
    const float distances[2] = {std::abs(grid.CentreValue(run.first) - value),
                                std::abs(grid.CentreValue(run.last) - value)};
    if (distances[kLeft] == distances[kRight]) return kNoSide;
    return distances[kLeft] > distances[kRight] ? kLeft : kRight;
}

void RunWidthCorrection::GiveEnd(int m, const ModuleRun& run, const NeighbourStretch& stretch, int side,
                                 bool releasesBeyond) {
    // A neighbour that is too wide itself gets nothing. The run isn't marked as done then, so its
    // vote is still stored for the later sweep.
    if (VerdictOf(stretch.seed) == WidthVote::kNarrower) return;
    const int end = run.EndOn(side);
    // Only the colour is swapped, 0 for 1 or 1 for 0, and the flags of the module stay as they
    // were.
    grid.modules[end].colour = 1 - grid.ColourAt(end);
    states[end].hasGrown = true;
    if (releasesBeyond) ReleaseGapFilled(run.Beside(side), StepOf(side));
    MarkDone(m);
    MarkDone(m + StepOf(side));
}

// Makes the run shorter by moving the neighbour's seed instead of recolouring the end. Without a
// seed there, or without another module for it, nothing happens.
void RunWidthCorrection::ShiftNeighbourIn(int m, const ModuleRun& run, int neighbour) {
    const int target = grid.IsSeeded(neighbour) ? FindAlternativeModule(grid, neighbour) : -1;
    if (target < 0) return;
    MoveModuleAssignment(grid, neighbour, target);
    MarkDone(m);
    MarkDone(target);
    if (target != run.first && target != run.last) return;
    const int side = target == run.first ? kLeft : kRight;
    const int colour = grid.ColourAt(run.Beside(side));
    // The first seed outward from the run in this colour is marked too, so that the sweeps that
    // follow leave its run alone.
    for (int n = run.Beside(side); grid.IsOfColour(n, colour); n += StepOf(side)) {
        if (!grid.IsSeeded(n)) continue;
        MarkDone(n);
        break;
    }
}

// True: there is a module to hand over, even if it stays in the end.
bool RunWidthCorrection::NarrowRun(int m, const ModuleRun& run, bool isStrict, int wantedSide) {
    constexpr int kWeakSeed = 0, kOffCentreSeed = 1, kGapFilledEnd = 2;
    const NeighbourStretches beside = DescribeNeighbourRuns(grid, run.first, run.last);
    bool takeable[2] = {false, false};
    int mode = kWeakSeed;
    // The modes go from the strongest reason to the weakest, and the first one that yields an end
    // stops the search. With a wanted side, a find on the other side doesn't stop it.
    for (;; ++mode) {
        for (int side : {kLeft, kRight}) {
            const NeighbourStretch& stretch = beside.On(side);
            const int end = run.EndOn(side);
            // An end that carries the seed stays, since the run would lose the extremum it rests
            // on. An end without a neighbour has nobody to go to.
            if (stretch.Count() == 0 || grid.HasFlag(end, EUF_SEEDED) || grid.ForcesOwnColour(end)) continue;
            if ((mode == kWeakSeed && CanGiveToWeakSeed(m, end, stretch, isStrict)) ||
                (mode == kOffCentreSeed && CanGiveToOffCentreSeed(end, stretch)) ||
                (mode == kGapFilledEnd && grid.HasFlag(end, EUF_GAP_FILLED)))
                takeable[side] = true;
        }
        const bool isFound = wantedSide == kNoSide ? takeable[kLeft] || takeable[kRight] : takeable[wantedSide];
        if (isFound || mode == kGapFilledEnd) break;
    }
    const int side = ChooseGivenEnd(m, run, beside, takeable, mode, wantedSide);
    if (side == kNoSide) return false;
    if (mode == kOffCentreSeed) {
        ShiftNeighbourIn(m, run, beside.On(side).first);
    } else {
        GiveEnd(m, run, beside.On(side), side, mode == kGapFilledEnd);
    }
    return true;
}

WidthVote VoteOf(const WidthVerdict& verdict) {
    if (verdict.isWide) return WidthVote::kWider;
    return verdict.isNarrow ? WidthVote::kNarrower : WidthVote::kNone;
}

// Without agreement the verdict only serves the comparison with neighbours.
WidthVote Lean(const WidthVerdict& byLevel, const WidthVerdict& byExcess) {
    // Leanings of 1 and 2 add up to 3, the only sum of two values from 0 to 2 that means opposite
    // directions; the test by excess then decides. Leanings of 0 and 2 give 2, which is kWider.
    const int leanings = byLevel.leaning + byExcess.leaning;
    const bool disagrees = leanings == 3;
    if (disagrees) return VoteOf(byExcess);
    return WidthVote(std::max(byLevel.leaning, byExcess.leaning));
}

void RunWidthCorrection::CorrectByWidthTests(int colour) {
    constexpr ReferenceLengths kTwoOrThree{2, 3, false};
    for (const OneDDeblurElement& element : elements) {
        const int m = element.listIndex;
        // Elements of one module can't be tested against two and three, and those without a seed
        // or an extremum offer no grey level to test.
        if (element.colour != colour || element.baseModuleCount < 2 || element.extremumIndex <= 0 || m < 0 ||
            states[m].isDone)
            continue;
        const ModuleRun run{element.start, element.end};
        const WidthVerdict byLevel = ClassifyModuleWidthByLevel(grid, m, kTwoOrThree);
        const WidthVerdict byExcess = ClassifyModuleWidthByExcess(grid, m, kTwoOrThree);
        const WidthVote votes[2] = {VoteOf(byLevel), VoteOf(byExcess)};
        // One vote is enough if the other test abstains: kNarrower and kNone give kNarrower. Two
        // opposite votes or two abstentions aren't clear and change nothing in this sweep.
        const bool isClear = votes[0] == votes[1] ? votes[0] != WidthVote::kNone
                                                  : votes[0] == WidthVote::kNone || votes[1] == WidthVote::kNone;
        WidthVote verdict = isClear ? std::max(votes[0], votes[1]) : Lean(byLevel, byExcess);
        if (isClear && verdict == WidthVote::kNarrower && run.Length() > 2) {
            if (NarrowRun(m, run, false, kNoSide)) hasChanged = true;
        } else if (isClear && verdict == WidthVote::kWider && run.Length() < 3) {
            if (WidenRun(m, run, false, kNoSide) != kNoSide) hasChanged = true;
        }
        if (!states[m].isDone) states[m].verdict = verdict;
    }
}

// The width is only known if the modules on both sides are decided, as an undecided one could
// still belong to the run.
bool RunWidthCorrection::FindClosedRun(int m, ModuleRun& run) const {
    run = {EndOfEqualRun(grid, m, -1), EndOfEqualRun(grid, m, 1)};
    return !grid.IsUndecided(m) && !grid.IsUndecided(run.first - 1) && !grid.IsUndecided(run.last + 1);
}

// Two runs of two and three modules side by side whose widths are exchanged.
bool RunWidthCorrection::CorrectAgainstNeighbour(int m, const ModuleRun& run, int side) {
    const int colour = grid.ColourAt(m);
    int n = -1;
    for (int j = run.Beside(side); grid.Has(j) && !grid.IsOfColour(j, colour); j += StepOf(side)) {
        if (grid.IsSeeded(j)) n = j;
    }
    ModuleRun neighbour{};
    if (n < 0 || states[n].isDone || !FindClosedRun(n, neighbour)) return false;
    const WidthVote own = states[m].verdict, other = states[n].verdict;
    if (run.Length() == 2 && neighbour.Length() == 3 && own == WidthVote::kWider && other == WidthVote::kNarrower)
        return WidenRun(m, run, true, side) != kNoSide;
    if (run.Length() == 3 && neighbour.Length() == 2 && own == WidthVote::kNarrower && other == WidthVote::kWider)
        return NarrowRun(m, run, true, side);
    return false;
}

void RunWidthCorrection::CorrectAgainstNeighbours() {
    for (int m = 0; m < grid.Size(); ++m) {
        ModuleRun run{};
        // Starting from the bars is enough, because each pair of neighbouring runs has one bar in
        // it.
        if (!grid.IsOfColour(m, 1) || !grid.HasFlag(m, EUF_SEEDED) || states[m].isDone ||
            states[m].verdict == WidthVote::kNone || !FindClosedRun(m, run))
            continue;
        if (CorrectAgainstNeighbour(m, run, kLeft) || CorrectAgainstNeighbour(m, run, kRight)) hasChanged = true;
    }
}

bool RunWidthCorrection::Run() {
    BuildElementsFromModules(grid, elements);
    for (int colour : {1, 0}) CorrectByWidthTests(colour);
    CorrectAgainstNeighbours();
    // Done after both sweeps, so that the gaps are filled from the final boundaries.
    if (hasReleased) FillGapsBetweenSeeds(grid);
    return hasChanged;
}

}  // namespace

bool RefineRunWidths(EanUpcGrid& grid) { return RunWidthCorrection(grid).Run(); }

}  // namespace orvane::lvx
