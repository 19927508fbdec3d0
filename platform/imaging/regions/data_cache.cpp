/*
 * Keeps reference-counted wrappers in two maps, by data hash and by region hash with node id, and
 * phase caches by source image in a third. One mutex guards all three, and a method takes it for
 * its whole access, so a find followed by an insert is two separate steps. Several methods move
 * old references into locals declared before the lock; these are destroyed after it, which keeps
 * long destructors out of the locked part.
 */
#include "platform/imaging/regions/data_cache.h"

#include "platform/imaging/regions/phase_cache.h"
#include "platform/imaging/steps/step_templates.h"

namespace orvane {
namespace {

// A missing key gives an empty reference. Returning by value takes the copy while the caller still
// holds the lock.
template <class Map, class Key>
typename Map::mapped_type Find(const Map& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? typename Map::mapped_type() : found->second;
}

}  // namespace

DataCacheManager::DataCacheManager() = default;
DataCacheManager::~DataCacheManager() = default;

OVRef<DW_Base> DataCacheManager::FindShared(const std::string& dataHashId) const {
    std::lock_guard lock(mMutex);
    return Find(mShared, dataHashId);
}

OVRef<DW_Base> DataCacheManager::InsertShared(const std::string& dataHashId, const OVRef<DW_Base>& wrapper) {
    std::lock_guard lock(mMutex);
    // An existing entry wins: when two threads both missed and insert, the second gets the first
    // one's wrapper and should go on with that.
    return mShared.emplace(dataHashId, wrapper).first->second;
}

OVRef<DW_Base> DataCacheManager::FindBound(const std::string& regionHashId, uint64_t nodeId) const {
    std::lock_guard lock(mMutex);
    return Find(mBound, std::pair(regionHashId, nodeId));
}

void DataCacheManager::Bind(const std::string& regionHashId, uint64_t nodeId, const OVRef<DW_Base>& wrapper) {
    OVRef<DW_Base> released = wrapper;  // dies after the lock: its destructor may be long
    std::lock_guard lock(mMutex);
    // A new key first gets an empty reference; after the swap the local holds whatever was bound
    // before.
    mBound[{regionHashId, nodeId}].Swap(released);
}

// The one that was there first.
OVRef<DW_Base> DataCacheManager::BindFirst(const std::string& regionHashId, uint64_t nodeId,
                                           const OVRef<DW_Base>& wrapper) {
    std::lock_guard lock(mMutex);
    return mBound.emplace(std::pair(regionHashId, nodeId), wrapper).first->second;
}

bool DataCacheManager::Replace(const DW_Base& wrapper, const OVRef<DW_Base>& replacement) {
    bool isFound = false;
    const OVRef<DW_Base> replaced(const_cast<DW_Base*>(&wrapper));  // outlives the lock
    const auto replaceIn = [&](auto& map) {
        for (auto& [key, held] : map) {
            // Goes on after a match, since one wrapper may be held under several keys.
            if (held.get() != &wrapper) continue;
            held = replacement;
            isFound = true;
        }
    };
    std::lock_guard lock(mMutex);
    replaceIn(mShared);
    replaceIn(mBound);
    return isFound;
}

void DataCacheManager::RemoveBound(const std::string& regionHashId, const std::vector<uint64_t>& nodeIds) {
    std::vector<OVRef<DW_Base>> released;
    std::lock_guard lock(mMutex);
    for (uint64_t nodeId : nodeIds) {
        const auto found = mBound.find({regionHashId, nodeId});
        if (found == mBound.end()) continue;
        // The copy must come before the erase, which could otherwise drop the last reference under
        // the lock.
        released.push_back(found->second);
        mBound.erase(found);
    }
}

void DataCacheManager::CleanAllCacheMap() {
    // Swapped with the members, these take the whole contents along and free them after unlocking.
    decltype(mShared) shared;
    decltype(mBound) bound;
    decltype(mPhaseCaches) phaseCaches;
    std::lock_guard lock(mMutex);
    shared.swap(mShared);
    bound.swap(mBound);
    phaseCaches.swap(mPhaseCaches);
}

OVRef<SourceImagePhaseCache> DataCacheManager::FindPhaseCache(const std::string& sourceImageHashId) const {
    std::lock_guard lock(mMutex);
    return Find(mPhaseCaches, sourceImageHashId);
}

void DataCacheManager::InsertPhaseCache(const std::string& sourceImageHashId,
                                        const OVRef<SourceImagePhaseCache>& cache) {
    std::lock_guard lock(mMutex);
    mPhaseCaches[sourceImageHashId] = cache;
}

OVDataManagerPool::OVDataManagerPool() : mCacheManager(std::make_shared<DataCacheManager>()) {}
OVDataManagerPool::~OVDataManagerPool() = default;

}  // namespace orvane
