/*
 * Turns the data bits of an Aztec symbol into text by walking through its character tables.
 * DecodeNext takes one code at a time, looks it up in the current table and either appends text,
 * changes the table or handles a flag. A latch changes the table for good, while a shift holds for
 * one code, after which the remembered table returns. Binary shifts switch to plain bytes of 8
 * bits. Decoding ends at the first item that the remaining bits can't fill, and the text gathered
 * so far is kept.
 */
#include "matrix/aztec/aztec_text.h"

#include <cstdint>
#include <cstdlib>
#include <string_view>

namespace matrixcore::aztec {
namespace {

using namespace std::string_view_literals;

constexpr char kGroupSeparator = 29;  // also means FNC1

enum class Table { kUpper, kLower, kMixed, kDigit, kPunct, kBinary };
enum class Kind { kText, kLatch, kShift, kFlag };

struct Character {
    Kind kind = Kind::kText;
    std::string_view text;
    Table table = Table::kUpper;  // of a latch or shift
};

constexpr Character Latch(Table table) { return {Kind::kLatch, {}, table}; }
constexpr Character Shift(Table table) { return {Kind::kShift, {}, table}; }

// Code 0 shifts to punctuation; codes 1 to 27 are single characters; the last four change the table.
struct LetterTable {
    std::string_view characters;
    // Codes 28 to 31, in this order.
    Character last[4];
};
constexpr LetterTable kUpper = {
    " ABCDEFGHIJKLMNOPQRSTUVWXYZ",
    {Latch(Table::kLower), Latch(Table::kMixed), Latch(Table::kDigit), Shift(Table::kBinary)}};
constexpr LetterTable kLower = {
    " abcdefghijklmnopqrstuvwxyz",
    {Shift(Table::kUpper), Latch(Table::kMixed), Latch(Table::kDigit), Shift(Table::kBinary)}};
constexpr LetterTable kMixed = {
    " \x01\x02\x03\x04\x05\x06\x07\x08\x09\x0A\x0B\x0C\x0D\x1B\x1C\x1D\x1E\x1F@\\^_`|~\x7F",
    {Latch(Table::kLower), Latch(Table::kUpper), Latch(Table::kPunct), Shift(Table::kBinary)}};
// GetLetter counts on 27 characters: with code 0 and the four changes they use up the 32 values of
// five bits, so no index leaves the tables.
static_assert(kUpper.characters.size() == 27 && kLower.characters.size() == 27 && kMixed.characters.size() == 27);

// Codes 1 to 30; code 31 goes back to upper case. Codes 2 to 5 give two characters each.
constexpr std::string_view kPunctuation[] = {"\r", "\r\n", ". ", ", ", ": ", "!", "\"", "#", "$", "%",
                                             "&",  "'",    "(",  ")",  "*",  "+", ",",  "-", ".", "/",
                                             ":",  ";",    "<",  "=",  ">",  "?", "[",  "]", "{", "}"};
// Codes 1 to 13, so a digit is its code less 2.
constexpr std::string_view kDigits = " 0123456789,.";

Character GetLetter(const LetterTable& table, uint32_t code) {
    if (code == 0) return Shift(Table::kPunct);
    // In upper case code 2 has index 1 and gives "A"; code 28 has index 27 and gives last[0], the
    // latch to lower case.
    const uint32_t index = code - 1, count = static_cast<uint32_t>(table.characters.size());
    return index < count ? Character{Kind::kText, table.characters.substr(index, 1)} : table.last[index - count];
}

Character GetCharacter(Table table, uint32_t code) {
    switch (table) {
        case Table::kUpper:
            return GetLetter(kUpper, code);
        case Table::kLower:
            return GetLetter(kLower, code);
        case Table::kMixed:
            return GetLetter(kMixed, code);
        case Table::kPunct:
            if (code == 0) return {Kind::kFlag, {}, Table::kPunct};
            return code - 1 < std::size(kPunctuation) ? Character{Kind::kText, kPunctuation[code - 1]}
                                                      : Latch(Table::kUpper);
        case Table::kDigit:
            if (code == 0) return Shift(Table::kPunct);
            if (code - 1 < kDigits.size()) return {Kind::kText, kDigits.substr(code - 1, 1)};
            return code == 14 ? Latch(Table::kUpper) : Shift(Table::kUpper);
        // Bytes have no codes; DecodeNext sends them to ReadBytes before a lookup could happen.
        case Table::kBinary:
            break;
    }
    return {};
}

class TextDecoder {
public:
    TextDecoder(const BitArray& bits, int bitCount, std::vector<ECISegment>& eciSegments)
        : mBits(bits), mEnd(bitCount), mEciSegments(eciSegments) {}

    std::string Decode() {
        while (DecodeNext()) {
        }
        return mText;
    }

private:
    // The highest bit comes first. When too few bits are left, neither the position nor the value
    // changes.
    bool Read(int count, uint32_t& value) {
        if (mEnd - mPosition < count) return false;
        value = 0;
        for (int i = 0; i < count; ++i) value = value << 1 | uint32_t(mBits.get(uint64_t(mPosition + i)));
        mPosition += count;
        return true;
    }

    // One code, or the bytes of a binary shift. A shift holds for one of them.
    bool DecodeNext() {
        // Noted before reading, because the code read next may itself start a shift, which must
        // not end at once.
        const bool endsShift = mIsShifted;
        // Under a shift mTable is the borrowed table, so the one to return to is saved beforehand.
        if (!mIsShifted) mLatched = mTable;
        // The flag decides here, not the table, so a binary shift read under another shift
        // outlives the return to the latched table. After lower case, codes 28 and 31 restore
        // lower case, yet the bytes still follow.
        if (mHasBinaryShift) {
            if (!ReadBytes()) return false;
        } else if (!ReadCharacter()) {
            return false;
        }
        if (endsShift) {
            mTable = mLatched;
            mIsShifted = false;
        }
        return true;
    }

    // Five bits give a count of 1 to 31. A zero there means that 11 more bits follow, to which 31
    // is added: 1 stands for 32 bytes. If the bits run out, the bytes already read stay in the
    // text.
    bool ReadBytes() {
        constexpr uint32_t kLongestShort = 31;
        uint32_t count = 0, byte = 0;
        if (!Read(5, count)) return false;
        if (count == 0) {
            if (!Read(11, count)) return false;
            count += kLongestShort;
        }
        for (; count > 0; --count) {
            if (!Read(8, byte)) return false;
            mText += static_cast<char>(byte);
        }
        mHasBinaryShift = false;
        return true;
    }

    bool ReadCharacter() {
        uint32_t code = 0;
        if (!Read(mTable == Table::kDigit ? 4 : 5, code)) return false;
        const Character character = GetCharacter(mTable, code);
        switch (character.kind) {
            case Kind::kText:
                mText += character.text;
                return true;
            case Kind::kFlag:
                return ReadFlag();
            case Kind::kShift:
                // A shift differs from a latch by this mark alone, hence the fall through to the
                // table change.
                mIsShifted = true;
                mHasBinaryShift = character.table == Table::kBinary;
                [[fallthrough]];
            case Kind::kLatch:
                mTable = character.table;
        }
        return true;
    }

    // FNC1, or a change of the character set with so many digits.
    bool ReadFlag() {
        // Three bits allow at most seven digits, so the number fits an int.
        uint32_t digitCount = 0, code = 0;
        if (!Read(3, digitCount)) return false;
        if (digitCount == 0) {
            mText += kGroupSeparator;
            return true;
        }
        std::string digits;
        for (; digitCount > 0; --digitCount) {
            if (!Read(4, code)) return false;
            const Character digit = GetCharacter(Table::kDigit, code);
            digits += digit.kind == Kind::kText ? digit.text : "?"sv;  // anything else ends the number
        }
        // Codes 4 and 8 spell "26". The segment starts at the current length of the text in bytes,
        // so it applies to what is appended from here on. With no leading digit the number is 0.
        mEciSegments.push_back({std::atoi(digits.c_str()), static_cast<int>(mText.size()), 0});
        return true;
    }

    // Held by reference, so the bits and the segments must outlive the decoder.
    const BitArray& mBits;
    const int mEnd;
    std::vector<ECISegment>& mEciSegments;
    int mPosition = 0;
    Table mTable = Table::kUpper, mLatched = Table::kUpper;
    bool mIsShifted = false, mHasBinaryShift = false;
    std::string mText;
};

}  // namespace

std::string getEncodedData(const BitArray& bits, int bitCount, std::vector<ECISegment>& eciSegments) {
    return TextDecoder(bits, bitCount, eciSegments).Decode();
}

}  // namespace matrixcore::aztec
