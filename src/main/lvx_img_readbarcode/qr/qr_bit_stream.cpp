/*
 * Reads the corrected data codewords of QR, Model 1 and Micro QR symbols as a bit stream and
 * builds the text result from it. The two decode functions loop over segment headers and pass each
 * segment to one TextBuilder, which holds the read position, the text and the character set
 * records. A segment is collected in a local string and appended only after it has been read in
 * full, so a failed one leaves the text as it was. Segment lengths are filled in at the end by
 * finish, once the text is complete.
 */
#include "main/lvx_img_readbarcode/qr/qr_bit_stream.h"

#include <algorithm>
#include <string>
#include <string_view>

namespace matrixcore::qrcode {

using orvane::MakeOVRefOfObject;

namespace {

// The four-bit mode indicators of QR codes. Micro QR symbols use shorter numbers of their own,
// which MicroSegment maps to these. Values missing here, such as 6, end decode without a result.
enum Mode {
    kTerminator = 0,
    kNumeric = 1,
    kAlphanumeric = 2,
    kStructuredAppend = 3,
    kByte = 4,
    kFnc1FirstPosition = 5,
    kEci = 7,
    kKanji = 8,
    kFnc1SecondPosition = 9,
    kHanzi = 13
};

// Labels for charset runs that no ECI designator covers. Designators are never negative, so -1 can
// mark that none has been read.
constexpr int kEciLatin1 = 3, kEciShiftJis = 20, kEciGb2312 = 29;
constexpr int kEciNone = -1;

// Bits of the character count by size of the symbol: versions 1 to 9, 10 to 26, 27 to 40.
int CountBits(Mode mode, int sizeClass) {
    constexpr int kNumericBits[3] = {10, 12, 14};
    constexpr int kAlphanumericBits[3] = {9, 11, 13};
    constexpr int kByteBits[3] = {8, 16, 16};
    constexpr int kDoubleByteBits[3] = {8, 10, 12};
    switch (mode) {
        case kNumeric:
            return kNumericBits[sizeClass];
        case kAlphanumeric:
            return kAlphanumericBits[sizeClass];
        case kByte:
            return kByteBits[sizeClass];
        default:
            return kDoubleByteBits[sizeClass];
    }
}

// Model 1 versions carry an offset in their number that has to come off first. The tests' version
// 50 is Model 1 version 10, so it lands in class 1 and its byte counts take 16 bits.
int SizeClass(const QRVersion& version) {
    const int number = version.versionNumber - (version.isModel1() ? QRVersion::kModel1Offset : 0);
    return number <= 9 ? 0 : number <= 26 ? 1 : 2;
}

// Truncated means the bits ran out, malformed that a value lies outside its range. decode refuses
// both, while decodeMicro can forgive a truncated segment once there is text.
enum class SegmentEnd { kComplete, kTruncated, kMalformed };

// The data codewords on their way to text. Segments write whole or not at all.
class TextBuilder {
public:
    TextBuilder(const OVRef<OVArray<unsigned char>>& bytes, int firstBit) : source(bytes, firstBit) {}

    // Bits left from the current position: with 3 bytes, byteOffset 1 and bitOffset 4 that is 2 *
    // 8 - 4 = 12.
    int64_t available() const { return int64_t(source.bytes->size() - source.byteOffset) * 8 - source.bitOffset; }
    bool read(int bits, uint32_t* out) { return source.readBits(bits, out); }
    bool hasText() const { return !text.empty(); }

    SegmentEnd readSegment(Mode mode, int count, bool fnc1);
    bool readEci();

    OVRef<DecoderResult> finish(const ErrorCorrectionLevel& level, int structuredAppendParity,
                                int structuredAppendSequence);

private:
    SegmentEnd readNumeric(int count);
    SegmentEnd readAlphanumeric(int count, bool fnc1);
    SegmentEnd readBytes(int count);
    SegmentEnd readDoubleBytes(int count, uint32_t trailCount, uint32_t firstRangeEnd, uint32_t firstOffset,
                               uint32_t secondOffset, int charset);
    void append(std::string_view characters, int charset);

    BitSource source;
    std::string text;
    DecoderResult::ByteSegments byteSegments;
    std::vector<ECISegment> eciSegments;
    std::vector<ECISegment> charsetRuns;
    int designatedEci = kEciNone;
    bool hasDoubleBytes = false;
};

SegmentEnd TextBuilder::readSegment(Mode mode, int count, bool fnc1) {
    switch (mode) {
        case kNumeric:
            return readNumeric(count);
        case kAlphanumeric:
            return readAlphanumeric(count, fnc1);
        case kByte:
            return readBytes(count);
        case kKanji:
            // Two offsets are needed because the lead bytes of Shift JIS jump from 0x9F to 0xE0:
            // values from 0x1F00 on are moved by 0xC140, so 0x1F00 becomes 0xE040.
            return readDoubleBytes(count, 0xC0, 0x1F00, 0x8140, 0xC140, kEciShiftJis);
        case kHanzi:
            // The second range starts at lead byte 0xB0, since 0x0A00 + 0xA6A1 = 0xB0A1.
            return readDoubleBytes(count, 0x60, 0x0A00, 0xA1A1, 0xA6A1, kEciGb2312);
        default:
            return SegmentEnd::kMalformed;
    }
}

void TextBuilder::append(std::string_view characters, int charset) {
    // A Hanzi segment may have a count of 0; without this check it would open a run of length 0.
    if (characters.empty()) return;
    // A designator overrides the segment's own character set and stays in force until the next
    // one, as nothing resets it.
    if (designatedEci != kEciNone) charset = designatedEci;
    // The run must be opened before the text grows, because its start is the current text size.
    // Neighbours with the same character set share one run.
    if (charsetRuns.empty() || charsetRuns.back().eci != charset) charsetRuns.push_back({charset, int(text.size()), 0});
    text += characters;
}

// Three digits take 10 bits, a rest of two takes 7 and a rest of one takes 4. "01234" is thus
// stored as 12 in 10 bits and 34 in 7.
SegmentEnd TextBuilder::readNumeric(int count) {
    std::string digits;
    while (count > 0) {
        const int groupDigits = std::min(count, 3);
        constexpr int kGroupBits[4] = {0, 4, 7, 10};
        constexpr uint32_t kGroupEnd[4] = {1, 10, 100, 1000};
        uint32_t value = 0;
        if (!read(kGroupBits[groupDigits], &value)) return SegmentEnd::kTruncated;
        // Ten bits reach 1023, so 1000 to 1023 are no digit group; the shorter groups have such a
        // gap too.
        if (value >= kGroupEnd[groupDigits]) return SegmentEnd::kMalformed;
        // Going down by place keeps leading zeros: 12 in a group of three gives 0, 1, 2.
        for (uint32_t place = kGroupEnd[groupDigits] / 10; place > 0; place /= 10) {
            digits += char('0' + value / place % 10);
        }
        count -= groupDigits;
    }
    append(digits, kEciLatin1);
    return SegmentEnd::kComplete;
}

// "%%" stands for a percent sign, a single one for the group separator.
std::string ReplaceFnc1Characters(const std::string& characters) {
    constexpr char kGroupSeparator = 0x1D;
    std::string replaced;
    for (size_t i = 0; i < characters.size(); i++) {
        if (characters[i] != '%') {
            replaced += characters[i];
        } else if (i + 1 < characters.size() && characters[i + 1] == '%') {
            replaced += '%';
            // The second sign of the pair is used up here. Pairs form from the left, so "%%%"
            // becomes a percent sign and a separator.
            i++;
        } else {
            replaced += kGroupSeparator;
        }
    }
    return replaced;
}

// Two characters share 11 bits as first * 45 + second, and an odd last one takes 6. The value 38 *
// 45 + 38 = 1748 is "%%"; 2025 and above lie beyond the table.
SegmentEnd TextBuilder::readAlphanumeric(int count, bool fnc1) {
    constexpr std::string_view kCharacters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:";
    constexpr uint32_t kCount = kCharacters.size();
    std::string characters;
    for (; count >= 2; count -= 2) {
        uint32_t pair = 0;
        if (!read(11, &pair)) return SegmentEnd::kTruncated;
        if (pair >= kCount * kCount) return SegmentEnd::kMalformed;
        characters += kCharacters[pair / kCount];
        characters += kCharacters[pair % kCount];
    }
    if (count == 1) {
        uint32_t single = 0;
        if (!read(6, &single)) return SegmentEnd::kTruncated;
        if (single >= kCount) return SegmentEnd::kMalformed;
        characters += kCharacters[single];
    }
    // Replacing waits for the whole segment, because "%%" can straddle two of the 11-bit pairs.
    append(fnc1 ? ReplaceFnc1Characters(characters) : characters, kEciLatin1);
    return SegmentEnd::kComplete;
}

SegmentEnd TextBuilder::readBytes(int count) {
    // Checking the full length up front is what allows the loop to ignore the result of read.
    if (available() < int64_t(count) * 8) return SegmentEnd::kTruncated;
    orvane::ArrayRef<unsigned char> segment;
    std::string characters;
    for (int i = 0; i < count; i++) {
        uint32_t value = 0;
        read(8, &value);
        segment.values().push_back(static_cast<unsigned char>(value));
        characters += char(value);
    }
    // The raw bytes are kept apart from the text as well, one entry for each byte segment.
    byteSegments.values().push_back(segment);
    append(characters, kEciLatin1);
    return SegmentEnd::kComplete;
}

// Each 13-bit value packs a lead and a trail index, which are split by trailCount and shifted into
// the code range. Kanji 0xD9F is 18 * 0xC0 + 31, giving 0x121F, and adding 0x8140 yields 0x935F.
SegmentEnd TextBuilder::readDoubleBytes(int count, uint32_t trailCount, uint32_t firstRangeEnd, uint32_t firstOffset,
                                        uint32_t secondOffset, int charset) {
    constexpr int kCharacterBits = 13;
    if (available() < int64_t(count) * kCharacterBits) return SegmentEnd::kTruncated;
    std::string characters;
    for (int i = 0; i < count; i++) {
        uint32_t value = 0;
        read(kCharacterBits, &value);
        uint32_t character = value / trailCount << 8 | value % trailCount;
        character += character < firstRangeEnd ? firstOffset : secondOffset;
        characters += char(character >> 8);
        characters += char(character);
    }
    hasDoubleBytes = true;
    append(characters, charset);
    return SegmentEnd::kComplete;
}

// The leading bits of the first byte give the form: 0 leaves 7 value bits, 10 leaves 14 and 110
// leaves 21. The bytes 0x80, 26 therefore designate 26; a first byte starting with 111 has no form
// and fails.
bool TextBuilder::readEci() {
    uint32_t first = 0, rest = 0;
    if (!read(8, &first)) return false;
    if ((first & 0x80) == 0) {
        designatedEci = int(first);
    } else if ((first & 0xC0) == 0x80) {
        if (!read(8, &rest)) return false;
        designatedEci = int((first & 0x3F) << 8 | rest);
    } else if ((first & 0xE0) == 0xC0) {
        if (!read(16, &rest)) return false;
        designatedEci = int((first & 0x1F) << 16 | rest);
    } else {
        return false;
    }
    // Recorded even if no text follows before the next designator; such an entry ends up with
    // length 0.
    eciSegments.push_back({designatedEci, int(text.size()), 0});
    return true;
}

OVRef<DecoderResult> TextBuilder::finish(const ErrorCorrectionLevel& level, int structuredAppendParity,
                                         int structuredAppendSequence) {
    // Headers alone, such as ECI or FNC1 without characters, make no result.
    if (text.empty()) return {};
    // These bytes are a copy of the text, not the codewords the stream was read from.
    auto rawBytes = MakeOVRefOfObject<OVArray<unsigned char>>(text.size());
    std::copy(text.begin(), text.end(), rawBytes->data());
    auto result = MakeOVRefOfObject<DecoderResult>(std::move(rawBytes), text, byteSegments, level.name,
                                                   structuredAppendParity, structuredAppendSequence);
    ComputeSegmentLengths(eciSegments, text);
    result->setECISegments(eciSegments);
    // Runs are handed over only if a Kanji or Hanzi segment was read; otherwise the result keeps
    // its own default.
    if (hasDoubleBytes) {
        ComputeSegmentLengths(charsetRuns, text);
        result->charsetRuns = charsetRuns;
    }
    return result;
}

// One counted segment of a QR code; false ends the decoding without a result.
bool ReadCountedSegment(TextBuilder& builder, Mode mode, int sizeClass, bool fnc1) {
    uint32_t count = 0;
    if (!builder.read(CountBits(mode, sizeClass), &count) || count == 0) return false;
    return builder.readSegment(mode, int(count), fnc1) == SegmentEnd::kComplete;
}

// A four-bit subset number precedes the count. For a subset other than GB 2312 just this header is
// consumed, and decoding goes on with the bits right after it.
bool ReadHanziSegment(TextBuilder& builder, int sizeClass) {
    constexpr uint32_t kGb2312Subset = 1;
    uint32_t subset = 0, count = 0;
    if (!builder.read(4, &subset) || !builder.read(CountBits(kHanzi, sizeClass), &count)) return false;
    return subset != kGb2312Subset || builder.readSegment(kHanzi, int(count), false) == SegmentEnd::kComplete;
}

struct MicroSegmentHeader {
    Mode mode;
    int countBits;
};

// Modes 0 to 3 are numeric, alphanumeric, byte and Kanji; versionIndex 0 is M1.
MicroSegmentHeader MicroSegment(uint32_t modeBits, int versionIndex) {
    constexpr MicroSegmentHeader kModes[4] = {{kNumeric, 3}, {kAlphanumeric, 2}, {kByte, 2}, {kKanji, 1}};
    const MicroSegmentHeader& mode = kModes[modeBits & 3];
    return {mode.mode, mode.countBits + versionIndex};
}

// What follows the mode and the count of 0 in a Micro QR terminator must be zeros, as far as it is there.
bool IsMicroTerminator(TextBuilder& builder, int versionIndex, int bitsRead) {
    // This gives 3, 5, 7 and 9 bits for M1 to M4. A numeric header with its count already fills
    // that length, while a Kanji header leaves two bits to check.
    const int terminatorBits = 3 + 2 * versionIndex;
    uint32_t rest = 0;
    return !builder.read(terminatorBits - bitsRead, &rest) || rest == 0;
}

}  // namespace

OVRef<DecoderResult> DecodedBitStreamParser::decode(const OVRef<OVArray<unsigned char>>& bytes,
                                                    const QRVersion& version, const ErrorCorrectionLevel& level) {
    if (!bytes || bytes->size() == 0) return {};
    // The first codeword of a Model 1 symbol has four bits only.
    TextBuilder builder(bytes, version.isModel1() ? 4 : 0);
    const int firstMode = (*bytes)[0] >> 4;
    const int sizeClass = SizeClass(version);
    bool fnc1 = false;
    int parity = -1;
    // Stays 0xFF without structured append, so a lone symbol in byte mode reports 0x4FF.
    uint32_t sequence = 0xFF;

    // Fewer than four bits can't hold a mode, so a stream may end without a terminator.
    while (builder.available() >= 4) {
        uint32_t mode = 0;
        builder.read(4, &mode);
        if (mode == kTerminator) break;
        switch (mode) {
            case kFnc1FirstPosition:
                // Affects the alphanumeric segments that follow, not those already in the text.
                fnc1 = true;
                break;
            case kFnc1SecondPosition: {
                uint32_t applicationIndicator = 0;
                if (!builder.read(8, &applicationIndicator)) return {};
                fnc1 = true;
                break;
            }
            case kStructuredAppend: {
                uint32_t parityByte = 0;
                // Both bytes are checked together, so the two reads below can't run short.
                if (builder.available() < 16) return {};
                builder.read(8, &sequence);
                builder.read(8, &parityByte);
                parity = int(parityByte);
                break;
            }
            case kEci:
                if (!builder.readEci()) return {};
                break;
            case kHanzi:
                if (!ReadHanziSegment(builder, sizeClass)) return {};
                break;
            case kNumeric:
            case kAlphanumeric:
            case kByte:
            case kKanji:
                if (!ReadCountedSegment(builder, Mode(mode), sizeClass, fnc1)) return {};
                break;
            default:
                return {};
        }
    }
    return builder.finish(level, parity, firstMode << 8 | int(sequence));
}

OVRef<DecoderResult> DecodedBitStreamParser::decodeMicro(const OVRef<OVArray<unsigned char>>& bytes,
                                                         const QRVersion& version, const ErrorCorrectionLevel& level) {
    if (!bytes || bytes->size() == 0) return {};
    // Micro versions are numbered -1 to -4, which makes M1 to M4 the indexes 0 to 3. The index is
    // also the width of the mode field in bits.
    const int versionIndex = -version.versionNumber - 1;
    const bool isM1 = versionIndex == 0;
    TextBuilder builder(bytes, 0);

    while (builder.available() >= 4) {
        uint32_t modeBits = 0;
        // M1 has no mode field; modeBits stays 0, which means numeric.
        if (!isM1 && !builder.read(versionIndex, &modeBits)) return {};
        if (modeBits > 3) return {};
        const MicroSegmentHeader header = MicroSegment(modeBits, versionIndex);

        uint32_t count = 0;
        // A count that can't be read is refused only while there is no text yet.
        if (!builder.read(header.countBits, &count) && !builder.hasText()) return {};
        if (count == 0) {
            // The three count bits of M1 are its whole terminator, so there is nothing further to
            // check.
            if (!isM1 && !IsMicroTerminator(builder, versionIndex, versionIndex + header.countBits)) return {};
            break;
        }

        const SegmentEnd end = builder.readSegment(header.mode, int(count), false);
        // A last segment that is cut short is dropped.
        if (end == SegmentEnd::kTruncated && builder.hasText() && !isM1) break;
        if (end != SegmentEnd::kComplete) return {};
    }
    return builder.finish(level, -1, -1);
}

}  // namespace matrixcore::qrcode
