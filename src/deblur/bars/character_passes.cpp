#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

bool IsBetween(double ratio, double low, double high) { return ratio >= low && ratio <= high; }

bool IsLikelier(const ModuleChangeCandidate& a, const ModuleChangeCandidate& b) { return a.score > b.score; }

double RatioOf(double a, double b) { return b > 0 ? a / b : a > 0 ? 1000 : 1; }

}  // namespace

// Which change a space of the character asks for: +1, -1 or 0.
int OneD_Debluring::JudgeSpace(int index, const PassCharacter& character) const {
    const OneDDeblurElement& element = m_elements[index];
    const float value = element.extremumValue;
    const bool isGrey = character.classes.grey;
    const auto classify = [&](float ratio) { return ClassifyByExtremumLevel(m_elements, index, ratio); };
    const auto anyAlike = [&](auto&& test) {
        for (int k = character.first + ((character.first ^ index) & 1); k <= character.last; k += 2) {
            if (test(m_elements[k])) return true;
        }
        return false;
    };
    // Uneven or bright samples inside the edges: the space was cut too wide.
    const auto isCutTooWide = [&](double low, double high) {
        const EdgeMass inside = MeasureEdgeMass(index, character.unit, true);
        const double brightest = std::max(inside.left, inside.right) / inside.samples;
        const bool isUneven = !IsBetween(RatioOf(inside.left, inside.right), low, high);
        const float faintestBar = m_evenExtrema[0].value;
        return (isUneven && brightest > 0.8 * faintestBar) || brightest > faintestBar;
    };

    switch (element.chosenModuleCount) {
        case 1:
            return (isGrey ? classify(0.3f) == 2 : value < character.levels.space) ? 1 : 0;
        case 2: {
            if (!isGrey) return value > character.levels.space && element.baseModuleCount < 3 ? -1 : 0;
            if (classify(0.4f) == 1) return -1;
            const bool isStronger = anyAlike([&](const OneDDeblurElement& other) {
                return other.chosenModuleCount > 1 &&
                       (element.inkSum - other.inkSum > 1500 || other.meanValue - element.meanValue > 30);
            });
            return value <= character.levels.space && isStronger ? 1 : 0;
        }
        case 3: {
            if (!m_useOddGreyClasses) return 0;
            int change = 0;
            if (value > character.levels.space) {
                change = -1;
            } else {
                const float darkest = m_oddExtrema[static_cast<size_t>(0.1f * m_oddExtrema.size())].value;
                if (!m_skipBrightBarTest && value > darkest && isCutTooWide(0.5, 2)) change = -1;
            }
            if (character.classes.ink) {
                if (ClassifyFourModuleInk(m_elements, index) == 4) return 1;
                if (ClassifyTwoModuleInk(m_elements, index) == 2) return -1;
            }
            return change;
        }
        case 4: {
            if (m_skipBrightBarTest) return 0;
            const bool hasDarkerTwo = isGrey && anyAlike([&](const OneDDeblurElement& other) {
                                          return other.chosenModuleCount == 2 && other.meanValue < element.meanValue;
                                      });
            return hasDarkerTwo || isCutTooWide(0.66, 1.5) ? -1 : 0;
        }
        default:
            return 0;
    }
}

// The same for a bar.
int OneD_Debluring::JudgeBar(int index, const PassCharacter& character) const {
    const OneDDeblurElement& element = m_elements[index];
    const float value = element.extremumValue, mean = element.meanValue, width = element.chosenWidth;
    const float unit = character.unit, level = character.levels.bar;
    const auto classify = [&](float ratio) { return ClassifyByExtremumLevel(m_elements, index, ratio); };
    const auto anyAlike = [&](auto&& test) {
        for (int k = character.first + ((character.first ^ index) & 1); k <= character.last; k += 2) {
            if (test(m_elements[k])) return true;
        }
        return false;
    };
    const EdgeMass inside = MeasureEdgeMass(index, unit, true);

    switch (element.chosenModuleCount) {
        case 1: {
            if (!character.classes.grey) return width > 1.6f * unit && value > level ? 1 : 0;
            const bool isBrighter = mean > level - 20 && anyAlike([&](const OneDDeblurElement& other) {
                                        return other.chosenModuleCount == 1 && mean - other.meanValue > 35;
                                    });
            return classify(0.4f) == 2 || isBrighter ? 1 : 0;
        }
        case 2: {
            int change = 0;
            if (character.classes.grey) {
                if (value - mean < 45 && ClassifyTwoModuleInk(m_elements, index) == 3) {
                    change = 1;
                } else if ((width < 2 * unit && classify(0.4f) == 1) || classify(0.1f) == 1) {
                    change = -1;
                } else if (mean > level - 10 && anyAlike([&](const OneDDeblurElement& other) {
                               return other.chosenModuleCount > 1 &&
                                      (element.inkSum - other.inkSum > 400 || other.extremumValue < mean);
                           })) {
                    change = 1;
                }
            }
            if (element.splitFromWide && mean < level - 30) return -1;
            if (width < 1.5f * unit && value < level && mean < value - 35) return -1;
            const auto isThinAndBright = [&](const OneDDeblurElement& neighbour) {
                return neighbour.chosenModuleCount == 1 && neighbour.chosenWidth < unit &&
                       neighbour.extremumValue > 0.8f * value;
            };
            const bool isInside = index > 0 && index < LastElement();
            if (isInside && value < 0.8f * level &&
                (isThinAndBright(m_elements[index - 1]) || isThinAndBright(m_elements[index + 1]))) {
                return -1;
            }
            return change;
        }
        case 3: {
            const bool isUneven = !IsBetween(RatioOf(inside.left, inside.right), 0.6, 1.6);
            if (value < level || (!m_skipBrightBarTest && isUneven && width < 3.1f * unit)) return -1;
            if (!character.classes.ink) return 0;
            if (ClassifyFourModuleInk(m_elements, index) == 4) return 1;
            return ClassifyTwoModuleInk(m_elements, index) == 2 ? -1 : 0;
        }
        case 4: {
            if (width >= 4.2f * unit || ClassifyFourModuleInk(m_elements, index) == 4) return 0;
            return std::max(inside.left, inside.right) / inside.samples < 0.75f * value ? -1 : 0;
        }
        default:
            return 0;
    }
}

// 0 to 110: from the level's contrast to the rest of its colour, the misfit of the width and the balance of two values.
float OneD_Debluring::ScoreChange(int index, float unit, double length, const double* balance, bool isSaturated) const {
    const OneDDeblurElement& element = m_elements[index];
    const bool isBar = index % 2 == 0;
    const std::vector<ExtremumEntry>& extrema = isBar ? m_evenExtrema : m_oddExtrema;
    const float lowest = extrema.front().value, highest = extrema.back().value, value = element.extremumValue;
    const int count = element.chosenModuleCount;
    double contrast = 0;
    if (highest > lowest) {
        const float distance = isBar == (count == 1) ? value - lowest : highest - value;
        contrast = std::min(distance * 100.0 / (highest - lowest), 100.0);
    }
    const double misfit = length / unit - count;
    const double width = isSaturated ? 0 : std::min(400 * misfit * misfit, 100.0);
    double score = 0;
    if (contrast != 0) {
        score = 0.6 * contrast + 0.3 * width;
        if (balance && balance[0] > 1) {
            const auto [low, high] = std::minmax(balance[0], balance[1]);
            score += 0.1 * (low > 0 ? std::min((high / low - 1) * 100, 100.0) : 100);
        }
    }
    return static_cast<float>(width > 90 ? score + 10 : score);
}

std::vector<ModuleChangeCandidate> OneD_Debluring::JudgeCharacter(const PassCharacter& character) const {
    std::vector<ModuleChangeCandidate> candidates;
    for (int j = character.first; j <= character.last; ++j) {
        const OneDDeblurElement& element = m_elements[j];
        if (element.locked) continue;
        const int change = j % 2 == 0 ? JudgeBar(j, character) : JudgeSpace(j, character);
        if (change == 0) continue;
        const EdgeMass inside = MeasureEdgeMass(j, character.unit, true);
        const double balance[2] = {inside.left, inside.right}, length = element.FittedLength();
        const bool isSaturated = change < 0 && length > element.chosenModuleCount * character.unit;
        candidates.push_back({j, ScoreChange(j, character.unit, length, balance, isSaturated), change});
    }
    std::stable_sort(candidates.begin(), candidates.end(), IsLikelier);
    return candidates;
}

// Two neighbours that want the opposite: the module moves from one to the other.
bool OneD_Debluring::ExchangeModule(const std::vector<ModuleChangeCandidate>& candidates, float unit) {
    if (candidates.size() != 2 || candidates[0].change != -candidates[1].change) return false;
    const bool isInOrder = candidates[0].index < candidates[1].index;
    const ModuleChangeCandidate &left = candidates[isInOrder ? 0 : 1], &right = candidates[isInOrder ? 1 : 0];
    OneDDeblurElement &first = m_elements[left.index], &second = m_elements[right.index];
    if (right.index != left.index + 1 || first.chosenModuleCount + second.chosenModuleCount <= 3) return false;
    first.locked = second.locked = true;
    first.chosenModuleCount += left.change;
    second.chosenModuleCount += right.change;
    first.endPos += left.change * unit;
    second.startPos += left.change * unit;
    return true;
}

// The number of the first candidate whose change the grey levels allow; -1 for none.
int OneD_Debluring::ApplyFirstAccepted(const std::vector<ModuleChangeCandidate>& candidates, float unit) {
    for (size_t i = 0; i < candidates.size(); ++i) {
        if (ApplyModuleChange(candidates[i].index, candidates[i].change, unit)) return static_cast<int>(i);
    }
    return -1;
}

// A change at the border of a character also moves the edge of the next one.
void OneD_Debluring::RefitAfterChange(int first, int last, const ModuleChangeCandidate& applied, bool skipsPrevious) {
    const auto fit = [&](int from, int to) { FitCharacterModules(from, to, applied.index, applied.change, true); };
    fit(first, last);
    if (applied.index == first && first > 6 && !skipsPrevious) fit(first - 6, last - 6);
    if (applied.index == last && last < static_cast<int>(m_elements.size()) - 7) fit(first + 6, last + 6);
}

bool OneD_Debluring::DeblurCharactersPass1(int first, int last, float unit, const CharacterLevels& levels,
                                           const CharacterClasses& classes, const ModuleChangeCandidate* known) {
    if (m_evenExtrema.empty() || m_oddExtrema.empty()) return false;
    std::vector<ModuleChangeCandidate> candidates;
    if (known && known->index >= 1) {
        candidates = {*known};
    } else {
        candidates = JudgeCharacter({first, last, unit, levels, classes});
    }
    if (ExchangeModule(candidates, unit)) return true;
    const int accepted = ApplyFirstAccepted(candidates, unit);
    if (accepted < 0) return false;
    const ModuleChangeCandidate& applied = candidates[accepted];
    OneDDeblurElement& element = m_elements[applied.index];
    if (element.chosenModuleCount != 4) element.locked = true;
    const bool isBehindNarrow = applied.index > 0 && m_elements[applied.index - 1].chosenModuleCount == 1;
    RefitAfterChange(first, last, applied, isBehindNarrow && applied.change > 0);
    return true;
}

ModuleChangeCandidate OneD_Debluring::EvaluateCharacter(int first, int last, float unit,
                                                        const CharacterLevels& levels) {
    if (m_evenExtrema.empty() || m_oddExtrema.empty()) return {};
    const std::vector<ModuleChangeCandidate> candidates = JudgeCharacter({first, last, unit, levels, {true, true}});
    // A change also moves edges of the neighbours, up to two elements away.
    const std::vector<OneDDeblurElement> saved = m_elements;
    const int accepted = ApplyFirstAccepted(candidates, unit);
    m_elements = saved;
    return accepted < 0 ? ModuleChangeCandidate() : candidates[accepted];
}

// Suspects are elements whose extremum lies far off their middle.
bool OneD_Debluring::DeblurCharactersPass2(int first, int last, float unit) {
    if (m_evenExtrema.empty() || m_oddExtrema.empty()) return false;
    std::vector<ModuleChangeCandidate> candidates;
    for (int j = first; j <= last; ++j) {
        const OneDDeblurElement& element = m_elements[j];
        const double balance[2] = {element.extremumIndex - element.startPos, element.endPos - element.extremumIndex};
        const bool isCentred = std::min(balance[0], balance[1]) >= 1 && IsBetween(balance[0] / balance[1], 0.6, 1.66);
        if (isCentred) continue;
        const int count = element.chosenModuleCount;
        const float width = element.chosenWidth;
        const bool isWide = count == 1 || (count + 1) * unit - width < width - (count - 1) * unit;
        const int change = isWide ? 1 : -1;
        const double length = element.FittedLength();
        const bool isSaturated = change < 0 && length > count * unit;
        candidates.push_back({j, ScoreChange(j, unit, length + 1, balance, isSaturated), change});
    }
    std::stable_sort(candidates.begin(), candidates.end(), IsLikelier);
    const int accepted = ApplyFirstAccepted(candidates, unit);
    if (accepted < 0) return false;
    m_elements[candidates[accepted].index].locked = true;
    RefitAfterChange(first, last, candidates[accepted], false);
    return true;
}

// Suspects are elements whose level or ink fits no class.
bool OneD_Debluring::DeblurCharactersPass3(int first, int last, float unit) {
    if (m_evenExtrema.empty() || m_oddExtrema.empty()) return false;
    std::vector<ModuleChangeCandidate> candidates;
    for (int j = first; j <= last; ++j) {
        const OneDDeblurElement& element = m_elements[j];
        if (element.pass3Tried) continue;
        const int count = element.chosenModuleCount;
        int change = 0;
        if (count == 1 && ClassifyByExtremumLevel(m_elements, j, 0.4f) == 0) change = 1;
        if (count == 2 && ClassifyTwoModuleInk(m_elements, j) == 0) change = 1;
        if (count == 4 && ClassifyFourModuleInk(m_elements, j) == 0) change = -1;
        if (change == 0) continue;
        const double length = element.FittedLength();
        const bool isSaturated = count == 4 && length > 4 * unit;
        candidates.push_back({j, ScoreChange(j, unit, length + 1, nullptr, isSaturated), change});
    }
    std::stable_sort(candidates.begin(), candidates.end(), IsLikelier);
    const int accepted = ApplyFirstAccepted(candidates, unit);
    if (accepted < 0) return false;
    OneDDeblurElement& element = m_elements[candidates[accepted].index];
    element.locked = element.pass3Tried = true;
    RefitAfterChange(first, last, candidates[accepted], false);
    return true;
}

}  // namespace orvane::lvx
