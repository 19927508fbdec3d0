/*
 * Turns a row's entries into module counts, one reading at a time. The constructor lists the
 * candidates of the ambiguous entries for the iterator, which holds one candidate number for them
 * in turn; GetCounts puts the chosen candidates between the settled counts, and Advance moves to
 * another combination.
 */
#include "deblur/bars/module_count_readings.h"

#include <algorithm>

namespace orvane::lvx {

// Both vectors are kept by reference, so they must outlive this object and stay unchanged.
ModuleCountReadings::ModuleCountReadings(const std::vector<ModuleCountEntry>& entries,
                                         const std::vector<CandidateGroup>& groups)
    : entries(entries), groups(groups) {
    std::vector<AmbiguousIndexValuesInfo> ambiguities;
    for (const ModuleCountEntry& entry : entries) {
        const CandidateGroup* group = FindGroup(entry);
        if (!group) continue;
        AmbiguousIndexValuesInfo& ambiguity = ambiguities.emplace_back();
        // Numbered among ambiguous entries alone, in the order in which GetCounts takes its
        // choices.
        ambiguity.ordinal = static_cast<int>(ambiguities.size()) - 1;
        for (int i = 0; i < group->candidateCount; ++i) {
            ambiguity.values.push_back(i);
            ambiguity.priority = std::max(ambiguity.priority, group->candidates[i].score);
        }
        mostCandidates = std::max(mostCandidates, group->candidateCount);
    }
    choices.Init(mostCandidates, ambiguities);
}

// An index out of range or a group without candidates makes the entry count as settled.
const CandidateGroup* ModuleCountReadings::FindGroup(const ModuleCountEntry& entry) const {
    if (entry.groupIndex < 0 || entry.groupIndex >= static_cast<int>(groups.size())) return nullptr;
    const CandidateGroup& group = groups[entry.groupIndex];
    return group.candidateCount > 0 ? &group : nullptr;
}

std::vector<int> ModuleCountReadings::GetCounts(std::vector<int>* elements) const {
    std::vector<int> counts;
    size_t nextChoice = 0;
    int element = 0;
    if (elements) elements->clear();
    for (const ModuleCountEntry& entry : entries) {
        const CandidateGroup* group = FindGroup(entry);
        if (!group) {
            counts.push_back(entry.moduleCount);
            if (elements) elements->push_back(element);
            ++element;
            continue;
        }
        const std::vector<int>& chosen =
            group->candidates[choices.GetCurAmbiguousWordsArray()[nextChoice++]].moduleCounts;
        counts.insert(counts.end(), chosen.begin(), chosen.end());
        for (int i = 0; elements && i < static_cast<int>(chosen.size()); ++i) {
            // Surplus counts go to the group's last element: three counts for elements 4 and 5 are
            // assigned 4, 5, 5.
            elements->push_back(std::min(element + i, group->lastElement));
        }
        element = group->lastElement + 1;
    }
    return counts;
}

}  // namespace orvane::lvx
