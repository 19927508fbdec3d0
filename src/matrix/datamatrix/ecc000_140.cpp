/*
 * Reads Data Matrix symbols of the levels ECC 000 to 140, which use convolutional codes, from a
 * module matrix to text. The modules are put back into stream order and unmasked, the leading bits
 * name the level, the convolutional decoder removes the redundancy, and the header then tells how
 * to read the characters. The steps pass their findings on through the caller's state, so their
 * order is fixed: the level must be known before the header, and the header before the data. An
 * empty text stands for failure throughout, and the CRC has the last word.
 */
#include "matrix/datamatrix/ecc000_140.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "matrix/datamatrix/convolutional_decoder.h"
#include "settings/mode_values.h"

namespace matrixcore::datamatrix {
namespace {

using Bytes = OVRef<OVArray<unsigned char>>;

// Sides are odd, so the range is counted in steps of two with both ends included.
constexpr int kSides = (kLargestEcc000To140 - kSmallestEcc000To140) / 2 + 1;

constexpr uint8_t kPattern[] = {
    0x05, 0xff, 0xc7, 0x31, 0x88, 0xa8, 0x83, 0x9c, 0x64, 0x87, 0x9f, 0x64, 0xb3, 0xe0, 0x4d, 0x9c, 0x80, 0x29, 0x3a,
    0x90, 0xb3, 0x8b, 0x9e, 0x90, 0x45, 0xbf, 0xf5, 0x68, 0x4b, 0x08, 0xcf, 0x44, 0xb8, 0xd4, 0x4c, 0x5b, 0xa0, 0xab,
    0x72, 0x52, 0x1c, 0xe4, 0xd2, 0x74, 0xa4, 0xda, 0x8a, 0x08, 0xfa, 0xa7, 0xc7, 0xdd, 0x00, 0x30, 0xa9, 0xe6, 0x64,
    0xab, 0xd5, 0x8b, 0xed, 0x9c, 0x79, 0xf8, 0x08, 0xd1, 0x8b, 0xc6, 0x22, 0x64, 0x0b, 0x33, 0x43, 0xd0, 0x80, 0xd4,
    0x44, 0x95, 0x2e, 0x6f, 0x5e, 0x13, 0x8d, 0x47, 0x62, 0x06, 0xeb, 0x80, 0x82, 0xc9, 0x41, 0xd5, 0x73, 0x8a, 0x30,
    0x23, 0x24, 0xe3, 0x7f, 0xb2, 0xa8, 0x0b, 0xed, 0x38, 0x42, 0x4c, 0xd7, 0xb0, 0xce, 0x98, 0xbd, 0xe1, 0xd5, 0xe4,
    0xc3, 0x1d, 0x15, 0x4a, 0xcf, 0xd1, 0x1f, 0x39, 0x26, 0x18, 0x93, 0xfc, 0x19, 0xb2, 0x2d, 0xab, 0xf2, 0x6e, 0xa1,
    0x9f, 0xaf, 0xd0, 0x8a, 0x2b, 0xa0, 0x56, 0xb0, 0x41, 0x6d, 0x43, 0xa4, 0x63, 0xf3, 0xaa, 0x7d, 0xaf, 0x35, 0x57,
    0xc2, 0x94, 0x4a, 0x65, 0x0b, 0x41, 0xde, 0xb8, 0xe2, 0x30, 0x12, 0x27, 0x9b, 0x66, 0x2b, 0x34, 0x5b, 0xb8, 0x99,
    0xe8, 0x28, 0x71, 0xd0, 0x95, 0x6b, 0x07, 0x4d, 0x3c, 0x7a, 0xb3, 0xe5, 0x29, 0xb3, 0xba, 0x8c, 0xcc, 0x2d, 0xe0,
    0xc9, 0xc0, 0x22, 0xec, 0x4c, 0xde, 0xf8, 0x58, 0x07, 0xfc, 0x19, 0xf2, 0x64, 0xe2, 0xc3, 0xe2, 0xd8, 0xb9, 0xfd,
    0x67, 0xa0, 0xbc, 0xf5, 0x2e, 0xc9, 0x49, 0x75, 0x62, 0x82, 0x27, 0x10, 0xf4, 0x19, 0x6f, 0x49, 0xf7, 0xb3, 0x84,
    0x14, 0xea, 0xeb, 0xe1, 0x2a, 0x31, 0xab, 0x47, 0x7d, 0x08, 0x29, 0xac, 0xbb, 0x72, 0xfa, 0xfa, 0x62, 0xb8, 0xc8,
    0xd3, 0x86, 0x89, 0x95, 0xfd, 0xdf, 0xcc, 0x9c, 0xad, 0xf1, 0xd4, 0x6c, 0x64, 0x23, 0x24, 0x2a, 0x56, 0x1f, 0x36,
    0xeb, 0xb7, 0xd6, 0xff, 0xda, 0x57, 0xf4, 0x50, 0x79, 0x08};

// Columns in bit-reversed counting.
std::vector<int> MakeColumnOrder(int count) {
    // Six bits cover counts up to 64. Reversed values beyond the count are skipped, which leaves
    // each column exactly once: a count of 7 gives 0, 4, 2, 6, 1, 5, 3.
    constexpr int kBits = 6;
    std::vector<int> order;
    for (int i = 0; i < 1 << kBits; ++i) {
        int reversed = 0;
        for (int bit = 0; bit < kBits; ++bit) reversed |= (i >> bit & 1) << (kBits - 1 - bit);
        if (reversed < count) order.push_back(reversed);
    }
    return order;
}

// Rows as the middles between those that are taken already, round by round.
std::vector<int> MakeRowOrder(int count) {
    std::vector<int> order{0};
    while (static_cast<int>(order.size()) < count) {
        // Works on a copy, so that rows added in this round don't act as neighbours before the
        // next one.
        const std::vector<int> taken = order;
        for (const int row : taken) {
            int next = count;
            for (const int other : taken) {
                if (other > row) next = std::min(next, other);
            }
            // Rounds up, and the last gap ends at the count itself. For 9 rows the rounds add 5,
            // then 3 and 7, then 2, 6, 4 and 8, then 1. Between direct neighbours the middle is
            // the upper one, which the search below finds taken already.
            const int middle = (row + next + 1) / 2;
            if (middle < count && std::find(order.begin(), order.end(), middle) == order.end()) order.push_back(middle);
        }
    }
    return order;
}

// Neighbours in the stream lie far apart in the symbol. The first four bits stand in its corners.
std::vector<uint16_t> MakePlacement(int side) {
    // The side here is that of the inner square, without the border. The result gives the stream
    // bit for each module, row by row from the top.
    const std::vector<int> columns = MakeColumnOrder(side), rows = MakeRowOrder(side);
    std::vector<uint16_t> places(static_cast<size_t>(side) * side);
    for (int row = 0; row < side; ++row) {
        for (int column = 0; column < side; ++column) {
            // Each row is shifted by two more columns than the one below it; the second modulo
            // makes negative values positive. For side 7, row 1 and column 0 give -2, thus 5, and
            // the module gets bit 7 * 5 + 4 = 39.
            const int shifted = ((column - 2 * row) % side + side) % side;
            places[static_cast<size_t>(side - 1 - row) * side + column] =
                static_cast<uint16_t>(side * columns[shifted] + rows[row]);
        }
    }
    // Bottom left, top right, top left and bottom right, for bits 0 to 3. Swapping rather than
    // overwriting keeps each bit in exactly one place.
    const size_t last = places.size() - 1, corners[] = {last - (side - 1), static_cast<size_t>(side) - 1, 0, last};
    for (uint16_t bit = 0; bit < 4; ++bit) {
        std::swap(*std::find(places.begin(), places.end(), bit), places[corners[bit]]);
    }
    return places;
}

// Reads bits from the highest of each byte down and gives zeros past the end, so callers that must
// notice short data have to compare lengths first. It keeps a reference to the bytes, which must
// outlive it.
class BitReader {
public:
    BitReader(const OVArray<unsigned char>& bytes, size_t position) : mBytes(bytes), mPosition(position) {}
    int Next() {
        const size_t byte = mPosition / 8, shift = 7 - mPosition % 8;
        ++mPosition;
        return byte < static_cast<size_t>(mBytes.size()) ? mBytes.data()[byte] >> shift & 1 : 0;
    }
    uint32_t HighestFirst(int bits) {
        uint32_t value = 0;
        for (int i = 0; i < bits; ++i) value = value << 1 | static_cast<uint32_t>(Next());
        return value;
    }
    // The first bit read is the lowest of the value: 1, 1, 0 give 3 here but 6 in HighestFirst.
    uint32_t LowestFirst(int bits) {
        uint32_t value = 0;
        for (int i = 0; i < bits; ++i) value |= static_cast<uint32_t>(Next()) << i;
        return value;
    }

private:
    const OVArray<unsigned char>& mBytes;
    size_t mPosition;
};

size_t CountBits(const OVArray<unsigned char>& bytes) { return 8 * static_cast<size_t>(bytes.size()); }

// Mirrored: as seen in the other diagonal.
Bytes ExtractEcc000To140Bits(Ecc000To140State& state, const BitMatrix& bits, bool isMirrored) {
    // The matrix includes the border of one module on each side, which carries no stream bits. A
    // matrix that isn't square, has an even side or is out of range gives a null reference before
    // the state is touched.
    const int side = static_cast<int>(bits.height), inner = side - 2;
    if (bits.width != bits.height || side < kSmallestEcc000To140 || side > kLargestEcc000To140 || side % 2 == 0)
        return {};
    const std::vector<uint16_t>& places = GetEcc000To140Placement(side);
    state.bitCount = static_cast<uint32_t>(places.size());
    state.byteCount = (state.bitCount + 7) / 8;
    // For an inner side of 7 there are 49 bits, so 7 bytes and 7 pad bits.
    state.padBits = 8 * state.byteCount - state.bitCount;
    auto stream = orvane::MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(state.byteCount));
    std::fill_n(stream->data(), stream->size(), 0);
    for (int i = 0; i < static_cast<int>(places.size()); ++i) {
        int column = 1 + i % inner, row = 1 + i / inner;
        if (isMirrored) {
            // Column and row change places and count from the far end.
            column = inner - i / inner;
            row = inner - i % inner;
        }
        // The last module shares its colour with the corner of the solid sides, which is surer.
        if (i + 1 == static_cast<int>(places.size())) column = row = isMirrored ? 0 : side - 1;
        if (bits.get(column, row)) stream->data()[places[i] / 8] |= 0x80 >> places[i] % 8;
    }
    for (size_t i = 0; i < state.byteCount; ++i) stream->data()[i] ^= GetEcc000To140Pattern(i);
    // Clears the pad bits, which the pattern may have set. With 7 of them only the highest bit of
    // the last byte stays.
    stream->data()[state.byteCount - 1] &= 0xFF << state.padBits;
    return stream;
}

constexpr int kLongIdentifier = 19, kShortIdentifier = 7;

// Whatever doesn't match one of the four long identifiers exactly is taken for ECC 000, a damaged
// identifier included; the CRC decides later whether that held.
uint32_t IdentifyLevel(const OVArray<unsigned char>& stream) {
    switch (BitReader(stream, 0).HighestFirst(kLongIdentifier)) {
        case 0x38038:
            return ECC_050;
        case 0x381C7:
            return ECC_080;
        case 0x381FF:
            return ECC_100;
        case 0x38E3F:
            return ECC_140;
        default:
            return ECC_000;
    }
}

bool ParseEcc000To140Header(Ecc000To140State& state, const OVArray<unsigned char>& decoded) {
    constexpr int kFormatBits = 5, kCrcBits = 16, kCountBits = 9;
    // At ECC 000 the decoded bits still begin with the short identifier, so the data start at bit
    // 37, at the other levels at bit 30.
    const int start = state.eccType == ECC_000 ? kShortIdentifier : 0;
    state.dataStart = start + kFormatBits + kCrcBits + kCountBits;
    // Short input must be turned down here, because the reader would fill the header with zeros.
    if (CountBits(decoded) < state.dataStart) return false;
    BitReader reader(decoded, start);
    // Stored as one less than the format, so the result is at least 1 and can index the
    // encodations after subtracting one.
    state.dataFormat = static_cast<uint8_t>(reader.HighestFirst(kFormatBits) + 1);
    state.crc = static_cast<uint16_t>(reader.HighestFirst(kCrcBits));
    // Unlike the two fields before it, the count has its lowest bit first.
    state.charCount = static_cast<uint16_t>(reader.LowestFirst(kCountBits));
    return true;
}

// Several characters share one number of the base.
struct BaseEncodation {
    // The bits are just enough for a full group: six characters out of 11 make 1771561 values,
    // which fit into 21 bits. A shorter last group takes fewer bits, two such characters 7.
    int charactersOfGroup, groupBits;
    std::array<int, 6> bitsOfRest;  // by number of characters
    std::string_view alphabet;
};
constexpr std::string_view kAlphabet41 = " ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.,-/";
// Ordered by data format, 1 to 4.
constexpr BaseEncodation kBaseEncodations[] = {
    {6, 21, {0, 4, 7, 11, 14, 18}, " 0123456789"},
    {5, 24, {0, 5, 10, 15, 20}, kAlphabet41.substr(0, 27)},
    {4, 22, {0, 6, 11, 17}, kAlphabet41},
    {4, 21, {0, 6, 11, 16}, kAlphabet41.substr(0, 37)},
};

std::string DecodeEcc000To140BaseN(const Ecc000To140State& state, const OVArray<unsigned char>& decoded,
                                   const BaseEncodation& base) {
    const int groups = state.charCount / base.charactersOfGroup, rest = state.charCount % base.charactersOfGroup;
    // Adds up whole groups and the rest before reading. Eight characters of format 1 take 21 + 7 =
    // 28 bits.
    if (state.dataStart + static_cast<size_t>(groups) * base.groupBits + base.bitsOfRest[rest] > CountBits(decoded)) {
        return {};
    }
    BitReader reader(decoded, state.dataStart);
    std::string text;
    for (int left = state.charCount; left > 0; left -= base.charactersOfGroup) {
        const bool isWhole = left >= base.charactersOfGroup;
        uint32_t value = reader.LowestFirst(isWhole ? base.groupBits : base.bitsOfRest[left]);
        for (int i = 0; i < std::min(left, base.charactersOfGroup); ++i) {
            // The first character is the lowest digit: with the digits' alphabet, 25 gives 25 % 11
            // = 3 for '2', then 2 for '1', so the text is "21".
            text += base.alphabet[value % base.alphabet.size()];
            value /= static_cast<uint32_t>(base.alphabet.size());
        }
    }
    return text;
}

// Formats 1 to 4 pack characters into groups; 5 and 6 store them singly in 7 or 8 bits, lowest
// first. Higher formats, which the five-bit field allows, give an empty text.
std::string DecodeEcc000To140Data(const Ecc000To140State& state, const OVArray<unsigned char>& decoded) {
    constexpr int kSevenBits = 5, kEightBits = 6;
    if (state.dataFormat < kSevenBits)
        return DecodeEcc000To140BaseN(state, decoded, kBaseEncodations[state.dataFormat - 1]);
    if (state.dataFormat > kEightBits) return {};
    BitReader reader(decoded, state.dataStart);
    std::string text;
    for (int i = 0; i < state.charCount; ++i) {
        text += static_cast<char>(reader.LowestFirst(state.dataFormat == kSevenBits ? 7 : 8));
    }
    return text;
}

std::string ReadEcc000To140(Ecc000To140State& state, const BitMatrix& bits, bool isMirrored) {
    const Bytes stream = ExtractEcc000To140Bits(state, bits, isMirrored);
    if (!stream) return {};
    // Must precede both the decoder's setup and the header, which depend on the level.
    state.eccType = IdentifyLevel(*stream);
    ConvolutionalCodeDecoder decoder;
    decoder.init(stream, kLongIdentifier, state.eccType);
    const Bytes decoded = decoder.decode();
    if (!decoded || !ParseEcc000To140Header(state, *decoded)) return {};
    const std::string text = DecodeEcc000To140Data(state, *decoded);
    return CalcEcc000To140Crc(state.dataFormat, text) == state.crc ? text : std::string();
}

}  // namespace

// Takes the outer side, although the tables are made for the inner one, two modules less. The side
// must be odd and within the limits, which ExtractEcc000To140Bits checks beforehand. The first
// call builds the tables for each side at once.
const std::vector<uint16_t>& GetEcc000To140Placement(int side) {
    static const std::array<std::vector<uint16_t>, kSides> placements = [] {
        std::array<std::vector<uint16_t>, kSides> all;
        for (int i = 0; i < kSides; ++i) all[i] = MakePlacement(kSmallestEcc000To140 + 2 * i - 2);
        return all;
    }();
    return placements[(side - kSmallestEcc000To140) / 2];
}

// Beyond the table the result is 0, which leaves a byte unchanged when combined by XOR.
uint8_t GetEcc000To140Pattern(size_t byte) { return byte < std::size(kPattern) ? kPattern[byte] : 0; }

uint16_t CalcEcc000To140Crc(uint8_t dataFormat, const std::string& text) {
    constexpr uint16_t kPolynomial = 0x8408;
    uint16_t remainder = 0;
    // The format and a zero byte go ahead of the text, so a wrongly read format fails the check
    // too. The braces make a string of two characters and thus keep the zero.
    for (const char byte : std::string{static_cast<char>(dataFormat), '\0'} + text) {
        for (int bit = 0; bit < 8; ++bit) {
            const bool differs = ((byte >> bit ^ remainder) & 1) != 0;
            remainder = static_cast<uint16_t>(remainder >> 1 ^ (differs ? kPolynomial : 0));
        }
    }
    uint16_t reversed = 0;
    // The loop above works from the lowest bit up, while the header reads its CRC highest bit
    // first; a remainder of 0x0001 becomes 0x8000.
    for (int bit = 0; bit < 16; ++bit) reversed |= static_cast<uint16_t>((remainder >> bit & 1) << (15 - bit));
    return reversed;
}

// MM_MIRROR tries the mirrored reading alone, MM_BOTH tries it after the plain one has failed. The
// second attempt overwrites the state, so on success the state belongs to the reading that worked.
// A null matrix or an empty text gives a null reference.
OVRef<DecoderResult> DecodeDataMatrixEcc000To140(Ecc000To140State& state, const OVRef<BitMatrix>& bits) {
    if (!bits) return {};
    bool isMirrored = state.mirrorMode == orvane::MM_MIRROR;
    std::string text = ReadEcc000To140(state, *bits, isMirrored);
    if (text.empty() && state.mirrorMode == orvane::MM_BOTH) {
        isMirrored = true;
        text = ReadEcc000To140(state, *bits, true);
    }
    if (text.empty()) return {};
    // The raw bytes are those of the decoded text, not the codewords of the symbol.
    auto rawBytes = orvane::MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(text.size()));
    std::copy(text.begin(), text.end(), rawBytes->data());
    // One character counted from '0', by the distance of the level from ECC_000.
    const std::string level(1, static_cast<char>('0' + state.eccType - ECC_000));
    auto result = orvane::MakeOVRefOfObject<DecoderResult>(std::move(rawBytes), text, DecoderResult::ByteSegments(),
                                                           level, -1, -1);
    result->mirroredSymbol = isMirrored;
    return result;
}

}  // namespace matrixcore::datamatrix
