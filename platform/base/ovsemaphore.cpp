/*
 * Counts available units under a mutex; Consume blocks until the count is positive.
 */
#include "platform/base/ovsemaphore.h"

namespace orvane {

OVSemaphore::OVSemaphore(int count) : mCount(count) {}

void OVSemaphore::Produce() {
    {
        std::lock_guard lock(mMutex);
        ++mCount;
    }
    mChanged.notify_one();
}

void OVSemaphore::Consume() {
    std::unique_lock lock(mMutex);
    // The condition is checked again after each wake-up, including spurious ones.
    mChanged.wait(lock, [this] { return mCount > 0; });
    --mCount;
}

int OVSemaphore::GetCount() const {
    std::lock_guard lock(mMutex);
    return mCount;
}

}  // namespace orvane
