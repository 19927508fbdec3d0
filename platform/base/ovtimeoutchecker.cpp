/*
 * Tells long-running work when to give up, either on request or after a time limit. The state
 * holds a stop flag and a deadline, both atomic, so one thread may set them while others ask.
 * Checkers share that state by reference, and one without a state never expires.
 */
#include "platform/base/ovtimeoutchecker.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <utility>

namespace orvane {
namespace {

constexpr std::int64_t kNoDeadline = std::numeric_limits<std::int64_t>::max();

}  // namespace

// The steady clock doesn't jump when the system time is changed, so deadlines hold.
std::int64_t GetMilliseconds() noexcept {
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

void OVStopState::SetTimeLimit(int milliseconds) noexcept {
    // A limit below 1 lifts the deadline, but a stop that has been noted stays.
    mDeadline.store(milliseconds < 1 ? kNoDeadline : GetMilliseconds() + milliseconds, std::memory_order_relaxed);
}

void OVStopState::RequestStop() noexcept { mIsStopped.store(true, std::memory_order_relaxed); }

bool OVStopState::IsStopped() const noexcept {
    if (mIsStopped.load(std::memory_order_relaxed)) return true;
    const std::int64_t deadline = mDeadline.load(std::memory_order_relaxed);
    if (deadline == kNoDeadline || GetMilliseconds() < deadline) return false;
    mIsStopped.store(true, std::memory_order_relaxed);  // for ever, also when the limit is set anew
    return true;
}

int OVStopState::GetRemainTime() const noexcept {
    if (IsStopped()) return 0;
    const std::int64_t deadline = mDeadline.load(std::memory_order_relaxed);
    if (deadline == kNoDeadline) return INT_MAX;
    // The deadline may pass after the check above, which would make the difference negative.
    return static_cast<int>(std::clamp<std::int64_t>(deadline - GetMilliseconds(), 0, INT_MAX));
}

OVTimeoutChecker::OVTimeoutChecker(OVRef<OVStopState> state) : mState(std::move(state)) {}

bool OVTimeoutChecker::IsNeedExiting() const noexcept { return mState && mState->IsStopped(); }

int OVTimeoutChecker::GetRemainTime() const noexcept { return mState ? mState->GetRemainTime() : INT_MAX; }

}  // namespace orvane
