/*
 * Estimates anew the module counts of the elements in one character that is 11 modules wide.
 * FitCharacterModules saves the positions, lets FitElement lay the elements out from first to
 * last, corrects the total and compares elements of one colour, before it puts the positions back.
 * What remains is the new chosenModuleCount, along with the saved positions and chosenWidth.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

// The measured width rules out counts far from it.
int LimitByWidth(int count, double modules) {
    // A 3 lowered here goes on to the next test, so 3 at 1.1 modules ends as 1.
    if (count == 3 && modules < 2.25) count = 2;
    if (count == 2) return modules <= 1.2 ? 1 : modules > 2.8 ? 3 : 2;
    if (count == 1) return modules > 2.8 ? 3 : modules > 1.8 ? 2 : 1;
    return count == 4 && modules < 3.2 ? 3 : count;
}

}  // namespace

// One element takes its place in the character; the next one begins where it ends. Answers its count.
int OneD_Debluring::FitElement(int index, const CharacterFit& fit, float wideBar) {
    OneDDeblurElement& element = m_elements[index];
    const double savedLength = element.savedEndPos - element.savedStartPos;
    // The start has been moved to where the previous element ended, so the length takes over the
    // error made so far; a locked element is measured as it was saved.
    const double length = element.locked ? savedLength : element.FittedLength();
    const bool isChanged = index == fit.changedIndex;
    const int current = element.chosenModuleCount;

    int count =
        isChanged ? current + fit.change : EvaluateModuleCandidates(static_cast<float>(length), fit.unit, false, 4);
    count = std::max(count, 1);
    const bool isBroad = length / fit.unit > 1.4 || element.chosenWidth / fit.unit > 1.55;
    // Even elements only: one that is broad and has a high extremum is not left at a single
    // module.
    if (index % 2 == 0 && count == 1 && isBroad && element.extremumValue > wideBar) count = 2;
    // While a change to another element is being tried, a locked element keeps a count below 3,
    // subject to the width limits that follow.
    if (element.locked && !isChanged && fit.changedIndex >= 0 && current < 3) count = current;
    count = LimitByWidth(count, savedLength / fit.unit);
    // A jump of two goes only halfway: from 1 to 3 becomes 2.
    if (fit.halveJumps && std::abs(count - current) == 2) count = (current + count) / 2;
    element.chosenModuleCount = count;
    element.endPos = element.startPos + count * fit.unit;
    return count;
}

// One module too few or too many: the element whose width disagrees most takes or gives it.
void OneD_Debluring::SettleModuleTotal(int total, const CharacterFit& fit) {
    if (total != 10 && total != 12) return;
    const bool isShort = total == 10;
    int best = -1;
    // When a module is missing, only elements wider than their count qualify; when there is one
    // too many, the lowest residual wins even if it is positive.
    float extreme = isShort ? 0 : 100;
    for (int k = fit.first; k <= fit.last; ++k) {
        const OneDDeblurElement& element = m_elements[k];
        const int count = element.chosenModuleCount;
        if (element.locked || count == 1 || (isShort && count == 4)) continue;
        const float residual = element.chosenWidth - count * fit.unit;
        if (isShort ? residual <= extreme : residual >= extreme) continue;
        extreme = residual;
        best = k;
    }
    if (best >= 0) m_elements[best].chosenModuleCount += isShort ? 1 : -1;
}

// Within a colour the wider element has the higher count, and ink decides between alike widths.
void OneD_Debluring::SettleWithinColours(const CharacterFit& fit, float wideBar) {
    const auto forEachPair = [&](auto&& settle) {
        for (int j = fit.first; j <= fit.last; ++j) {
            // Starts at the first element of j's parity: with first 6, last 11 and j 9, k runs
            // over 7, 9 and 11. Each pair comes up in both orders, so the conditions test one
            // direction only.
            for (int k = fit.first + ((fit.first ^ j) & 1); k <= fit.last; k += 2) {
                if (k != j) settle(j, m_elements[j], k, m_elements[k]);
            }
        }
    };
    forEachPair([&](int, OneDDeblurElement& a, int, OneDDeblurElement& b) {
        if (a.locked || b.locked) return;
        if (b.chosenModuleCount < a.chosenModuleCount && a.chosenWidth < b.chosenWidth) {
            std::swap(a.chosenModuleCount, b.chosenModuleCount);
        }
        // Like the other steps here, this keeps the sum: 3 + 3 becomes 4 + 2.
        if (a.chosenModuleCount == 3 && b.chosenModuleCount == 3 && a.chosenWidth - b.chosenWidth > 0.8f * fit.unit) {
            a.chosenModuleCount = 4;
            b.chosenModuleCount = 2;
        }
    });
    forEachPair([&](int j, OneDDeblurElement& a, int k, OneDDeblurElement& b) {
        const bool areTwos = a.chosenModuleCount == 2 && b.chosenModuleCount == 2;
        if (j % 2 != 0 || k == fit.changedIndex || !areTwos || a.chosenWidth >= 2.3f * fit.unit) return;
        if (a.inkSum - b.inkSum <= 1200 || b.meanValue >= wideBar) return;
        a.chosenModuleCount = 3;
        b.chosenModuleCount = 1;
    });
    forEachPair([&](int j, OneDDeblurElement& a, int k, OneDDeblurElement& b) {
        if (j % 2 == 0 || k == fit.changedIndex || a.chosenModuleCount != 3 || b.chosenModuleCount != 1) return;
        if (a.inkSum - b.inkSum < 50) a.chosenModuleCount = b.chosenModuleCount = 2;
    });
}

void OneD_Debluring::FitCharacterModules(int first, int last, int changedIndex, int change, bool halveJumps) {
    constexpr int kModules = 11;
    const auto unit = static_cast<float>((m_elements[last].endPos - m_elements[first].startPos) / kModules);
    // The negated comparison also turns away NaN, and the lookup below needs at least one
    // extremum.
    if (!(unit > 0) || m_evenExtrema.empty()) return;
    const CharacterFit fit{first, last, changedIndex, change, halveJumps, unit};
    const float wideBar = m_evenExtrema[static_cast<size_t>(0.4f * m_evenExtrema.size())].value;
    // All positions are saved before the first fit, because fitting moves them.
    for (int k = first; k <= last; ++k) {
        OneDDeblurElement& element = m_elements[k];
        element.savedStartPos = element.startPos;
        element.savedEndPos = element.endPos;
        element.chosenWidth = static_cast<float>(element.FittedLength());
    }
    int total = 0;
    for (int k = first; k <= last; ++k) {
        total += FitElement(k, fit, wideBar);
        if (k < last) m_elements[k + 1].startPos = m_elements[k].endPos;
    }
    SettleModuleTotal(total, fit);
    SettleWithinColours(fit, wideBar);
    for (int k = first; k <= last; ++k) {
        m_elements[k].startPos = m_elements[k].savedStartPos;
        m_elements[k].endPos = m_elements[k].savedEndPos;
    }
}

}  // namespace orvane::lvx
