/*
 * Checks that a checker without state never expires, that an expired one stays so, and that a stop
 * reaches it from another thread.
 */
#include "platform/base/ovtimeoutchecker.h"

#include <gtest/gtest.h>

#include <chrono>
#include <climits>
#include <thread>

namespace orvane {
namespace {

TEST(OVTimeoutChecker, ExpiresForEver) {
    EXPECT_FALSE(OVTimeoutChecker().IsNeedExiting());
    EXPECT_EQ(OVTimeoutChecker().GetRemainTime(), INT_MAX);

    const auto state = MakeOVRefOfObject<OVStopState>();
    const OVTimeoutChecker checker(state);
    state->SetTimeLimit(5);
    // Some of the 5 ms may be gone already, so just the upper bound is certain.
    EXPECT_LE(checker.GetRemainTime(), 5);
    std::this_thread::sleep_for(std::chrono::milliseconds(7));
    // This query must precede the new limit, because it is the query that makes the expiry last.
    EXPECT_TRUE(checker.IsNeedExiting());
    state->SetTimeLimit(100000);
    EXPECT_TRUE(checker.IsNeedExiting());
    EXPECT_EQ(checker.GetRemainTime(), 0);
}

TEST(OVTimeoutChecker, StopsFromAnotherThread) {
    const auto state = MakeOVRefOfObject<OVStopState>();
    std::thread([state] { state->RequestStop(); }).join();
    EXPECT_TRUE(OVTimeoutChecker(state).IsNeedExiting());
}

}  // namespace
}  // namespace orvane
