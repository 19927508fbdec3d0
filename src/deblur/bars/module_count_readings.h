#pragma once

#include <vector>

#include "deblur/bars/debluring_records.h"
#include "platform/base/ovdataprioriterater.h"

namespace orvane::lvx {

// Module counts of a row, some stretches of which have several readings: all of them, the likeliest first.
class ModuleCountReadings {
public:
    ModuleCountReadings(const std::vector<ModuleCountEntry>& entries, const std::vector<CandidateGroup>& groups);

    bool IsSettled() const { return mostCandidates == 0; }
    // Counts of the current reading. `elements` receives the element that each count belongs to.
    std::vector<int> GetCounts(std::vector<int>* elements = nullptr) const;
    bool Advance() { return !IsSettled() && choices.UpdateCurAmbiguousWordsArray(); }  // false: there are no more

private:
    const CandidateGroup* FindGroup(const ModuleCountEntry& entry) const;  // null = the count is settled

    const std::vector<ModuleCountEntry>& entries;
    const std::vector<CandidateGroup>& groups;
    int mostCandidates = 0;
    OVDataPriorIterater choices;
};

}  // namespace orvane::lvx
