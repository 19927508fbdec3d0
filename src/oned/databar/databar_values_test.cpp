/*
 * Checks the set values against a plain recursive listing, the 14 digit numbers against fixed
 * strings, and the decoder of compressed Expanded fields at the limits of its number ranges.
 * ListSets yields the sets in the very order that the values number, so a running counter is the
 * expected value.
 */
#include "oned/databar/databar_values.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "oned/databar/databar_element_string.h"

namespace orvane::lvx {
namespace {

// All ways to divide the modules among the elements in order, narrow first elements first.
void ListSets(int modules, int elements, int widest, std::vector<int>& begun, std::vector<std::vector<int>>& sets) {
    if (elements == 0) {
        if (modules == 0) sets.push_back(begun);
        return;
    }
    // Smaller widths go first at each place, which gives the ascending order; `begun` is put back
    // after each call, so one vector serves the whole recursion.
    for (int width = 1; width <= widest && width <= modules; ++width) {
        begun.push_back(width);
        ListSets(modules - width, elements - 1, widest, begun, sets);
        begun.pop_back();
    }
}

TEST(DataBarValues, NumberTheElementSetsInOrder) {
    struct Case {
        int modules, elements, widest;
        bool mayLackNarrow;
        int count;
    };
    for (const Case& c : std::vector<Case>{
             {12, 4, 8, true, 161},   // outer character, odd elements
             {10, 4, 5, false, 58},   // Expanded
             {8, 4, 4, true, 31},     // no wider ones
             {17, 7, 6, true, 6538},  // Limited
             {11, 7, 5, false, 210},
             {8, 6, 3, true, 21},  // its check character
         }) {
        std::vector<int> begun;
        std::vector<std::vector<int>> sets;
        ListSets(c.modules, c.elements, c.widest, begun, sets);
        int value = 0;
        for (const std::vector<int>& set : sets) {
            // Left-out sets take no number, so `value` must not advance for them.
            if (!c.mayLackNarrow && std::find(set.begin(), set.end(), 1) == set.end()) continue;
            ASSERT_EQ(DataBarSubsetValue(set.data(), c.elements, c.widest, c.mayLackNarrow), value++);
        }
        // The total guards the listing itself: 12 modules in 4 elements make 165 sets, less 4 with
        // an element wider than 8, which leaves 161.
        EXPECT_EQ(value, c.count) << c.modules;
    }
    // The first adds up to 20 modules, one over the limit; the second adds up to 11 but has widths
    // below 1.
    const int broad[] = {5, 5, 5, 5}, broken[] = {0, 3, 9, -1};
    EXPECT_EQ(DataBarSubsetValue(broad, 4, 8, true), 0);
    EXPECT_EQ(DataBarSubsetValue(broken, 4, 8, true), 0);
}

TEST(DataBarValues, TradeItemNumbersHave14Digits) {
    EXPECT_EQ(MakeGtin14(0), "00000000000000");
    EXPECT_EQ(MakeGtin14(950110153001), "09501101530010");
    EXPECT_EQ(MakeGtin14(10'000'000'000'001), "00000000000017");  // with a composite component
}

std::string Bits(int value, int count) {
    std::string bits;
    for (int i = count - 1; i >= 0; --i) bits += value >> i & 1 ? '1' : '0';
    return bits;
}

TEST(DataBarElementString, CompressedFieldsAndTheirLimits) {
    // Each ten bits make three digits: 001 020 300 000 stand behind the 9, and 7 is the check
    // digit.
    const std::string number = Bits(1, 10) + Bits(20, 10) + Bits(300, 10) + Bits(0, 10), text = "0190010203000007";
    struct Case {
        const char* name;
        std::string bits, text;  // empty = refused
    };
    // 9999 is the last value with two decimals; 10000 starts the range with three at 0. A date is
    // 384 * year + 32 * (month - 1) + day, and 38400, right behind year 99, says that there is
    // none.
    for (const Case& c : std::vector<Case>{
             {"two digits behind the point", "00101" + number + Bits(9999, 15), text + "3202009999"},
             {"three digits", "00101" + number + Bits(10000, 15), text + "3203000000"},
             {"weight and date", "00111111" + number + Bits(212345, 20) + Bits(384 * 99 + 32 * 11 + 31, 16),
              text + "3202012345" + "17991231"},
             {"no date", "00111000" + number + Bits(212345, 20) + Bits(38400, 16), text + "3102012345"},
             {"no such year", "00111000" + number + Bits(212345, 20) + Bits(38400 + 384, 16), ""},
             {"no such digits", "00100" + Bits(1023, 10) + number.substr(10) + Bits(1, 15), ""},
             {"no such first digit", "0100" + Bits(10, 4) + number, ""},
             {"cut short", "00101" + number, ""},
             {"nothing", "", ""},
         }) {
        std::string decoded;
        EXPECT_EQ(DecodeExpandedElementString(decoded, c.bits), !c.text.empty()) << c.name;
        if (!c.text.empty()) {
            EXPECT_EQ(decoded, c.text) << c.name;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
