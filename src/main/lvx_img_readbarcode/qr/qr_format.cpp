/*
 * Turns the 15 format bits of a symbol into level and mask reference, and supplies the eight data
 * masks. A word is not corrected by calculation but compared with all 32 valid words, and the
 * nearest one is taken if at most three bits differ. FormatInformation then splits the five-bit
 * value, in different ways for QR and Micro QR.
 */
#include "main/lvx_img_readbarcode/qr/qr_format.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

namespace matrixcore::qrcode {

using orvane::MakeOVRefOfObject;

namespace {

constexpr int kFormatValues = 32;
// Valid words differ from each other in at least 7 bits, so a word with three wrong bits is still
// nearer to the right one than to any other.
constexpr int kMostWrongBits = 3;  // what the code corrects

constexpr int kModel2FormatMask = 0x5412;
constexpr int kModel1FormatMask = 0x2825;
constexpr int kMicroFormatMask = 0x4445;

// Five data bits above ten check bits.
constexpr int FormatWord(int value) {
    constexpr int kGenerator = 0x537;
    int remainder = value << 10;
    // Division by the generator, from the top bit down. For value 1 only bit 10 is set: 0x400
    // becomes 0x137, and the whole word is 0x537.
    for (int bit = 14; bit >= 10; bit--) {
        if (remainder >> bit & 1) remainder ^= kGenerator << (bit - 10);
    }
    return value << 10 | remainder;
}

constexpr std::array<int, kFormatValues> kFormatWords = [] {
    std::array<int, kFormatValues> words{};
    for (int value = 0; value < kFormatValues; value++) words[value] = FormatWord(value);
    return words;
}();

struct Match {
    int value;
    int wrongBits;
};

// The value whose word is nearest to either copy; the smallest value wins a tie.
Match FindNearestWord(int maskedBits1, int maskedBits2, int mask) {
    // Starts above the 15 bits that can differ, so the first value compared replaces it.
    Match best{0, 16};
    for (int value = 0; value < kFormatValues; value++) {
        const int word = kFormatWords[value] ^ mask;
        const int wrongBits =
            std::min(std::popcount(uint32_t(word ^ maskedBits1)), std::popcount(uint32_t(word ^ maskedBits2)));
        if (wrongBits < best.wrongBits) best = {value, wrongBits};
    }
    return best;
}

ErrorCorrectionLevel LevelOfIndicator(int bits) {
    // Indexed by the indicator, whose order is M, L, H, Q, while the ordinal keeps the order L, M,
    // Q, H of the block tables.
    static const ErrorCorrectionLevel levels[4] = {{1, 0, "M"}, {0, 1, "L"}, {3, 2, "H"}, {2, 3, "Q"}};
    return levels[bits & 3];
}

ErrorCorrectionLevel LevelOfMicroSymbol(int symbolNumber) {
    constexpr int kM1 = 0, kM4Q = 7;
    if (symbolNumber == kM1) return {0, symbolNumber, "N"};
    // Must come before the parity test: 7 is odd and would otherwise become L. The odd numbers 1,
    // 3 and 5 are L, the even ones from 2 to 6 are M.
    if (symbolNumber == kM4Q) return {2, symbolNumber, "Q"};
    return symbolNumber % 2 == 1 ? ErrorCorrectionLevel{0, symbolNumber, "L"}
                                 : ErrorCorrectionLevel{1, symbolNumber, "M"};
}

template <class Condition>
class ConditionMask final : public DataMask {
public:
    // The condition is a lambda without captures, so its type alone is enough to make one on the
    // spot.
    bool isMasked(int row, int column) const override { return Condition()(row, column); }
    void unmaskBitMatrix(BitMatrix& bits, int dimension) const override {
        for (int row = 0; row < dimension; row++) {
            for (int column = 0; column < dimension; column++) {
                if (Condition()(row, column)) bits.flip(column, row);
            }
        }
    }
};

template <class Condition>
OVRef<DataMask> MakeMask(Condition) {
    return OVRef<DataMask>(new ConditionMask<Condition>());
}

const std::array<OVRef<DataMask>, 8>& DataMasks() {
    static const std::array<OVRef<DataMask>, 8> masks = {
        MakeMask([](int i, int j) { return (i + j) % 2 == 0; }),
        MakeMask([](int i, int) { return i % 2 == 0; }),
        MakeMask([](int, int j) { return j % 3 == 0; }),
        MakeMask([](int i, int j) { return (i + j) % 3 == 0; }),
        MakeMask([](int i, int j) { return (i / 2 + j / 3) % 2 == 0; }),
        MakeMask([](int i, int j) { return i * j % 2 + i * j % 3 == 0; }),
        MakeMask([](int i, int j) { return (i * j % 2 + i * j % 3) % 2 == 0; }),
        MakeMask([](int i, int j) { return ((i + j) % 2 + i * j % 3) % 2 == 0; }),
    };
    return masks;
}

}  // namespace

FormatInformation::FormatInformation(int value, bool isMicro) : isMicro(isMicro) {
    if (isMicro) {
        // Micro QR has four masks, which are the QR masks 1, 4, 6 and 7. Value 13 is symbol number
        // 3, level L, with mask 4; in a QR code the same value means level L with mask 5.
        constexpr int kMaskOfMicroReference[4] = {1, 4, 6, 7};
        level = LevelOfMicroSymbol(value >> 2 & 7);
        dataMask = kMaskOfMicroReference[value & 3];
    } else {
        level = LevelOfIndicator(value >> 3);
        dataMask = value & 7;
    }
}

OVRef<FormatInformation> FormatInformation::decodeFormatInformation(int maskedBits1, int maskedBits2, bool model1) {
    const int mask = model1 ? kModel1FormatMask : kModel2FormatMask;
    Match match = FindNearestWord(maskedBits1, maskedBits2, mask);
    // Some printers leave the mask out.
    if (match.wrongBits > kMostWrongBits) match = FindNearestWord(maskedBits1, maskedBits2, 0);
    if (match.wrongBits > kMostWrongBits) return {};
    return MakeOVRefOfObject<FormatInformation>(match.value, false);
}

OVRef<FormatInformation> FormatInformation::decodeMicroFormatInformation(int maskedBits) {
    // There is one copy only, so it is passed twice.
    Match match = FindNearestWord(maskedBits, maskedBits, kMicroFormatMask);
    if (match.wrongBits > kMostWrongBits) match = FindNearestWord(maskedBits, maskedBits, 0);
    if (match.wrongBits > kMostWrongBits) return {};
    // The upper four symbol numbers are taken from an exact word only.
    if (match.wrongBits > 0 && match.value >> 2 > 3) return {};
    return MakeOVRefOfObject<FormatInformation>(match.value, true);
}

void DataMask::buildDataMasks() { DataMasks(); }

// The table is built on first use, so buildDataMasks need not have been called.
const DataMask& DataMask::forReference(int reference) { return *DataMasks()[reference & 7]; }

}  // namespace matrixcore::qrcode
