/*
 * Collects region objects that match optional name filters, and orders code areas from large to
 * small. Both functions work on vectors owned by the caller: one appends to its vector, the other
 * rewrites it in place.
 */
#include "pipeline/localization_section_records.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <utility>

#include "settings/model_wrappers.h"

namespace orvane::lvx {
namespace {

constexpr int kNoGreyscaleEnhancement = 0;

// A null filter lets every name through.
bool PassesFilter(const std::string& name, const char* wanted) { return !wanted || name == wanted; }

}  // namespace

LVX_DnnModel::~LVX_DnnModel() = default;

// Entry 0 is for images at working scale, 1 for those at full scale.
LVX_CodeAreaDecoder::LVX_CodeAreaDecoder() : imageSourceSets(2) {}
LVX_CodeAreaDecoder::~LVX_CodeAreaDecoder() = default;

LVXCodeAreaUnit::LVXCodeAreaUnit(const OVRef<LVX_CodeArea>& codeArea)
    : codeArea(codeArea), grayscaleEnhancement(kNoGreyscaleEnhancement) {}
LVXCodeAreaUnit::~LVXCodeAreaUnit() = default;

void GetRegionObjects(OVRegionObjectManager& manager, int kind, std::vector<OVRef<OVRegionObject>>& out,
                      const char* targetRoiName, const char* taskName, const char* hashId) {
    // Held until the return, because entries is just a pointer to the list that the manager hands
    // out and the walk below reads through it.
    const std::lock_guard lock(manager.GetMutex());
    const std::vector<RegionObjectEntry>* entries = manager.GetEntries(kind);
    if (!entries) return;
    for (const RegionObjectEntry& entry : *entries) {
        if (PassesFilter(entry.targetDefName, targetRoiName) && PassesFilter(entry.taskName, taskName) &&
            PassesFilter(entry.unitHashId, hashId)) {
            // Nothing clears out first, so several calls can gather into one vector.
            out.push_back(entry.object);
        }
    }
}

void SortCodeAreasByArea(std::vector<OVRef<LVX_CodeArea>>& areas) {
    // Each area is computed once and kept as the key, not anew for each comparison.
    std::vector<std::pair<float, OVRef<LVX_CodeArea>>> sized;
    sized.reserve(areas.size());
    for (const OVRef<LVX_CodeArea>& area : areas) sized.emplace_back(area->GetArea(), area);
    // Stable, so that zones of equal area keep their order.
    std::stable_sort(sized.begin(), sized.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
    std::transform(sized.begin(), sized.end(), areas.begin(), [](const auto& entry) { return entry.second; });
}

}  // namespace orvane::lvx
