/*
 * Collects regions by section type: lookups hand out a copy, empty for a type without results, and
 * merging appends the other output's regions after those already held.
 */
#include "platform/imaging/sections/section_output.h"

namespace orvane {

std::vector<OVRef<OVRegionObject>> SectionOutputStruct::GetSectionResults(int sectionType) const {
    const auto found = mResults.find(sectionType);
    return found == mResults.end() ? std::vector<OVRef<OVRegionObject>>() : found->second;
}

void SectionOutputStruct::AppendResultsOf(const SectionOutputStruct& other) {
    for (const auto& [sectionType, results] : other.mResults) {
        mResults[sectionType].insert(mResults[sectionType].end(), results.begin(), results.end());
    }
}

}  // namespace orvane
