/*
 * Checks the text decoder against bit streams spelled out as pairs of value and width. Decode
 * packs the pairs into a bit array and passes on the exact number of bits written, so that a
 * stream can also end in the middle of a code. One test covers tables, shifts, latches and bytes,
 * the other FNC1 and character-set changes.
 */
#include "matrix/aztec/aztec_text.h"

#include <gtest/gtest.h>

#include <utility>

namespace matrixcore::aztec {
namespace {

using Codes = std::vector<std::pair<int, int>>;  // value, bits

std::string Decode(const Codes& codes, std::vector<ECISegment>& segments) {
    // Room for 4096 bits; the codes of a case have to fit.
    BitArray bits(4096);
    int count = 0;
    for (const auto& [value, width] : codes) {
        // Highest bit first, as the decoder reads them: value 2 in five bits becomes 00010.
        for (int bit = width - 1; bit >= 0; --bit, ++count) {
            if (value >> bit & 1) bits.set(uint64_t(count));
        }
    }
    return getEncodedData(bits, count, segments);
}

TEST(AztecText, TablesShiftsAndLatches) {
    struct Case {
        const char* name;
        Codes codes;
        std::string text;
    };
    // In the digits case 30 latches to digits, 3 gives "1", and 15 borrows upper case for the
    // five-bit "A". Then 11 gives "9" in four bits again, and 14 latches back to upper case.
    for (const Case& c : std::vector<Case>{
             {"shift to upper case lasts one letter", {{28, 5}, {2, 5}, {28, 5}, {3, 5}, {4, 5}}, "aBc"},
             {"shift to punctuation, two characters in one code", {{2, 5}, {0, 5}, {3, 5}, {2, 5}}, "A. A"},
             {"digits have four bits", {{30, 5}, {3, 4}, {15, 4}, {2, 5}, {11, 4}, {14, 4}, {2, 5}}, "1A9A"},
             {"punctuation latched from mixed", {{29, 5}, {30, 5}, {6, 5}, {2, 5}, {31, 5}, {2, 5}}, "!\r\nA"},
             {"mixed",
              {{29, 5}, {2, 5}, {20, 5}, {27, 5}, {28, 5}, {2, 5}},
              "\x01@\x7F"
              "a"},
             {"bytes", {{2, 5}, {31, 5}, {2, 5}, {200, 8}, {0, 8}, {2, 5}}, std::string("A\xC8\0A", 4)},
             {"bytes behind a shift",
              {{28, 5}, {28, 5}, {31, 5}, {1, 5}, {200, 8}, {2, 5}},
              "\xC8"
              "a"},
             {"bytes cut short", {{31, 5}, {3, 5}, {65, 8}, {66, 8}, {0, 4}}, "AB"},
             {"only latches", {{28, 5}, {29, 5}, {28, 5}}, ""},
             {"code cut short", {{2, 5}, {3, 4}}, "A"},
         }) {
        std::vector<ECISegment> segments;
        EXPECT_EQ(Decode(c.codes, segments), c.text) << c.name;
        EXPECT_TRUE(segments.empty()) << c.name;
    }

    Codes many = {{31, 5}, {0, 5}, {1, 11}};  // a long count begins at 31
    // The count is 1 + 31 = 32, so the letters run from a to z and on to f. The last code is then
    // read in upper case again.
    for (int i = 0; i < 32; ++i) many.push_back({'a' + i % 26, 8});
    many.push_back({2, 5});
    std::vector<ECISegment> segments;
    EXPECT_EQ(Decode(many, segments), "abcdefghijklmnopqrstuvwxyzabcdefA");
}

TEST(AztecText, Flags) {
    struct Case {
        const char* name;
        Codes flag;
        std::string text;
        std::vector<int> ecis;
    };
    for (const Case& c : std::vector<Case>{
             {"FNC1",
              {{0, 3}},
              "A\x1D"
              "A",
              {}},
             {"two digits", {{2, 3}, {4, 4}, {8, 4}}, "AA", {26}},
             {"leading zeros", {{3, 3}, {2, 4}, {4, 4}, {8, 4}}, "AA", {26}},
             {"seven digits", {{7, 3}, {3, 4}, {2, 4}, {2, 4}, {2, 4}, {2, 4}, {2, 4}, {3, 4}}, "AA", {1000001}},
             {"no digit", {{1, 3}, {12, 4}}, "AA", {0}},
         }) {
        // "A", a shift to punctuation, and code 0 there, which opens the flag.
        Codes codes = {{2, 5}, {0, 5}, {0, 5}};
        codes.insert(codes.end(), c.flag.begin(), c.flag.end());
        // Reads as "A" only if the shift ended with the flag.
        codes.push_back({2, 5});
        std::vector<ECISegment> segments;
        EXPECT_EQ(Decode(codes, segments), c.text) << c.name;
        ASSERT_EQ(segments.size(), c.ecis.size()) << c.name;
        if (segments.empty()) continue;
        EXPECT_EQ(segments[0].eci, c.ecis[0]) << c.name;
        // One character stands before the flag, so the new set starts at offset 1.
        EXPECT_EQ(segments[0].start, 1) << c.name;
    }
}

}  // namespace
}  // namespace matrixcore::aztec
