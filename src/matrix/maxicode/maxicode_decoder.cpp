/*
 * Turns a sampled matrix of modules into the text of a MaxiCode symbol. A table built at compile
 * time says which module holds which bit, and the codewords are gathered through it. The first
 * twenty are corrected on their own, since they hold the mode, which decides how the rest is
 * divided before it is corrected in two halves. The data left over is parsed with five code sets,
 * and in modes 2 and 3 postcode, country and service class are put into the text. A step that
 * fails leaves the result empty.
 */
#include "matrix/maxicode/maxicode_decoder.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <utility>

#include "main/lvx_img_readbarcode/reed_solomon.h"

namespace matrixcore::maxicode {
namespace {

using orvane::MakeOVRefOfObject;

constexpr int kCodewords = 144, kPrimary = 20, kPrimaryData = 10;

struct Module {
    int row, column;
};

// The message that even a damaged symbol should give lies round the bull's-eye, its first codewords bit by bit.
constexpr Module kFirstCodewords[9][6] = {
    {{15, 19}, {17, 19}, {9, 16}, {10, 16}, {11, 17}, {11, 16}},
    {{22, 13}, {22, 12}, {23, 13}, {23, 12}, {21, 17}, {22, 16}},
    {{9, 13}, {9, 12}, {10, 13}, {10, 12}, {12, 10}, {20, 10}},
    {{20, 18}, {12, 19}, {12, 18}, {13, 19}, {13, 18}, {14, 19}},
    {{23, 15}, {23, 14}, {18, 19}, {19, 19}, {19, 18}, {20, 19}},
    {{15, 8}, {17, 8}, {21, 10}, {23, 11}, {22, 15}, {22, 14}},
    {{9, 15}, {9, 14}, {10, 15}, {10, 14}, {10, 10}, {11, 10}},
    {{17, 21}, {9, 19}, {9, 18}, {10, 19}, {11, 19}, {11, 18}},
    {{15, 6}, {16, 6}, {17, 7}, {17, 6}, {15, 21}, {15, 20}},
};
constexpr Module kPrimaryBlocks[11] = {
    // codewords 9 to 19
    {12, 8}, {18, 8}, {21, 18}, {21, 8}, {9, 8}, {12, 20}, {18, 20}, {18, 6}, {12, 6}, {9, 20}, {21, 20},
};

class ModuleMap {
public:
    constexpr ModuleMap() {
        // Zero is a real bit number, so modules without data need -1. Those that none of the steps
        // below reaches keep it.
        for (auto& row : mBits) row.fill(-1);
        for (int codeword = 0; codeword < 9; ++codeword) {
            for (int bit = 0; bit < 6; ++bit) Place(codeword, bit, kFirstCodewords[codeword][bit]);
        }
        for (int i = 0; i < 11; ++i) PlaceBlock(9 + i, kPrimaryBlocks[i]);
        PlaceBands();
        PlaceLastColumns();
    }
    // Bit of the symbol, six a codeword; -1 = no data.
    constexpr int GetBit(int row, int column) const { return mBits[row][column]; }

private:
    constexpr void Place(int codeword, int bit, Module at) {
        mBits[at.row][at.column] = static_cast<int16_t>(6 * codeword + bit);
    }
    // Fills a block downwards, right module before left: at corner (0, 0) bit 0 goes to column 1,
    // bit 1 to column 0, and bit 5 ends in row 2, column 0.
    constexpr void PlaceBlock(int codeword, Module corner) {
        for (int row = 0; row < 3; ++row) {
            Place(codeword, 2 * row + 1, {corner.row + row, corner.column});
            Place(codeword, 2 * row, {corner.row + row, corner.column + 1});
        }
    }
    // Three rows a band, read there and back, round the bull's-eye.
    constexpr void PlaceBands() {
        // Six bands of 14 blocks, two of 7 and three of 6 make 116, so this places codewords 20 to
        // 135. PlaceLastColumns relies on that by starting at 136.
        int codeword = kPrimary;
        for (int band = 0; band < 11; ++band) {
            // Blocks from gapBegin to column 20 are left to the bull's-eye and the primary
            // codewords. 28 lies behind the last block, at 26, so such a band has no gap.
            const int gapBegin = band >= 4 && band <= 6 ? 6 : band == 3 || band == 7 ? 8 : 28;
            for (int i = 0; i < 14; ++i) {
                const int column = 2 * (band % 2 == 0 ? i : 13 - i);
                if (column < gapBegin || column > 20) PlaceBlock(codeword++, {3 * band, column});
            }
        }
    }
    // Column 29 exists in even rows only, so a block of three rows by two columns doesn't fit
    // here. Each codeword takes four rows instead, with bits 1 and 4 in column 29: codeword 136
    // fills rows 1 to 4, codeword 143 rows 29 to 32.
    constexpr void PlaceLastColumns() {
        for (int i = 0; i < 8; ++i) {
            const int codeword = 136 + i, row = 4 * i + 1;
            Place(codeword, 0, {row, 28});
            Place(codeword, 2, {row + 1, 28});
            Place(codeword, 1, {row + 1, 29});
            Place(codeword, 3, {row + 2, 28});
            Place(codeword, 5, {row + 3, 28});
            Place(codeword, 4, {row + 3, 29});
        }
    }

    std::array<std::array<int16_t, kColumns>, kRows> mBits{};
};
constexpr ModuleMap kModules;

constexpr bool HoldsEveryBitOnce() {
    std::array<int, 6 * kCodewords> uses{};
    for (int row = 0; row < kRows; ++row) {
        for (int column = 0; column < kColumns; ++column) {
            if (kModules.GetBit(row, column) >= 0) ++uses[kModules.GetBit(row, column)];
        }
    }
    return std::all_of(uses.begin(), uses.end(), [](int n) { return n == 1; });
}
// A slip in the tables stops the build. Two bits on one module show up too: the later overwrites
// the earlier, which is then counted 0 times.
static_assert(HoldsEveryBitOnce());

// Values start above any byte, so one uint16_t holds a character or a command. The order matters:
// MessageParser::Take subtracts kShiftA or kLatchA to get a code set and kTwoShiftA to get a
// number of characters.
enum Control : uint16_t {
    kShiftA = 256,
    kShiftB,
    kShiftC,
    kShiftD,
    kShiftE,
    kTwoShiftA,
    kThreeShiftA,
    kLatchA,
    kLatchB,
    kLock,
    kEci,
    kNumber,
    kPad
};

constexpr int kFirstListed = 27;
constexpr uint16_t kListedValues[][5] = {
    // code sets A to E
    {kEci, kEci, kEci, kEci, kEci},
    {28, 28, 28, 28, kPad},
    {29, 29, 29, 29, kPad},
    {30, 30, 30, 30, 27},
    {kNumber, kNumber, kNumber, kNumber, kNumber},
    {32, 123, 219, 251, 28},
    {kPad, kPad, 220, 252, 29},
    {34, 125, 221, 253, 30},
    {35, 126, 222, 254, 31},
    {36, 127, 223, 255, 159},
    {37, 59, 170, 161, 160},
    {38, 60, 172, 168, 162},
    {39, 61, 177, 171, 163},
    {40, 62, 178, 175, 164},
    {41, 63, 179, 176, 165},
    {42, 91, 181, 180, 166},
    {43, 92, 185, 183, 167},
    {44, 93, 186, 184, 169},
    {45, 94, 188, 187, 173},
    {46, 95, 189, 191, 174},
    {47, 32, 190, 138, 182},
    {48, 44, 128, 139, 149},
    {49, 46, 129, 140, 150},
    {50, 47, 130, 141, 151},
    {51, 58, 131, 142, 152},
    {52, 64, 132, 143, 153},
    {53, 33, 133, 144, 154},
    {54, 124, 134, 145, 155},
    {55, kPad, 135, 146, 156},
    {56, kTwoShiftA, 136, 147, 157},
    {57, kThreeShiftA, 137, 148, 158},
    {58, kPad, kLatchA, kLatchA, kLatchA},
    {kShiftB, kShiftA, 32, 32, 32},
    {kShiftC, kShiftC, kLock, kShiftC, kShiftC},
    {kShiftD, kShiftD, kShiftD, kLock, kShiftD},
    {kShiftE, kShiftE, kShiftE, kShiftE, kLock},
    {kLatchB, kLatchA, kLatchB, kLatchB, kLatchB},
};

// Takes a code set of 0 to 4 and a codeword of 0 to 63. Below 27 the codeword is an offset: 1
// gives 'A' (64 + 1) in set 0 and 'a' (96 + 1) in set 1. Codeword 0 of set 0 is the exception.
uint16_t LookUp(int codeSet, int codeword) {
    constexpr uint16_t kLetters[5] = {64, 96, 192, 224, 0};
    if (codeword >= kFirstListed) return kListedValues[codeword - kFirstListed][codeSet];
    return codeSet == 0 && codeword == 0 ? '\r' : kLetters[codeSet] + codeword;
}

struct Message {
    std::string text;
    std::vector<ECISegment> segments;
};

// Goes through the codewords once, with the current code set as its state. It holds a reference to
// them, so they have to outlive it.
class MessageParser {
public:
    MessageParser(const std::vector<unsigned char>& codewords, int start)
        : mCodewords(codewords), mStart(start), mNext(start) {}

    // False when a number or a character set is cut off by the end of the codewords.
    bool Parse(Message& message) {
        while (mNext < mCodewords.size()) {
            const bool isAtStart = mNext == mStart;
            if (!Take(LookUp(mSet, mCodewords[mNext++]), isAtStart, message)) return false;
            // The shift codeword passes here as well: a shift for one character sets 1, drops to 0
            // here, and the old set returns after the next character. Without a shift the count is
            // already negative and never meets 0.
            if (mShift-- == 0) mSet = mPreviousSet;
        }
        return true;
    }

private:
    static constexpr int kNoShift = -1;

    bool Take(uint16_t entry, bool isAtStart, Message& message) {
        if (entry < kShiftA) {
            message.text += static_cast<char>(entry);
            return true;
        }
        if (entry <= kThreeShiftA) {
            mPreviousSet = mSet;
            mSet = entry < kTwoShiftA ? entry - kShiftA : 0;
            mShift = entry < kTwoShiftA ? 1 : entry - kTwoShiftA + 2;
            return true;
        }
        if (entry == kEci) return TakeCharacterSet(message);
        if (entry == kNumber) return TakeNumber(message);
        // A lock needs no set of its own: mSet is still the shifted one, and ending the count
        // below makes it stay.
        if (entry == kLatchA || entry == kLatchB) mSet = entry - kLatchA;
        // The codeword behind such a pad is no text. If the pad is the last codeword, mNext ends
        // up past the end, which the comparison in Parse allows for.
        if (entry == kPad && isAtStart) ++mNext;  // place in a series of symbols
        mShift = kNoShift;
        return true;
    }

    // Appends to the bits already in value, which TakeCharacterSet needs for its second call. The
    // length is tested first, so a failure reads nothing.
    bool TakeBits(int codewords, int& value) {
        if (mCodewords.size() - mNext < static_cast<size_t>(codewords)) return false;
        for (; codewords > 0; --codewords) value = value << 6 | mCodewords[mNext++];
        return true;
    }

    bool TakeCharacterSet(Message& message) {
        int value = 0;
        if (!TakeBits(1, value)) return false;
        // The leading ones of the first codeword tell how many more follow, and the mask removes
        // them. 33 (100001) has one more and keeps 1; with 5 behind it the number is 1 * 64 + 5 =
        // 69.
        const int more = value < 32 ? 0 : value < 48 ? 1 : value < 56 ? 2 : 3;
        constexpr int kValueBits[4] = {31, 15, 7, 3};
        value &= kValueBits[more];
        if (!TakeBits(more, value)) return false;
        message.segments.push_back({value, static_cast<int>(message.text.size()), 0});
        return true;
    }

    bool TakeNumber(Message& message) {
        constexpr size_t kDigits = 9;
        int value = 0;
        if (!TakeBits(5, value)) return false;
        const std::string digits = std::to_string(value);
        // 66 becomes 000000066. Thirty bits reach 1073741823, and a number of ten digits adds no
        // text while parsing goes on behind it.
        if (digits.size() <= kDigits) message.text += std::string(kDigits - digits.size(), '0') + digits;
        return true;
    }

    const std::vector<unsigned char>& mCodewords;
    const size_t mStart;
    size_t mNext;
    int mSet = 0, mPreviousSet = 0;
    int mShift = kNoShift;  // characters left
};

// Of the symbol's bits, counted from 1, the most significant first.
int ReadField(const std::vector<unsigned char>& codewords, std::initializer_list<int> bits) {
    int value = 0;
    // Bit 39 has index 38, which is place 2 of codeword 6, so it is shifted down by 3. The order
    // of the list is the order in the value.
    for (int bit : bits) value = value << 1 | (codewords[(bit - 1) / 6] >> (5 - (bit - 1) % 6) & 1);
    return value;
}

std::string FormatDigits(int value, size_t digits) {
    const std::string text = std::to_string(value);
    return text.size() < digits ? std::string(digits - text.size(), '0') + text : text;
}

int getPostCode2Length(const std::vector<unsigned char>& codewords) {
    return std::min(ReadField(codewords, {39, 40, 41, 42, 31, 32}), 9);
}

std::string getPostCode2(const std::vector<unsigned char>& codewords) {
    const int value = ReadField(codewords, {33, 34, 35, 36, 25, 26, 27, 28, 29, 30, 19, 20, 21, 22, 23,
                                            24, 13, 14, 15, 16, 17, 18, 7,  8,  9,  10, 11, 12, 1,  2});
    const size_t length = getPostCode2Length(codewords);
    // FormatDigits pads but doesn't cut, so substr drops the last digits: 123456 with length 5
    // becomes 12345. Length 0 gives an empty string.
    return FormatDigits(value, length).substr(0, length);
}

std::string getPostCode3(const std::vector<unsigned char>& codewords) {
    std::string text;
    for (int value : {ReadField(codewords, {39, 40, 41, 42, 31, 32}), ReadField(codewords, {33, 34, 35, 36, 25, 26}),
                      ReadField(codewords, {27, 28, 29, 30, 19, 20}), ReadField(codewords, {21, 22, 23, 24, 13, 14}),
                      ReadField(codewords, {15, 16, 17, 18, 7, 8}), ReadField(codewords, {9, 10, 11, 12, 1, 2})}) {
        text += static_cast<char>(LookUp(0, value));
    }
    return text;
}

std::string getCountry(const std::vector<unsigned char>& codewords) {
    return FormatDigits(std::min(ReadField(codewords, {53, 54, 43, 44, 45, 46, 47, 48, 37, 38}), 999), 3);
}

std::string getServiceClass(const std::vector<unsigned char>& codewords) {
    return FormatDigits(std::min(ReadField(codewords, {55, 56, 57, 58, 59, 60, 49, 50, 51, 52}), 999), 3);
}

// Behind the header of a message in that format and its year, which it has to begin with.
void InsertCarrierFields(const std::vector<unsigned char>& codewords, int mode, Message& message) {
    constexpr char kSeparator = '\x1D';
    // Split because a hexadecimal escape would go on into the digits 01.
    constexpr std::string_view kHeader =
        "[)>\x1E"
        "01\x1D";
    const std::string fields = (mode == 2 ? getPostCode2(codewords) : getPostCode3(codewords)) + kSeparator +
                               getCountry(codewords) + kSeparator + getServiceClass(codewords) + kSeparator;
    // The header has seven characters and the year two, so the fields go in at 9. A shorter text
    // gets them at its end, since insert throws for an offset beyond it. Without the header they
    // come first.
    const size_t offset =
        message.text.starts_with(kHeader) ? std::min(kHeader.size() + 2, message.text.size()) : size_t(0);
    message.text.insert(offset, fields);
    for (ECISegment& segment : message.segments) {
        if (segment.start >= static_cast<int>(offset)) segment.start += static_cast<int>(fields.size());
    }
}

// Meant for one symbol: mCorrected is never set back, so a second decode would add to the first
// count.
class Decoder {
public:
    OVRef<DecoderResult> decode(const BitMatrixParser& parser) {
        std::vector<unsigned char> codewords = parser.readCodewords();
        if (codewords.empty() || !correctErrors(codewords, 0, kPrimaryData, kPrimary - kPrimaryData, 0, 1)) return {};
        const int mode = codewords[0] & 15;
        if (mode < 2 || mode > 6) return {};
        const int secondaryData = mode == 5 ? 68 : 84, checks = kCodewords - kPrimary - secondaryData;
        // The halves alternate: half 0 takes codewords 20, 22, 24 and so on. Each has 42 of data
        // and 20 of checks, in mode 5 34 and 28.
        for (int half : {0, 1}) {
            if (!correctErrors(codewords, kPrimary, secondaryData, checks, half, 2)) return {};
        }

        // Without the checks the data is one run of 94 codewords, or 78 in mode 5.
        codewords.erase(codewords.begin() + kPrimaryData, codewords.begin() + kPrimary);
        codewords.resize(kPrimaryData + secondaryData);
        const OVRef<DecoderResult> result = DecodedBitStreamParser::decode(codewords, mode);
        if (!result) return {};
        result->setDataCodewords(kPrimaryData + secondaryData);
        result->setErrorCapacity(kCodewords);
        result->setErrorsCorrected(mCorrected);
        return result;
    }

private:
    // Every `step`th codeword of the block, from `first` on.
    bool correctErrors(std::vector<unsigned char>& codewords, int start, int data, int checks, int first, int step) {
        const int length = (data + checks) / step;
        const auto received = MakeOVRefOfObject<OVArray<int>>(length);
        for (int i = 0; i < length; ++i) (*received)[i] = codewords[start + first + i * step];
        int corrected = 0;
        if (!mReedSolomon.decode(received, checks / step, &corrected)) return false;
        for (int i = 0; i < data / step; ++i) {
            codewords[start + first + i * step] = static_cast<unsigned char>((*received)[i]);
        }
        mCorrected += corrected;
        return true;
    }

    ReedSolomonDecoder mReedSolomon{&GenericGF::MAXICODE_FIELD_64};
    int mCorrected = 0;
};

}  // namespace

std::vector<unsigned char> BitMatrixParser::readCodewords() const {
    if (!bits || bits->width != kColumns || bits->height != kRows) return {};
    std::vector<unsigned char> codewords(kCodewords);
    for (int y = 0; y < kRows; ++y) {
        for (int x = 0; x < kColumns; ++x) {
            const int bit = kModules.GetBit(y, x);
            // Place 0 is the most significant: bit 15 is place 3 of codeword 2 and sets 1 << 2.
            if (bit >= 0 && bits->get(x, y)) codewords[bit / 6] |= 1 << (5 - bit % 6);
        }
    }
    return codewords;
}

OVRef<DecoderResult> DecodedBitStreamParser::decode(const std::vector<unsigned char>& codewords, int mode) {
    const bool hasCarrierFields = mode == 2 || mode == 3;
    Message message;
    // In modes 2 and 3 the first ten codewords hold the mode and the carrier fields; otherwise the
    // text begins right behind the mode.
    if (!MessageParser(codewords, hasCarrierFields ? kPrimaryData : 1).Parse(message)) return {};
    if (hasCarrierFields) InsertCarrierFields(codewords, mode, message);
    if (message.text.empty()) return {};

    auto rawBytes = MakeOVRefOfObject<OVArray<unsigned char>>(message.text.size());
    std::copy(message.text.begin(), message.text.end(), rawBytes->data());
    const auto result = MakeOVRefOfObject<DecoderResult>(std::move(rawBytes), message.text);
    // Has to follow InsertCarrierFields, which still changes the text and the starts.
    ComputeSegmentLengths(message.segments, message.text);
    result->setECISegments(message.segments);
    return result;
}

void DecodeMaxiCode(OVRef<DecoderResult>& out, const OVRef<BitMatrix>& bits) {
    out = Decoder().decode(BitMatrixParser(bits));
}

}  // namespace matrixcore::maxicode
