/*
 * Tests an EAN/UPC hypothesis against the blurred profile and turns it into element widths.
 * ReadEanUpcHypothesis empties m_elements and calls DeblurEanUpc, which lays the modules over the
 * pixels, ranks the extrema and marks weak ones, seeds and refines the modules' colours and builds
 * elements from them. The grid carries the state from step to step, so their order matters. Empty
 * m_elements afterwards mean failure, while hypothesis.succeeded also asks for enough readable
 * digits.
 */
#include "deblur/eanupc/eanupc_driver.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "deblur/eanupc/eanupc_levels.h"
#include "deblur/eanupc/eanupc_profile_fit.h"
#include "deblur/eanupc/eanupc_rebuild.h"
#include "deblur/eanupc/eanupc_refinement.h"
#include "deblur/eanupc/eanupc_sections.h"
#include "deblur/eanupc/eanupc_seeding.h"
#include "deblur/eanupc/eanupc_types.h"
#include "oned/characters/fragment_ean_upc.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

namespace {

constexpr size_t kMinExtrema = 10;

// Where the middle guard lies aside, the label is round or tilted: the modules' width changes evenly from end to end.
void ProjectModules(EanUpcGrid& grid, const EanUpcHypothesis& hypothesis) {
    const float start = hypothesis.startModule, end = hypothesis.endModule;
    const int startPixel = hypothesis.startPixel, endPixel = hypothesis.endPixel;
    grid.moduleWidth = (endPixel - startPixel + 1) / (end - start);
    float middle = end, width = grid.moduleWidth, growth = 0;  // pixels a module, and how they change with each module
    if (hypothesis.midPixel >= 1 && hypothesis.format != BF_UPC_E) {
        middle = grid.Size() / 2 + hypothesis.midFraction;
        width = (hypothesis.midPixel - startPixel + 1) / (middle - start);
        const float widthBehind = (endPixel - hypothesis.midPixel + 1) / (end - middle);
        growth = (widthBehind - width) / (end - start);
    }
    // The curve meets the start and the middle guard, and both parts add up at the end. With start
    // 0.5, middle 47.5 and end 94.5, 188 pixels before the guard and 235 behind it give widths of
    // 4 and 5 and a growth of 1/94; the end then lies 94 * 4.5 = 423 pixels on. Neighbouring
    // modules share their border pixel.
    const auto placeOf = [&](int module) {
        return int(startPixel + (module - start) * (width + growth * (module - middle)));
    };
    for (int m = 0; m < grid.Size(); ++m) {
        grid.modules[m].startPixel = placeOf(m);
        grid.modules[m].endPixel = placeOf(m + 1);
    }
    // A strong growth can make the curve turn back, and a module would then end before it begins.
    grid.isOrdered = std::all_of(grid.modules.begin(), grid.modules.end(),
                                 [](const EanUpcModule& module) { return module.startPixel <= module.endPixel; });
}

// The guard of six modules shows an extremum in each of them, from the left when UPC-E runs from right to left. False:
// neither end looks like it, or both do.
bool FindUpcEDirection(EanUpcGrid& grid) {
    constexpr int kGuardModules = 6;
    // Six extrema are read from each end without a check; kMinExtrema keeps shorter lists away.
    const int lastExtremum = int(grid.extrema.size()) - 1;
    bool isAtStart = true, isAtEnd = true;
    for (int i = 0; i < kGuardModules; ++i) {
        const auto lies = [&](int extremum, int m) {
            const int place = grid.extrema[extremum].extremumIndex;
            return place >= grid.modules[m].startPixel && place <= grid.modules[m].endPixel;
        };
        isAtStart = isAtStart && lies(i, i);
        isAtEnd = isAtEnd && lies(lastExtremum - i, grid.Size() - 1 - i);
    }
    grid.layout.isTurned = isAtStart;
    return isAtStart != isAtEnd;
}

// The symbol's extrema, the one that stands out most first.
std::vector<int> RankByContrast(const EanUpcGrid& grid, int first, int last) {
    // An extremum counts by its smaller step to a neighbour: the values 200, 50, 180, 170 give
    // 150, 130, 10 and 10. Equal ones keep their order.
    std::vector<float> contrasts(last - first + 1, 255.0f);
    for (int k = first; k <= last; ++k) {
        for (int neighbour : {k - 1, k + 1}) {
            if (neighbour < first || neighbour > last) continue;
            const float difference = std::abs(grid.ValueAt(grid.extrema[k].extremumIndex) -
                                              grid.ValueAt(grid.extrema[neighbour].extremumIndex));
            contrasts[k - first] = std::min(contrasts[k - first], difference);
        }
    }
    std::vector<int> ranking(contrasts.size());
    std::iota(ranking.begin(), ranking.end(), first);
    std::stable_sort(ranking.begin(), ranking.end(),
                     [&](int a, int b) { return contrasts[a - first] > contrasts[b - first]; });
    return ranking;
}

// A gap in the values that lies beyond the limit is a better limit.
float LowerToGap(const std::vector<float>& sorted, float limit) {
    constexpr float kGap = 20;
    // From the first value above the limit the search goes down until a step exceeds kGap. For 40,
    // 100, 110, 150 and a limit of 105 it stops between 40 and 100, and the limit becomes 70.
    // Without the 40 it would be 99, below all values.
    int i = int(std::upper_bound(sorted.begin(), sorted.end(), limit) - sorted.begin());
    if (i == 0 || i == int(sorted.size())) return limit;
    while (i > 0 && sorted[i] - sorted[i - 1] <= kGap) --i;
    return i == 0 ? sorted[0] - 1 : (sorted[i - 1] + sorted[i]) / 2;
}

// Peaks below the one limit and valleys above the other are too weak for their kind.
struct ExtremumLimits {
    float highFloor = 0, lowCeiling = 255;
};

ExtremumLimits FindExtremumLimits(const EanUpcGrid& grid, const std::vector<int>& ranking) {
    constexpr double kLeastStep = 0.2;
    std::vector<float> peaks, valleys;  // valleys with changed sign
    float lowest = 255, highest = 0;
    for (int k : ranking) {
        const OneDDeblurElement& record = grid.extrema[k];
        const double start = grid.derivative[record.start], end = grid.derivative[record.end];
        // Only extrema with a clear slope at both borders, rising at one and falling at the other,
        // may set the limits.
        if (start * end > 0 || std::abs(start) < kLeastStep || std::abs(end) < kLeastStep) continue;
        (k % 2 == 0 ? peaks : valleys).push_back(k % 2 == 0 ? record.extremumValue : -record.extremumValue);
        lowest = std::min(lowest, record.extremumValue);
        highest = std::max(highest, record.extremumValue);
    }
    const float margin = 0.25f * (highest - lowest);
    ExtremumLimits limits;
    if (!peaks.empty()) {
        std::sort(peaks.begin(), peaks.end());
        limits.highFloor = LowerToGap(peaks, peaks[size_t(0.3 * peaks.size())] - margin);
    }
    if (!valleys.empty()) {
        std::sort(valleys.begin(), valleys.end());
        // Changed signs put the brightest valley first, so LowerToGap serves both kinds. Of ten
        // valleys the fourth brightest is taken, and the margin lifts the ceiling above it.
        const size_t quantile = valleys.size() - 1 - size_t(0.6 * valleys.size());
        limits.lowCeiling = -LowerToGap(valleys, valleys[quantile] - margin);
    }
    return limits;
}

// Marks extrema that are too weak for their kind, and the weaker neighbour of each: the two may be mere ripples.
void MarkWeakExtrema(EanUpcGrid& grid, const ExtremumLimits& limits, int first, int last) {
    grid.extremumMark.assign(grid.extrema.size(), 0);
    for (int k = first; k <= last; ++k) {
        const float value = grid.extrema[k].extremumValue;
        if (k % 2 == 0 ? value >= limits.highFloor : value <= limits.lowCeiling) continue;
        grid.extremumMark[k] = 1;
        if (k == 0 || k + 1 == int(grid.extrema.size())) continue;
        const float before = grid.extrema[k - 1].extremumValue, after = grid.extrema[k + 1].extremumValue;
        if (before <= 0 || after <= 0) continue;
        // The neighbour with the smaller step is meant: a weak peak of 90 between valleys of 80
        // and 30 marks the one of 80. The next extremum may overwrite this mark with its own.
        grid.extremumMark[(k % 2 == 0) == (before < after) ? k + 1 : k - 1] = 2;
    }
}

// A module seeded as a bar with a value above barOverflow must not end as a space; a single one
// makes DeblurEanUpc give up the reading.
bool HasBarTakenForSpace(const EanUpcGrid& grid) {
    for (int m = 0; m < grid.Size(); ++m) {
        if (grid.IsSeeded(m) && grid.IsOfColour(m, 0) && grid.IsSeededAs(m, 1) &&
            grid.SeedValue(m) > grid.levels.barOverflow)
            return true;
    }
    return false;
}

// Widths 3, 2, 1, 1 from colour 0 on ask for the modules 0001101, and reversed for 0100111. Only
// the digit's first module is used, so the widths themselves settle where it ends.
bool MatchesPattern(const EanUpcGrid& grid, const ModuleRange& digit, int colour, const int* widths, bool isReversed) {
    int m = digit.first;
    for (int i = 0; i < 4; ++i, colour = 1 - colour) {
        for (int width = widths[isReversed ? 3 - i : i]; width > 0; --width) {
            if (!grid.IsOfColour(m++, colour)) return false;
        }
    }
    return true;
}

// Digits that read as one of the format's patterns. Only the half that is read first may hold patterns of set B.
int CountReadableDigits(const EanUpcGrid& grid, bool isReversed) {
    constexpr int kPatternsOfSetA = 10, kPatterns = 20;
    int count = 0;
    for (int section = 0; section < EanUpcSectionCount(grid.layout.format); ++section) {
        if (!IsEanUpcDigit(section, grid.layout)) continue;
        const ModuleRange digit = EanUpcSectionModuleRange(section, grid.layout);
        const bool isLeft = IsEanUpcLeftDigit(section, grid.layout);
        // Read backwards, the right half comes first, so there the digits on the right get both
        // sets.
        const int patterns = isLeft != isReversed ? kPatterns : kPatternsOfSetA;
        for (int i = 0; i < patterns; ++i) {
            if (!MatchesPattern(grid, digit, isLeft ? 0 : 1, GetEanUpcDigitPatterns()[i], isReversed)) continue;
            ++count;
            break;
        }
    }
    return count;
}

}  // namespace

void OneD_Debluring::DeblurEanUpc(std::vector<EanUpcModule>& modules, std::vector<OneDDeblurElement>& refinedElements,
                                  std::vector<OneDDeblurElement>& extrema, EanUpcHypothesis& hypothesis) {
    modules.assign(ModuleCountOfFormat(hypothesis.format), EanUpcModule());
    const int first = hypothesis.firstRecord, last = hypothesis.lastRecord;
    // The modules are reset before this test, so a refused hypothesis leaves none from an earlier
    // one; m_elements and succeeded stay as the caller had them.
    if (extrema.size() < kMinExtrema || first < 0 || last >= int(extrema.size()) || first >= last ||
        !(hypothesis.endModule > hypothesis.startModule))
        return;

    EanUpcGrid grid(modules, refinedElements, extrema, hypothesis.format);
    grid.profile = m_profile;
    grid.derivative = m_derivative;
    grid.profileCount = m_profileCount;
    grid.elementOfModule.assign(modules.size(), -1);
    ProjectModules(grid, hypothesis);
    // The direction is part of the layout that the section functions take, so it has to be settled
    // before digits are looked up.
    if (hypothesis.format == BF_UPC_E && !FindUpcEDirection(grid)) return;
    for (int m = 0; m < grid.Size(); ++m) {
        if (grid.ForcedColour(m) != -1) grid.Decide(m, grid.ForcedColour(m), EUF_PRESET);
    }

    const std::vector<int> ranking = RankByContrast(grid, first, last);
    MarkWeakExtrema(grid, FindExtremumLimits(grid, ranking), first, last);
    EanUpcSamples samples;
    if (!SeedModules(grid, hypothesis, ranking, samples)) return;
    CheckSeedLevels(grid, samples);
    RefineSectionsPass(grid);
    RefineModules(grid);
    if (HasBarTakenForSpace(grid)) {
        m_elements.clear();
        return;
    }

    // The elements have to be built before their widths can be judged, and a failed check skips
    // those behind it.
    const bool isSound =
        BuildElementsFromModules(grid, m_elements) && HavePlausibleWidths(grid, m_elements) && ExplainsProfile(grid);
    for (OneDDeblurElement& element : m_elements) element.moduleWidthAt = grid.moduleWidth;
    if (!isSound) m_elements.clear();

    // The guards of UPC-E are as common as stripes: its digits alone tell a sound grid, and a single one will do.
    const int digits = hypothesis.format == BF_UPC_E ? 0 : EanUpcSectionCount(hypothesis.format) - 3;
    // The code may lie upside down, so the better of both directions counts. Twelve digits ask for
    // nine, as 0.7 * 12 = 8.4. A sound grid with fewer keeps its elements and still gives widths,
    // but doesn't count as succeeded.
    const int readable = std::max(CountReadableDigits(grid, false), CountReadableDigits(grid, true));
    // Other formats of the zone are given up for it, so the whole grid has to be sound.
    hypothesis.succeeded = isSound && readable > 0.7 * digits ? 1 : 0;
}

DeblurredWidths ReadEanUpcHypothesis(OneD_Debluring& engine, EanUpcHypothesis& hypothesis) {
    engine.m_elements.clear();
    engine.DeblurEanUpc(engine.m_modules, engine.m_refinedElements, engine.m_peaksAndDips, hypothesis);
    if (engine.m_elements.empty()) return {};
    DeblurredWidths widths;
    widths.format = hypothesis.format;
    for (const OneDDeblurElement& element : engine.m_elements) {
        widths.entries.push_back({element.chosenModuleCount, -1});
        widths.elements.push_back({element.chosenModuleCount, 0, float(element.startPos), float(element.endPos)});
    }
    // The division takes the width out of the engine's scale: 8 at a scale of 2 becomes 4.
    widths.moduleSize = MathUtils::round(float(engine.m_elements[0].moduleWidthAt / engine.m_curScale));
    // A closing record begins where the last element ends. It is added after the widths were
    // copied, so it isn't among them. The right side of an assignment is evaluated first, when
    // back() is still the last real element.
    engine.m_elements.emplace_back().startPos = engine.m_elements.back().endPos;
    return widths;
}

}  // namespace orvane::lvx
