/*
 * Tells seeds that are runs of one module from wider ones, by the strength and width of their
 * peaks. LevelCheck derives the wide levels from the samples, confirms weak seeds, and joins
 * undecided modules between confirmed ones to a neighbour. Those joins can move samples from
 * singles to wides, so a second round may start from better levels. Mean levels then come from the
 * seeds, and digits with fewer than four seeds may get more from the refined elements. The steps
 * share the grid and depend on this order.
 */
#include "deblur/eanupc/eanupc_levels.h"

#include <algorithm>
#include <cmath>

#include "deblur/eanupc/eanupc_hypotheses.h"
#include "deblur/eanupc/eanupc_modules.h"

namespace orvane::lvx {

namespace {

// An EAN or UPC digit consists of two bars and two spaces, so more than four seeds can't be right.
constexpr int kElementsPerDigit = 4;

// The profile at the next extremum beside the seed; the seed's own value when there is none of the other colour.
float NeighbourValue(const EanUpcGrid& grid, int module, int step) {
    int next = module + step;
    while (grid.Has(next) && !grid.IsSeeded(next)) next += step;
    if (grid.Has(next) && grid.ColourAt(next) != grid.ColourAt(module)) return grid.SeedValue(next);
    // The next seed on this side has the same colour or doesn't exist, so the neighbour in the
    // list of extrema is used. -1 at the end of that list makes the caller leave this side out.
    const int extremum = grid.modules[module].recordIndex + step;
    if (extremum < 0 || extremum >= int(grid.extrema.size())) return -1;
    return grid.ValueAt(grid.extrema[extremum].extremumIndex);
}

// Pixels around the seed's extremum that lie beyond half of its contrast.
int MeasurePeakWidth(const EanUpcGrid& grid, int module) {
    constexpr float kUsualHalfContrast = 20;
    const bool isBar = grid.ColourAt(module) == 1;
    const float value = grid.SeedValue(module);
    // Starts as the distance to the far end of the 0 to 255 scale; the loop lowers it to the
    // smaller difference from a neighbour, so the weaker side decides.
    float contrast = isBar ? value : 255 - value;
    for (int step : {-1, 1}) {
        const float neighbour = NeighbourValue(grid, module, step);
        if (neighbour >= 0) contrast = std::min(contrast, std::abs(neighbour - value));
    }
    const float half = contrast / 2;
    // Up to 20, half the contrast is the depth; above that, the depth shrinks towards 20 as the
    // ratio nears 1. With contrast 100 and ratio 0.5 it is 50 - 15 = 35, so a bar peak of 200 is
    // measured at level 165.
    const float depth =
        half - std::max(0.0f, (half - kUsualHalfContrast) * grid.levels.ratio.Of(grid.ColourAt(module)));
    return RunLengthAround(grid.modules[module].position, isBar, isBar ? value - depth : value + depth, grid.profile,
                           grid.profileCount);
}

class LevelCheck {
public:
    LevelCheck(EanUpcGrid& grid, EanUpcSamples& samples) : grid(grid), samples(samples) {}

    void Run();

private:
    bool IsAsWeakAsSingle(int m) const;
    ColourPair PeakWidthLimits() const;
    void Confirm(int m, const ColourPair& widthLimits);
    bool MayBeWider(int m) const;
    int FindModuleAcrossBorder(int m) const;
    bool ContradictsDigitBorder(int first) const;
    bool FillSingleGaps();
    void JoinTo(int neighbour, int module);

    EanUpcGrid& grid;
    EanUpcSamples& samples;
    // By module, measured once before the first round; 0 where there was no seed then.
    std::vector<int> peakWidths;
};

// Blur takes more from a run of one module than from a wider one.
bool LevelCheck::IsAsWeakAsSingle(int m) const {
    const float value = grid.SeedValue(m);
    return grid.IsSeededAs(m, 1) ? value < grid.levels.wide.bar : value > grid.levels.wide.space;
}

// Takes the guards and the weak seeds without an equal neighbour as examples of single modules,
// and allows 1.5 times their median width. Bar widths 4, 5, 5 and 6 give a limit of 7.5. Without
// examples the limit is 0, which any measured width exceeds.
ColourPair LevelCheck::PeakWidthLimits() const {
    std::vector<IndexedValue> widths[2];
    for (int m = 0; m < grid.Size(); ++m) {
        const int colour = grid.ColourAt(m);
        if (colour == -1) continue;
        const bool isSingle = grid.IsSeeded(m) && IsAsWeakAsSingle(m) && !grid.IsOfColour(m - 1, colour) &&
                              !grid.IsOfColour(m + 1, colour);
        if (grid.IsGuard(m) || isSingle) widths[colour].push_back({m, float(peakWidths[m])});
    }
    return {1.5f * MedianOfPairValues(widths[1]), 1.5f * MedianOfPairValues(widths[0])};
}

// Looks for an undecided neighbour whose centre already lies on this colour's side of the level:
// the run may then extend into it, and calling it a single would be premature.
bool LevelCheck::MayBeWider(int m) const {
    for (int neighbour : {m - 1, m + 1}) {
        if (!grid.IsUndecided(neighbour)) continue;
        const float value = grid.CentreValue(neighbour);
        if (grid.ColourAt(m) == 1 ? value > grid.levels.barLower : value < grid.levels.spaceUpper) return true;
    }
    return false;
}

// A digit begins and ends with fixed colours, whatever the digit. True when the pair first, first + 1 lies at such a
// border and a module of it has the wrong colour.
bool LevelCheck::ContradictsDigitBorder(int first) const {
    for (int m : {first, first + 1}) {
        const int section = EanUpcSectionOfModule(m, grid.layout);
        if (!IsEanUpcDigit(section, grid.layout)) continue;
        const ModuleRange range = EanUpcSectionModuleRange(section, grid.layout);
        const int startColour = IsEanUpcLeftDigit(section, grid.layout) ? 0 : 1;
        int expected = -1;  // of `first`
        // The two modules are tested as if an edge ran between them. For a left digit in modules 3
        // to 9, the pair 3, 4 should be space and bar, so a bar in 3 or a space in 4 is a
        // contradiction. The pair 2, 3 should be bar and space.
        if (first == range.first || first == range.last - 1) expected = startColour;
        if (first == range.first - 1 || first == range.last) expected = 1 - startColour;
        if (expected == -1) continue;
        return grid.IsOfColour(first, 1 - expected) || grid.IsOfColour(first + 1, expected);
    }
    return false;
}

// The module into which the seed of `m` belongs when `m` lies on the wrong side of a digit's border; -1 = stays.
int LevelCheck::FindModuleAcrossBorder(int m) const {
    const auto near = FindModulesNear(grid, grid.modules[m].position, grid.moduleWidth);
    // The second module must hold more than half as many pixels as the first: overlaps of 5 and 3
    // pass, 5 and 2 don't. Otherwise the extremum lies clearly in one module and the seed stays.
    if (near.size() < 2 || 2 * near[1].overlap <= near[0].overlap) return -1;
    const int other = near[0].module == m ? near[1].module : near[0].module;
    if (std::abs(other - m) != 1 || grid.IsSeeded(other)) return -1;
    return ContradictsDigitBorder(std::min(m, other)) ? other : -1;
}

// Marks a seed as a run of one module, after passing it through the checks for strength, width and
// undecided neighbours. Guards skip these, since their modules are single by definition. A seed on
// the wrong side of a digit's border is moved first.
void LevelCheck::Confirm(int m, const ColourPair& widthLimits) {
    if (grid.IsGuard(m)) {
        grid.modules[m].flags |= EUF_LEVEL_CONFIRMED;
        return;
    }
    if (!grid.IsSeeded(m) || !IsAsWeakAsSingle(m)) return;
    constexpr float kSharpRatio = 0.7f;
    const int colour = grid.ColourAt(m);
    // The width counts only at ratios above 0.7; below that a broad peak is no reason to refuse.
    if (grid.levels.ratio.Of(colour) > kSharpRatio && peakWidths[m] > widthLimits.Of(colour)) return;
    if (MayBeWider(m)) return;
    const int other = FindModuleAcrossBorder(m);
    if (other >= 0) {
        // MoveSeed doesn't carry the element's edges over, so they are copied here.
        grid.modules[other].elemStart = grid.modules[m].elemStart;
        grid.modules[other].elemEnd = grid.modules[m].elemEnd;
        MoveSeed(grid, m, other);
        // The flag below has to go to the seed's new module, not to the one just cleared.
        m = other;
    }
    grid.modules[m].flags |= EUF_LEVEL_CONFIRMED;
}

// The neighbour turns out two modules wide.
void LevelCheck::JoinTo(int neighbour, int module) {
    const int colour = grid.ColourAt(neighbour);
    grid.Decide(module, colour, EUF_INFERRED);
    auto& singles = samples.SinglesOf(colour);
    const auto found = std::find_if(singles.begin(), singles.end(),
                                    [&](const IndexedValue& sample) { return sample.index == neighbour; });
    if (found == singles.end()) return;
    samples.WidesOf(colour).push_back(*found);
    singles.erase(found);
}

// An undecided module between a bar and a space joins the one that is nearer to the level of wider runs.
bool LevelCheck::FillSingleGaps() {
    bool hasFilled = false;
    for (int m = 1; m + 1 < grid.Size(); ++m) {
        if (!grid.IsUndecided(m) || !grid.HasFlag(m - 1, EUF_LEVEL_CONFIRMED) ||
            !grid.HasFlag(m + 1, EUF_LEVEL_CONFIRMED) || grid.ColourAt(m - 1) == grid.ColourAt(m + 1))
            continue;
        const auto distance = [&](int neighbour) {
            const float value = grid.IsSeeded(neighbour) ? grid.SeedValue(neighbour) : grid.CentreValue(neighbour);
            return std::abs(value - grid.levels.wide.Of(grid.ColourAt(neighbour)));
        };
        const int forced = grid.ForcedColour(m);
        // A colour forced by the layout decides first; otherwise the smaller distance does, and a
        // tie goes left. With wide levels of 180 for bars and 60 for spaces, a bar of 170
        // (distance 10) wins against a space of 90 (distance 30).
        const bool joinsLeft = forced != -1 ? grid.ColourAt(m - 1) == forced : distance(m - 1) <= distance(m + 1);
        JoinTo(joinsLeft ? m - 1 : m + 1, m);
        hasFilled = true;
    }
    return hasFilled;
}

void LevelCheck::Run() {
    peakWidths.assign(grid.Size(), 0);
    for (int m = 0; m < grid.Size(); ++m) {
        if (grid.IsSeeded(m)) peakWidths[m] = MeasurePeakWidth(grid, m);
    }
    constexpr int kRounds = 2;
    for (int round = 0; round < kRounds; ++round) {
        EanUpcLevels& levels = grid.levels;
        levels.wide = {ColourLevelFromMedians(samples.barSingles, samples.barWides, 1, levels.ratio),
                       ColourLevelFromMedians(samples.spaceSingles, samples.spaceWides, 0, levels.ratio)};
        const ColourPair widthLimits = PeakWidthLimits();
        for (int m = 0; m < grid.Size(); ++m) Confirm(m, widthLimits);
        // The last round returns before the reset below, so its confirmations and filled modules
        // stay in the grid.
        if (!FillSingleGaps() || round + 1 == kRounds) return;

        // The filled gaps have told singles from wide runs: once more, with better levels.
        for (int m = 0; m < grid.Size(); ++m) {
            // Only the grid is reset. The samples keep their new places, and that is what makes
            // the next levels differ.
            if (grid.HasFlag(m, EUF_INFERRED)) grid.Undecide(m);
            grid.modules[m].flags &= ~EUF_LEVEL_CONFIRMED;
        }
    }
}

// Sets the mean level of each colour, shifted towards the other colour by 0.3 of the spread. Bars
// of 150, 170 and 190 give 170 - 12 = 158. Unless the guards are sharp, only confirmed seeds
// count; a colour without any keeps its previous level.
void MeasureMeanLevels(EanUpcGrid& grid) {
    for (int colour : {1, 0}) {
        double sum = 0;
        float lowest = 255, highest = 0;
        int count = 0;
        for (int m = 0; m < grid.Size(); ++m) {
            if (!grid.IsSeeded(m) || grid.ColourAt(m) != colour) continue;
            if (!grid.sharpGuards && !grid.HasFlag(m, EUF_LEVEL_CONFIRMED)) continue;
            const float value = grid.SeedValue(m);
            lowest = std::min(lowest, value);
            highest = std::max(highest, value);
            sum += value;
            ++count;
        }
        if (count == 0) continue;
        const float mean = float(sum / count), margin = 0.3f * (highest - lowest);
        if (colour == 1) {
            grid.levels.mean.bar = mean - margin;
        } else {
            grid.levels.mean.space = mean + margin;
        }
    }
}

// Refined elements inside the modules of a digit that have two real edges, the clearest first.
std::vector<int> CollectClearElements(const EanUpcGrid& grid, const ModuleRange& digit) {
    const int firstPixel = grid.modules[digit.first].startPixel, lastPixel = grid.modules[digit.last].endPixel;
    const auto steps = [&](int e) {
        const double start = grid.derivative[grid.refinedElements[e].start];
        const double end = grid.derivative[grid.refinedElements[e].end];
        // The braces matter: minmax over a list returns values, whereas the form with two
        // arguments would return references to temporaries.
        return std::minmax({std::abs(start), std::abs(end)});
    };
    std::vector<int> elements;
    for (int e = 0; e < int(grid.refinedElements.size()); ++e) {
        const OneDDeblurElement& element = grid.refinedElements[e];
        // Relies on the refined elements being ordered from left to right.
        if (element.extremumIndex > lastPixel) break;
        if (element.extremumIndex <= firstPixel || element.extremumIndex == lastPixel) continue;
        // The profile has to rise at one edge and fall at the other; equal signs or a flat edge
        // don't enclose a peak.
        if (grid.derivative[element.start] * grid.derivative[element.end] >= 0) continue;
        const auto [weaker, stronger] = steps(e);
        if (weaker > 0.2 && stronger > 1) elements.push_back(e);
    }
    // Compares whole numbers of the weaker edge, so 1.9 and 1.2 tie and stay in order from left to
    // right.
    std::stable_sort(elements.begin(), elements.end(),
                     [&](int a, int b) { return int(steps(a).first) > int(steps(b).first); });
    return elements;
}

// Seeds the module nearest to the element's extremum, provided that the peak reaches the level of
// wide runs and the module is free. A seeded neighbour of the same colour rules it out, because
// both would belong to one run.
bool TrySeedFromElement(EanUpcGrid& grid, int e, const std::vector<int>& elements) {
    const OneDDeblurElement& element = grid.refinedElements[e];
    // Refined elements alternate, with bars at even indices.
    const int colour = 1 - e % 2;
    const float value = grid.ValueAt(element.extremumIndex);
    if (colour == 1 ? value < grid.levels.wide.bar : value > grid.levels.wide.space) return false;
    const auto near = FindModulesNear(grid, element.extremumIndex, grid.moduleWidth);
    if (near.empty()) return false;
    const int m = near[0].module;
    if (grid.IsSeeded(m)) return false;
    for (int neighbour : {m - 1, m + 1}) {
        if (grid.IsSeeded(neighbour) && grid.ColourAt(neighbour) == colour) return false;
    }
    for (int other : elements) {
        const int place = grid.refinedElements[other].extremumIndex;
        // An adjacent clear element with its extremum in the same module makes the colour
        // ambiguous.
        if (std::abs(other - e) == 1 && place > grid.modules[m].startPixel && place < grid.modules[m].endPixel)
            return false;
    }

    grid.Decide(m, colour, EUF_SEEDED);
    grid.modules[m].position = element.extremumIndex;
    grid.modules[m].elemStart = element.start;
    grid.modules[m].elemEnd = element.end;
    grid.elementOfModule[m] = e;
    return true;
}

void CompleteThinDigits(EanUpcGrid& grid) {
    for (int section = 0; section < EanUpcSectionCount(grid.layout.format); ++section) {
        if (!IsEanUpcDigit(section, grid.layout)) continue;
        const ModuleRange digit = EanUpcSectionModuleRange(section, grid.layout);
        int seeds = 0;
        for (int m = digit.first; m <= digit.last; ++m) seeds += grid.IsSeeded(m) ? 1 : 0;
        if (seeds >= kElementsPerDigit) continue;

        const std::vector<int> elements = CollectClearElements(grid, digit);
        for (size_t i = 0; i < elements.size() && seeds < kElementsPerDigit; ++i) {
            if (TrySeedFromElement(grid, elements[i], elements)) ++seeds;
        }
    }
}

}  // namespace

void CheckSeedLevels(EanUpcGrid& grid, EanUpcSamples& samples) {
    LevelCheck(grid, samples).Run();
    // Needs the confirmations from Run, and comes before CompleteThinDigits so that seeds added
    // there don't enter the means.
    MeasureMeanLevels(grid);
    CompleteThinDigits(grid);
}

}  // namespace orvane::lvx
