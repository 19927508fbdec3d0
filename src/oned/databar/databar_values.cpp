/*
 * Ranks a set of element widths among all sets of the same size by counting those that come before
 * it, and completes 13 digit numbers with a check digit. The ranking goes through the places from
 * the left and asks CountDivisions for the sets behind each narrower width. CountDivisions reads a
 * table built at compile time, whose limits also bound the widths that can be ranked.
 */
#include "oned/databar/databar_values.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace orvane::lvx {
namespace {

constexpr int kMostModules = 19, kMostChosen = 5;

// How many ways there are to choose some of up to 19 things.
constexpr auto BinomialTable = [] {
    // Cells with more chosen than things hold 1; CountDivisions stays clear of them.
    std::array<std::array<int, kMostChosen + 1>, kMostModules + 1> table{};
    for (int things = 0; things <= kMostModules; ++things) {
        for (int chosen = 0; chosen <= kMostChosen; ++chosen) {
            table[things][chosen] =
                chosen == 0 || chosen >= things ? 1 : table[things - 1][chosen - 1] + table[things - 1][chosen];
        }
    }
    return table;
}();

// Ways to divide the modules among the elements, each of them 1 to `widest` modules wide.
int CountDivisions(int modules, int elements, int widest) {
    if (elements < 1 || widest < 1) return 0;
    int ways = 0;
    // Counted without a limit first, less those with one element too wide, plus those with two ...
    for (int tooWide = 0; tooWide <= std::min(elements, kMostChosen); ++tooWide) {
        // Each element that is too wide gives up `widest` modules and keeps at least one. For 4
        // modules, 2 elements and widest 2 this makes 3 - 2 = 1, the set 2 2.
        const int left = modules - tooWide * widest;
        if (left < elements) break;
        const int divisions = BinomialTable[elements][tooWide] * BinomialTable[left - 1][elements - 1];
        ways += tooWide % 2 == 0 ? divisions : -divisions;
    }
    return ways;
}

}  // namespace

int DataBarSubsetValue(const int* widths, int elements, int widest, bool mayLackNarrow) {
    int left = std::accumulate(widths, widths + elements, 0);
    if (left > kMostModules || std::any_of(widths, widths + elements, [](int width) { return width < 1; })) return 0;
    int value = 0;
    bool hasNarrow = mayLackNarrow;
    for (int i = 0; i < elements - 1; ++i) {
        const int others = elements - 1 - i;
        for (int width = 1; width < widths[i]; ++width) {
            value += CountDivisions(left - width, others, widest);
            // Sets without a one-module element must not count: one module off each of the others
            // leaves widths of 1 to `widest` - 1.
            if (!hasNarrow && width > 1) value -= CountDivisions(left - width - others, others, widest - 1);
        }
        left -= widths[i];
        hasNarrow = hasNarrow || widths[i] == 1;
    }
    return value;
}

char GtinCheckDigit(const std::string& digits) {
    int sum = 0;
    for (size_t i = 0; i < digits.size(); ++i) sum += (i % 2 == 0 ? 3 : 1) * (digits[i] - '0');
    // The outer remainder turns 10 into 0: a sum of 50 gives '0'.
    return static_cast<char>('0' + (10 - sum % 10) % 10);
}

std::string MakeGtin14(int64_t value) {
    constexpr size_t kDigits = 13;
    std::string digits = std::to_string(value);
    if (digits.size() > kDigits) digits.erase(0, 1);
    digits.insert(0, kDigits - std::min(kDigits, digits.size()), '0');
    return digits + GtinCheckDigit(digits);
}

}  // namespace orvane::lvx
