/*
 * Retries try_lock with a processor pause for 300 rounds, then yields so that a holder without a
 * processor can run.
 */
#include "platform/base/spinlock.h"

#include <immintrin.h>

#include <thread>

namespace orvane {

void SpinLock::lock() noexcept {
    constexpr int kRoundsBeforeYield = 300;
    for (int round = 0; !try_lock(); ++round) {
        if (round < kRoundsBeforeYield) {
            _mm_pause();
        } else {
            std::this_thread::yield();
        }
    }
}

}  // namespace orvane
