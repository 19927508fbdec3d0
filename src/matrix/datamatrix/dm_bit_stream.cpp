/*
 * Turns the data codewords of a symbol into text by running through segments, each in one
 * encodation mode. decode starts in ASCII and hands the same BitSource from segment to segment; an
 * ASCII segment chooses the next mode by a latch, and the other modes fall back to ASCII when they
 * end. The segment decoders append to mText, while mTrailer collects what has to follow the whole
 * message. Both keep their contents, so a parser object serves for one decode. Any false result on
 * the way makes decode return an empty reference.
 */
#include "matrix/datamatrix/dm_bit_stream.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>
#include <utility>

namespace matrixcore::datamatrix {
namespace {

using orvane::MakeOVRefOfObject;

constexpr char kGroupSeparator = 29, kRecordSeparator = 30, kEndOfTransmission = 4;  // the first also means FNC1

enum AsciiCodeword : uint32_t {
    kPad = 129,
    kFirstDigitPair = 130,
    kLastDigitPair = 229,
    kLatchC40 = 230,
    kLatchBase256 = 231,
    kFnc1 = 232,
    kStructuredAppend = 233,
    kReaderProgramming = 234,
    kUpperShift = 235,
    kMacro05 = 236,
    kMacro06 = 237,
    kLatchX12 = 238,
    kLatchText = 239,
    kLatchEdifact = 240,
    kEci = 241,
    kUnlatch = 254,
};

// Symbol position and file identification, which the text doesn't show.
constexpr int kStructuredAppendCodewords = 3;

int64_t BitsLeft(const BitSource& source) {
    // With 5 bytes, byteOffset 2 and bitOffset 6 this gives 3 * 8 - 6 = 18.
    return static_cast<int64_t>(source.bytes->size() - source.byteOffset) * 8 - source.bitOffset;
}

bool ReadCodeword(BitSource& source, uint32_t& codeword) { return source.readBits(8, &codeword); }

// C40, Text and X12 pack three values below 40 into two codewords.
bool ReadTriple(BitSource& source, uint32_t first, std::array<int, 3>& values) {
    uint32_t second = 0;
    if (!ReadCodeword(source, second)) return false;
    // The pair holds 1600 * a + 40 * b + c + 1. Codewords 89 and 233 give 23017 - 1 = 23016, which
    // splits into 14, 15 and 16, or "ABC" in C40. Two zero codewords would give -1 and are
    // refused.
    const int packed = static_cast<int>(256 * first + second) - 1;
    if (packed < 0) return false;
    // The first value can reach 40, as for codewords 250 and 1, so the callers' own range checks
    // are needed.
    values = {packed / 1600, packed % 1600 / 40, packed % 40};
    return true;
}

// Hands over value by value until an unlatch. After the last whole triple a single codeword is plain ASCII, without an
// unlatch before it.
template <class Append>
bool DecodeTriples(BitSource& source, const Append& append) {
    while (BitsLeft(source) != 8) {
        uint32_t first = 0;
        if (!ReadCodeword(source, first)) return false;
        if (first == kUnlatch) return true;
        std::array<int, 3> values;
        // all_of passes the values on in order and stops at the first that append refuses.
        if (!ReadTriple(source, first, values) || !std::all_of(values.begin(), values.end(), append)) return false;
        // A triple may end exactly with the data, and then no unlatch follows.
        if (BitsLeft(source) == 0) return true;
    }
    return true;
}

bool ReadUnrandomised(BitSource& source, uint32_t& byte) {
    // The position counts from 1 and has to be taken before the read, which moves byteOffset on.
    const auto position = static_cast<uint32_t>(source.byteOffset) + 1;
    uint32_t codeword = 0;
    if (!ReadCodeword(source, codeword)) return false;
    // Undoes an offset that depends on the position. At position 2 it is 298 % 255 + 1 = 44, so
    // codeword 10 gives -34, which the mask wraps to 222.
    byte = (codeword - (149 * position % 255 + 1)) & 0xFF;
    return true;
}

}  // namespace

// Carries over from one triple to the next within a segment. A shift of 1 to 3 selects the set for
// the next value, 0 is the basic set; upperShift waits until a character is written.
struct DecodedBitStreamParser::ShiftState {
    int shift = 0;
    bool upperShift = false;
};

OVRef<DecoderResult> DecodedBitStreamParser::decode(OVRef<OVArray<unsigned char>> bytes) {
    BitSource source(bytes, 0);
    Mode mode = Mode::kAscii;
    do {
        if (!DecodeSegment(source, mode)) return {};
    } while (mode != Mode::kPad && BitsLeft(source) > 0);

    // The trailer has to be in place before the segment lengths are worked out from the text.
    mText += mTrailer;
    if (mText.empty()) return {};
    ComputeSegmentLengths(mEciSegments, mText);
    auto rawBytes = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(mText.size()));
    std::copy(mText.begin(), mText.end(), rawBytes->data());
    return MakeOVRefOfObject<DecoderResult>(std::move(rawBytes), mText);
}

bool DecodedBitStreamParser::DecodeSegment(BitSource& source, Mode& mode) {
    // The mode falls back to ASCII before the segment runs, so a decoder that doesn't touch it
    // returns there by itself. DecodeAscii gets the same variable and overwrites it on a latch.
    switch (std::exchange(mode, Mode::kAscii)) {
        case Mode::kAscii:
            return DecodeAscii(source, mode);
        case Mode::kC40:
            return DecodeC40OrText(source, false);
        case Mode::kText:
            return DecodeC40OrText(source, true);
        case Mode::kX12:
            return DecodeX12(source);
        case Mode::kEdifact:
            return DecodeEdifact(source);
        case Mode::kBase256:
            return DecodeBase256(source);
        case Mode::kPad:
            break;
    }
    return false;
}

// Codewords that leave the ASCII segment.
bool DecodedBitStreamParser::IsLatch(uint32_t codeword, Mode& mode) {
    switch (codeword) {
        // Padding counts as a mode of its own, on which the loop in decode stops without reading
        // the rest.
        case kPad:
            mode = Mode::kPad;
            return true;
        case kLatchC40:
            mode = Mode::kC40;
            return true;
        case kLatchBase256:
            mode = Mode::kBase256;
            return true;
        case kLatchX12:
            mode = Mode::kX12;
            return true;
        case kLatchText:
            mode = Mode::kText;
            return true;
        case kLatchEdifact:
            mode = Mode::kEdifact;
            return true;
        default:
            return false;
    }
}

bool DecodedBitStreamParser::DecodeFunction(BitSource& source, uint32_t codeword) {
    switch (codeword) {
        case kFnc1:
            mText += kGroupSeparator;
            return true;
        case kStructuredAppend:
            for (int i = 0; i < kStructuredAppendCodewords; ++i) {
                // The parameter serves as scratch space here; the values are dropped.
                if (!ReadCodeword(source, codeword)) return false;
            }
            return true;
        case kMacro05:
        case kMacro06:
            StartMacro(codeword == kMacro05 ? '5' : '6');
            return true;
        case kEci:
            return ReadEci(source);
        // Both are consumed without any effect on the text.
        case kReaderProgramming:
        case kUnlatch:
            return true;
        default:
            return false;
    }
}

bool DecodedBitStreamParser::DecodeAscii(BitSource& source, Mode& next) {
    bool upperShift = false;
    do {
        uint32_t codeword = 0;
        // Codeword 0 stands for nothing in ASCII and makes the data invalid.
        if (!ReadCodeword(source, codeword) || codeword == 0) return false;
        if (codeword < kPad) {
            // Codewords are one above the character: 66 gives 'A', and after an upper shift 65 +
            // 128 = 193.
            mText += static_cast<char>(codeword - 1 + (upperShift ? 128 : 0));
            upperShift = false;
        } else if (codeword >= kFirstDigitPair && codeword <= kLastDigitPair) {
            // 142 gives pair 12 and so the text "12"; 130 gives "00".
            const int pair = static_cast<int>(codeword - kFirstDigitPair);
            mText += {static_cast<char>('0' + pair / 10), static_cast<char>('0' + pair % 10)};
        } else if (codeword == kUpperShift) {
            upperShift = true;
        } else if (IsLatch(codeword, next)) {
            // The latch is already consumed, so the next segment starts at its first own codeword.
            return true;
        } else if (!DecodeFunction(source, codeword)) {
            return false;
        }
    } while (BitsLeft(source) > 0);
    return true;
}

void DecodedBitStreamParser::StartMacro(char number) {
    mText += {'[', ')', '>', kRecordSeparator, '0', number, kGroupSeparator};
    // Held back until decode has finished the message, since more text follows the header.
    mTrailer += {kRecordSeparator, kEndOfTransmission};
}

bool DecodedBitStreamParser::ReadEci(BitSource& source) {
    uint32_t first = 0, second = 0, third = 0;
    if (!ReadCodeword(source, first)) return false;
    int value = static_cast<int>(first) - 1;
    if (first == 0 || first >= 128) {
        if (!ReadCodeword(source, second)) return false;
        // Continues where one codeword ends: 127 alone gives 126, and 128 with 1 gives 32513 -
        // 32386 = 127.
        value = static_cast<int>(254 * first + second) - 32386;
    }
    if (first == 0 || first >= 192) {
        if (!ReadCodeword(source, third)) return false;
        // Continues in turn: 191 with 254 gives 16382, and 192, 1, 1 gives 16383. A first codeword
        // of 0 also comes here and ends up negative, so the check below refuses it.
        value = static_cast<int>((254 * first + second) * 254 + third) - 12370944;
    }
    if (value < 0) return false;
    // The segment starts at the present end of the text; its length stays 0 until decode has the
    // whole text.
    mEciSegments.push_back({value, static_cast<int>(mText.size()), 0});
    return true;
}

bool DecodedBitStreamParser::AppendC40OrText(int value, bool isText, ShiftState& state) {
    // Characters of the second shift set, values 0 to 26.
    static constexpr std::string_view kPunctuation = "!\"#$%&'()*+,-./:;<=>?@[\\]^_";
    static constexpr std::string_view kTextShift3 = "`ABCDEFGHIJKLMNOPQRSTUVWXYZ{|}~\x7F";
    constexpr int kFnc1Value = 27, kUpperShiftValue = 30;

    int character = -1;
    // Cleared at once, because a shift holds for a single value.
    const int shift = std::exchange(state.shift, 0);
    if (shift == 0) {
        if (value < 3) {
            state.shift = value + 1;
            return true;
        }
        if (value >= 40) return false;
        // Value 3 is the space, 4 to 13 are the digits and 14 to 39 the letters, so 14 is 'A' in
        // C40 and 'a' in Text.
        character = value == 3 ? ' ' : value < 14 ? '0' + value - 4 : (isText ? 'a' : 'A') + value - 14;
    } else if (shift == 1) {
        // In the first shift set the value is the character code itself.
        character = value;
    } else if (shift == 2) {
        if (value == kFnc1Value) {
            mText += kGroupSeparator;
            return true;
        }
        if (value == kUpperShiftValue) {
            state.upperShift = true;
            return true;
        }
        // Of the values past the table, 27 and 30 have been dealt with above; the others are
        // invalid.
        if (value >= static_cast<int>(kPunctuation.size())) return false;
        character = kPunctuation[value];
    } else if (!isText) {
        // C40 finds lower case here: 1 gives 97, 'a'. Text has capitals at the same values.
        character = value + 96;
    } else {
        if (value >= static_cast<int>(kTextShift3.size())) return false;
        character = kTextShift3[value];
    }
    mText += static_cast<char>(character + (state.upperShift ? 128 : 0));
    state.upperShift = false;
    return true;
}

bool DecodedBitStreamParser::DecodeC40OrText(BitSource& source, bool isText) {
    ShiftState state;
    return DecodeTriples(source, [&](int value) { return AppendC40OrText(value, isText, state); });
}

bool DecodedBitStreamParser::DecodeX12(BitSource& source) {
    return DecodeTriples(source, [this](int value) {
        if (value >= 40) return false;
        // Values 0 to 3 index the four special characters; 4 gives 48, '0', and 14 gives 65, 'A'.
        mText += value < 4 ? "\r*> "[value] : static_cast<char>(value < 14 ? value + 44 : value + 51);
        return true;
    });
}

bool DecodedBitStreamParser::DecodeEdifact(BitSource& source) {
    constexpr uint32_t kEdifactUnlatch = 31;
    do {
        // Each round starts on a whole codeword, so more than 16 bits means at least 24, enough
        // for four values of 6 bits.
        if (BitsLeft(source) <= 16) return true;  // what is left is plain ASCII
        for (int i = 0; i < 4; ++i) {
            uint32_t value = 0;
            if (!source.readBits(6, &value)) return false;
            if (value == kEdifactUnlatch) {
                // ASCII goes on at a whole codeword, so the rest of the current one is skipped: 2
                // bits if the unlatch was the first of the four values.
                return source.bitOffset == 0 || source.readBits(8 - source.bitOffset, &value);
            }
            // Values from 32 up are their own character codes; below that 64 is added, so 1 gives
            // 'A'.
            mText += static_cast<char>(value & 32 ? value : value + 64);
        }
    } while (BitsLeft(source) > 0);
    return true;
}

bool DecodedBitStreamParser::DecodeBase256(BitSource& source) {
    uint32_t length = 0;
    if (!ReadUnrandomised(source, length)) return false;
    if (length == 0) {
        length = static_cast<uint32_t>(BitsLeft(source) / 8);  // to the end of the symbol
    } else if (length >= 250) {
        uint32_t rest = 0;
        if (!ReadUnrandomised(source, rest)) return false;
        // Lengths from 250 up take two bytes: 250 and 10 give 250 * 1 + 10 = 260.
        length = 250 * (length - 249) + rest;
    }
    for (uint32_t i = 0; i < length; ++i) {
        uint32_t byte = 0;
        if (!ReadUnrandomised(source, byte)) return false;
        mText += static_cast<char>(byte);
    }
    return true;
}

}  // namespace matrixcore::datamatrix
