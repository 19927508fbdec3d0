/*
 * Lists likely module count sequences for the places in a row of elements where the count is in
 * doubt. BuildCandidateGroups splits the elements into characters or runs, writes settled counts
 * as entries and gives each open stretch a CandidateGroup. The enumerators write trial counts into
 * baseModuleCount, mostly picking between chosenModuleCount and altModuleCount, score them and
 * keep at most eight, lowest score first. They work on the shared m_elements, so trial counts, and
 * positions moved by RefitRunAndScore, remain after a call.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>

#include "deblur/bars/character_layout.h"
#include "deblur/bars/oned_debluring.h"
#include "oned/characters/fragment_decoder.h"
#include "platform/base/ovdataprioriterater.h"

namespace orvane::lvx {
namespace {

constexpr int kMostCandidates = 8;
constexpr int kMostCombinations = 128;  // of a group, most of which add no candidate

// A count below 1 means none has been settled, and an alternative above 0 means there are two to
// choose from.
bool IsUncertain(const OneDDeblurElement& element) {
    return element.chosenModuleCount < 1 || element.altModuleCount > 0;
}

// The result is cut to whole tenths: 2 modules of width 3.0 against a length of 6.45 differ by
// 0.45 and give 4.
int TenthsOff(double modules, const OneDDeblurElement& element) {
    return static_cast<int>(std::abs(modules * element.moduleWidthAt - element.FittedLength()) * 10);
}

void AddCandidate(CandidateGroup& group, std::vector<int> counts, int score) {
    // Once the group is full, further sequences are dropped without notice, even better ones. The
    // third value records the order of finding.
    if (group.candidateCount >= kMostCandidates) return;
    group.candidates[group.candidateCount] = {std::move(counts), score, group.candidateCount};
    ++group.candidateCount;
}

// First and last elements of start, characters and stop, or of the guards and digits; empty when the count is wrong.
std::vector<std::pair<int, int>> CharacterRanges(uint64_t format, int direction, int elements) {
    std::vector<std::pair<int, int>> ranges;
    if (format == kEan13Formats) {
        if (elements != kEan13Elements) return ranges;
        ranges.emplace_back(0, 2);
        for (int c = 0; c < kEan13Characters; ++c) {
            // The start guard takes elements 0 to 2 and six digits of four elements take 3 to 26,
            // which puts the five of the middle guard at 27 to 31.
            if (c == 6) ranges.emplace_back(27, 31);
            const int first = FirstElementOfCharacter(format, 1, c);
            ranges.emplace_back(first, first + 3);
        }
        ranges.emplace_back(elements - 3, elements - 1);
        return ranges;
    }
    // The stop has seven elements and the other units six, and backwards the stop lies first. 25
    // elements make 4 units: forwards 0-5, 6-11, 12-17, 18-24, backwards 0-6, 7-12, 13-18, 19-24.
    const int units = elements / 6;
    int first = 0;
    for (int unit = 0; unit < units; ++unit) {
        const bool isStop = direction > 0 ? unit == units - 1 : unit == 0;
        const int last = unit == units - 1 ? elements - 1 : first + (isStop ? 6 : 5);
        ranges.emplace_back(first, last);
        first = last + 1;
    }
    return ranges;
}

// Changes in the middle of a group come before changes at its ends.
std::vector<AmbiguousIndexValuesInfo> OpenCounts(const std::vector<OneDDeblurElement>& elements, int first, int last,
                                                 int fixed) {
    const int step = std::max(1, 50 / (last - first + 1));
    std::vector<AmbiguousIndexValuesInfo> entries;
    for (int j = first; j <= last; ++j) {
        if (j == fixed) continue;
        AmbiguousIndexValuesInfo& entry = entries.emplace_back();
        // Value 0 stands for the chosen count and 1 for the alternative. In a run, where one
        // element is fixed, all others offer both; in a character only those with an alternative
        // do.
        entry.values = {0};
        if (fixed >= 0 || elements[j].altModuleCount > 0) entry.values.push_back(1);
        // Six elements give step 8 and the priorities 100, 92, 84, 84, 92, 100.
        entry.priority = 100 - step * std::min(j - first, last - j);
        entry.ordinal = static_cast<int>(entries.size()) - 1;
    }
    return entries;
}

}  // namespace

std::vector<int> OneD_Debluring::BaseCounts(int first, int last) const {
    std::vector<int> counts;
    for (int j = first; j <= last; ++j) counts.push_back(m_elements[j].baseModuleCount);
    return counts;
}

// Lays the elements out from both ends inwards and tells how badly the middle one fits into what is left.
int OneD_Debluring::RefitRunAndScore(int first, int last, bool recount) {
    // An even run takes the left one of its two middle elements. The outer edges stay put: at
    // width 2, a run from 0 to 12 with end counts 1 and 2 fills 0 to 2 and 8 to 12, leaving 2 to 8
    // for the middle.
    const int middle = first + (last - first) / 2;
    const auto lengthOf = [](const OneDDeblurElement& element) {
        return element.baseModuleCount * element.moduleWidthAt;
    };
    for (int j = first; j < middle; ++j) {
        if (j > first) m_elements[j].startPos = m_elements[j - 1].endPos;
        m_elements[j].endPos = static_cast<int>(m_elements[j].startPos + lengthOf(m_elements[j]));
    }
    for (int j = last; j > middle; --j) {
        if (j < last) m_elements[j].endPos = m_elements[j + 1].startPos;
        m_elements[j].startPos = static_cast<int>(m_elements[j].endPos - lengthOf(m_elements[j]));
    }
    OneDDeblurElement& element = m_elements[middle];
    if (middle > first) element.startPos = m_elements[middle - 1].endPos;
    if (middle < last) element.endPos = m_elements[middle + 1].startPos;
    if (recount) {
        element.baseModuleCount =
            EvaluateModuleCandidates(static_cast<float>(element.FittedLength()),
                                     static_cast<float>(element.moduleWidthAt), m_twoWidthMode, MaxModules(middle));
    }
    return TenthsOff(element.baseModuleCount, element);
}

// Whether the group is one whole character whose counts are valid.
bool OneD_Debluring::IsGroupDecodable(const CandidateGroup& group) const {
    const int first = group.firstElement, last = group.lastElement;
    const bool isEan = m_targetFormat == kEan13Formats;
    // The first and last ranges hold start, stop or guards, so they are not looked up as
    // characters.
    if (first <= (isEan ? 2 : 5) || last == LastElement()) return false;
    std::array<int, 9> modules{};
    const int count = CharacterLayout::Of(m_targetFormat).elements;
    for (int k = 0; k < count; ++k) modules[k] = m_elements[first + k].baseModuleCount;
    if (m_direction < 0) std::reverse(modules.begin(), modules.begin() + count);
    const int row = CharacterIndex(m_targetFormat, modules.data());
    const bool isSetB = isEan && row > 9;
    // Rows above 9 are accepted only in the half that is read before the middle guard, which has
    // the low indices forwards and the high ones backwards.
    if (isSetB && ((m_direction > 0 && first > 31) || (m_direction < 0 && last < 27))) return false;
    return row >= 0;
}

int OneD_Debluring::ScoreCombination(const CandidateGroup& group) {
    int sum = 0, stretches = 0, modules = 0;
    for (int j = group.firstElement; j <= group.lastElement; ++j) modules += m_elements[j].baseModuleCount;
    for (int j = group.firstElement; j <= group.lastElement; ++j) {
        if (!IsUncertain(m_elements[j])) continue;
        int last = j;
        while (last < group.lastElement && IsUncertain(m_elements[last + 1])) ++last;
        if (last == j) {
            sum += TenthsOff(m_elements[j].baseModuleCount, m_elements[j]);
        } else {
            const OneDDeblurElement& middle = m_elements[j + (last - j) / 2];
            const int count = middle.baseModuleCount;
            sum += RefitRunAndScore(j, last, count != middle.chosenModuleCount && count != middle.altModuleCount);
        }
        ++stretches;
        j = last;
    }
    // The number of modules of a Code 128 character serves every format.
    const int misfit = std::abs(modules - 11);
    // Lower is better. Only sequences that do not decode get here, and among them 11 modules weigh
    // as much as two too many or too few: a mean of 5 gives 205 for 12 modules and 305 for 11. The
    // result is at least 200, while a decodable group has 0.
    return sum / std::max(stretches, 1) + 100 + 100 * (misfit == 0 ? 2 : misfit);
}

void OneD_Debluring::EnumerateCharacter(CandidateGroup& group) {
    const int first = group.firstElement, last = group.lastElement;
    // No element is fixed, so choice has one value for each element and j - first indexes it. Each
    // pass adds a candidate, so there are at most eight passes.
    OVDataPriorIterater combinations(2, OpenCounts(m_elements, first, last, -1));
    int tried = 0;
    do {
        const std::vector<int>& choice = combinations.GetCurAmbiguousWordsArray();
        for (int j = first; j <= last; ++j) {
            OneDDeblurElement& element = m_elements[j];
            element.baseModuleCount = choice[j - first] == 1 ? element.altModuleCount : element.chosenModuleCount;
        }
        std::vector<int> counts = BaseCounts(first, last);
        const int score = IsGroupDecodable(group) ? 0 : ScoreCombination(group);
        AddCandidate(group, std::move(counts), score);
    } while (group.candidateCount < kMostCandidates && ++tried < kMostCombinations &&
             combinations.UpdateCurAmbiguousWordsArray());
}

// Tries both counts of one element and keeps those that the widths of the whole run agree with.
void OneD_Debluring::ScoreElementAlternatives(CandidateGroup& group, int index) {
    constexpr int kLeastScore = 30;  // of 100
    const int first = group.firstElement, last = group.lastElement;
    OneDDeblurElement& element = m_elements[index];
    for (int count : {element.chosenModuleCount, element.altModuleCount}) {
        element.baseModuleCount = count;
        std::vector<int> counts = BaseCounts(first, last), widths;
        for (int j = first; j <= last; ++j) widths.push_back(static_cast<int>(m_elements[j].FittedLength() * 100));
        const int score = ScoreWidthPattern(static_cast<int>(element.moduleWidthAt * 100), widths.data(),
                                            static_cast<int>(widths.size()), counts.data(), 0);
        // The pattern score is turned round because candidates sort lowest first: 85 becomes 15,
        // and the least accepted, 30, becomes 70.
        if (score >= kLeastScore) AddCandidate(group, std::move(counts), 100 - score);
    }
}

void OneD_Debluring::AddRefittedCandidates(CandidateGroup& group, int middle) {
    const int first = group.firstElement, last = group.lastElement;
    std::vector<int> chosen;
    for (int j = first; j <= last; ++j) chosen.push_back(m_elements[j].chosenModuleCount);
    const int score = RefitRunAndScore(first, last, true);
    OneDDeblurElement& element = m_elements[middle];
    const int count = element.baseModuleCount;
    // EnumerateRun has already put the chosen sequence into the group, so only a different one is
    // added, and only if the middle count is one of the element's own two.
    if (BaseCounts(first, last) != chosen && (count == element.chosenModuleCount || count == element.altModuleCount)) {
        AddCandidate(group, BaseCounts(first, last), score);
    }

    // Halfway between two counts: the other one, too.
    const double excess = element.FittedLength() - count * element.moduleWidthAt;
    // Length 7.5 at width 3 and count 2 leaves 1.5 over, a share of 0.5, so count 3 is tried too
    // and scores 15. Shares up to 0.4 or from 0.6 add nothing.
    const double share = std::abs(excess) / element.moduleWidthAt;
    if (share <= 0.4 || share >= 0.6) return;
    const int other = count + (excess > 0 ? 1 : -1);
    if (other < 1 || other > 4) return;
    element.baseModuleCount = other;
    if (BaseCounts(first, last) != chosen) AddCandidate(group, BaseCounts(first, last), TenthsOff(other, element));
}

void OneD_Debluring::EnumerateRun(CandidateGroup& group) {
    const int first = group.firstElement, last = group.lastElement, middle = first + (last - first) / 2;
    // The chosen counts come first, scored by their worst element. With kStartStop they get no
    // place of their own and must pass ScoreElementAlternatives like the rest.
    if (m_formatMethod != kStartStop) {
        std::vector<int> chosen;
        int score = 0;
        for (int j = first; j <= last; ++j) {
            chosen.push_back(m_elements[j].chosenModuleCount);
            score = std::max(score, TenthsOff(m_elements[j].chosenModuleCount, m_elements[j]));
        }
        AddCandidate(group, std::move(chosen), score);
    }
    OVDataPriorIterater combinations(2, OpenCounts(m_elements, first, last, middle));
    int tried = 0;
    do {
        const std::vector<int>& choice = combinations.GetCurAmbiguousWordsArray();
        for (int j = first, k = 0; j <= last; ++j) {
            OneDDeblurElement& element = m_elements[j];
            // choice leaves out the middle element, so k moves on only for the others.
            if (j != middle) {
                element.baseModuleCount = choice[k++] == 1 ? element.altModuleCount : element.chosenModuleCount;
            }
        }
        if (m_formatMethod == kStartStop) {
            ScoreElementAlternatives(group, middle);
        } else {
            AddRefittedCandidates(group, middle);
        }
    } while (group.candidateCount < kMostCandidates && ++tried < kMostCombinations &&
             combinations.UpdateCurAmbiguousWordsArray());
}

void OneD_Debluring::EnumerateGroupCandidates(CandidateGroup& group, bool byCharacter) {
    if (group.firstElement == group.lastElement) {
        const OneDDeblurElement& element = m_elements[group.firstElement];
        for (int count : {element.chosenModuleCount, element.altModuleCount}) {
            AddCandidate(group, {count}, TenthsOff(count, element));
        }
    } else {
        byCharacter ? EnumerateCharacter(group) : EnumerateRun(group);
    }
    // The sort is stable, so sequences of equal score stay in the order they were found.
    std::stable_sort(group.candidates, group.candidates + group.candidateCount,
                     [](const GroupCandidate& a, const GroupCandidate& b) { return a.score < b.score; });
}

// Settled counts, and between them groups of elements with several sequences to choose from.
void OneD_Debluring::BuildCandidateGroups(std::vector<ModuleCountEntry>& entries, std::vector<CandidateGroup>& groups) {
    entries.clear();
    groups.clear();
    const bool isSixed = m_targetFormat == BF_CODE_128 || m_targetFormat == BF_CODE_93;
    // Code 128 and Code 93 are split into characters only when the direction is known, since it
    // decides where the longer stop lies.
    const bool byCharacter = (isSixed && m_direction != 0) || m_targetFormat == kEan13Formats;
    std::vector<std::pair<int, int>> ranges;
    if (byCharacter) {
        ranges = CharacterRanges(m_targetFormat, m_direction, LastElement() + 1);
    } else {
        // Neighbouring uncertain elements form one range; a settled one stands alone.
        for (int first = 0; first <= LastElement(); ++first) {
            int last = first;
            while (last < LastElement() && IsUncertain(m_elements[first]) && IsUncertain(m_elements[last + 1])) ++last;
            ranges.emplace_back(first, last);
            first = last;
        }
    }

    for (const auto& [first, last] : ranges) {
        // Within characters, a count below 1 without an alternative offers nothing to choose and
        // does not open a group.
        const auto isOpen = [&](const OneDDeblurElement& element) {
            return byCharacter ? element.altModuleCount > 0 : IsUncertain(element);
        };
        if (std::none_of(m_elements.begin() + first, m_elements.begin() + last + 1, isOpen)) {
            for (int j = first; j <= last; ++j) entries.push_back({m_elements[j].chosenModuleCount, -1});
            continue;
        }
        CandidateGroup& group = groups.emplace_back();
        group.firstElement = first;
        group.lastElement = last;
        EnumerateGroupCandidates(group, byCharacter);
        // A single candidate leaves no choice, so its counts go in as settled ones. The group
        // itself stays in the list, so indices are still the places in groups.
        if (group.candidateCount == 1) {
            for (int count : group.candidates[0].moduleCounts) entries.push_back({count, -1});
        } else {
            // One entry stands for the whole group, which may also have no candidate. Counts 1,
            // open, 2 become {1, -1}, {0, 0}, {2, -1}.
            entries.push_back({0, static_cast<int>(groups.size()) - 1});
        }
    }
}

}  // namespace orvane::lvx
