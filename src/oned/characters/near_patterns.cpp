/*
 * Widens a list of character candidates with table rows that nearly fit the measured widths. Each
 * row is compared by its summed error, where an edge that moved between two neighbours counts
 * once, and fitting rows are added as copies of one template pattern. A last pass then lowers the
 * score of doubtful candidates.
 */
#include "oned/characters/near_patterns.h"

#include <algorithm>
#include <cstdlib>

namespace orvane::lvx {
namespace {

bool IsNear(const NearPatternRule& rule, const int* widths, const int* modules) {
    int total = 0, previous = 0;
    for (int i = 0; i < rule.table.elementsPerPattern; ++i) {
        const int error = widths[i] - modules[i] * rule.moduleWidth;
        if (std::abs(error) >= 2 * rule.moduleWidth) return false;
        // With modules 10 wide, errors of +10 and -10 side by side are one moved edge and cost 10,
        // which still passes. Clearing `previous` keeps the second error from also cancelling a
        // third: +10, -10, +10 costs 20 and fails. It is 0 for the first element too, so modules[i
        // - 1] is never read before the row.
        if (error != 0 && error == -previous) {
            if (rule.refusesDoubleStep && std::abs(modules[i] - modules[i - 1]) == 2) return false;
            previous = 0;
            continue;
        }
        total += std::abs(error);
        previous = error;
    }
    return total <= rule.moduleWidth;
}

// An element that fits beside one that is a module too wide or too narrow.
bool HasStrayModule(const OnedPattern& pattern, const int* widths, int moduleWidth) {
    // The comparison is exact, so this only responds to widths that are whole multiples of the
    // module width.
    const auto fits = [&](int i) { return widths[i] == pattern.mValues[i] * moduleWidth; };
    const auto isStray = [&](int i) {
        return (pattern.mValues[i] == 1 && widths[i] == 2 * moduleWidth) ||
               (pattern.mValues[i] == 2 && widths[i] == moduleWidth);
    };
    for (int i = 0; i + 1 < pattern.mElementCount; ++i) {
        if ((fits(i) && isStray(i + 1)) || (isStray(i) && fits(i + 1))) return true;
    }
    return false;
}

}  // namespace

void AppendNearPatterns(const NearPatternRule& rule, const int* widths, int score, const int excludedValues[3],
                        std::vector<OnedPattern>& patterns) {
    constexpr int kDefaultScore = 50, kStrayModuleLoss = 2;
    OnedPattern pattern;
    if (patterns.empty()) {
        pattern.mScore = pattern.mMatchScore = score > 0 ? score : kDefaultScore;
    } else {
        pattern = patterns.front();
        // The template may come from another character; its old module counts must not remain
        // behind the new ones.
        std::fill_n(pattern.mValues, 16, 0);
    }
    const int elements = pattern.mElementCount = rule.table.elementsPerPattern;
    for (int row = 0; row < rule.table.patternCount; ++row) {
        if (std::find(excludedValues, excludedValues + 3, row) != excludedValues + 3) continue;
        const int* modules = rule.table.patternTable + row * elements;
        if (!IsNear(rule, widths, modules)) continue;
        pattern.mSymbolValue = row;
        std::copy_n(modules, elements, pattern.mValues);
        patterns.push_back(pattern);
    }
    // Patterns that were in the list before the call lose points as well, so a repeated call on
    // the same list would charge them again.
    for (OnedPattern& candidate : patterns) {
        if (!HasStrayModule(candidate, widths, rule.moduleWidth)) continue;
        candidate.mScore -= kStrayModuleLoss;
        candidate.mMatchScore -= kStrayModuleLoss;
    }
}

}  // namespace orvane::lvx
