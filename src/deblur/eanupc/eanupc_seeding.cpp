/*
 * Places the extrema of the profile on the modules of a hypothesis and tells whether the result is
 * consistent. SeedModules hands them to a Seeder in order of rank, so an earlier extremum holds
 * its module and a later one has to contest it. The grey levels of narrow and wide runs are then
 * measured from the seeded grid, and the final checks compare single seeds with these levels. A
 * rejected hypothesis leaves the grid as far as it was filled; nothing is rolled back.
 */
#include "deblur/eanupc/eanupc_seeding.h"

#include <algorithm>
#include <cmath>

#include "deblur/eanupc/eanupc_modules.h"

namespace orvane::lvx {

namespace {

// Peaks and valleys take turns, starting with a peak: extremum 4 gives 1, a bar, and extremum 5
// gives 0, a space. Bars are the high values of the profile.
int ColourOfExtremum(int k) { return 1 - k % 2; }

// Serves one hypothesis. The conflicts add up over the calls of Seed, so HasRealConflict has its
// full answer only after the last one.
class Seeder {
public:
    explicit Seeder(EanUpcGrid& grid) : grid(grid) {}

    void Seed(int k);
    bool HasRealConflict() const;

private:
    std::vector<ModuleOverlap> Candidates(int k) const;
    int ChooseModule(const std::vector<ModuleOverlap>& candidates, int colour) const;
    float MeanValue(int module) const;
    int ResolveContest(int k, const std::vector<ModuleOverlap>& candidates, int module);
    bool YieldSeed(int contested, const std::vector<ModuleOverlap>& options, int module, bool isConflict);
    void Assign(int k, int module);

    EanUpcGrid& grid;
    std::vector<int> conflicts;  // extrema that lost a contest with one of the other colour
};

// Relies on the list being ordered by overlap, largest first. Modules with less than 60 percent of
// the best overlap are cut from the end: beside 10, an overlap of 7 stays and 5 goes.
std::vector<ModuleOverlap> Seeder::Candidates(int k) const {
    auto candidates = FindModulesNear(grid, grid.extrema[k].extremumIndex, grid.moduleWidth);
    while (!candidates.empty() && candidates.back().overlap < 0.6f * candidates.front().overlap) candidates.pop_back();
    return candidates;
}

// The range is cut to the profile. A module that lies wholly outside has the mean 0.
float Seeder::MeanValue(int module) const {
    const int first = std::max(0, grid.modules[module].startPixel);
    const int last = std::min(grid.profileCount - 1, grid.modules[module].endPixel);
    double sum = 0;
    for (int i = first; i <= last; ++i) sum += grid.profile[i];
    return last < first ? 0 : float(sum / (last - first + 1));
}

// Needs at least one candidate. The layout decides first, as far as it tells the best two apart,
// and then the grey level: the brightest module for a bar, the darkest for a space.
int Seeder::ChooseModule(const std::vector<ModuleOverlap>& candidates, int colour) const {
    constexpr float kClearDifference = 10;
    const int first = candidates[0].module;
    if (candidates.size() == 1) return first;

    const int second = candidates[1].module;
    const int fitsFirst = MatchesExpectedColour(first, colour, grid.layout);
    const int fitsSecond = MatchesExpectedColour(second, colour, grid.layout);
    if (fitsFirst == 1 && fitsSecond == 0) return first;
    if (candidates[0].overlap == candidates[1].overlap) {
        if (fitsFirst == 1) return first;
        if (fitsSecond == 1) return second;
    }

    int best = first;
    float lowest = MeanValue(first), highest = lowest, bestMean = lowest;
    for (size_t i = 1; i < candidates.size(); ++i) {
        const float mean = MeanValue(candidates[i].module);
        lowest = std::min(lowest, mean);
        highest = std::max(highest, mean);
        // A tie keeps the earlier candidate, which has the larger overlap.
        if (colour == 1 ? mean <= bestMean : mean >= bestMean) continue;
        best = candidates[i].module;
        bestMean = mean;
    }
    // Small differences don't outweigh the overlap. For a bar, means of 120 and 126 keep the first
    // module, while 120 and 135 give the second.
    return highest - lowest >= kClearDifference ? best : first;
}

// The pointer leads into the list that was passed in, so it holds only as long as that list lives
// unchanged.
const ModuleOverlap* FindModule(const std::vector<ModuleOverlap>& list, int module) {
    const auto found =
        std::find_if(list.begin(), list.end(), [&](const ModuleOverlap& entry) { return entry.module == module; });
    return found == list.end() ? nullptr : &*found;
}

// The other one of the first two options; -1 when there is none, or when `module` isn't one of the two.
int OtherOption(const std::vector<ModuleOverlap>& options, int module) {
    if (options.size() < 2) return -1;
    if (options[0].module == module) return options[1].module;
    return options[1].module == module ? options[0].module : -1;
}

// The seed of the contested module gives way. False: it can't.
bool Seeder::YieldSeed(int contested, const std::vector<ModuleOverlap>& options, int module, bool isConflict) {
    const int other = OtherOption(options, contested);
    if (other < 0) return false;
    // Read before the seed is cleared or moved, since the conflict list and the new colour need it
    // afterwards.
    const int owner = grid.modules[contested].recordIndex;
    // Happens only in a contest between neighbours: the old seed could only move to the very
    // module that the new one wants, so it is given up.
    if (other == module) {
        ClearSeed(grid, contested);
        if (isConflict) conflicts.push_back(owner);
        return true;
    }
    if (grid.IsSeeded(other)) return false;

    grid.modules[other].elemStart = grid.modules[contested].elemStart;
    grid.modules[other].elemEnd = grid.modules[contested].elemEnd;
    MoveSeed(grid, contested, other);
    // At its new place the seed takes the colour of the layout, if there is one, and that of its
    // extremum otherwise.
    const int forced = grid.ForcedColour(other);
    grid.modules[other].colour = forced != -1 ? forced : ColourOfExtremum(owner);
    return true;
}

// Two extrema want one module, or two neighbouring modules that the layout gives different colours. Returns the module
// for the new extremum, -1 = it is dropped.
int Seeder::ResolveContest(int k, const std::vector<ModuleOverlap>& candidates, int module) {
    const int colour = ColourOfExtremum(k);
    int contested = module, contestedColour = grid.ColourAt(module);
    if (!grid.IsSeeded(module)) {
        const int forced = grid.ForcedColour(module);
        const int wanted = forced != -1 ? forced : colour;
        contested = -1;
        for (int neighbour : {module + 1, module - 1}) {
            if (grid.IsSeeded(neighbour) && grid.ColourAt(neighbour) == wanted) contested = neighbour;
        }
        // The module is free and no seed beside it stands in the way.
        if (contested < 0) return module;
        contestedColour = 1 - wanted;
    }

    // In a contest for the same module the new extremum is left out if neither wins. In one
    // between neighbours it can still have its own module, which is free.
    const int undecided = contested == module ? -1 : module;  // when neither side wins
    const bool isConflict = colour != contestedColour;
    // Only a dropped extremum that differs in colour is noted. Losing to one of the same colour
    // contradicts nothing.
    const auto dropped = [&](int result) {
        if (result < 0 && isConflict) conflicts.push_back(k);
        return result;
    };

    const int owner = grid.modules[contested].recordIndex;
    if (owner < 0) return dropped(undecided);
    // This list isn't cut at 60 percent as in Candidates, so the owner can give way to a module
    // that would have been no candidate for it at first.
    const auto ownerOptions = FindModulesNear(grid, grid.extrema[owner].extremumIndex, grid.moduleWidth);
    const ModuleOverlap* ownerOverlap = FindModule(ownerOptions, contested);
    if (ownerOverlap == nullptr || ownerOverlap->overlap <= 0) return dropped(undecided);

    // The layout has to want the colour here. A module where either colour is possible doesn't
    // count as a free alternative.
    const auto isFreeFor = [&](int option, int wanted) {
        return option >= 0 && !grid.IsSeeded(option) && MatchesExpectedColour(option, wanted, grid.layout) == 1;
    };
    int alternative = -1;
    for (const ModuleOverlap& candidate : candidates) {
        if (alternative < 0 && candidate.module != module) alternative = candidate.module;
    }
    const bool canMove = isFreeFor(alternative, colour);
    const bool ownerCanMove = isFreeFor(OtherOption(ownerOptions, contested), ColourOfExtremum(owner));
    if (canMove && !ownerCanMove) return alternative;

    // Reached when both or neither could move, so the overlap decides. With 8 for the owner and 5
    // for the new extremum the new one gives way, equal overlaps settle nothing, and with 5
    // against 8 the old seed is asked to yield below.
    if (canMove == ownerCanMove && ColourOfExtremum(owner) == contestedColour) {
        // The module was chosen from the candidates, so it is found. A caller that passes another
        // one would break this.
        const int overlap = FindModule(candidates, module)->overlap;
        if (ownerOverlap->overlap > overlap) return dropped(alternative >= 0 ? alternative : undecided);
        if (ownerOverlap->overlap == overlap) return dropped(undecided);
    }
    return YieldSeed(contested, ownerOptions, module, isConflict) ? module : dropped(undecided);
}

void Seeder::Assign(int k, int module) {
    // A guard takes the new seed in place of an old one; a digit keeps what it has.
    if (grid.IsSeeded(module) && !grid.IsGuard(module)) return;
    const int forced = grid.ForcedColour(module);
    // The colour of the layout overrides that of the extremum, so a peak can end up in a space.
    // The checks after seeding look for such seeds.
    grid.Decide(module, forced != -1 ? forced : ColourOfExtremum(k), EUF_SEEDED);

    EanUpcModule& target = grid.modules[module];
    target.position = grid.extrema[k].extremumIndex;
    target.recordIndex = k;
    target.elemStart = target.elemEnd = -1;
    // Cleared first, because a guard module may still carry the element of its former seed. If no
    // element covers the position, -1 stays.
    grid.elementOfModule[module] = -1;
    for (size_t e = 0; e < grid.refinedElements.size(); ++e) {
        const OneDDeblurElement& element = grid.refinedElements[e];
        if (target.position < element.start || target.position > element.end) continue;
        target.elemStart = element.start;
        target.elemEnd = element.end;
        grid.elementOfModule[module] = int(e);
        break;
    }
}

void Seeder::Seed(int k) {
    const auto candidates = Candidates(k);
    if (candidates.empty()) return;
    // The result may be a module that already has a seed. Assign then turns it down, except in a
    // guard.
    const int module = ResolveContest(k, candidates, ChooseModule(candidates, ColourOfExtremum(k)));
    if (module >= 0) Assign(k, module);
}

// An extremum that stands out clearly can't be left out.
bool Seeder::HasRealConflict() const {
    for (int k : conflicts) {
        // The first and last extremum have one neighbour, which then sets both values. Differences
        // of 45 and 20 make a real conflict, 60 and 15 or 40 and 30 don't.
        float least = 255, most = 0;
        for (int neighbour : {k - 1, k + 1}) {
            if (neighbour < 0 || neighbour >= int(grid.extrema.size())) continue;
            const float difference = std::abs(grid.ValueAt(grid.extrema[k].extremumIndex) -
                                              grid.ValueAt(grid.extrema[neighbour].extremumIndex));
            least = std::min(least, difference);
            most = std::max(most, difference);
        }
        if (most > 40 && least >= 20) return true;
    }
    return false;
}

// In a guard any decided module counts. Elsewhere both neighbours have to be decided in the other
// colour, so a run next to an undecided module isn't taken for a single one.
bool IsSingle(const EanUpcGrid& grid, int m) {
    if (grid.IsUndecided(m)) return false;
    return grid.IsGuard(m) ||
           (grid.IsOfColour(m - 1, 1 - grid.ColourAt(m)) && grid.IsOfColour(m + 1, 1 - grid.ColourAt(m)));
}

void CollectSingles(const EanUpcGrid& grid, EanUpcSamples& samples) {
    for (int m = 0; m < grid.Size(); ++m) {
        if (!IsSingle(grid, m)) continue;
        float value = 0;
        if (grid.IsSeeded(m)) {
            value = grid.SeedValue(m);
        } else if (grid.IsInsideProfile(grid.CentrePixel(m))) {
            value = grid.CentreValue(m);
        }
        // Zero stands for a module without a usable value and would pull the median down.
        if (value > 0) samples.SinglesOf(grid.ColourAt(m)).push_back({m, value});
    }
}

// Of a sorted list.
float SpreadOf(const std::vector<IndexedValue>& sorted) {
    return sorted.size() < 2 ? 0 : std::abs(sorted.back().value - sorted.front().value);
}

// Besides a neighbour of the same colour, an undecided one counts if its grey is clearly out of
// the range of the other colour. This uses spaceUpper and barLower, which have to be set before.
bool IsWide(const EanUpcGrid& grid, int m) {
    const int colour = grid.ColourAt(m);
    for (int neighbour : {m - 1, m + 1}) {
        if (!grid.Has(neighbour)) continue;
        if (grid.ColourAt(neighbour) == colour) return true;
        if (!grid.IsUndecided(neighbour)) continue;
        const float value = grid.CentreValue(neighbour);
        if (colour == 1 ? value > grid.levels.spaceUpper : value < grid.levels.barLower) return true;
    }
    return false;
}

// Compares the second module from each edge with the mean of the two around it. Values of 200, 80
// and 190 give 195 against 80, a contrast of 115, which passes. Both ends have to reach 100, and a
// module without a value counts as 0.
bool HasSharpGuards(const EanUpcGrid& grid) {
    constexpr float kSharpContrast = 100;
    const auto valueOf = [&](int m) {
        if (grid.IsSeeded(m)) return grid.SeedValue(m);
        return grid.IsInsideProfile(grid.CentrePixel(m)) ? grid.CentreValue(m) : 0.0f;
    };
    const auto contrast = [&](int outer, int step) {
        return std::abs((valueOf(outer) + valueOf(outer + 2 * step)) / 2 - valueOf(outer + step));
    };
    return contrast(0, 1) >= kSharpContrast && contrast(grid.Size() - 1, -1) >= kSharpContrast;
}

// How far runs of one module fall short of the strongest ones, as a share of what is left to the weakest.
float SingleRunRatio(float shortfall, float rest) {
    // 1 means that single runs are as strong as the strongest seed, 0 that they fall short by at
    // least the whole rest. With a bar median of 200, a highest value of 220 and a lowest of 40
    // the result is 1 - 20 / 160 = 0.875.
    if (shortfall <= 0) return 1;
    return 1 - (rest <= 0 ? 1 : std::min(shortfall / rest, 1.0f));
}

// The order matters: the medians lead to the limits, and IsWide needs the limits to pick the wide
// samples. SpreadOf needs both lists sorted by the time it is called.
void MeasureLevels(EanUpcGrid& grid, EanUpcSamples& samples) {
    constexpr float kLeastSpread = 30;
    CollectSingles(grid, samples);
    EanUpcLevels& levels = grid.levels;
    levels.barMedian = MedianOfPairValues(samples.barSingles);
    levels.spaceMedian = MedianOfPairValues(samples.spaceSingles);
    // The margin is never less than 30: a space median of 60 with a spread of 12 gives an upper
    // limit of 90.
    levels.spaceUpper = levels.spaceMedian + std::max(kLeastSpread, SpreadOf(samples.barSingles));
    levels.barLower = levels.barMedian - std::max(kLeastSpread, SpreadOf(samples.spaceSingles));

    float lowest = 255, highest = 0;
    for (int m = 0; m < grid.Size(); ++m) {
        if (!grid.IsSeeded(m)) continue;
        const float value = grid.SeedValue(m);
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
        if (IsWide(grid, m)) samples.WidesOf(grid.ColourAt(m)).push_back({m, value});
    }
    levels.ratio.bar = SingleRunRatio(highest - levels.barMedian, levels.barMedian - lowest);
    levels.ratio.space = SingleRunRatio(levels.spaceMedian - lowest, highest - levels.spaceMedian);
    // Lies above the median by 60 percent of the way to the highest seed: 212 for a median of 200
    // and a highest value of 220.
    levels.barOverflow = levels.barMedian + 0.6f * (highest - levels.barMedian);
    grid.sharpGuards = HasSharpGuards(grid);
}

// In sharp print each bar of the guards has its own peak, thus their spaces are known to the module.
bool FitsSharpPrint(const EanUpcHypothesis& hypothesis) {
    // The space of a guard is its second module, between 1 and 2 in module units, so a low has to
    // lie well inside it. The end is measured backwards: with 95 modules in all, an endModule of
    // 93.5 gives 1.5 and fits. Where no low was found there is nothing to check.
    const auto fits = [](float module, int isLow) { return isLow == 0 || (module > 1.1f && module < 1.9f); };
    return hypothesis.midIsHigh != 1 && fits(hypothesis.startModule, hypothesis.startIsLow) &&
           fits(ModuleCountOfFormat(hypothesis.format) - hypothesis.endModule, hypothesis.endIsLow);
}

bool HasBarInMiddleGuardSpace(const EanUpcGrid& grid) {
    const ModuleRange guard = EanUpcSectionModuleRange(EanUpcMiddleGuardSection(grid.layout.format), grid.layout);
    for (int m = guard.first; m <= guard.last; ++m) {
        // The seed came from a peak although the layout has a space there. A moderate peak is let
        // through, and only one above barOverflow counts against the hypothesis.
        if (grid.IsSeeded(m) && grid.ForcedColour(m) == 0 && grid.IsSeededAs(m, 1) &&
            grid.SeedValue(m) > grid.levels.barOverflow)
            return true;
    }
    return false;
}

// A peak taken for a space, or a valley taken for a bar, as strong as those of their own kind.
bool HasContradictingSeed(const EanUpcGrid& grid) {
    constexpr float kClearlyBeyond = 40;
    for (int m = 0; m < grid.Size(); ++m) {
        const int colour = grid.ColourAt(m);
        // Once single runs reach half of the scale or more, the levels of that colour aren't used
        // for this test.
        if (!grid.IsSeeded(m) || colour == -1 || grid.IsSeededAs(m, colour) || grid.levels.ratio.Of(colour) >= 0.5f)
            continue;
        // With a bar median of 150, a peak of 195 in a space is 45 beyond it, more than 40, and
        // the hypothesis fails.
        const float beyond =
            colour == 0 ? grid.SeedValue(m) - grid.levels.barMedian : grid.levels.spaceMedian - grid.SeedValue(m);
        if (beyond > kClearlyBeyond) return true;
    }
    return false;
}

}  // namespace

bool SeedModules(EanUpcGrid& grid, const EanUpcHypothesis& hypothesis, const std::vector<int>& ranking,
                 EanUpcSamples& samples) {
    Seeder seeder(grid);
    for (int k : ranking) {
        // Marked extrema and those of low contrast aren't seeded, and so they can't cause a
        // conflict either.
        if (grid.extremumMark[k] == 0 && grid.extrema[k].contrastOk) seeder.Seed(k);
    }
    // Tested before the levels are measured, so samples are still untouched after this return.
    if (seeder.HasRealConflict()) return false;

    MeasureLevels(grid, samples);
    // Taken from the measured ratio, not from grid.sharpGuards, which looks only at the contrast
    // in the outer guards. In sharp print the lows of the guards are tested, otherwise the peaks
    // in the middle guard.
    const bool isSharp = grid.levels.ratio.bar > 0.5f;
    if (isSharp ? !FitsSharpPrint(hypothesis) : HasBarInMiddleGuardSpace(grid)) return false;
    return !HasContradictingSeed(grid);
}

}  // namespace orvane::lvx
