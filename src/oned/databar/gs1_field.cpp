/*
 * Turns bit strings into GS1 element strings. FieldDecoder is a cursor over the bits: its loop
 * hands each step to the method of the present mode, which takes characters, a separator or a mode
 * change and says whether to go on. The composite methods read fixed headers with ReadBits, let
 * FieldDecoder read the lot number or the AI 90 data, and pass the position it returns to
 * DecodeRest for what follows.
 */
#include "oned/databar/gs1_field.h"

#include <string_view>

namespace orvane::lvx {
namespace {

constexpr char kSeparator = 29;
constexpr std::string_view kAlphanumericPunctuation = "*,-./";
constexpr std::string_view kIso646Punctuation = "!\"%&'()*+,-./:;<=>?_ ";
// Sixteen letters, one for each value of the four-bit index in AppendAi90Start.
constexpr std::string_view kAi90Letters = "BDHIJKLNPQRSTVWZ";

// Holds references to the caller's text and bits, and lives for one field only. A step that asks
// to go on has used at least one bit, so Decode comes to an end.
class FieldDecoder {
public:
    FieldDecoder(std::string& text, const std::string& bits, int start, bool stopAtSeparator, bool* lotEnd)
        : mText(text), mBits(bits), mPosition(start), mStopAtSeparator(stopAtSeparator), mLotEnd(lotEnd) {}

    int Decode(GeneralPurposeMode mode) {
        mMode = mode;
        bool goesOn = true;
        while (goesOn && mPosition < Length()) {
            switch (mMode) {
                case GPM_NUMERIC:
                    goesOn = DecodeNumeric();
                    break;
                case GPM_ALPHANUMERIC:
                    goesOn = DecodeAlphanumeric();
                    break;
                case GPM_ISO_646:
                    goesOn = DecodeIso646();
                    break;
                case GPM_UPPER_CASE:
                    goesOn = DecodeUpperCase();
                    break;
                default:
                    goesOn = false;
            }
        }
        return mPosition;
    }

private:
    int Length() const { return static_cast<int>(mBits.size()); }
    int Left() const { return Length() - mPosition; }

    // Doesn't move the position. Callers make sure first that `count` bits are left.
    int Peek(int count) const {
        int value = 0;
        for (int i = 0; i < count; ++i) value = value * 2 + (mBits[mPosition + i] == '1');
        return value;
    }
    bool SwitchesOn(std::string_view pattern, GeneralPurposeMode mode) {
        // With too few bits left the comparison fails, so no length check is needed before it.
        if (mBits.compare(mPosition, pattern.size(), pattern) != 0) return false;
        mPosition += static_cast<int>(pattern.size());
        mMode = mode;
        return true;
    }
    // Too few bits for a character, or a value that no character has.
    bool End() {
        mPosition = Length();
        return false;
    }
    bool Append(char character, int bitsUsed) {
        mText += character;
        mPosition += bitsUsed;
        return true;
    }
    bool AppendFrom(std::string_view characters, int index, int bitsUsed) {
        if (index < 0 || index >= static_cast<int>(characters.size())) return End();
        return Append(characters[index], bitsUsed);
    }
    // Whether the field goes on, now in numeric mode, after a separator that no digit shares.
    bool PassSeparator() {
        if (mLotEnd) *mLotEnd = true;
        mMode = GPM_NUMERIC;
        return !mLotEnd && !mStopAtSeparator;
    }

    bool DecodeNumeric();
    bool DecodeAlphanumeric();
    bool DecodeIso646();
    bool DecodeUpperCase();

    std::string& mText;
    const std::string& mBits;
    int mPosition;
    bool mStopAtSeparator;
    bool* mLotEnd;
    GeneralPurposeMode mMode = GPM_NUMERIC;
};

bool FieldDecoder::DecodeNumeric() {
    constexpr int kSeparatorDigit = 10;
    // Must come before the pairs: their values start at 8, so the first four bits of a pair are
    // never all zero.
    if (SwitchesOn("0000", GPM_ALPHANUMERIC)) {
        // A separator that only filled up the last pair means nothing.
        if (!mText.empty() && mText.back() == kSeparator) mText.pop_back();
        return true;
    }
    if (Left() < 4) return false;
    // Four to six bits hold one digit, stored one higher: 0001 is 0 and 1010 is 9. Other values
    // add nothing.
    if (Left() < 7) {
        const int digit = Peek(4) - 1;
        if (digit >= 0 && digit < 10) mText += static_cast<char>('0' + digit);
        mPosition += 4;
        return false;
    }
    // Pairs are 8 + 11 * first + second, with 10 for the separator: 0010101 is 21, less 8 is 13,
    // thus 1 and 2. The highest, 127, gives 10 and 9, so the two can't both be separators.
    const int pair = Peek(7) - 8;
    mPosition += 7;
    const int first = pair / 11, second = pair % 11;
    const bool isLast = Left() < 4;
    const bool hasSeparator = first == kSeparatorDigit || second == kSeparatorDigit;

    mText += first == kSeparatorDigit ? kSeparator : static_cast<char>('0' + first);
    // A separator in second place at the end of the bits is only filling and is dropped, unless a
    // lot is being read.
    if (second != kSeparatorDigit) {
        mText += static_cast<char>('0' + second);
    } else if (first != kSeparatorDigit && (mLotEnd || !isLast)) {
        mText += kSeparator;
    }
    if (hasSeparator && mLotEnd) {
        *mLotEnd = true;
        return false;
    }
    return !isLast && !(hasSeparator && mStopAtSeparator);
}

bool FieldDecoder::DecodeAlphanumeric() {
    bool goesOn = true;
    if (mBits[mPosition] == '1') {
        if (Left() < 6) return End();
        const int value = Peek(6);
        // 32 gives 'A' and 57 gives 'Z'; 58 to 62 are punctuation and 63 ends the field.
        goesOn =
            value > 57 ? AppendFrom(kAlphanumericPunctuation, value - 58, 6) : Append(static_cast<char>(value + 33), 6);
    } else if (SwitchesOn("000", GPM_NUMERIC) || SwitchesOn("00100", GPM_ISO_646)) {
        // only the mode changes
    } else if (Left() < 5) {
        return End();
    } else if (SwitchesOn("01111", GPM_NUMERIC)) {
        mText += kSeparator;
        goesOn = PassSeparator();
    } else {
        // The switches above took 0 to 4 and the separator 15, so 5 to 14 remain, which are '0' to
        // '9'.
        Append(static_cast<char>(Peek(5) + 43), 5);
    }
    return goesOn && mPosition < Length() - 1;
}

bool FieldDecoder::DecodeIso646() {
    // Three bits are enough for the first change, so it is tried before the length check.
    if (SwitchesOn("000", GPM_NUMERIC) || SwitchesOn("00100", GPM_ALPHANUMERIC)) return true;
    if (Left() < 5) return End();
    if (SwitchesOn("01111", GPM_NUMERIC)) {
        mText += kSeparator;
        return PassSeparator();
    }
    const int start = Peek(5);
    if (start < 16) return Append(static_cast<char>(start + 43), 5);
    // 64 to 89 are 'A' to 'Z', and 90 to 115 are 'a' to 'z'.
    if (start <= 28) {
        if (Left() < 7) return End();
        const int value = Peek(7);
        return Append(static_cast<char>(value + (value >= 90 ? 7 : 1)), 7);
    }
    // Values from 29 on grow to eight bits, 232 to 255; the string covers 232 to 252 and the rest
    // end the field.
    return Left() < 8 ? End() : AppendFrom(kIso646Punctuation, Peek(8) - 232, 8);
}

bool FieldDecoder::DecodeUpperCase() {
    constexpr int kLetters = 26, kEnd = 31, kFirstDigit = 2 * kLetters;  // digits have one bit more
    if (Left() < 5) return End();
    const int value = Peek(5);
    if (value < kLetters) return Append(static_cast<char>('A' + value), 5);
    // 26 to 30 begin a digit: with the sixth bit they make 52 to 61, which is '0' to '9'.
    if (value != kEnd) return Left() < 6 ? End() : Append(static_cast<char>('0' + Peek(6) - kFirstDigit), 6);
    mPosition += 5;
    // No separator goes into the text here; DecodeCompositeAI90 adds one when it finds none.
    return PassSeparator();
}

std::string BitsOf(std::string_view bytes, int firstBit) {
    std::string bits;
    bits.reserve(bytes.size() * 8);
    for (const char byte : bytes) {
        for (int bit = 7; bit >= 0; --bit) bits += (byte >> bit & 1) ? '1' : '0';
    }
    return bits.substr(firstBit);
}

// -1 when the bits end before.
int ReadBits(const std::string& bits, int& position, int count) {
    // The position stays where it was on failure.
    if (position + count > static_cast<int>(bits.size())) return -1;
    int value = 0;
    for (int i = 0; i < count; ++i) value = value * 2 + (bits[position++] == '1');
    return value;
}

void AppendTwoDigits(std::string& text, int value) {
    text += {static_cast<char>('0' + value / 10), static_cast<char>('0' + value % 10)};
}

void DecodeRest(std::string& text, const std::string& bits, int position) {
    DecodeGeneralPurposeField(text, bits, position, GPM_NUMERIC, false, nullptr);
}

struct Ai90Header {
    GeneralPurposeMode mode = GPM_ALPHANUMERIC;
    const char* followOn = "";  // an element that comes right behind this one without its identifier
};

bool ReadAi90Header(const std::string& bits, int& position, Ai90Header& header) {
    const int isOtherMode = ReadBits(bits, position, 1);
    // In bits, 0 keeps the default mode, 10 is numeric and 11 upper case. After that, 0 is no
    // follow-on, 10 is 21 and 11 is 8004.
    if (isOtherMode == 1) header.mode = ReadBits(bits, position, 1) == 1 ? GPM_UPPER_CASE : GPM_NUMERIC;
    const int hasFollowOn = ReadBits(bits, position, 1);
    if (hasFollowOn == 1) header.followOn = ReadBits(bits, position, 1) == 1 ? "8004" : "21";
    return hasFollowOn >= 0;
}

// The number and the letter that the data of AI 90 starts with.
bool AppendAi90Start(std::string& text, const std::string& bits, int& position) {
    constexpr int kLongForm = 31;
    int number = ReadBits(bits, position, 5);
    const bool isLong = number == kLongForm;
    // The long form has ten bits for the number and five for a letter from A to Z; the short one
    // has four for a letter of the table.
    if (isLong) number = ReadBits(bits, position, 10);
    const int letter = ReadBits(bits, position, isLong ? 5 : 4);
    if (letter < 0 || letter >= 26) return false;
    if (number > 0) text += std::to_string(number);
    text += isLong ? static_cast<char>('A' + letter) : kAi90Letters[letter];
    return true;
}

}  // namespace

int DecodeGeneralPurposeField(std::string& text, const std::string& bits, int start, GeneralPurposeMode mode,
                              bool stopAtSeparator, bool* lotEnd) {
    return FieldDecoder(text, bits, start, stopAtSeparator, lotEnd).Decode(mode);
}

void DecodeCompositeDataField(std::string& data) {
    if (data.empty()) return;
    // The first bits name the method: 0 is general purpose, 10 date and lot, 11 AI 90.
    const bool isGeneralPurpose = (data[0] & 0x80) == 0, isDateLot = (data[0] & 0x40) == 0;
    const std::string bits = BitsOf(data, isGeneralPurpose ? 1 : 2);
    // The bits had to be copied out first, as the same string now takes the text.
    data.clear();
    if (isGeneralPurpose) {
        DecodeRest(data, bits, 0);
    } else if (isDateLot) {
        DecodeCompositeDateLot(data, bits);
    } else {
        DecodeCompositeAI90(data, bits);
    }
}

void DecodeCompositeDateLot(std::string& text, const std::string& bits) {
    // No date starts so: with these two bits it would be at least 49152, which is year 128.
    if (bits.compare(0, 2, "11") == 0) {  // no date, only a lot number
        text += "10";
        DecodeRest(text, bits, 2);
        return;
    }
    int position = 0;
    const int date = ReadBits(bits, position, 16);
    const int isExpiry = ReadBits(bits, position, 1);
    // 10359 is 26 * 384 + 375, and 375 is 11 * 32 + 23: 23 December of year 26.
    const int year = date / 384;
    if (isExpiry < 0 || year > 99) return;

    text += isExpiry ? "17" : "11";
    AppendTwoDigits(text, year);
    AppendTwoDigits(text, date % 384 / 32 + 1);
    AppendTwoDigits(text, date % 32);

    // Read apart from the text, because the identifier 10 is needed only if there is a lot. A
    // separator in front means that there is none; it is dropped, and a digit that shared its pair
    // is kept as the beginning of the next element.
    std::string lot;
    bool ended = false;
    position = DecodeGeneralPurposeField(lot, bits, position, GPM_NUMERIC, false, &ended);
    if (!lot.empty() && lot[0] == kSeparator) {
        text += lot.substr(1);
    } else if (!lot.empty()) {
        text += "10" + lot;
    }
    DecodeRest(text, bits, position);
}

void DecodeCompositeAI90(std::string& text, const std::string& bits) {
    text += "90";
    int position = 0;
    Ai90Header header;
    if (!ReadAi90Header(bits, position, header) || !AppendAi90Start(text, bits, position)) return;

    const size_t dataStart = text.size();
    position = DecodeGeneralPurposeField(text, bits, position, header.mode, true, nullptr);

    // The separator may share a digit pair with the first digit of the next element, which then stands here already.
    size_t separator = text.find(kSeparator, dataStart);
    const bool isMissing = separator == std::string::npos;
    if (isMissing) {
        separator = text.size();
        text += kSeparator;
    }
    // The identifier goes between the separator and a shared digit: 44, separator, 5 becomes 44,
    // separator, 215.
    text.insert(separator + 1, header.followOn);
    DecodeRest(text, bits, position);
    // An added separator with nothing behind it is taken back.
    if (isMissing && separator + 1 == text.size()) text.pop_back();
}

}  // namespace orvane::lvx
