#include "deblur/eanupc/eanupc_refinement.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "deblur/eanupc/eanupc_gaps.h"
#include "deblur/eanupc/eanupc_modules.h"
#include "deblur/eanupc/eanupc_rebuild.h"
#include "deblur/eanupc/eanupc_run_widths.h"
#include "deblur/eanupc/eanupc_sections.h"

namespace orvane::lvx {

namespace {

constexpr int kElementsPerDigit = 4;

// Bars two modules apart, each confirmed and from a peak of its own.
ModuleRange FindBarChain(const EanUpcGrid& grid, int module) {
    const auto belongs = [&](int m) { return grid.IsSeededAs(m, 1) && grid.HasFlag(m, EUF_LEVEL_CONFIRMED); };
    ModuleRange chain{module, module};
    while (belongs(chain.first - 2)) chain.first -= 2;
    while (belongs(chain.last + 2)) chain.last += 2;
    return chain;
}

bool IsSeededFromPeak(const EanUpcGrid& grid, int m) { return grid.HasFlag(m, EUF_SEEDED) && grid.IsSeededAs(m, 1); }

// Whether the row of single bars around the module may lie one module off.
bool BarRunFits(const EanUpcGrid& grid, int module) {
    if (IsSeededFromPeak(grid, module - 1) || IsSeededFromPeak(grid, module + 1)) return false;

    const auto sectionOf = [&](int m) { return EanUpcSectionOfModule(m, grid.layout); };
    const ModuleRange section = EanUpcSectionModuleRange(sectionOf(module), grid.layout);
    int taken = 0;
    for (int m = section.first; m <= section.last; ++m) {
        if (m != module && (std::abs(m - module) == 1 || IsSeededFromPeak(grid, m))) ++taken;
    }
    if (taken > 2) return false;

    const ModuleRange chain = FindBarChain(grid, module);
    if (IsSeededFromPeak(grid, chain.first - 2) || IsSeededFromPeak(grid, chain.last + 2)) return false;
    return sectionOf(chain.first - 1) != sectionOf(chain.last + 1) || chain.first == chain.last;
}

void Place(EanUpcGrid& grid, int m, int colour) {
    if (grid.Has(m)) grid.Decide(m, colour, grid.modules[m].flags | EUF_RUN_PLACED);
}

// The space beyond an end of a bar chain goes on as far as no seed contradicts.
void PlaceBeyondChain(EanUpcGrid& grid, int end, int step) {
    const int outer = end + step;
    const bool wasConfirmed = grid.HasFlag(outer, EUF_LEVEL_CONFIRMED);
    Place(grid, outer, 1);
    Place(grid, outer + step, 0);
    if (wasConfirmed) {
        if (grid.Has(outer + step)) grid.modules[outer + step].flags |= EUF_LEVEL_CONFIRMED;
        Place(grid, outer + 2 * step, 1);
        return;
    }
    for (int m = outer + step; grid.Has(m + step); m += step) {
        const int last = EndOfEqualRun(grid, m, step);
        bool hasSeed = false;
        for (int j = m; j != last + step; j += step) hasSeed = hasSeed || grid.HasFlag(j, EUF_SEEDED);
        if (last == m || hasSeed) return;
        grid.modules[m + step].colour = 1 - grid.ColourAt(m);
    }
}

// Turns the row of bars into the spaces between bars one module further out.
void PlaceBarRun(EanUpcGrid& grid, int module) {
    constexpr float kNearSpaceLevel = 25;
    const ModuleRange chain = FindBarChain(grid, module);
    for (int k = chain.first; k <= chain.last; k += 2) {
        Place(grid, k, 0);
        for (int step : {-1, 1}) {
            const bool isEnd = k == (step < 0 ? chain.first : chain.last);
            if (!isEnd) {
                Place(grid, k + step, 1);
            } else if (grid.Has(k + step) && grid.CentreValue(k + step) > grid.levels.wide.space - kNearSpaceLevel) {
                grid.modules[k].position = 0;
                grid.modules[k].flags &= ~EUF_SEEDED;
                PlaceBeyondChain(grid, k, step);
            }
        }
    }
}

class ModuleWalk {
public:
    explicit ModuleWalk(EanUpcGrid& grid) : grid(grid), visited(grid.Size()) {}

    bool Run(bool checksWidths);  // true: the grid has changed

private:
    bool HasEqualNeighbour(int m) const {
        return grid.IsOfColour(m - 1, grid.ColourAt(m)) || grid.IsOfColour(m + 1, grid.ColourAt(m));
    }

    int WantedColour(int m);
    void CorrectColour(int m, int wanted);
    bool PlaceConfirmedBars(int m, int wanted);
    bool PlaceInferredBars(int m);
    bool PlaceLoneSpace(int m, int wanted);
    bool GiveToConfirmedNeighbour(int m);
    bool MoveSeedAway(int m, int wanted);

    void JoinSeparatedPairs();
    void ShiftSeeds(int from, int to);

    void CheckRunWidths();
    int SeedToCheck(int first, int last) const;
    void Widen(int s);
    bool ReleaseNeighbour(int s, int step);
    bool PushNeighbourOutward(int s);
    void Narrow(int s);
    bool IsOpenSide(int s, int step) const;
    bool IsMovable(int s, int alternative) const;
    void MoveSingle(int s);

    void CheckDigits();

    EanUpcGrid& grid;
    std::vector<bool> visited;  // moved in this walk
    bool hasReleased = false;   // gap-filled modules are undecided again
};

// The colour that the module should have in place of its own; -1 = it may stay.
int ModuleWalk::WantedColour(int m) {
    const int forced = grid.ForcedColour(m);
    if (forced != -1 && grid.ColourAt(m) != forced) return forced;
    if (!grid.HasFlag(m, EUF_LEVEL_CONFIRMED) || !HasEqualNeighbour(m)) return -1;
    if (!TestModuleWidth(grid, m).isNarrow) {
        grid.modules[m].flags &= ~EUF_LEVEL_CONFIRMED;
        return -1;
    }
    for (int neighbour : {m - 1, m + 1}) {
        if (grid.IsOfColour(neighbour, grid.ColourAt(m)) && grid.ForcesOwnColour(neighbour))
            return 1 - grid.ColourAt(m);
    }
    return -1;
}

// Two confirmed singles side by side in exchanged colours.
bool ModuleWalk::PlaceConfirmedBars(int m, int wanted) {
    if (!grid.HasFlag(m, EUF_LEVEL_CONFIRMED)) return false;
    for (int neighbour : {m + 1, m - 1}) {
        if (!grid.HasFlag(neighbour, EUF_LEVEL_CONFIRMED) || !grid.IsSeededAs(neighbour, wanted)) continue;
        const int bar = grid.IsOfColour(m, 1) ? m : neighbour;
        if (!BarRunFits(grid, bar)) return false;
        PlaceBarRun(grid, bar);
        return true;
    }
    return false;
}

bool ModuleWalk::PlaceInferredBars(int m) {
    if (!grid.HasFlag(m, EUF_INFERRED)) return false;
    for (int neighbour : {m - 1, m + 1}) {
        if (!grid.IsOfColour(neighbour, 1) || !grid.HasFlag(neighbour, EUF_LEVEL_CONFIRMED) ||
            !BarRunFits(grid, neighbour))
            continue;
        PlaceBarRun(grid, neighbour);
        return true;
    }
    return false;
}

bool ModuleWalk::PlaceLoneSpace(int m, int wanted) {
    if (!grid.HasFlag(m, EUF_SEEDED) || !grid.IsOfColour(m, 0)) return false;
    for (int neighbour : {m - 1, m + 1}) {
        if (grid.HasFlag(neighbour, EUF_SEEDED) && grid.IsOfColour(neighbour, 1)) return false;
    }
    const int confirmed = grid.modules[m].flags & EUF_LEVEL_CONFIRMED;
    grid.Decide(m, wanted, grid.modules[m].flags | EUF_RUN_PLACED | EUF_LEVEL_CONFIRMED);
    for (int neighbour : {m - 1, m + 1}) {
        if (grid.Has(neighbour)) grid.Decide(neighbour, 1 - wanted, EUF_INFERRED | confirmed);
    }
    for (int second : {m - 2, m + 2}) {
        if (confirmed != 0 && grid.Has(second)) grid.Decide(second, wanted, EUF_INFERRED);
    }
    return true;
}

bool ModuleWalk::GiveToConfirmedNeighbour(int m) {
    if (grid.HasFlag(m, EUF_SEEDED) || !grid.HasFlag(m, EUF_INFERRED)) return false;
    for (int neighbour : {m - 1, m + 1}) {
        if (!grid.HasFlag(neighbour, EUF_LEVEL_CONFIRMED) || !grid.IsSeeded(neighbour) ||
            FindAlternativeModule(grid, neighbour) != m)
            continue;
        RelocateModule(grid, neighbour, m);
        visited[neighbour] = true;
        return true;
    }
    return false;
}

bool ModuleWalk::MoveSeedAway(int m, int wanted) {
    if (!grid.IsSeeded(m)) return false;
    const int other = FindAlternativeModule(grid, m);
    if (other < 0 || !grid.IsOfColour(other, grid.ColourAt(m)) || grid.IsSeeded(other)) return false;
    MoveModuleAssignment(grid, m, other);
    grid.Decide(m, wanted, EUF_PRESET);
    return true;
}

void ModuleWalk::CorrectColour(int m, int wanted) {
    constexpr float kNearBarLevel = 10;
    if (PlaceConfirmedBars(m, wanted)) return;
    if (grid.IsUndecided(m) || grid.HasFlag(m, EUF_EXTENDED | EUF_PRESET | EUF_PROVISIONAL | EUF_GAP_FILLED)) {
        Place(grid, m, wanted);
        return;
    }
    if (grid.HasFlag(m, EUF_SEEDED) && grid.IsOfColour(m, 1) &&
        grid.SeedValue(m) < grid.levels.wide.bar + kNearBarLevel && BarRunFits(grid, m)) {
        PlaceBarRun(grid, m);
        return;
    }
    if (PlaceInferredBars(m) || PlaceLoneSpace(m, wanted) || GiveToConfirmedNeighbour(m)) return;
    MoveSeedAway(m, wanted);
}

// Moves the decision on, and those behind it that reach into the module left free.
void ModuleWalk::ShiftSeeds(int from, int to) {
    const int behind = from - (to - from);
    RelocateModule(grid, from, to);
    for (int m = behind, step = to - from; grid.HasFlag(m, EUF_LEVEL_CONFIRMED) && grid.IsSeeded(m); m -= step) {
        if (FindAlternativeModule(grid, m) != m + step) break;
        RelocateModule(grid, m, m + step);
    }
}

// A confirmed bar and a confirmed space are single modules: nothing can lie between them.
void ModuleWalk::JoinSeparatedPairs() {
    for (int m = 0; m + 2 < grid.Size(); ++m) {
        const int second = m + 2;
        if (grid.IsGuard(m) || !grid.HasFlag(m, EUF_LEVEL_CONFIRMED) || !grid.HasFlag(second, EUF_LEVEL_CONFIRMED) ||
            grid.ColourAt(m) == grid.ColourAt(second) || grid.IsSeeded(m + 1))
            continue;
        const auto isRefused = [&](int module) {
            return MatchesExpectedColour(module, grid.ColourAt(module), grid.layout) == 0;
        };
        const auto offLevel = [&](int module) {
            return std::abs(grid.CentreValue(module) - grid.levels.mean.Of(grid.ColourAt(module)));
        };
        const bool movesFirst = grid.IsGuard(second) ||
                                (isRefused(m) != isRefused(second) ? isRefused(m) : offLevel(m) >= offLevel(second));
        ShiftSeeds(movesFirst ? m : second, m + 1);
    }
}

// The seed whose width is to be tested for the run; -1 = none.
int ModuleWalk::SeedToCheck(int first, int last) const {
    constexpr float kClearlySingle = 10, kSharpRatio = 0.8f;
    const int colour = grid.ColourAt(first);
    int seed = -1;
    for (int m = first; m <= last; ++m) {
        if (grid.IsSeeded(m)) seed = m;
    }
    if (seed < 0) {
        if (last != first + 1) return -1;
        const float values[2] = {grid.CentreValue(first), grid.CentreValue(last)};
        return (colour == 1 ? values[1] > values[0] : values[1] < values[0]) ? last : first;
    }
    if (first == last && grid.HasFlag(seed, EUF_LEVEL_CONFIRMED) && grid.levels.ratio.Of(colour) <= kSharpRatio) {
        const float value = grid.SeedValue(seed);
        if (colour == 1 ? value <= grid.levels.wide.bar - kClearlySingle
                        : value >= grid.levels.wide.space + kClearlySingle)
            return -1;
    }
    return seed;
}

void ModuleWalk::CheckRunWidths() {
    for (int m = 0; m < grid.Size();) {
        const int last = EndOfEqualRun(grid, m, 1);
        const int seed = grid.IsUndecided(m) ? -1 : SeedToCheck(m, last);
        if (seed >= 0) {
            const WidthVerdict verdict = TestModuleWidth(grid, seed);
            if (verdict.isWide) Widen(seed);
            if (verdict.isNarrow && HasEqualNeighbour(seed)) Narrow(seed);
        }
        m = last + 1;
    }
}

// Undecides the neighbour when its colour was only derived from the run's present width.
bool ModuleWalk::ReleaseNeighbour(int s, int step) {
    const int n = s + step;
    if (!grid.Has(n) || grid.IsUndecided(n) || grid.ForcesOwnColour(n)) return false;
    if (grid.HasOnlyFlag(n, EUF_GAP_FILLED)) {
        for (int m = n; grid.HasOnlyFlag(m, EUF_GAP_FILLED); m += step) grid.Undecide(m);
        return true;
    }
    const int flags = grid.modules[n].flags;
    const bool isWeak = flags == EUF_EXTENDED || flags == EUF_PRESET || flags == EUF_PROVISIONAL || flags == EUF_GROWN;
    if (!isWeak && !(flags == EUF_INFERRED && !grid.HasFlag(n + step, EUF_LEVEL_CONFIRMED))) return false;
    grid.Undecide(n);
    return true;
}

// A single neighbour whose element reaches further out than its module moves there.
bool ModuleWalk::PushNeighbourOutward(int s) {
    for (int step : {-1, 1}) {
        const int n = s + step;
        if (!grid.IsSeeded(n) || !grid.HasFlag(n, EUF_LEVEL_CONFIRMED) || grid.ForcesOwnColour(n)) continue;
        const auto near = FindOverlappingModules(grid, grid.modules[n].elemStart, grid.modules[n].elemEnd);
        const ModuleOverlap* other = nullptr;
        float ownOverlap = -1;
        for (size_t i = 0; i < near.size(); ++i) {
            if (near[i].module == n) ownOverlap = float(near[i].overlap);
            if (i < 2 && near[i].module != n && other == nullptr) other = &near[i];
        }
        if (other == nullptr || other->module != n + step || other->overlap <= 0.5f * ownOverlap ||
            MatchesExpectedColour(other->module, grid.ColourAt(n), grid.layout) == 0)
            continue;
        RelocateModule(grid, n, other->module);
        return true;
    }
    return false;
}

void ModuleWalk::Widen(int s) {
    bool hasRoom = HasEqualNeighbour(s);
    if (!hasRoom) {
        for (int step : {-1, 1}) hasRoom = ReleaseNeighbour(s, step) || hasRoom;
    }
    if (hasRoom) {
        grid.modules[s].flags &= ~EUF_LEVEL_CONFIRMED;
        ExtendModuleToUndecidedNeighbour(grid, s, true);
    } else if (!PushNeighbourOutward(s)) {
        SlideSeedsOutward(grid, s, s);
    }
}

// Whether the neighbour may take the other colour.
bool ModuleWalk::IsOpenSide(int s, int step) const {
    const int n = s + step, colour = grid.ColourAt(s);
    if (!grid.IsOfColour(n, colour)) return true;
    if (grid.HasFlag(n, EUF_SEEDED) || grid.ForcesOwnColour(n)) return false;
    if (grid.ForcesOwnColour(s)) return true;
    int m = n + step;
    while (grid.IsOfColour(m, 1 - colour) && !grid.HasFlag(m, EUF_SEEDED)) m += step;
    return !(grid.IsOfColour(m, 1 - colour) && grid.HasFlag(m, EUF_LEVEL_CONFIRMED));
}

bool ModuleWalk::IsMovable(int s, int alternative) const {
    const int colour = grid.ColourAt(s), step = s - alternative;
    if (grid.IsOfColour(alternative, colour)) {
        // The run behind the seed has to fill the module left free.
        bool isFilled = true;
        for (int m = s + step; grid.IsOfColour(m, 1 - colour); m += step) {
            if (grid.HasFlag(m, EUF_SEEDED) && !grid.HasFlag(m, EUF_LEVEL_CONFIRMED)) return true;
            isFilled = isFilled && grid.HasFlag(m, EUF_GAP_FILLED);
            if (grid.HasFlag(m, EUF_SEEDED)) break;
        }
        return isFilled;
    }
    if (grid.IsSeeded(alternative) || grid.ForcesOwnColour(alternative)) return false;
    const int beyond = alternative - step;
    return !(grid.IsSeeded(beyond) && grid.IsOfColour(beyond, colour));
}

void ModuleWalk::MoveSingle(int s) {
    grid.modules[s].flags |= EUF_LEVEL_CONFIRMED;
    const int moved = RelocateModule(grid, s);
    if (moved < 0) return;
    const int colour = grid.ColourAt(moved);
    for (int step : {-1, 1}) {
        int m = moved + step;
        while (grid.Has(m) && !grid.IsOfColour(m, colour) && !grid.IsSeeded(m)) m += step;
        if (grid.IsSeeded(m) && !grid.IsOfColour(m, colour)) continue;
        for (int n = moved + 2 * step; grid.HasOnlyFlag(n, EUF_GAP_FILLED); n += step) {
            grid.Undecide(n);
            hasReleased = true;
        }
    }
}

// The seed is a run of one module after all.
void ModuleWalk::Narrow(int s) {
    const int colour = grid.ColourAt(s);
    if (IsOpenSide(s, -1) && IsOpenSide(s, 1)) {
        grid.modules[s].flags |= EUF_LEVEL_CONFIRMED;
        for (int n : {s - 1, s + 1}) {
            if (!grid.Has(n)) continue;
            const int kept = grid.IsOfColour(n, 1 - colour) ? grid.modules[n].flags : 0;
            grid.Decide(n, 1 - colour, kept | EUF_INFERRED);
        }
        return;
    }
    const int alternative = grid.IsSeeded(s) ? FindAlternativeModule(grid, s) : -1;
    if (alternative > 0 && IsMovable(s, alternative)) MoveSingle(s);
}

// A digit has four elements. If it doesn't, what isn't certain is decided anew.
void ModuleWalk::CheckDigits() {
    for (int section = 0; section < EanUpcSectionCount(grid.layout.format); ++section) {
        if (!IsEanUpcDigit(section, grid.layout)) continue;
        const ModuleRange digit = EanUpcSectionModuleRange(section, grid.layout);
        int runs = 0;
        bool isComplete = true, hasMoved = false;
        for (int m = digit.first; m <= digit.last; ++m) {
            if (grid.IsUndecided(m)) isComplete = false;
            if (visited[m]) hasMoved = true;
            if (m == digit.first || grid.ColourAt(m) != grid.ColourAt(m - 1)) ++runs;
        }
        if (!isComplete || (runs == kElementsPerDigit && !hasMoved)) continue;
        for (int m = digit.first; m <= digit.last; ++m) {
            if (!grid.modules[m].keep && !grid.HasFlag(m, EUF_SEEDED | EUF_INFERRED)) grid.Undecide(m);
        }
    }
}

bool HaveChanged(const std::vector<EanUpcModule>& before, const std::vector<EanUpcModule>& after) {
    return !std::equal(before.begin(), before.end(), after.begin(), [](const EanUpcModule& a, const EanUpcModule& b) {
        return a.colour == b.colour && a.flags == b.flags && a.position == b.position;
    });
}

bool ModuleWalk::Run(bool checksWidths) {
    const std::vector<EanUpcModule> before = grid.modules;
    for (int m = 0; m < grid.Size(); ++m) {
        if (grid.IsGuard(m)) continue;
        const int wanted = WantedColour(m);
        if (wanted != -1) CorrectColour(m, wanted);
    }
    JoinSeparatedPairs();
    if (checksWidths) CheckRunWidths();
    if (hasReleased) FillGapsBetweenSeeds(grid);
    CheckDigits();
    return HaveChanged(before, grid.modules);
}

}  // namespace

void RefineModules(EanUpcGrid& grid) {
    constexpr int kPasses = 3;
    for (int pass = 0; pass < kPasses; ++pass) {
        const bool checksWidths = pass + 1 < kPasses;
        if (!ModuleWalk(grid).Run(checksWidths)) {
            if (!RefineRunWidths(grid)) return;
            continue;
        }
        for (int m = 0; m < grid.Size(); ++m) {
            if (!grid.IsGuard(m) && grid.HasOnlyFlag(m, EUF_PROVISIONAL)) grid.Undecide(m);
        }
        RefineSectionsPass(grid);
    }
}

}  // namespace orvane::lvx
