/*
 * Checks the QR, Model 1 and Micro QR decoders from module matrix to text. Symbols come from
 * DrawSymbol, or for Model 1 from a class that builds them codeword by codeword, and are then
 * damaged, transposed or left alone before decoding. Decoding works on the matrix it is given and
 * may leave it transposed after success, which is why many matrices are drawn or copied afresh.
 * DecodedText gives a failure a text of its own, so that success and failure are compared in the
 * same way.
 */
#include "main/lvx_img_readbarcode/qr/qr_decoder.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "main/lvx_img_readbarcode/qr/micro_qr_decoder.h"
#include "settings/mode_values.h"
#include "testing/module_matrix.h"
#include "testing/symbol_picture.h"

namespace matrixcore::qrcode {
namespace {

using orvane::MakeOVRefOfObject;
using orvane::MM_BOTH;
using orvane::MM_MIRROR;
using orvane::MM_NORMAL;
using orvane::testing::DrawnSymbol;
using orvane::testing::DrawSymbol;
using orvane::testing::IsSameMatrix;
using orvane::testing::ToBitMatrix;
using orvane::testing::Transposed;

// Transposing twice gives a new matrix with the same modules, so the original stays at hand for
// comparison after a decode has worked on the copy.
OVRef<BitMatrix> CopyOf(const BitMatrix& bits) { return Transposed(*Transposed(bits)); }

// Flips all modules of the first codewords as they stand in the symbol. Blocks take turns, so that
// n times the number of blocks damages n codewords in each.
void DamageCodewords(BitMatrix& bits, const QRVersion& version, int codewords) {
    const int dimension = version.getDimensionForVersion();
    const OVRef<BitMatrix> function = version.buildFunctionPattern();
    // Counts modules, not codewords. The walk below visits data modules in the order in which they
    // are filled, so the first 8 are codeword 0, the next 8 codeword 1, and a codeword that is hit
    // has all its bits inverted.
    int left = codewords * 8;
    bool up = true;
    for (int right = dimension - 1; right > 0 && left > 0; right -= 2, up = !up) {
        // The vertical timing pattern of a QR code fills column 6, so the pair that would start
        // there starts at 5. With 21 modules the pairs start at 20, 18, 16, 14, 12, 10, 8, 5, 3
        // and 1. Micro QR has the pattern in column 0, which no pair reaches.
        if (right == 6 && !version.isMicro) right--;
        for (int i = 0; i < dimension; i++) {
            const int y = up ? dimension - 1 - i : i;
            for (int x : {right, right - 1}) {
                if (left > 0 && !function->get(x, y)) {
                    bits.flip(x, y);
                    left--;
                }
            }
        }
    }
}

std::string DecodedText(const OVRef<DecoderResult>& result) { return result ? result->getText() : "(nothing)"; }

std::string Decode(const OVRef<BitMatrix>& bits, int mirrorMode = MM_NORMAL) {
    return DecodedText(Decoder(mirrorMode, false).decode(bits, false));
}

std::string RandomDigits(int count, std::mt19937& random) {
    std::string digits;
    for (int i = 0; i < count; i++) digits += char('0' + random() % 10);
    return digits;
}

// Sums over the groups, because a symbol may have blocks of two different lengths and the damage
// is spread over all of them.
int BlockCount(const ECBlocks& structure) {
    int blocks = 0;
    for (const OVRef<ECB>& group : structure.ecBlocks) blocks += group->count;
    return blocks;
}

TEST(QRDecoder, AllVersionsAndLevelsCorrectHalfTheCheckCodewords) {
    std::mt19937 random(3);
    for (int number = 1; number <= 40; number++) {
        for (int level = 0; level < 4; level++) {
            const QRVersion& version = *QRVersion::getVersionForNumber(number);
            const ECBlocks& structure = *version.ecBlocks[level];
            const std::string text = RandomDigits(15 + number, random);
            // The encoder option counts levels from 1, the decoder's tables from 0, both in the
            // order L, M, Q, H.
            const DrawnSymbol symbol =
                DrawSymbol({"58", text, {"--vers=" + std::to_string(number), "--secure=" + std::to_string(level + 1)}});
            ASSERT_EQ(symbol.modules.cols, version.getDimensionForVersion()) << symbol.error;
            const auto name = ::testing::Message() << "version " << number << " level " << level;

            const OVRef<BitMatrix> clean = ToBitMatrix(symbol);
            const OVRef<DecoderResult> result = Decoder(MM_NORMAL, false).decode(clean, false);
            ASSERT_TRUE(result) << name;
            EXPECT_EQ(result->getText(), text) << name;
            // The error capacity of a result is expected to be the number of all codewords in the
            // symbol, not the number of errors that can be corrected.
            EXPECT_EQ(result->getErrorCapacity(), int(version.totalCodewords)) << name;
            EXPECT_EQ(result->getErrorsCorrected(), 0) << name;
            EXPECT_EQ(result->getECLevel(), std::string(1, "LMQH"[level])) << name;

            // Two check codewords are needed for each wrong one, and the halves are rounded down
            // per block before they are multiplied. Version 5 at level H has 22 check codewords in
            // each of 4 blocks, so 22 / 2 * 4 = 44; the 7 of version 1 at level L give 3.
            const int correctable = structure.ecCodewordsPerBlock / 2 * BlockCount(structure);
            const OVRef<BitMatrix> damaged = ToBitMatrix(symbol);
            DamageCodewords(*damaged, version, correctable);
            const OVRef<DecoderResult> corrected = Decoder(MM_NORMAL, false).decode(damaged, false);
            EXPECT_EQ(DecodedText(corrected), text) << name;
            EXPECT_EQ(corrected ? corrected->getErrorsCorrected() : -1, correctable) << name;

            const OVRef<BitMatrix> hopeless = ToBitMatrix(symbol);
            // One codeword more puts a single block over its limit. The other blocks could still
            // be corrected, but the symbol as a whole must give no result.
            DamageCodewords(*hopeless, version, correctable + 1);
            EXPECT_EQ(Decode(hopeless), "(nothing)") << name;
        }
    }
}

TEST(QRDecoder, MirroredSymbolsOfAllMasksAreReadWhenAskedFor) {
    for (int mask = 0; mask < 8; mask++) {
        // Version 1 has no version blocks and version 7 is the smallest that has them, so mirrored
        // reading is tried with and without them.
        for (const char* version : {"--vers=1", "--vers=7"}) {
            const DrawnSymbol symbol = DrawSymbol({"58", "MIRROR 42", {version, "--mask=" + std::to_string(mask)}});
            const OVRef<BitMatrix> plain = ToBitMatrix(symbol), mirrored = Transposed(*plain);

            OVRef<BitMatrix> bits = CopyOf(*plain);
            const OVRef<DecoderResult> straight = Decoder(MM_BOTH, false).decode(bits, false);
            ASSERT_TRUE(straight) << mask << version;
            EXPECT_EQ(straight->dataMask, mask);
            EXPECT_FALSE(straight->isMirroredSymbol());
            // Reading takes the mask off in place, so after success in normal position it must
            // have been put back.
            EXPECT_TRUE(IsSameMatrix(*bits, *plain)) << "masked again";
            EXPECT_EQ(Decode(bits, MM_MIRROR), "(nothing)");
            EXPECT_TRUE(IsSameMatrix(*bits, *plain)) << "a failure leaves no trace";

            bits = CopyOf(*mirrored);
            EXPECT_EQ(Decode(bits, MM_NORMAL), "(nothing)");
            EXPECT_TRUE(IsSameMatrix(*bits, *mirrored));
            Decoder withoutRetry(MM_BOTH, false);
            withoutRetry.noMirrorRetry = true;
            EXPECT_FALSE(withoutRetry.decode(bits, false));
            for (int mode : {MM_MIRROR, MM_BOTH}) {
                // Each mode needs a new copy: success leaves the matrix transposed, and the next
                // mode would meet the symbol in normal position.
                bits = CopyOf(*mirrored);
                const OVRef<DecoderResult> result = Decoder(mode, false).decode(bits, false);
                ASSERT_TRUE(result) << mask << version << mode;
                EXPECT_TRUE(result->isMirroredSymbol());
                EXPECT_TRUE(IsSameMatrix(*bits, *plain)) << "stays transposed";
            }
        }
    }
}

TEST(QRDecoder, VersionBlocksAreNeededFromVersion7On) {
    const DrawnSymbol symbol = DrawSymbol({"58", "version blocks", {"--vers=7", "--secure=4"}});
    const OVRef<BitMatrix> bits = ToBitMatrix(symbol);
    // Flips the first modules of one of the two 18-bit version blocks. In a symbol of 45 modules a
    // block lies at 34 to 36 in one direction and 0 to 5 in the other, so i = 8 gives far 2 and
    // near 35.
    const auto flipVersionBits = [&](int count, bool topRight) {
        for (int i = 0; i < count; i++) {
            const int far = i % 6, near = 34 + i / 6;
            topRight ? bits->flip(near, far) : bits->flip(far, near);
        }
    };
    // Nine wrong bits make the first copy useless, while the version code can still correct three
    // in the second.
    flipVersionBits(9, true);
    flipVersionBits(3, false);
    EXPECT_EQ(Decode(bits), "version blocks") << "three wrong bits in the second copy";
    // The same three modules are flipped back, so that the next call leaves exactly nine wrong
    // bits in this copy too.
    flipVersionBits(3, false);
    flipVersionBits(9, false);
    const OVRef<BitMatrix> before = CopyOf(*bits);
    EXPECT_EQ(Decode(bits, MM_BOTH), "(nothing)");
    EXPECT_TRUE(IsSameMatrix(*bits, *before));
    EXPECT_EQ(DecodedText(Decoder(MM_NORMAL, false).decode(bits, true)), "version blocks") << "size alone";
}

TEST(QRDecoder, OddSizesAreRefused) {
    // Each size breaks one rule or more: 20 and 23 are not 1 more than a multiple of 4, 17 is
    // below 21, and 21 by 25 is not square although each side alone would do.
    for (auto [width, height] : {std::pair(20, 20), std::pair(23, 23), std::pair(17, 17), std::pair(21, 25)}) {
        const OVRef<BitMatrix> bits = MakeOVRefOfObject<BitMatrix>(width, height);
        EXPECT_FALSE(Decoder(MM_BOTH, false).decode(bits, false)) << width << " x " << height;
    }
    EXPECT_FALSE(Decoder(MM_BOTH, false).decode({}, false));
}

TEST(QRDecoder, CorrectedCodewordsComeInStreamOrder) {
    const DrawnSymbol symbol = DrawSymbol({"58", "stream order of four blocks", {"--vers=5", "--secure=4"}});
    const OVRef<BitMatrix> clean = ToBitMatrix(symbol), damaged = ToBitMatrix(symbol);
    // Eight codewords are two in each of the four blocks. The corrected blocks have to be put back
    // in their interleaved places for the comparison with the undamaged symbol to hold.
    DamageCodewords(*damaged, *QRVersion::getVersionForNumber(5), 8);
    const OVRef<DecoderResult> expected = Decoder(MM_NORMAL, false).decode(clean, false);
    const OVRef<DecoderResult> result = Decoder(MM_NORMAL, false).decode(damaged, false);
    ASSERT_TRUE(expected && result);
    ASSERT_EQ(result->codewords->size(), 134u);
    for (size_t i = 0; i < 134; i++) EXPECT_EQ((*result->codewords)[i], (*expected->codewords)[i]) << i;
}

// Draws a Model 1 symbol, for which there is no encoder: blocks of random codewords around a numeric text.
class Model1Symbol {
public:
    // Sets dark data and format modules only; finder and timing patterns stay light. The makers
    // below use just the first group of blocks, so all blocks must have the same length.
    Model1Symbol(int model1Version, int level, const std::string& digits)
        : version(*QRVersion::getVersionForNumber(QRVersion::kModel1Offset + model1Version)), level(level) {
        dimension = version.getDimensionForVersion();
        bits = MakeOVRefOfObject<BitMatrix>(dimension, dimension);
        drawCodewords(makeStream(makeData(digits)));
        drawFormat();
    }
    OVRef<BitMatrix> bits;

private:
    // Multiplies in GF(256) by shifting and adding, where adding is XOR. When bit 7 of a is about
    // to be shifted out, 0x11D brings it back to eight bits: 0x80 times 2 is 0x100, reduced to
    // 0x1D.
    static int multiply(int a, int b) {
        int product = 0;
        for (; b; b >>= 1, a = a << 1 ^ (a & 0x80 ? 0x11D : 0)) {
            if (b & 1) product ^= a;
        }
        return product;
    }

    std::vector<int> makeData(const std::string& digits) const {
        const ECBlocks& structure = *version.ecBlocks[level];
        std::vector<int> stream = {0, 0, 0, 0};  // the first codeword has four bits
        const auto put = [&](int value, int count) {
            while (count-- > 0) stream.push_back(value >> count & 1);
        };
        put(1, 4);
        put(int(digits.size()), version.versionNumber - QRVersion::kModel1Offset <= 9 ? 10 : 12);
        // Takes whole groups of three digits in 10 bits each, so the number of digits must be a
        // multiple of 3; 15 digits make five groups.
        for (size_t i = 0; i + 2 < digits.size(); i += 3) put(std::stoi(digits.substr(i, 3)), 10);
        // Zero bits fill the data codewords of all blocks. The first four of them, if there is
        // room, end the text.
        stream.resize(size_t(structure.ecBlocks[0]->count * structure.ecBlocks[0]->dataCodewords) * 8);
        std::vector<int> data;
        for (size_t i = 0; i < stream.size(); i += 8) {
            int value = 0;
            for (int b = 0; b < 8; b++) value = value << 1 | stream[i + b];
            data.push_back(value);
        }
        return data;
    }

    std::vector<int> makeStream(const std::vector<int>& data) const {
        const ECBlocks& structure = *version.ecBlocks[level];
        const int blocks = structure.ecBlocks[0]->count, size = structure.ecBlocks[0]->dataCodewords;
        const int checks = structure.ecCodewordsPerBlock;
        std::vector<int> generator = {1};
        // Builds the product of (x + root) for the roots 1, 2, 4 and so on, highest coefficient
        // first. Two check codewords give {1, 1} and then {1, 3, 2}. The inner loop runs downwards
        // so that generator[k - 1] still has its old value.
        for (int i = 0, root = 1; i < checks; i++, root = multiply(root, 2)) {
            generator.push_back(0);
            for (size_t k = generator.size() - 1; k > 0; k--) generator[k] ^= multiply(generator[k - 1], root);
        }
        std::vector<std::vector<int>> remainders;
        for (int b = 0; b < blocks; b++) {
            std::vector<int> work(data.begin() + b * size, data.begin() + (b + 1) * size);
            work.resize(size + checks);
            for (int i = 0; i < size; i++) {
                // Taken out before the inner loop, which clears work[i] at k = 0 because
                // generator[0] is 1. After all data codewords are divided away, the last places
                // hold the check codewords.
                const int factor = work[i];
                for (int k = 0; k <= checks; k++) work[i + k] ^= multiply(generator[k], factor);
            }
            remainders.emplace_back(work.begin() + size, work.end());
        }
        std::vector<int> stream;
        for (int i = 0; i < size; i++) {
            for (int b = 0; b < blocks; b++) stream.push_back(data[b * size + i]);
        }
        for (int i = 0; i < checks; i++) {
            for (int b = 0; b < blocks; b++) stream.push_back(remainders[b][i]);
        }
        stream.resize(version.totalCodewords);
        return stream;
    }

    // Mask 0. The first codeword's upper four bits have no modules.
    void drawCodewords(const std::vector<int>& stream) {
        const OVRef<BitMatrix> function = version.buildFunctionPattern();
        // First columns of the codeword groups: two pairs at the right, then groups of four, then
        // pairs again from column 8 on. With 21 modules they are 20, 18, 16, 12, 8, 5, 3 and 1.
        // The group at 8 ends before column 6, which holds the timing pattern.
        std::vector<int> starts = {dimension - 1, dimension - 3};
        for (int x = dimension - 5; x > 8; x -= 4) starts.push_back(x);
        for (int x : {8, 5, 3, 1}) starts.push_back(x);
        size_t position = 4;
        for (size_t group = 0; group < starts.size(); group++) {
            const int end = group + 1 < starts.size() ? std::max(starts[group + 1], starts[group] == 8 ? 6 : -1) : -1;
            // All groups run from bottom to top, unlike the pairs in DamageCodewords, which change
            // direction.
            for (int y = dimension - 1; y >= 0; y--) {
                for (int x = starts[group]; x > end; x--) {
                    if (function->get(x, y)) continue;
                    const bool dark = stream[position / 8] >> (7 - position % 8) & 1;
                    position++;
                    if (dark != ((x + y) % 2 == 0)) bits->set(x, y);
                }
            }
        }
        // The data modules and the four bits without modules must add up to all codewords, or the
        // function pattern and the stream do not belong together.
        EXPECT_EQ(position, stream.size() * 8);
    }

    void drawFormat() {
        constexpr int kIndicator[4] = {1, 0, 3, 2};
        // Indicator and mask 0 stand above ten check bits. Level L gives 0x2000 with remainder
        // 0x3D6, so the word is 0x23D6, and 0x0BF3 after the XOR with the Model 1 format mask.
        int word = kIndicator[level] << 13;
        for (int bit = 14; bit >= 10; bit--) {
            if (word >> bit & 1) word ^= 0x537 << (bit - 10);
        }
        word = (kIndicator[level] << 13 | word) ^ 0x2825;
        // Places as x and y, most significant bit first, around the top left corner without the
        // timing pattern at 6. The second copy stays light, since one good copy is enough.
        const int places[15][2] = {{0, 8}, {1, 8}, {2, 8}, {3, 8}, {4, 8}, {5, 8}, {7, 8}, {8, 8},
                                   {8, 7}, {8, 5}, {8, 4}, {8, 3}, {8, 2}, {8, 1}, {8, 0}};
        for (int i = 0; i < 15; i++) {
            if (word >> (14 - i) & 1) bits->set(places[i][0], places[i][1]);
        }
    }

    const QRVersion& version;
    int level;
    int dimension;
};

TEST(QRDecoder, Model1SymbolsOfOneAndSeveralBlocks) {
    for (int number = 1; number <= 14; number++) {
        for (int level = 0; level < 4; level++) {
            const std::string text = "314159265358979";
            const Model1Symbol symbol(number, level, text);
            Decoder decoder(MM_BOTH, true);
            EXPECT_EQ(DecodedText(decoder.decode(symbol.bits, false)), text) << number << " level " << level;
            EXPECT_TRUE(decoder.model1);
        }
    }
}

TEST(QRDecoder, Model2SymbolIsReadAlthoughModel1WasAskedFor) {
    for (const char* version : {"--vers=2", "--vers=8", "--vers=20"}) {
        const OVRef<BitMatrix> bits = ToBitMatrix(DrawSymbol({"58", "not the old model", {version}}));
        for (const OVRef<BitMatrix>& matrix : {bits, Transposed(*bits)}) {
            Decoder decoder(MM_BOTH, true);
            EXPECT_EQ(DecodedText(decoder.decode(matrix, false)), "not the old model") << version;
            // After decoding the field tells which model was read, not which was asked for.
            EXPECT_FALSE(decoder.model1);
        }
    }
}

std::string DecodeMicro(const OVRef<BitMatrix>& bits, int mirrorMode = MM_NORMAL) {
    return DecodedText(DecodeMicroQR(Decoder(mirrorMode, false), bits));
}

TEST(MicroQRDecoder, AllVersionsLevelsAndMasks) {
    struct Case {
        int version, level;  // level 0: M1 has none
        const char* text;
        int correctable;
    };
    // From M2 on, half the check codewords can be corrected, rounded down. The two of M1 serve to
    // detect errors only, so its number is 0.
    for (const Case& c : std::vector<Case>{{1, 0, "12345", 0},
                                           {2, 1, "A1B2C3", 2},
                                           {2, 2, "01234567", 3},
                                           {3, 1, "micro qr", 3},
                                           {3, 2, "qr code", 4},
                                           {4, 1, "micro qr code", 4},
                                           {4, 2, "micro qr m", 5},
                                           {4, 3, "micro q", 7}}) {
        for (int mask = 0; mask < 4; mask++) {
            std::vector<std::string> options = {"--vers=" + std::to_string(c.version),
                                                "--mask=" + std::to_string(mask)};
            if (c.level > 0) options.push_back("--secure=" + std::to_string(c.level));
            const DrawnSymbol symbol = DrawSymbol({"97", c.text, options});
            ASSERT_EQ(symbol.modules.cols, 9 + 2 * c.version) << symbol.error;
            const auto name = ::testing::Message() << "M" << c.version << " level " << c.level << " mask " << mask;
            // Micro versions have negative numbers in the version table, M1 to M4 being -1 to -4.
            const QRVersion& version = *QRVersion::getVersionForNumber(-c.version);

            const OVRef<BitMatrix> clean = ToBitMatrix(symbol);
            const OVRef<DecoderResult> result = DecodeMicroQR(Decoder(MM_NORMAL, false), clean);
            EXPECT_EQ(DecodedText(result), c.text) << name;
            EXPECT_EQ(result ? result->getErrorsCorrected() : -1, 0) << name;
            EXPECT_TRUE(IsSameMatrix(*clean, *ToBitMatrix(symbol))) << name;

            const OVRef<BitMatrix> damaged = ToBitMatrix(symbol), hopeless = ToBitMatrix(symbol);
            DamageCodewords(*damaged, version, c.correctable);
            EXPECT_EQ(DecodeMicro(damaged), c.text) << name;
            DamageCodewords(*hopeless, version, c.correctable + 1);
            // Only the right text is ruled out. With so few check codewords, too much damage may
            // bring a block near another valid one, and some other result is then possible.
            EXPECT_NE(DecodeMicro(hopeless), c.text) << name;

            const OVRef<BitMatrix> mirrored = Transposed(*ToBitMatrix(symbol));
            EXPECT_EQ(DecodeMicro(CopyOf(*mirrored), MM_MIRROR), c.text) << name;
            const OVRef<DecoderResult> second = DecodeMicroQR(Decoder(MM_BOTH, false), mirrored);
            EXPECT_EQ(DecodedText(second), c.text) << name;
            EXPECT_TRUE(second && second->isMirroredSymbol()) << name;
        }
    }
}

TEST(MicroQRDecoder, OtherSizesAreRefused) {
    // Micro symbols have 11, 13, 15 or 17 modules a side; 9 and 19 are just outside and 12 is
    // even.
    for (int size : {9, 12, 19}) {
        EXPECT_FALSE(DecodeMicroQR(Decoder(MM_BOTH, false), MakeOVRefOfObject<BitMatrix>(size, size))) << size;
    }
}

}  // namespace
}  // namespace matrixcore::qrcode
