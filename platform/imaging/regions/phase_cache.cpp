/*
 * Keeps, for one source image, the regions found so far, grouped by type, and the regions that
 * sections still wait for. Both collections lock their own mutex when they change. The cache
 * itself is registered in the pool's DataCacheManager under the image's hash and looked up there
 * again.
 */
#include "platform/imaging/regions/phase_cache.h"

#include <algorithm>

#include "platform/imaging/regions/data_cache.h"

namespace orvane {

void OVRegionObjectManager::AddRegionObject(const OVRef<OVRegionObject>& object, const std::string& targetDefName,
                                            const std::string& taskName, const std::string& unitHashId, int position) {
    if (!object) return;
    std::lock_guard lock(mMutex);
    std::vector<RegionObjectEntry>& entries = mEntries[object->GetRegionType()];
    const int count = static_cast<int>(entries.size());
    // A negative position appends, and one past the end is cut back: with 3 entries, -1 and 7 both
    // give place 3, while 1 inserts before the second.
    const int place = position < 0 ? count : std::min(position, count);
    entries.insert(entries.begin() + place, {object, targetDefName, taskName, unitHashId});
}

// Null means that no region of this type was added. The pointer leads into the map itself, not to
// a copy.
const std::vector<RegionObjectEntry>* OVRegionObjectManager::GetEntries(int regionType) const {
    const auto found = mEntries.find(regionType);
    return found == mEntries.end() ? nullptr : &found->second;
}

void SectionDependencyGraph::AddPendingRegion(const std::string& sectionKey, const OVRef<OVRegionObject>& region) {
    std::lock_guard lock(mMutex);
    mPending[sectionKey].push_back(region);
}

void SectionDependencyGraph::RemoveProcessingRegion(const std::string& sectionKey,
                                                    const OVRef<OVRegionObject>& region) {
    std::lock_guard lock(mMutex);
    const auto section = mPending.find(sectionKey);
    if (section == mPending.end()) return;
    std::vector<OVRef<OVRegionObject>>& regions = section->second;
    regions.erase(std::remove(regions.begin(), regions.end(), region), regions.end());
    // An emptied section has to go, because HasPendingRegions only asks whether the map is empty.
    if (regions.empty()) mPending.erase(section);
}

void SectionDependencyGraph::ClearSection(const std::string& sectionKey) {
    std::lock_guard lock(mMutex);
    mPending.erase(sectionKey);
}

bool SectionDependencyGraph::HasPendingRegions() const {
    std::lock_guard lock(mMutex);
    return !mPending.empty();
}

OVRef<SourceImagePhaseCache> SourceImagePhaseCache::CreateInPool(const std::string& sourceImageHashId,
                                                                 OVDataManagerPool& pool) {
    auto cache = MakeOVRefOfObject<SourceImagePhaseCache>();
    // Takes the place of a cache already stored under this hash.
    pool.GetCacheManager().InsertPhaseCache(sourceImageHashId, cache);
    return cache;
}

OVRef<SourceImagePhaseCache> SourceImagePhaseCache::GetFromCachePool(const std::string& sourceImageHashId,
                                                                     OVDataManagerPool& pool) {
    return pool.GetCacheManager().FindPhaseCache(sourceImageHashId);
}

}  // namespace orvane
