#include <algorithm>
#include <cmath>
#include <span>

#include "deblur/bars/character_layout.h"
#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

// Start and stop by reading direction: index 0 forward, 1 reversed.
constexpr int kCode128Stop[2][7] = {{2, 3, 3, 1, 1, 1, 2}, {2, 1, 1, 1, 3, 3, 2}};
constexpr int kCode93Start[2][6] = {{1, 1, 1, 1, 4, 1}, {1, 4, 1, 1, 1, 1}};
constexpr int kCode93Stop[2][7] = {{1, 1, 1, 1, 4, 1, 1}, {1, 1, 4, 1, 1, 1, 1}};
constexpr int kCode39Ends[2][9] = {{1, 3, 1, 1, 3, 1, 3, 1, 1}, {1, 1, 3, 1, 3, 1, 1, 3, 1}};

// Forces the elements from `first` on to the pattern when fewer than so many of them contradict it.
template <class Contradicts>
void ForcePattern(std::vector<OneDDeblurElement>& elements, int first, std::span<const int> pattern, int mismatchLimit,
                  Contradicts contradicts) {
    int mismatches = 0;
    for (size_t k = 0; k < pattern.size(); ++k) mismatches += contradicts(elements[first + k], pattern[k]);
    if (mismatches >= mismatchLimit) return;
    for (size_t k = 0; k < pattern.size(); ++k) {
        OneDDeblurElement& element = elements[first + k];
        element.baseModuleCount = element.chosenModuleCount = pattern[k];
        element.altModuleCount = 0;
        element.characterLocked = true;
    }
}

}  // namespace

void OneD_Debluring::ApplyCode128Ends() {
    const int count = static_cast<int>(m_elements.size());
    if (m_direction > 0) {
        // All start characters begin alike; the stop pattern is always the same.
        m_elements[0].baseModuleCount = 2;
        m_elements[1].baseModuleCount = m_elements[2].baseModuleCount = 1;
        MarkCharacter(0, 6, true);
        ForcePattern(m_elements, count - 8, kCode128Stop[0], 1, [](const OneDDeblurElement&, int) { return false; });
    } else {
        ForcePattern(m_elements, 0, kCode128Stop[1], 4, [](const OneDDeblurElement& element, int expected) {
            return element.baseModuleCount != expected;
        });
        MarkCharacter(count - 7, 6, true);
    }
}

// Writes the fixed patterns at the ends of the code into elements that come near them.
void OneD_Debluring::ApplyStartStopPatterns() {
    constexpr int kMismatchLimit = 5;
    // Other characters of Code 39 differ in two elements or more; taken for its end, they would cut the text short.
    constexpr int kCode39MismatchLimit = 2;
    const int count = static_cast<int>(m_elements.size());
    const auto contradicts = [](const OneDDeblurElement& element, int expected) {
        return element.baseModuleCount != expected && element.chosenModuleCount != expected &&
               element.altModuleCount != expected;
    };
    const bool hasDirection = m_direction != 0 && m_formatMethod != kSinglePass;
    const int side = m_direction > 0 ? 0 : 1;
    if (hasDirection && m_targetFormat == BF_CODE_128 && count >= 15) {
        ApplyCode128Ends();
    } else if (hasDirection && m_targetFormat == BF_CODE_93 && count >= 15) {
        const std::span<const int> start = kCode93Start[side], stop = kCode93Stop[side];
        const std::span<const int> first = side == 0 ? start : stop, last = side == 0 ? stop : start;
        ForcePattern(m_elements, 0, first, kMismatchLimit, contradicts);
        ForcePattern(m_elements, count - 1 - static_cast<int>(last.size()), last, kMismatchLimit, contradicts);
    } else if (m_formatMethod != kSinglePass && m_targetFormat == BF_CODE_39 && count >= 20) {
        const int direction = m_direction != 0 ? m_direction : DetectCode39Direction();
        const int ends = direction < 0 ? 1 : 0;
        ForcePattern(m_elements, 0, kCode39Ends[ends], kCode39MismatchLimit, contradicts);
        ForcePattern(m_elements, count - 10, kCode39Ends[ends], kCode39MismatchLimit, contradicts);
    } else if (m_estimateMode == kEan13 && m_targetFormat == kEan13Formats && count >= 7) {
        for (int index : {0, 1, 2, count - 4, count - 3, count - 2}) {
            m_elements[index].baseModuleCount = m_elements[index].chosenModuleCount = 1;
            m_elements[index].locked = true;
        }
    }
}

// Between the places where the profile crosses the level that every element of the colour reaches, but none of the
// other one: blur may leave narrow bars below narrow spaces.
float OneD_Debluring::MeasureWidthAtLevel(int index) const {
    const bool isBar = index % 2 == 0;
    const auto [low, high] = std::minmax({m_barLevelMin - 5, m_spaceLevelMax + 5});
    const float level = isBar ? high : low;
    const int extremum = m_elements[index].extremumIndex;
    if (level < 0 || extremum < 0 || extremum >= m_profileCount) return 0;
    const auto crossing = [&](int step) {
        int i = extremum;
        const auto isBeyond = [&](int k) { return isBar ? m_profile[k] > level : m_profile[k] < level; };
        while (i >= 0 && i < m_profileCount && isBeyond(i)) i += step;
        if (i < 0 || i >= m_profileCount || i == extremum)
            return static_cast<double>(std::clamp(i, 0, m_profileCount - 1));
        const double inner = m_profile[i - step], outer = m_profile[i];
        return i - step + step * (inner - level) / (inner - outer);
    };
    return static_cast<float>(crossing(1) - crossing(-1));
}

// Elements of one colour that reach too little contrast have one module; collects the widths of the others.
void OneD_Debluring::SplitWindowByContrast(bool bars, int first, int last, std::vector<ExtremumEntry>& wide) {
    constexpr float kLeastGap = 15;
    std::vector<ExtremumEntry> levels;
    for (int i = first + ((first & 1) != (bars ? 0 : 1)); i <= last; i += 2) {
        levels.push_back({i, m_elements[i].extremumValue});
    }
    std::stable_sort(levels.begin(), levels.end(),
                     [](const ExtremumEntry& a, const ExtremumEntry& b) { return a.value < b.value; });
    float largest = 0;
    for (size_t k = 0; k + 1 < levels.size(); ++k) largest = std::max(largest, levels[k + 1].value - levels[k].value);
    if (largest <= kLeastGap) return;

    const float least = bars ? std::max(0.7f * largest, kLeastGap) : 0.5f * largest;
    size_t cut = 0;  // first entry above the gap: the lowest such gap for bars, the highest for spaces
    for (size_t k = 0; k + 1 < levels.size(); ++k) {
        if (levels[k + 1].value - levels[k].value <= least) continue;
        cut = k + 1;
        if (bars) break;
    }
    for (size_t k = 0; k < levels.size(); ++k) {
        OneDDeblurElement& element = m_elements[levels[k].index];
        const bool isOne = bars ? k < cut : k >= cut;
        if (isOne) {
            element.baseModuleCount = element.chosenModuleCount = 1;
            element.CentreOn(1);
        } else {
            element.levelWidth = MeasureWidthAtLevel(levels[k].index);
            wide.push_back({levels[k].index, element.levelWidth});
        }
    }
}

// For heavily blurred codes: levels part one module from more, widths at one level part the wider counts.
void OneD_Debluring::AssignCountsByGreyClusters() {
    constexpr int kWindow = 30;
    m_barLevelMin = 255;
    m_spaceLevelMax = 0;
    for (int i = 0; i <= LastElement(); ++i) {
        const float value = m_elements[i].extremumValue;
        i % 2 == 0 ? m_barLevelMin = std::min(m_barLevelMin, value)
                   : m_spaceLevelMax = std::max(m_spaceLevelMax, value);
    }
    for (bool bars : {true, false}) {
        std::vector<ExtremumEntry> wide;
        for (int first = 0; first <= LastElement(); first += kWindow) {
            SplitWindowByContrast(bars, first, std::min(first + kWindow - 1, LastElement()), wide);
        }
        std::stable_sort(wide.begin(), wide.end(),
                         [](const ExtremumEntry& a, const ExtremumEntry& b) { return a.value < b.value; });
        // Differences from a pixel on are compared as whole pixels.
        const auto stepAfter = [&wide](size_t k) {
            const float step = wide[k + 1].value - wide[k].value;
            return step >= 1 ? std::floor(step) : step;
        };
        int firstCut = -1, secondCut = -1;
        for (size_t k = 0; k + 1 < wide.size(); ++k) {
            if (firstCut < 0 || stepAfter(k) > stepAfter(firstCut)) {
                secondCut = firstCut;
                firstCut = static_cast<int>(k);
            } else if (secondCut < 0 || stepAfter(k) > stepAfter(secondCut)) {
                secondCut = static_cast<int>(k);
            }
        }
        if (secondCut >= 0 && 3 * stepAfter(secondCut) < stepAfter(firstCut) && m_estimateMode != kFineSplitting)
            secondCut = -1;
        for (int k = 0; k < static_cast<int>(wide.size()); ++k) {
            const int cutsBefore = (firstCut >= 0 && k > firstCut) + (secondCut >= 0 && k > secondCut);
            OneDDeblurElement& element = m_elements[wide[k].index];
            element.chosenModuleCount = m_twoWidthMode ? 3 : 2 + cutsBefore;
            element.CentreOn(element.chosenModuleCount);
        }
    }
    for (OneDDeblurElement& element : m_elements) {
        if (element.chosenModuleCount == 0) element.chosenModuleCount = element.baseModuleCount;
    }
}

// A two-module bar with a top as flat and long as that of three-module bars has three, with two as its alternative.
void OneD_Debluring::PromoteFlatTwoModuleBars() {
    const auto flatLength = [this](const OneDDeblurElement& element) {
        int length = 0;
        for (int j = element.start + 1; j < element.end; ++j) length += m_profile[j] >= 0.88 * element.extremumValue;
        return length;
    };
    int threes = 0, total = 0;
    float brightest = 0;
    for (int i = 0; i <= LastElement(); i += 2) {
        if (m_elements[i].ModuleCount() != 3) continue;
        ++threes;
        total += flatLength(m_elements[i]);
        brightest = std::max(brightest, m_elements[i].extremumValue);
    }
    if (brightest < 160 || threes <= 5) return;
    const int least = std::max(3, total / threes - 1);
    for (int i = 0; i <= LastElement(); i += 2) {
        OneDDeblurElement& element = m_elements[i];
        if (element.ModuleCount() != 2 || element.characterLocked || flatLength(element) < least) continue;
        element.chosenModuleCount = element.baseModuleCount = 3;
        element.altModuleCount = 2;
        element.chosenWidth = element.altWidth = element.Width();
    }
}

}  // namespace orvane::lvx
