/*
 * Checks the order, completeness and speed of the search through combinations, and the sets that
 * the selector hands out.
 */
#include "platform/base/ovdataprioriterater.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "platform/base/ovdatapriorselector.h"
#include "testing/processor_time.h"

namespace orvane {
namespace {

using Entries = std::vector<AmbiguousIndexValuesInfo>;

// Writes each combination as a string of its values. The loop tests at its end because the first
// combination is there before any update.
std::vector<std::string> FirstCombinations(const Entries& entries, int count) {
    std::vector<std::string> all;
    OVDataPriorIterater search(0, entries);
    do {
        all.emplace_back();
        for (int value : search.GetCurAmbiguousWordsArray()) all.back() += std::to_string(value);
    } while (static_cast<int>(all.size()) < count && search.UpdateCurAmbiguousWordsArray());
    return all;
}

TEST(DataPriorIterater, LikeliestCombinationsFirst) {
    using Order = std::vector<std::string>;
    const AmbiguousIndexValuesInfo two{{0, 1}, 10, 0};
    // Changing the second entry costs 2^40 / 41 and the first 2^40 / 11, so 01 comes before 10.
    EXPECT_EQ(FirstCombinations({two, {{0, 1}, 40, 1}}, 99), (Order{"00", "01", "10", "11"}));
    // With equal costs the order of making decides: 011 is pushed when 010 is taken, 101 only when
    // 110 is, so 011 comes first.
    EXPECT_EQ(FirstCombinations({two, two, two}, 99), (Order{"000", "100", "010", "001", "110", "011", "101", "111"}));
    EXPECT_EQ(FirstCombinations({{{1, 0}, 10, 0}, {{0}, 5, 1}}, 99), (Order{"10", "00"}));
    // Without entries there is still one combination, the empty one.
    EXPECT_EQ(FirstCombinations({}, 99), (Order{""}));

    const Entries mixed = {{{0, 1, 2}, 0, 0}, {{0, 1}, 1, 1}, {{0, 1, 2}, 2, 2}, {{0, 1}, 3, 3}};
    const Order all = FirstCombinations(mixed, 99);
    // In twelfths of 2^40 the changes cost 12, 6, 4 and 3 from left to right. So 0011 costs 4 + 3
    // = 7 and follows 0100 with 6.
    EXPECT_EQ(Order(all.begin(), all.begin() + 5), (Order{"0000", "0001", "0010", "0100", "0011"}));
    // 3 * 2 * 3 * 2 combinations; the set below shows that none comes twice.
    EXPECT_EQ(all.size(), 36u);
    EXPECT_EQ(std::set<std::string>(all.begin(), all.end()).size(), 36u);
}

TEST(DataPriorIterater, LongListsStartAtOnce) {
    Entries entries;
    // 3^1000 combinations, so the test can pass only if they are made on demand.
    for (int i = 0; i < 1000; ++i) entries.push_back({{0, 1, 2}, i % 50, i});
    const testing::ProcessorTime time;
    const std::vector<std::string> found = FirstCombinations(entries, 200);
    EXPECT_LT(time.GetSeconds(), 0.05);
    EXPECT_EQ(std::set<std::string>(found.begin(), found.end()).size(), 200u);
}

TEST(DataPriorSelector, SingleEntriesThenPairs) {
    const auto setsOf = [](int entryCount) {
        std::vector<std::vector<int>> sets;
        OVDataPriorSelector selector;
        selector.Init(entryCount);
        while (!selector.UpdateFixedIndex()) sets.push_back(selector.fixedIndexes);
        EXPECT_TRUE(selector.isExhausted);
        EXPECT_TRUE(selector.fixedIndexes.empty());
        // Another call after the end must report the end again and not start over.
        EXPECT_TRUE(selector.UpdateFixedIndex());
        return sets;
    };
    EXPECT_EQ(setsOf(3), (std::vector<std::vector<int>>{{0}, {1}, {2}, {0, 1}, {0, 2}, {1, 2}}));
    EXPECT_TRUE(setsOf(0).empty());
    // 900 single entries, but pairs of the first 32 only: 900 + 496 = 1396.
    EXPECT_EQ(setsOf(900).size(), 900u + 32 * 31 / 2);
}

}  // namespace
}  // namespace orvane
