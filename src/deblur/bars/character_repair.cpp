/*
 * Brings a character to the number of modules that its format demands, or moves a module within a
 * Code 128 character whose sum is right but which isn't in the table. RepairCharacter adds up the
 * counts, deals with an open one, and hands over to MoveModuleWithin, ChangeByOne or ChangeByMany
 * according to what is lacking. These choose from RankModuleChangeCandidates, which sorts the
 * elements that MayChange admits by cost. ApplyCountChange keeps the old count as the alternative,
 * and the rankings that skip such elements then leave a changed one alone.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "deblur/bars/character_layout.h"
#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

constexpr int kMostModules = 4;

int Alternative(const OneDDeblurElement& element) { return element.altModuleCount > 0 ? element.altModuleCount : 0; }

}  // namespace

// The new extent of an element against those of its neighbours in the character, in hundredths of a pixel.
int OneD_Debluring::NeighbourPenalty(int index, int first, int last, int change) const {
    const OneDDeblurElement& element = m_elements[index];
    const double half = (element.ModuleCount() + change) * element.moduleWidthAt / 2;
    const auto reachOf = [](const OneDDeblurElement& other) { return other.ModuleCount() * other.moduleWidthAt / 2; };
    int penalty = 0;
    const auto add = [&](double gap) {
        // A shrinking element is charged for the gap it leaves, a growing one for the overlap.
        // Growing to 3 modules of 5 pixels around centre 20, it starts at 12.5; a neighbour that
        // ends at 13.5 then costs 100.
        const double misfit = change < 0 ? gap : -gap;
        if (misfit > 0) penalty += static_cast<int>(misfit * 100);
    };
    if (index > first) {
        const OneDDeblurElement& before = m_elements[index - 1];
        add(element.centrePos - half - (before.centrePos + reachOf(before)));
    }
    if (index < last) {
        const OneDDeblurElement& behind = m_elements[index + 1];
        add(behind.centrePos - reachOf(behind) - (element.centrePos + half));
    }
    // An element at the border of the character is compared on one side only, so its penalty
    // counts twice.
    return index == first || index == last ? 2 * penalty : penalty;
}

bool OneD_Debluring::MayChange(int index, int change, bool skipWithAlternative) const {
    const OneDDeblurElement& element = m_elements[index];
    const int count = element.ModuleCount(), changed = count + change;
    if (element.locked || element.pass3Tried || (skipWithAlternative && element.altModuleCount >= 1)) return false;
    if (changed <= 0 || changed > kMostModules || (changed == 1 && element.wideByGrey)) return false;
    const float width = CorrectedWidth(index);
    // One module may become two on any one of three grounds: room beside it, a width of at least
    // two modules, or a level that isn't faint. An element with splitFromWide set stays at one
    // regardless.
    if (count == 1 && change > 0) {
        if (element.splitFromWide) return false;
        return HasRoomToWiden(index, 0) || width >= 2 * element.moduleWidthAt || !IsFaintElement(index, 0.7f);
    }
    // Two modules may become one unless everything speaks for two: there is room, the width is
    // above 1.7 modules and the level is classed as 2.
    if (count == 2 && change < 0) {
        return !HasRoomToWiden(index, 0) || width <= 1.7 * element.moduleWidthAt ||
               ClassifyByExtremumLevel(m_elements, index, 0.35f) != 2;
    }
    return true;
}

// Which elements would take a module more or less most easily, the cheapest first; empty when none may.
std::vector<OneD_Debluring::CandidateCost> OneD_Debluring::RankModuleChangeCandidates(int first, int last, int change,
                                                                                      bool useEdgeWidth,
                                                                                      bool skipWithAlternative) const {
    std::vector<CandidateCost> candidates;
    for (int j = first; j <= last; ++j) {
        if (!MayChange(j, change, skipWithAlternative)) continue;
        const OneDDeblurElement& element = m_elements[j];
        const double module = element.moduleWidthAt;
        const double length = useEdgeWidth ? element.Width() : element.FittedLength();
        const double error = std::abs(length - (element.ModuleCount() + change) * module);
        const double neighbours = NeighbourPenalty(j, first, last, change) / module;
        // Both parts are in hundredths of a module. With modules of 5 pixels, a penalty of 100 and
        // an error of 2 pixels give 20 * 0.6 + 40 * 0.4 = 28.
        candidates.push_back({j, static_cast<int>(neighbours * 0.6 + static_cast<int>(error / module * 100) * 0.4)});
    }
    // Among equal costs the element that comes first stays ahead.
    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const CandidateCost& a, const CandidateCost& b) { return a.cost < b.cost; });
    return candidates;
}

// The element takes the new count and keeps the old one as its alternative.
void OneD_Debluring::ApplyCountChange(int index, int change) {
    OneDDeblurElement& element = m_elements[index];
    const int count = element.ModuleCount();
    // The old count and width must be saved before the lines below overwrite them. startPos and
    // endPos aren't moved.
    element.altModuleCount = count;
    element.altWidth = element.chosenWidth;
    element.baseModuleCount = element.chosenModuleCount = count + change;
    element.chosenWidth = element.Width();
}

// Whether the character's counts are valid, with up to two of them changed.
bool OneD_Debluring::DecodesWith(int first, std::initializer_list<CountChange> changes) const {
    const int count = CharacterLayout::Of(m_targetFormat).elements;
    std::array<int, 9> modules{};
    for (int k = 0; k < count; ++k) modules[k] = m_elements[first + k].ModuleCount();
    // The changes go into a copy, so m_elements stays as it is. They are given by element index,
    // which must lie in the character, and so have to be applied before the copy is turned into
    // reading order.
    for (const CountChange& change : changes) modules[change.index - first] += change.change;
    if (m_direction < 0) std::reverse(modules.begin(), modules.begin() + count);
    return CharacterIndex(m_targetFormat, modules.data()) >= 0;
}

// How many modules the character lacks once its one open count is settled; that may settle it or change the element.
int OneD_Debluring::ResolveAlternative(int first, int last, int index, int sum, bool useEdgeWidth, bool& isSettled) {
    OneDDeblurElement& element = m_elements[index];
    const int modules = CharacterLayout::Of(m_targetFormat).modules;
    // The sum with the other count in place: a sum of 10 with a count of 2 and an alternative of 3
    // becomes 11.
    const int otherSum = sum + element.altModuleCount - element.ModuleCount();
    // Neither count is enough, so another module is needed whichever is right. The answer is 1
    // even if more are lacking.
    if (sum < modules && otherSum < modules) return 1;
    if (sum > modules && otherSum > modules) return -1;
    const bool takesAlternative = sum != modules;
    // One sum is too small and the other too large, so the count stays open.
    if (takesAlternative && otherSum != modules) return 0;
    if (m_targetFormat != BF_CODE_128 && m_targetFormat != BF_CODE_93) return 0;
    const int change = takesAlternative ? element.altModuleCount - element.ModuleCount() : 0;
    // A character that is valid this way needs no repair; its count stays open, and
    // LockDecodableCharacters can settle it.
    if (DecodesWith(first, {{index, change}})) return 0;

    if (takesAlternative) element.SwapCounts();
    const auto isFirst = [&](int direction) {
        // Elements with an alternative can't be skipped here, because the one in question has one.
        const auto ranking = RankModuleChangeCandidates(first, last, direction, useEdgeWidth, false);
        return !ranking.empty() && ranking.front().index == index;
    };
    const bool isAlternativeLess = element.altModuleCount < element.ModuleCount();
    const bool shrinksFirst = isFirst(-1);
    // The element would rather shrink, but its alternative is larger, so the present count stands
    // and the repair goes on with the other elements.
    if (shrinksFirst && !isAlternativeLess) {
        element.altModuleCount = 0;
        element.pass3Tried = isSettled = true;
        return 0;
    }
    // The count changes only if the element is the cheapest one to move towards its alternative.
    if (!shrinksFirst && (isAlternativeLess || !isFirst(1))) return 0;
    element.SwapCounts();
    // The sum was right before the swap, so the other elements must make up the difference: going
    // from 3 to 2 leaves one module lacking. The mark below keeps this element out of the ranking
    // that looks for it.
    const int lacking = element.altModuleCount - element.chosenModuleCount;
    element.altModuleCount = 0;
    element.pass3Tried = true;
    return lacking;
}

// The sum is right, but the character isn't: one element gives a module to another.
bool OneD_Debluring::MoveModuleWithin(int first, int last, bool useEdgeWidth) {
    // With the cheapest at 20, a cost of 24 is already too much. The second limit holds only for
    // pairs that aren't neighbours.
    constexpr int kMostExcess = 4, kMostCost = 41;
    if (m_evenExtrema.empty() || m_oddExtrema.empty()) return false;
    const auto shrinks = RankModuleChangeCandidates(first, last, -1, useEdgeWidth, true);
    const auto grows = RankModuleChangeCandidates(first, last, 1, useEdgeWidth, true);
    if (shrinks.empty() || grows.empty()) return false;
    const float brightBar = m_evenExtrema[m_evenExtrema.size() / 2].value;
    const float darkSpace = m_oddExtrema[static_cast<size_t>(0.4f * m_oddExtrema.size())].value;
    const auto mayGrow = [&](const CandidateCost& grow) {
        const OneDDeblurElement& element = m_elements[grow.index];
        // A single module may grow on its cost alone. A wider bar must be at least as bright as
        // the middle entry of its list, and a wider space no brighter than the entry 40 percent
        // into its own.
        if (element.ModuleCount() == 1) return grow.cost < grows[0].cost + kMostExcess;
        return grow.index % 2 == 0 ? element.extremumValue >= brightBar : element.extremumValue <= darkSpace;
    };
    // The two cheapest of each kind are paired, and the cheapest growing element meets both
    // shrinking ones before the next has its turn.
    for (size_t g = 0; g < std::min<size_t>(grows.size(), 2); ++g) {
        for (size_t s = 0; s < std::min<size_t>(shrinks.size(), 2); ++s) {
            const CandidateCost &shrink = shrinks[s], &grow = grows[g];
            if (shrink.index == grow.index || shrink.cost >= shrinks[0].cost + kMostExcess || !mayGrow(grow)) continue;
            const bool areNeighbours = std::abs(shrink.index - grow.index) == 1;
            if (!areNeighbours && std::max(shrink.cost, grow.cost) >= kMostCost) continue;
            ApplyCountChange(shrink.index, -1);
            ApplyCountChange(grow.index, 1);
            return true;
        }
    }
    return false;
}

// One module lacks or is too many.
bool OneD_Debluring::ChangeByOne(int first, int last, int lacking, bool useEdgeWidth) {
    const auto ranking = RankModuleChangeCandidates(first, last, lacking, useEdgeWidth, true);
    if (ranking.empty() || ranking[0].cost >= 100) return false;
    int winner = ranking[0].index;
    if (ranking.size() > 1) {
        const CandidateCost &best = ranking[0], &second = ranking[1];
        const int difference = second.cost - best.cost;
        const bool areBars = best.index % 2 == 0 && second.index % 2 == 0;
        if (difference > std::max(8.0, 0.03 * best.cost) && second.cost >= 80) {
            // the best is clearly better
        } else if (areBars && lacking > 0) {
            float lowest = 255, highest = 0;
            for (int j = first; j <= last; ++j) {
                lowest = std::min(lowest, m_elements[j].extremumValue);
                highest = std::max(highest, m_elements[j].extremumValue);
            }
            // The brighter bar is the wider one.
            const float ahead = m_elements[second.index].extremumValue - m_elements[best.index].extremumValue;
            // With levels from 100 to 200 in the character, the second bar must be brighter by
            // more than 5 to win despite its higher cost.
            if (ahead * 100 > 5 * (highest - lowest)) winner = second.index;
        } else if (difference < 3 && second.cost > 70) {
            // Both are costly and almost equal, so neither is chosen.
            return false;
        } else if (!DecodesWith(first, {{best.index, lacking}}) && DecodesWith(first, {{second.index, lacking}})) {
            winner = second.index;
        }
    }

    if (m_targetFormat == kEan13Formats) {
        if (m_formatMethod != kStartStop) return false;
        // Unlike ApplyCountChange, this keeps no alternative and leaves baseModuleCount as it was.
        m_elements[winner].chosenModuleCount = m_elements[winner].ModuleCount() + lacking;
        return true;
    }
    ApplyCountChange(winner, lacking);
    // A count has changed by now, so every return from here on is true. Only Code 128 goes on,
    // when the cheapest element was taken and the character still isn't in the table.
    if (m_targetFormat != BF_CODE_128 || winner != ranking[0].index || DecodesWith(first, {})) return true;
    const auto shrinks = RankModuleChangeCandidates(first, last, -1, useEdgeWidth, true);
    const auto grows = RankModuleChangeCandidates(first, last, 1, useEdgeWidth, true);
    if (shrinks.empty() || grows.empty() || shrinks[0].index == grows[0].index) return true;
    const int shrink = shrinks[0].index, grow = grows[0].index;
    // Neighbours exchange a module even if the character stays invalid; elements further apart do
    // so only if it becomes valid.
    if (std::abs(shrink - grow) == 1 || DecodesWith(first, {{shrink, -1}, {grow, 1}})) {
        ApplyCountChange(shrink, -1);
        ApplyCountChange(grow, 1);
    }
    return true;
}

// Several modules lack or are too many.
bool OneD_Debluring::ChangeByMany(int first, int last, int lacking) {
    constexpr int kClearDifference = 21;
    const int sign = lacking > 0 ? 1 : -1;
    const int step = m_targetFormat == BF_CODE_39 ? 2 : 1;  // from narrow to wide
    const auto apply = [&](const CandidateCost& candidate) {
        const int changed = m_elements[candidate.index].ModuleCount() + sign * step;
        // MayChange was asked about one module only, so the whole step is checked here: with a
        // step of 2, a count of 2 can't shrink and a count of 3 can't grow.
        if (changed < 1 || changed > kMostModules) return false;
        ApplyCountChange(candidate.index, sign * step);
        return true;
    };
    bool hasChanged = false;
    for (int left = std::abs(lacking); left > 0; left -= step) {
        const auto ranking = RankModuleChangeCandidates(first, last, sign, true, true);
        if (ranking.empty()) break;
        // Close costs don't tell the elements apart, so as many as are needed change at once: 4
        // lacking modules in Code 39 take the 2 cheapest. A clear winner changes alone and the
        // rest are ranked anew, since its new extent alters its neighbours' penalties.
        if (ranking.size() > 1 && ranking[1].cost - ranking[0].cost < kClearDifference) {
            const size_t count = std::min<size_t>(left / step, ranking.size());
            for (size_t k = 0; k < count; ++k) hasChanged = apply(ranking[k]) || hasChanged;
            break;
        }
        hasChanged = apply(ranking[0]) || hasChanged;
        // Keeps the element out of the next ranking even when its change was refused; otherwise it
        // would come up first again.
        m_elements[ranking[0].index].pass3Tried = true;
    }
    return hasChanged;
}

// Brings a character to the number of modules that it must have. True when a count was changed.
bool OneD_Debluring::RepairCharacter(int character, bool useEdgeWidth) {
    const CharacterLayout layout = CharacterLayout::Of(m_targetFormat);
    const bool isEan = m_targetFormat == kEan13Formats;
    const size_t records = m_elements.size();
    // The fixed places of these formats hold only for a code with all its elements and the
    // sentinel.
    if ((isEan && records != kEan13Records) || (m_targetFormat == BF_UPC_E && records != kUpcERecords)) return false;
    const int first = FirstElementOfCharacter(m_targetFormat, m_direction, character);
    const int last = first + layout.elements - 1;
    if (layout.elements == 0 || first < 0 || last > LastElement() || m_elements[first].characterLocked) return false;

    int sum = 0, alternatives = 0, ambiguous = -1;
    for (int j = first; j <= last; ++j) {
        OneDDeblurElement& element = m_elements[j];
        // A mark left by an earlier repair or by DeblurCharactersPass3 would make MayChange refuse
        // the element.
        element.pass3Tried = false;
        sum += element.ModuleCount();
        if (Alternative(element) == 0) continue;
        ++alternatives;
        ambiguous = j;
    }
    // Positive when modules are missing, negative when there are too many.
    int lacking = layout.modules - sum;
    if (isEan) {
        if (alternatives > 0 && lacking == 0 && DecodesWith(first, {})) {
            for (int j = first; j <= last; ++j) m_elements[j].altModuleCount = 0;
            alternatives = 0;
        } else if (alternatives > 0 && lacking != 0) {
            OneDDeblurElement& element = m_elements[ambiguous];
            // A count of 1 with an alternative of 2 completes a character that lacks one module.
            // Of several open elements only the last is looked at.
            if (lacking == element.altModuleCount - element.ModuleCount()) {
                element.chosenModuleCount = element.altModuleCount;
                element.altModuleCount = 0;
                --alternatives;
                lacking = 0;
            }
        }
    } else if (alternatives > 1) {
        return false;
    } else if (alternatives == 1) {
        bool isSettled = false;
        lacking = ResolveAlternative(first, last, ambiguous, sum, useEdgeWidth, isSettled);
        if (isSettled) alternatives = 0;
    }

    if (lacking == 0) {
        // With the right sum, only a Code 128 character that has no open count and isn't in the
        // table goes on to move a module.
        if (alternatives > 0 || m_targetFormat != BF_CODE_128 || DecodesWith(first, {})) return false;
        return MoveModuleWithin(first, last, useEdgeWidth);
    }
    return std::abs(lacking) == 1 ? ChangeByOne(first, last, lacking, useEdgeWidth)
                                  : ChangeByMany(first, last, lacking);
}

}  // namespace orvane::lvx
