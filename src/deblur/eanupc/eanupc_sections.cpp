/*
 * Gives colours to the modules that seeding left undecided, and then has the widths of the runs
 * corrected. RefineSectionsPass goes from strong evidence to weak, and each step touches only what
 * is still undecided, so their order settles which evidence wins. The flag set with each decision
 * records its origin, and the width correction reads it to tell which modules a run may lose.
 * DigitRunCountAllows and ExtendModuleToUndecidedNeighbour serve the growing of runs here and can
 * be called from outside as well.
 */
#include "deblur/eanupc/eanupc_sections.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "deblur/eanupc/eanupc_gaps.h"
#include "deblur/eanupc/eanupc_modules.h"
#include "deblur/eanupc/eanupc_rebuild.h"
#include "deblur/eanupc/eanupc_run_widths.h"

namespace orvane::lvx {

namespace {

constexpr int kElementsPerDigit = 4;
// No bar or space of an EAN or UPC symbol is wider than four modules.
constexpr int kMaxRunModules = 4;

// Seeds on both sides of the module that come from neighbouring elements leave no room for another run.
bool LiesBetweenNeighbourElements(const EanUpcGrid& grid, int module) {
    // The search runs outward to the nearest seed on each side. If one side has none, the answer
    // is false.
    int before = module - 1, after = module + 1;
    while (grid.Has(before) && !grid.IsSeeded(before)) --before;
    while (grid.Has(after) && !grid.IsSeeded(after)) ++after;
    return grid.Has(before) && grid.Has(after) &&
           std::abs(grid.elementOfModule[after] - grid.elementOfModule[before]) == 1;
}

// Wide bars stand out from those of one module, unless the print is sharp.
void ReviseSharpness(EanUpcGrid& grid) {
    constexpr float kClearStep = 25;
    if (grid.sharpGuards) return;
    std::vector<IndexedValue> singles, others;
    for (int m = 0; m < grid.Size(); ++m) {
        if (!grid.IsSeeded(m) || !grid.IsOfColour(m, 1)) continue;
        (grid.HasFlag(m, EUF_LEVEL_CONFIRMED) ? singles : others).push_back({m, grid.SeedValue(m)});
    }
    // Without both kinds there is nothing to compare, and the flag stays as it is. With medians of
    // 195 and 180 the step is 15, below 25, and the print counts as sharp. The flag is only ever
    // set here, not cleared.
    if (singles.empty() || others.empty()) return;
    if (MedianOfPairValues(others) - MedianOfPairValues(singles) < kClearStep) grid.sharpGuards = true;
}

bool SettleBetweenEqualNeighbours(EanUpcGrid& grid) {
    bool hasChanged = false;
    for (int m = 1; m + 1 < grid.Size(); ++m) {
        const int around = grid.ColourAt(m - 1);
        if (!grid.IsUndecided(m) || around == -1 || grid.ColourAt(m + 1) != around) continue;
        // Only 0 rules a colour out. Both 1 and -1 leave it possible.
        const bool canBeBar = DigitRunCountAllows(grid, m, 1) != 0, canBeSpace = DigitRunCountAllows(grid, m, 0) != 0;
        int colour = -1;
        if (canBeBar != canBeSpace) {
            colour = canBeBar ? 1 : 0;
        } else if (LiesBetweenNeighbourElements(grid, m) ||
                   (around == 0 ? grid.CentreValue(m) > grid.levels.wide.bar
                                : grid.CentreValue(m) < grid.levels.wide.space)) {
            colour = around;
        }
        if (colour == -1) continue;
        // The decision counts at once for the modules further right in the same sweep.
        grid.Decide(m, colour, EUF_EXTENDED);
        hasChanged = true;
    }
    return hasChanged;
}

// Seeds whose run may be wider than one module take undecided neighbours, the clearest first.
void GrowSeededRuns(EanUpcGrid& grid) {
    constexpr int kMostRounds = 3;
    std::vector<IndexedValue> open;
    for (int m = 0; m < grid.Size(); ++m) {
        // A level-confirmed seed is taken for a run of one module and doesn't grow.
        if (grid.IsUndecided(m) || !grid.HasFlag(m, EUF_SEEDED) || grid.HasFlag(m, EUF_LEVEL_CONFIRMED)) continue;
        open.push_back({m, std::abs(grid.SeedValue(m) - grid.levels.wide.Of(grid.ColourAt(m)))});
    }
    std::stable_sort(open.begin(), open.end(),
                     [](const IndexedValue& a, const IndexedValue& b) { return a.value > b.value; });
    // Each decision narrows what the digit still allows, so a module that was open in one round
    // can be settled in the next. The rounds end early once nothing changes.
    for (int round = 0; round < kMostRounds; ++round) {
        bool hasChanged = false;
        for (const IndexedValue& entry : open) {
            const WidthVerdict verdict = ClassifyModuleWidthByLevel(grid, entry.index, {1, 2, false});
            // A narrow verdict stops the growth, a wide one lets it go against the grey levels,
            // and without a verdict the run grows only where these agree.
            if (!verdict.isNarrow && ExtendModuleToUndecidedNeighbour(grid, entry.index, verdict.isWide))
                hasChanged = true;
        }
        if (SettleBetweenEqualNeighbours(grid)) hasChanged = true;
        if (!hasChanged) return;
    }
}

void BridgeNeighbourElements(EanUpcGrid& grid) {
    for (int m = 1; m + 1 < grid.Size(); ++m) {
        if (!grid.IsUndecided(m) || !LiesBetweenNeighbourElements(grid, m)) continue;
        // The layout comes before the grey level. If neither gives a colour, the module is left to
        // the later steps.
        int colour = grid.ForcedColour(m);
        if (colour == -1) colour = ClassifyGreyLevel(grid.CentreValue(m), grid.levels.mean);
        if (colour != -1) grid.Decide(m, colour, EUF_PRESET);
    }
}

// Whether the module can have the colour without making a run of more than four modules.
bool KeepsRunLimit(const EanUpcGrid& grid, int module, int colour) {
    // Starts with the module itself. Three modules of the colour on the left and one on the right
    // make five, which is too many.
    int length = 1;
    for (int step : {-1, 1}) {
        for (int m = module + step; grid.IsOfColour(m, colour); m += step) ++length;
    }
    return length <= kMaxRunModules;
}

// A module that can have only one colour within the limit gets it. If both or neither would do,
// grey decides, but not for the first and last module or outside the profile. Further rounds are
// needed because each decision lengthens a run and can use up the limit for modules already
// passed.
void ApplyRunLimit(EanUpcGrid& grid) {
    constexpr int kMostRounds = 3;
    for (int round = 0; round < kMostRounds; ++round) {
        bool hasChanged = false;
        for (int m = 0; m < grid.Size(); ++m) {
            if (!grid.IsUndecided(m)) continue;
            const bool canBeBar = KeepsRunLimit(grid, m, 1), canBeSpace = KeepsRunLimit(grid, m, 0);
            int colour = -1;
            if (canBeBar != canBeSpace) {
                colour = canBeBar ? 1 : 0;
            } else if (m > 0 && m + 1 < grid.Size() && grid.IsInsideProfile(grid.CentrePixel(m))) {
                colour = ClassifyGreyLevel(grid.CentreValue(m), grid.levels.mean);
            }
            if (colour == -1) continue;
            grid.Decide(m, colour, EUF_PRESET);
            hasChanged = true;
        }
        if (!hasChanged) return;
    }
}

int ColourOfSeedNearestInGrey(const EanUpcGrid& grid, int module) {
    const float value = grid.CentreValue(module);
    float least = 255;
    int colour = -1;
    const auto compare = [&](int m) {
        // The comparison is strict, so of equally near seeds the first one visited wins: left
        // before right, and the closest first on each side.
        if (!grid.HasFlag(m, EUF_SEEDED) || std::abs(grid.SeedValue(m) - value) >= least) return;
        least = std::abs(grid.SeedValue(m) - value);
        colour = grid.ColourAt(m);
    };
    for (int m = module - 1; m >= 0; --m) compare(m);
    for (int m = module + 1; m < grid.Size(); ++m) compare(m);
    return colour;
}

// The last resort: an overlapping neighbour, then the seed most alike in grey at whatever
// distance. The provisional flag lets the width correction take these modules away again.
void DecideTheRest(EanUpcGrid& grid) {
    for (int m = 0; m < grid.Size(); ++m) {
        if (!grid.IsUndecided(m)) continue;
        int colour = ColourFromOverlappingNeighbour(grid, m);
        if (colour == -1) colour = ColourOfSeedNearestInGrey(grid, m);
        if (colour != -1) grid.Decide(m, colour, EUF_PROVISIONAL);
    }
}

}  // namespace

int DigitRunCountAllows(const EanUpcGrid& grid, int module, int colour) {
    const int fits = MatchesExpectedColour(module, colour, grid.layout);
    // A colour that the layout wants or forbids needs no counting.
    if (fits != -1) return fits;

    const int section = EanUpcSectionOfModule(module, grid.layout);
    if (!IsEanUpcDigit(section, grid.layout)) return -1;
    const ModuleRange digit = EanUpcSectionModuleRange(section, grid.layout);
    // Bit n: the modules so far can make n elements, the last of them a space (0) or a bar (1).
    unsigned possible[2] = {0, 0};
    // Follows all colourings that agree with the decided modules at once, with the module in
    // question tried in the given colour and undecided ones in both.
    for (int m = digit.first; m <= digit.last; ++m) {
        const unsigned before[2] = {possible[0], possible[1]};
        const int known = m == module ? colour : grid.ColourAt(m);
        for (int own : {0, 1}) {
            // The first module makes one element, bit 1. After that the same colour keeps the
            // counts and a change shifts them up by one: bar, bar, space gives 2, 2, then 4, which
            // is bit 2 for two elements.
            const unsigned counts = m == digit.first ? 2u : before[own] | before[1 - own] << 1;
            possible[own] = known == -1 || known == own ? counts : 0;
        }
    }
    return ((possible[0] | possible[1]) >> kElementsPerDigit & 1) != 0 ? -1 : 0;
}

bool ExtendModuleToUndecidedNeighbour(EanUpcGrid& grid, int module, bool againstGrey) {
    const int colour = grid.ColourAt(module);
    if (colour == -1) return false;
    // A decided module whose grey speaks for the other colour may itself be wrong, so it is no
    // firm edge for growing away from it.
    const auto contradictsGrey = [&](int m) {
        const int byGrey = ClassifyGreyLevel(grid.CentreValue(m), grid.levels.mean);
        return !grid.IsUndecided(m) && byGrey != -1 && byGrey != grid.ColourAt(m);
    };
    const auto distance = [&](int m) {
        // The bonus outweighs nearly any difference in grey. At differences of 30 without it and
        // 90 with it, 30 stands against -160, and the module that the layout wants is taken.
        const float bonus = MatchesExpectedColour(m, colour, grid.layout) == 1 ? 250.0f : 0.0f;
        return std::abs(grid.CentreValue(m) - grid.SeedValue(module)) - bonus;
    };
    for (bool checksGrey : {true, false}) {
        if (!checksGrey && !againstGrey) break;
        int taken = -1;
        for (int step : {-1, 1}) {
            const int next = module + step, opposite = module - step;
            // The opposite side has to be there and of another colour or undecided. A seed that
            // has already grown to one side therefore doesn't grow to the other in a later round.
            if (!grid.IsUndecided(next) || DigitRunCountAllows(grid, next, colour) == 0 || !grid.Has(opposite) ||
                grid.IsOfColour(opposite, colour) || (checksGrey && contradictsGrey(opposite)))
                continue;
            if (taken < 0 || distance(next) < distance(taken)) taken = next;
        }
        if (taken < 0) continue;
        grid.Decide(taken, colour, EUF_EXTENDED);
        return true;
    }
    return false;
}

// Sharpness has to be revised before the growing, which relies on wide runs standing out in grey.
// The widths come last, because they are judged on runs whose ends are decided.
void RefineSectionsPass(EanUpcGrid& grid) {
    FillGapsBetweenSeeds(grid);
    ReviseSharpness(grid);
    if (!grid.sharpGuards) GrowSeededRuns(grid);
    BridgeNeighbourElements(grid);
    ApplyRunLimit(grid);
    DecideTheRest(grid);
    RefineRunWidths(grid);
}

}  // namespace orvane::lvx
