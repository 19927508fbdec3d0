/*
 * Turns DotCode codewords into text and character set segments. Decode starts in set C and runs
 * one decoder at a time until it names the next set, reaches the end or fails. The decoders share
 * the read position mNext and append to mText, so codewords must be taken strictly in order.
 * Shifts call DecodeSet again for a few codewords, and binary parts gather codewords into large
 * numbers that are split into bytes.
 */
#include "matrix/dotcode/dotcode_text.h"

#include <algorithm>

#include "main/lvx_img_readbarcode/records/decoder_result.h"

namespace orvane::lvx {
namespace {

constexpr char kRecordSeparator = '\x1E', kGroupSeparator = '\x1D', kEndOfTransmission = '\x04';
constexpr int kFirstFunction = 107, kEci = 108, kUpperShiftA = 110, kUpperShiftB = 111;
constexpr int kLatchBFromC = 106;

// 0 to 63 become the characters 32 to 95, and 64 to 95 the control characters 0 to 31: 33 is 'A',
// 73 is a tab.
char ToSetA(int value) { return static_cast<char>(value < 64 ? value + 32 : value - 64); }

}  // namespace

bool DotCodeText::Decode() {
    Set set = kSetC;
    while (mNext < mCodewords.size() && set != kAtEnd) {
        set = set == kBinary ? DecodeBinary(mCodewords.size()) : DecodeSet(set, mCodewords.size(), false);
        if (set == kError) return false;
    }
    mText += mTrailer;
    // Segments are stored with a start and a length of 0, so this has to wait until the trailer is
    // in the text.
    matrixcore::ComputeSegmentLengths(mSegments, mText);
    return true;
}

DotCodeText::Set DotCodeText::DecodeSet(Set set, size_t end, bool isNested) {
    while (mNext < end) {
        const int value = mCodewords[mNext++];
        const Set next = set == kSetA   ? DecodeInSetA(value, isNested)
                         : set == kSetB ? DecodeInSetB(value, isNested)
                                        : DecodeInSetC(value, isNested);
        if (next != kSameSet) return next;
    }
    return kAtEnd;
}

DotCodeText::Set DotCodeText::DecodeInSetA(int value, bool isNested) {
    if (value < 96) {
        mText += ToSetA(value);
        return kSameSet;
    }
    // Within a shift only plain characters are allowed, which keeps shifts from nesting.
    if (isNested) return kError;
    if (value <= 101) return Shift(kSetB, value - 95);
    if (value == 102) return kSetB;
    if (value <= 105) return Shift(kSetC, value - 101);
    return value == 106 ? kSetC : DecodeCommon(value);
}

DotCodeText::Set DotCodeText::DecodeInSetB(int value, bool isNested) {
    constexpr const char* kControls[] = {"\r\n", "\t", "\x1C", "\x1D", "\x1E"};
    if (value < 96) {
        mText += static_cast<char>(value + 32);
        return kSameSet;
    }
    if (value <= 100) {
        if (isNested || !TakeMacro(value)) mText += kControls[value - 96];
        return kSameSet;
    }
    if (isNested) return kError;
    if (value == 101) return Shift(kSetA, 1);
    if (value == 102) return kSetA;
    if (value <= 105) return Shift(kSetC, value - 101);
    return value == 106 ? kSetC : DecodeCommon(value);
}

DotCodeText::Set DotCodeText::DecodeInSetC(int value, bool isNested) {
    if (value < 100) {
        AddDigits(value);
        return kSameSet;
    }
    if (isNested) return kError;
    if (value == 100) {  // a date between the fields of GS1 data
        // 100, 25, 12, 31 gives "1725123110": 17, the six digits of the date, then 10.
        AddDigits(17);
        const Set next = Shift(kSetC, 3);
        if (next == kSameSet) AddDigits(10);
        return next;
    }
    if (value == 101) return kSetA;
    if (value <= 105) return Shift(kSetB, value - 101);
    return value == kLatchBFromC ? kSetB : DecodeCommon(value);
}

DotCodeText::Set DotCodeText::DecodeCommon(int value) {
    if (value == kUpperShiftA || value == kUpperShiftB) return ShiftUp(value == kUpperShiftA);
    if (value > kUpperShiftB) return kBinary;
    TakeFunction(value);
    return kSameSet;
}

DotCodeText::Set DotCodeText::Shift(Set set, int count) {
    // A shift that reaches past the last codeword is cut short without an error. Any outcome but
    // reaching its end is one.
    const size_t end = std::min(mNext + static_cast<size_t>(count), mCodewords.size());
    return DecodeSet(set, end, true) == kAtEnd ? kSameSet : kError;
}

DotCodeText::Set DotCodeText::ShiftUp(bool isSetA) {
    constexpr int kUpperHalf = 128;
    // The next codeword must be a plain character. In set A, 33 is 'A' or 65, and with the upper
    // bit it becomes 193.
    if (mNext == mCodewords.size() || mCodewords[mNext] >= 96) return kError;
    const int value = mCodewords[mNext++];
    mText += static_cast<char>((isSetA ? ToSetA(value) : value + 32) | kUpperHalf);
    return kSameSet;
}

void DotCodeText::TakeFunction(int value) {
    constexpr int kOneCodeword = 40, kBase = 113;
    // In front it only tells that the digits behind it are no GS1 data.
    if (value == kFirstFunction && mNext > 1) mText += kGroupSeparator;
    if (value != kEci || mNext == mCodewords.size()) return;
    const auto take = [this] { return mNext < mCodewords.size() ? mCodewords[mNext++] : 0; };
    int characterSet = take();
    if (characterSet >= kOneCodeword) {
        // Numbers below 40 take one codeword, others three: 41, 2, 3 gives 12769 + 40 + 226 + 3 =
        // 13038. Codewords missing at the end count as 0.
        characterSet = (characterSet - kOneCodeword) * kBase * kBase + kOneCodeword;
        characterSet += take() * kBase;
        characterSet += take();
    }
    mSegments.push_back({characterSet, static_cast<int>(mText.size()), 0});
}

// A message that opens with one of these control characters in set B stands for one in that format.
bool DotCodeText::TakeMacro(int value) {
    constexpr const char* kFormats[] = {"05", "06", "12"};
    // Applies just to the second codeword, straight after the latch to set B. 97 to 99 pick a
    // format from the table; 100 takes its two digits from the next codeword.
    if (mNext != 2 || mCodewords[0] != kLatchBFromC || value < 97) return false;
    mText = std::string("[)>") + kRecordSeparator;
    mTrailer = kEndOfTransmission;
    if (value < 100) {
        mText += std::string(kFormats[value - 97]) + kGroupSeparator;
        mTrailer.insert(mTrailer.begin(), kRecordSeparator);
    } else if (mNext < mCodewords.size()) {
        AddDigits(mCodewords[mNext++] % 100);
    }
    return true;
}

void DotCodeText::AddDigits(int value) {
    mText += static_cast<char>('0' + value / 10);
    mText += static_cast<char>('0' + value % 10);
}

DotCodeText::Set DotCodeText::DecodeBinary(size_t end) {
    constexpr int kBase = 103, kGroup = 6, kFirstLatch = 109;
    int64_t number = 0;
    int digits = 0;
    // A group that is cut short holds a byte less than it has codewords.
    const auto finishGroup = [&] {
        // Six codewords in base 103 make five digits in base 259, and 0, 65 alone make the single
        // byte 65. A lone codeword adds nothing. The product of six needs more than 32 bits.
        const bool isWhole = digits < 2 || AddByteDigits(number, digits - 1);
        number = digits = 0;
        return isWhole;
    };
    int value = 0;
    while (mNext < end) {
        value = mCodewords[mNext++];
        if (value >= kFirstLatch) break;
        if (value >= kBase) {
            // The bytes gathered so far must reach the text before the digits of the shift, which
            // covers 2 to 7 codewords.
            if (!finishGroup()) return kError;
            const size_t shiftEnd = std::min(mNext + static_cast<size_t>(value - 101), end);
            if (DecodeSet(kSetC, shiftEnd, false) == kError) return kError;
            continue;
        }
        number = number * kBase + value;
        if (++digits == kGroup && !finishGroup()) return kError;
    }
    if (!finishGroup()) return kError;
    if (value < kFirstLatch) return kAtEnd;
    if (value == 112) mText += ' ';
    return value == 109 ? kSetA : value == 110 ? kSetB : kSetC;
}

// Bytes, and the numbers of character sets between them.
bool DotCodeText::AddByteDigits(int64_t number, int count) {
    constexpr int kBase = 259, kBytes = 256;
    int digits[5];
    for (int i = count - 1; i >= 0; --i, number /= kBase) digits[i] = static_cast<int>(number % kBase);
    // 103 to the sixth is larger than 259 to the fifth, so a group can hold a number that does not
    // fit; that is an error.
    if (number != 0) return false;
    for (int i = 0; i < count; ++i) {
        // This state outlives the call, so a character set number may run on into the next group.
        // 257, 1, 4 announces two bytes and gives 1 * 256 + 4 = 260.
        if (mCharacterSetBytes > 0) {
            mCharacterSet = mCharacterSet * kBytes + digits[i];
            if (--mCharacterSetBytes == 0) mSegments.push_back({mCharacterSet, static_cast<int>(mText.size()), 0});
        } else if (digits[i] < kBytes) {
            mText += static_cast<char>(digits[i]);
        } else {
            mCharacterSetBytes = digits[i] - kBytes + 1;
            mCharacterSet = 0;
        }
    }
    return true;
}

}  // namespace orvane::lvx
