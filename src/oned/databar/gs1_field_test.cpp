/*
 * Builds bit strings by hand and checks the text that the field decoder and the composite methods
 * make of them. Pair encodes two numeric digits, Bits a plain value, and Component packs bits into
 * bytes as DecodeCompositeDataField takes them. A last test feeds it pseudo-random bytes to see
 * that decoding ends.
 */
#include "oned/databar/gs1_field.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

namespace orvane::lvx {
namespace {

std::string Bits(int value, int count) {
    std::string bits;
    for (int i = count - 1; i >= 0; --i) bits += (value >> i & 1) ? '1' : '0';
    return bits;
}

// Seven bits: 1 and 2 give 8 + 11 + 2 = 21. Either one may be kFnc1 but not both, as 128 doesn't
// fit.
std::string Pair(int first, int second) { return Bits(8 + 11 * first + second, 7); }
constexpr int kFnc1 = 10;

TEST(GeneralPurposeField, ModesLatchesAndEnds) {
    struct Case {
        const char* name;
        std::string bits;
        GeneralPurposeMode mode;
        std::string text;
    };
    // No separator ends the field in these cases. In the single digit one, five bits are left
    // behind the pair, and the first four, 0001, are the digit 0. In the upper case one, the end
    // code 31 adds no separator, so 42 follows directly.
    for (const Case& c : std::vector<Case>{
             {"digits", Pair(1, 2) + Pair(0, 9), GPM_NUMERIC, "1209"},
             {"separator first", Pair(kFnc1, 3) + Pair(4, 5), GPM_NUMERIC,
              "\x1D"
              "345"},
             {"last single digit", Pair(1, 2) + Bits(1, 4) + "0", GPM_NUMERIC, "120"},
             {"too short for a digit", Pair(1, 2) + "000", GPM_NUMERIC, "12"},
             {"letters", "0000" + Bits(32, 6) + Bits(57, 6) + Bits(5, 5), GPM_NUMERIC, "AZ0"},
             {"filled pair before letters", Pair(7, kFnc1) + "0000" + Bits(32, 6) + Bits(33, 6), GPM_NUMERIC, "7AB"},
             {"separator in letters", Bits(32, 6) + "01111" + Pair(2, 1), GPM_ALPHANUMERIC,
              "A\x1D"
              "21"},
             {"all characters", "00100" + Bits(90, 7) + Bits(64, 7) + Bits(252, 8) + Bits(232, 8), GPM_ALPHANUMERIC,
              "aA !"},
             {"no such letter", Bits(63, 6) + Bits(32, 6), GPM_ALPHANUMERIC, ""},
             {"no such character", Bits(255, 8) + Bits(64, 7), GPM_ISO_646, ""},
             {"upper case", Bits(0, 5) + Bits(53, 6) + Bits(61, 6) + Bits(31, 5) + Pair(4, 2), GPM_UPPER_CASE, "A1942"},
         }) {
        std::string text;
        DecodeGeneralPurposeField(text, c.bits, 0, c.mode, false, nullptr);
        EXPECT_EQ(text, c.text) << c.name;
    }
}

std::string Component(const std::string& bits) {
    std::string bytes;
    for (size_t i = 0; i < bits.size(); i += 8) {
        std::string byte = bits.substr(i, 8);
        // The last piece may be shorter than eight bits; zeros fill it up at its end, not in
        // front.
        byte.resize(8, '0');
        bytes += static_cast<char>(std::stoi(byte, nullptr, 2));
    }
    DecodeCompositeDataField(bytes);
    return bytes;
}

TEST(CompositeDataField, EveryMethod) {
    const std::string date = Bits(26 * 384 + 11 * 32 + 23, 16);  // 23 December 2026
    struct Case {
        const char* name;
        std::string bits;
        std::string text;
    };
    // In the shared pair case the 5 is read together with the separator and yet has to come behind
    // the follow-on 21.
    for (const Case& c : std::vector<Case>{
             {"general purpose", '0' + Pair(2, 1) + Pair(4, 2), "2142"},
             {"lot only",
              "10"
              "11" +
                  Pair(4, 2) + "0000" + Bits(33, 6),
              "1042B"},
             {"expiry and lot", "10" + date + "1" + Pair(4, 2) + Pair(kFnc1, 2) + Pair(1, 9),
              "17261223"
              "1042\x1D"
              "219"},
             {"production date, no lot", "10" + date + "0" + Pair(kFnc1, 2) + Pair(1, 9),
              "11261223"
              "219"},
             {"impossible year", "10" + Bits(100 * 384, 16) + "0" + Pair(4, 2), ""},
             {"AI 90 with a follow-on",
              "11"
              "0"
              "11" +
                  Bits(3, 5) + Bits(2, 4) + Bits(32, 6) + "01111" + Pair(7, 7),
              "903HA\x1D"
              "800477"},
             {"follow-on behind a shared pair",
              "11"
              "10"
              "10" +
                  Bits(3, 5) + Bits(2, 4) + Pair(4, 4) + Pair(kFnc1, 5) + Pair(6, 7),
              "903H44\x1D"
              "21567"},
             {"follow-on behind upper case",
              "11"
              "11"
              "10" +
                  Bits(3, 5) + Bits(2, 4) + Bits(0, 5) + Bits(31, 5) + Pair(6, 7),
              "903HA\x1D"
              "2167"},
         }) {
        // Only the beginning is compared, as the filling bits may add characters. For an empty
        // text one character is compared, so that output of any length fails.
        EXPECT_EQ(Component(c.bits).substr(0, c.text.size() + (c.text.empty() ? 1 : 0)), c.text) << c.name;
    }
}

TEST(CompositeDataField, AnyBytesEnd) {
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        // None to eight bytes; an empty field has to come back too.
        std::string data(random() % 9, ' ');
        for (char& byte : data) byte = static_cast<char>(random());
        DecodeCompositeDataField(data);
        // Eight bytes are 64 bits, and no input may give as many characters.
        EXPECT_LT(data.size(), 64u);
    }
}

}  // namespace
}  // namespace orvane::lvx
