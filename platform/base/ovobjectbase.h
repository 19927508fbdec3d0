#pragma once

#include <atomic>

#include "platform/base/exported.h"

namespace ORVANE_EXPORTED orvane {
// Base of everything that is held by reference and dies with its last holder.
class OVObjectBase {
public:
    OVObjectBase() noexcept = default;
    OVObjectBase(const OVObjectBase&) noexcept {}                            // nobody holds the copy yet
    OVObjectBase& operator=(const OVObjectBase&) noexcept { return *this; }  // holders stay with the object
    virtual ~OVObjectBase() = default;

    OVObjectBase* retain() noexcept {
        mRefCount.fetch_add(1, std::memory_order_relaxed);
        return this;
    }
    // Deletes the object when nobody holds it any more; also one that nobody ever held.
    void release() noexcept {
        if (mRefCount.fetch_sub(1, std::memory_order_acq_rel) <= 1) delete this;
    }
    int GetRefCount() const noexcept { return mRefCount.load(std::memory_order_relaxed); }

private:
    std::atomic<int> mRefCount{0};
};

class OVSingleThreadObjectBase {  // the same with a plain count
public:
    OVSingleThreadObjectBase() noexcept = default;
    OVSingleThreadObjectBase(const OVSingleThreadObjectBase&) noexcept {}
    OVSingleThreadObjectBase& operator=(const OVSingleThreadObjectBase&) noexcept { return *this; }
    virtual ~OVSingleThreadObjectBase() = default;

    OVSingleThreadObjectBase* retain() noexcept {
        ++mRefCount;
        return this;
    }
    void release() noexcept {
        if (--mRefCount <= 0) delete this;
    }
    int GetRefCount() const noexcept { return mRefCount; }

private:
    int mRefCount = 0;
};

}  // namespace orvane
