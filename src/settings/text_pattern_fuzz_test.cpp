#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <string>

#include "settings/text_pattern.h"
#include "testing/fuzz_run.h"

namespace orvane {
namespace {

constexpr size_t kLongestPattern = 200, kTextLength = 1000;

template <size_t count>
const char* ChooseOne(const char* const (&parts)[count], std::mt19937& random) {
    return parts[random() % count];
}

// Groups, lookaheads and repeats inside each other.
std::string MakeParts(int depth, std::mt19937& random) {
    std::string parts;
    for (unsigned count = 1 + random() % 4; count > 0; --count) {
        const bool isGroup = depth > 0 && random() % 2, isLookahead = isGroup && random() % 4 == 0;
        if (isGroup) {
            parts += isLookahead ? ChooseOne({"(?=", "(?!"}, random) : ChooseOne({"(", "(?:"}, random);
            parts += MakeParts(depth - 1, random) + ")";
        } else {
            parts += ChooseOne({"A", "A", "B", "[AB]", "[^B]", ".", ".", "\\w", "()"}, random);
        }
        if (!isLookahead) parts += ChooseOne({"", "", "*", "+", "?", "*?", "{9}", "{0,}", "{2,80}"}, random);
        if (random() % 4 == 0) parts += "|";
    }
    return parts;
}

std::string MakePattern(std::mt19937& random) {
    constexpr int kDeepest = 4;
    std::string pattern = MakeParts(kDeepest, random);
    if (random() % 8 == 0) pattern = "(" + pattern + ")\\1";
    if (random() % 8 == 0) pattern = testing::Damage(pattern, random);
    return pattern.substr(0, kLongestPattern);
}

// Nearly all of one letter: what nearly matches takes longest.
std::string MakeText(std::mt19937& random) {
    std::string text(kTextLength, 'A');
    for (unsigned others = random() % 4; others > 0; --others) text[random() % text.size()] = 'B';
    return text;
}

TEST(SlowTextPatterns, EndWithinTheTimeLimit) {
    constexpr int kTimeLimitMs = 200;
    constexpr std::chrono::seconds kGrace(60);  // sanitizers and a busy machine need it
    int patterns = 0, compiled = 0, matching = 0;
    for (testing::FuzzRun run(2); run.HasTime(); ++patterns) {
        const std::string pattern = MakePattern(run.random), text = MakeText(run.random);
        const auto limit = MakeOVRefOfObject<OVStopState>();
        limit->SetTimeLimit(kTimeLimitMs);
        const auto start = std::chrono::steady_clock::now();
        if (const auto usable = TextPattern::Compile(pattern)) {
            ++compiled;
            matching += usable->Matches(text, OVTimeoutChecker(limit));
        }
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        ASSERT_LT(time, std::chrono::milliseconds(kTimeLimitMs) + kGrace) << pattern << "\n" << text;
    }
    std::printf("%d patterns, %d of them usable, %d matching\n", patterns, compiled, matching);
    EXPECT_GT(matching, 0);
}

}  // namespace
}  // namespace orvane
