/*
 * Turns the 65 bars of a USPS Intelligent Mail code into digits, first as read and, if that fails,
 * with the records turned. The two ends of a bar set bits in ten characters of 13 bits, the
 * characters become codewords, and the codewords are the places of one large number in mixed base.
 * Complemented characters and the range of the first codeword carry an 11-bit check, which has to
 * agree before the number is accepted. It is then split into twenty digits and a routing code.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <optional>

#include "oned/postal/four_state_standards.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

constexpr size_t kBars = 65;
constexpr int kCharacters = 10, kCharacterBits = 13, kCharacterValues = 1 << kCharacterBits;

// Which bit of which character the two ends of a bar carry.
struct BarBits {
    uint8_t ascenderCharacter, ascenderBit, descenderCharacter, descenderBit;
};
constexpr BarBits kBarBits[kBars] = {
    {4, 3, 7, 2},  {0, 0, 1, 10}, {2, 8, 9, 12}, {6, 11, 5, 5}, {3, 1, 8, 9},  {5, 12, 0, 1},  {1, 8, 2, 5},
    {9, 11, 4, 4}, {8, 10, 6, 3}, {7, 6, 3, 9},  {1, 4, 5, 11}, {2, 12, 8, 5}, {0, 2, 9, 10},  {6, 7, 7, 1},
    {4, 9, 3, 6},  {8, 6, 0, 3},  {2, 7, 6, 4},  {9, 9, 1, 1},  {5, 2, 7, 10}, {3, 8, 4, 0},   {0, 4, 6, 2},
    {1, 0, 8, 11}, {3, 12, 9, 8}, {7, 7, 2, 6},  {4, 10, 5, 1}, {6, 9, 1, 12}, {8, 0, 7, 3},   {9, 7, 5, 8},
    {2, 10, 4, 6}, {0, 5, 3, 4},  {5, 7, 8, 4},  {1, 9, 7, 11}, {9, 6, 6, 0},  {4, 8, 0, 6},   {3, 2, 2, 1},
    {8, 12, 5, 9}, {6, 1, 4, 11}, {7, 4, 9, 5},  {1, 2, 3, 3},  {2, 0, 0, 7},  {4, 1, 1, 3},   {3, 5, 6, 10},
    {9, 4, 8, 7},  {5, 6, 2, 11}, {7, 12, 0, 8}, {8, 1, 4, 2},  {3, 0, 5, 10}, {0, 9, 9, 3},   {2, 4, 6, 5},
    {1, 7, 7, 8},  {4, 5, 5, 0},  {0, 10, 2, 3}, {9, 2, 6, 12}, {1, 6, 3, 11}, {7, 9, 8, 8},   {0, 11, 5, 4},
    {2, 2, 1, 5},  {4, 12, 9, 1}, {6, 6, 8, 3},  {3, 7, 7, 0},  {7, 5, 4, 7},  {1, 11, 0, 12}, {9, 0, 2, 9},
    {5, 3, 6, 8},  {8, 2, 3, 10}};

constexpr int ReverseBits(int value) {
    int reversed = 0;
    for (int i = 0; i < kCharacterBits; ++i) reversed |= (value >> i & 1) << (kCharacterBits - 1 - i);
    return reversed;
}

// Numbers the 13-bit values with so many bits set: pairs of mirror images from the front, palindromes from the end.
constexpr void NumberCharacters(std::array<int16_t, kCharacterValues>& codewords, int bits, int first, int count) {
    // Going upward, the smaller of two mirror images is met first and numbers both; the larger is
    // skipped by `reversed < value`. With five bits, 31 comes first and gets codeword 0, its image
    // 7936 gets 1. A palindrome has no partner and counts down from the end, so the two sequences
    // meet without a gap when `count` is the exact number of such values.
    int next = first, last = first + count - 1;
    for (int value = 0; value < kCharacterValues; ++value) {
        const int reversed = ReverseBits(value);
        if (std::popcount(static_cast<unsigned>(value)) != bits || reversed < value) continue;
        if (reversed == value) {
            codewords[value] = static_cast<int16_t>(last--);
        } else {
            codewords[value] = static_cast<int16_t>(next++);
            codewords[reversed] = static_cast<int16_t>(next++);
        }
    }
}

// The ways to choose 5 and 2 of 13 bits; together 1365, the base in CombineCharacters.
constexpr int kFiveBitCharacters = 1287, kTwoBitCharacters = 78;

// The codeword of a character; -1 = none.
const std::array<int16_t, kCharacterValues>& GetCodewords() {
    static const std::array<int16_t, kCharacterValues> codewords = [] {
        std::array<int16_t, kCharacterValues> all;
        // 0 is a valid codeword, so values with other bit counts need a mark of their own.
        all.fill(-1);
        NumberCharacters(all, 5, 0, kFiveBitCharacters);
        NumberCharacters(all, 2, kFiveBitCharacters, kTwoBitCharacters);
        return all;
    }();
    return codewords;
}

using DataValue = unsigned __int128;  // 102 bits
constexpr int kDataBits = 102;

// Cyclic redundancy check of 11 bits over the data value.
int ComputeIntelligentMailFcs(DataValue value) {
    constexpr int kPolynomial = 0xF35, kBits = 0x7FF, kHighestBit = 0x400;
    int check = kBits;
    // Leading zeros are included: as the register starts with all bits set, they change the check
    // too.
    for (int bit = kDataBits - 1; bit >= 0; --bit) {
        const bool isSet = ((check & kHighestBit) != 0) != ((value >> bit & 1) != 0);
        check = (check << 1 ^ (isSet ? kPolynomial : 0)) & kBits;
    }
    return check;
}

// The data value of the ten characters, when they are sound and agree with the frame check sequence in them.
std::optional<DataValue> CombineCharacters(const std::array<int, kCharacters>& characters) {
    constexpr int kFirstCodewords = 659, kBase = 1365, kLastBase = 636, kFcsOfFirstCodeword = 1 << kCharacters;
    int check = 0;
    DataValue value = 0;
    for (int i = 0; i < kCharacters; ++i) {
        int character = characters[i];
        const int bits = std::popcount(static_cast<unsigned>(character));
        // A complemented character has 13 - 5 = 8 or 13 - 2 = 11 bits set. Inverting it gives back
        // the one in the table, and that it was inverted is bit i of the check.
        if (bits == 8 || bits == 11) {
            character ^= kCharacterValues - 1;
            check |= 1 << i;
        }
        int codeword = GetCodewords()[character];
        if (codeword < 0) return {};
        // The first codeword proper lies in 0..658, and an offset of 659 stands for bit 10 of the
        // check: 700 means codeword 41 with that bit set. From 1318 on the rest is still too large
        // and fails.
        if (i == 0 && codeword >= kFirstCodewords) {
            check |= kFcsOfFirstCodeword;
            codeword -= kFirstCodewords;
            if (codeword >= kFirstCodewords) return {};
        }
        const bool isLast = i == kCharacters - 1;
        // The last character counts by half its codeword, so an odd one is no valid reading.
        if (isLast && codeword % 2 != 0) return {};
        value = value * (isLast ? kLastBase : kBase) + (isLast ? codeword / 2 : codeword);
    }
    if (value >> kDataBits != 0 || ComputeIntelligentMailFcs(value) != check) return {};
    return value;
}

std::string Padded(uint64_t value, size_t digits) {
    const std::string text = std::to_string(value);
    return std::string(digits - std::min(digits, text.size()), '0') + text;
}

// None, or 5, 9 or 11 digits. False when it is none of these.
bool AppendRoutingCode(std::string& text, uint64_t value) {
    constexpr uint64_t kFiveDigits = 100000, kNineDigits = 1000000000, kElevenDigits = 100000000000;
    if (value == 0) return true;
    // 0 means no code, so the three lengths share one range from 1 on: 1..100000 are five digits,
    // the next 10^9 are nine. 100001 becomes 100000, then 0 after the subtraction, and reads
    // 000000000.
    uint64_t code = value - 1;
    for (const auto& [count, digits] : {std::pair{kFiveDigits, 5}, {kNineDigits, 9}, {kElevenDigits, 11}}) {
        if (code < count) {
            text += Padded(code, digits);
            return true;
        }
        code -= count;
    }
    return false;
}

bool WriteDataValue(std::string& text, DataValue value) {
    constexpr uint64_t kLastDigits = 1000000000000000000;  // 18
    if (value < kLastDigits / 10) return false;
    const auto leading = static_cast<uint64_t>(value / kLastDigits);
    // The second digit counts in base 5, the first in base 10, and what remains is the routing
    // value. A leading part of 57 gives 57 / 5 % 10 = 1 and 57 % 5 = 2, and 57 / 50 = 1 is the
    // routing code 00000.
    text = {static_cast<char>('0' + leading / 5 % 10), static_cast<char>('0' + leading % 5)};
    text += Padded(static_cast<uint64_t>(value % kLastDigits), 18);
    return AppendRoutingCode(text, leading / 50);
}

}  // namespace

LVXUSPSIntelligentMailDecoder::LVXUSPSIntelligentMailDecoder()
    : LVXMultiFourStateBarcodeDecoder(BF_USPSINTELLIGENTMAIL) {}

bool LVXUSPSIntelligentMailDecoder::DecodeStates(std::string& text, BarStates& records, const std::string&,
                                                 bool& isUpsideDown) {
    if (DecodeIntelligentMailOnce(text, records, isUpsideDown)) return true;
    isUpsideDown = true;
    return DecodeIntelligentMailOnce(text, records, true);
}

bool LVXUSPSIntelligentMailDecoder::DecodeIntelligentMailOnce(std::string& text, BarStates& records,
                                                              bool isUpsideDown) {
    confidences.clear();
    if (records.size() != kBars) return false;
    if (isUpsideDown) TurnStates(records);
    std::array<int, kCharacters> characters{};
    for (size_t i = 0; i < kBars; ++i) {
        const bool ascends = isUpsideDown ? records[i].descender : records[i].ascender;
        const bool descends = isUpsideDown ? records[i].ascender : records[i].descender;
        const BarBits& bits = kBarBits[i];
        if (ascends) characters[bits.ascenderCharacter] |= 1 << bits.ascenderBit;
        if (descends) characters[bits.descenderCharacter] |= 1 << bits.descenderBit;
    }
    const std::optional<DataValue> value = CombineCharacters(characters);
    if (!value || !WriteDataValue(text, *value)) return false;
    for (const BarStateRecord& record : records) confidences.push_back(record.confidence);
    return true;
}

}  // namespace orvane::lvx
