#pragma once

#include <chrono>
#include <random>
#include <string>

// Tests that change small valid inputs until their time is up.
namespace orvane::testing {

// Its seed is printed: ORVANE_TEST_SEED repeats a run. ORVANE_FUZZ_SECONDS sets the time.
class FuzzRun {
public:
    explicit FuzzRun(int standardSeconds);
    bool HasTime() const { return std::chrono::steady_clock::now() < mEnd; }
    // Gives the round a seed of its own and prints it: with that seed and ORVANE_FUZZ_SECONDS=0 a test repeats this
    // round alone.
    void StartRound();

    std::mt19937 random;

private:
    uint32_t mRoundSeed;
    std::chrono::steady_clock::time_point mEnd;
};

std::string Damage(std::string bytes, std::mt19937& random);  // a few changes, half of them near the start

}  // namespace orvane::testing
