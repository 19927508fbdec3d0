/*
 * Corrects module counts of six-element characters, going by the level, width and ink of their
 * elements. Each pass gathers suspects with the change they want, scores and sorts them, and lets
 * ApplyModuleChange take the first that it accepts; the character and, at a border, the one beside
 * it are then refitted. One call makes one such change or one exchange at most. EvaluateCharacter
 * only tries a change and puts the elements back. Both extremum lists must be filled, or nothing
 * is done.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

bool IsBetween(double ratio, double low, double high) { return ratio >= low && ratio <= high; }

bool IsLikelier(const ModuleChangeCandidate& a, const ModuleChangeCandidate& b) { return a.score > b.score; }

}  // namespace

// 0 to 110: from the level's contrast to the rest of its colour, the misfit of the width and the balance of two values.
float OneD_Debluring::ScoreChange(int index, float unit, double length, const double* balance, bool isSaturated) const {
    const OneDDeblurElement& element = m_elements[index];
    const bool isBar = index % 2 == 0;
    const std::vector<ExtremumEntry>& extrema = isBar ? m_evenExtrema : m_oddExtrema;
    const float lowest = extrema.front().value, highest = extrema.back().value, value = element.extremumValue;
    const int count = element.chosenModuleCount;
    double contrast = 0;
    if (highest > lowest) {
        // Bars are bright in the profile. A one-module bar close to the brightest bar, or a wider
        // one close to the dimmest, gets a high value; for spaces it is the other way round. With
        // bars from 100 to 200, a one-module bar at 180 gets 80.
        const float distance = isBar == (count == 1) ? value - lowest : highest - value;
        contrast = std::min(distance * 100.0 / (highest - lowest), 100.0);
    }
    const double misfit = length / unit - count;
    // A misfit of a quarter of a module gives 25, half a module the full 100. The part is dropped
    // for a shrinking element that is longer than its count, as there the misfit speaks against
    // the change.
    const double width = isSaturated ? 0 : std::min(400 * misfit * misfit, 100.0);
    double score = 0;
    if (contrast != 0) {
        score = 0.6 * contrast + 0.3 * width;
        // Distances of 2 and 3 give (1.5 - 1) * 100 = 50, which adds 5 points.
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
        const int change = JudgeCount(j, character);
        if (change == 0) continue;
        const EdgeMass inside = MeasureEdgeMass(j, character.unit, true);
        const double balance[2] = {inside.left, inside.right}, length = element.FittedLength();
        const bool isSaturated = change < 0 && length > element.chosenModuleCount * character.unit;
        candidates.push_back({j, ScoreChange(j, character.unit, length, balance, isSaturated), change});
    }
    // Equal scores keep their order from left to right.
    std::stable_sort(candidates.begin(), candidates.end(), IsLikelier);
    return candidates;
}

// Two neighbours that want the opposite: the module moves from one to the other.
bool OneD_Debluring::ExchangeModule(const std::vector<ModuleChangeCandidate>& candidates, float unit) {
    if (candidates.size() != 2 || candidates[0].change != -candidates[1].change) return false;
    const bool isInOrder = candidates[0].index < candidates[1].index;
    const ModuleChangeCandidate &left = candidates[isInOrder ? 0 : 1], &right = candidates[isInOrder ? 1 : 0];
    OneDDeblurElement &first = m_elements[left.index], &second = m_elements[right.index];
    // Together they need at least four modules: 1 and 3 may become 2 and 2, but 1 and 2 would
    // merely trade places.
    if (right.index != left.index + 1 || first.chosenModuleCount + second.chosenModuleCount <= 3) return false;
    first.locked = second.locked = true;
    first.chosenModuleCount += left.change;
    second.chosenModuleCount += right.change;
    // The shared edge follows the left count: one module more shifts it to the right by one unit.
    // The sum of the character stays the same.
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
    // With first above 6, the character before it starts at element 1 or later.
    if (applied.index == first && first > 6 && !skipsPrevious) fit(first - 6, last - 6);
    // The bound keeps last + 6 off the sentinel: with 38 records, last is 30 at most, which leads
    // to 36, the last real element.
    if (applied.index == last && last < static_cast<int>(m_elements.size()) - 7) fit(first + 6, last + 6);
}

bool OneD_Debluring::DeblurCharactersPass1(int first, int last, float unit, const CharacterLevels& levels,
                                           const CharacterClasses& classes, const ModuleChangeCandidate* known) {
    if (m_evenExtrema.empty() || m_oddExtrema.empty()) return false;
    std::vector<ModuleChangeCandidate> candidates;
    // A candidate found by EvaluateCharacter saves judging again; with an index below 1 the
    // character is judged here. A lone candidate can't lead to an exchange, which needs two.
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
    // A count of four stays open, so that JudgeCharacter can look at the element again in a later
    // call.
    if (element.chosenModuleCount != 4) element.locked = true;
    // If an element that opens the character grows beside a one-module element, the previous
    // character isn't refitted.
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
    // This changes the real elements, which is why the whole copy is put back. The answer can be
    // given to DeblurCharactersPass1 as its known candidate.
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
        // Both distances must be at least 1 before they are divided, so the divisor can't be 0. An
        // element from 10 to 20 with its extremum at 12 gives 2 / 8 = 0.25 and is a suspect.
        const bool isCentred = std::min(balance[0], balance[1]) >= 1 && IsBetween(balance[0] / balance[1], 0.6, 1.66);
        if (isCentred) continue;
        const int count = element.chosenModuleCount;
        const float width = element.chosenWidth;
        // The element grows if its width is nearer to one module more than to one less: 11 pixels
        // for 2 modules of 5 are 4 away from 15 and 6 away from 5. A tie shrinks it, and a count
        // of 1 can only grow.
        const bool isWide = count == 1 || (count + 1) * unit - width < width - (count - 1) * unit;
        const int change = isWide ? 1 : -1;
        const double length = element.FittedLength();
        const bool isSaturated = change < 0 && length > count * unit;
        candidates.push_back({j, ScoreChange(j, unit, length + 1, balance, isSaturated), change});
    }
    std::stable_sort(candidates.begin(), candidates.end(), IsLikelier);
    const int accepted = ApplyFirstAccepted(candidates, unit);
    if (accepted < 0) return false;
    // Unlike in the first pass, a count of four is locked too.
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
        // Three modules have no test here, so such elements are left alone.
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
    // Only the changed element is marked; refused suspects may come up again in the next call.
    // RepairCharacter clears the mark for the character it works on.
    element.locked = element.pass3Tried = true;
    RefitAfterChange(first, last, candidates[accepted], false);
    return true;
}

}  // namespace orvane::lvx
