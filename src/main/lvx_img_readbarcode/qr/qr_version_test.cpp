/*
 * Checks the version tables and the decoding of version and format words against known values and
 * against each other. The strongest check counts the modules that buildFunctionPattern leaves free
 * and compares them with the codewords in the tables, which ties the geometry to the block data
 * for every version number.
 */
#include "main/lvx_img_readbarcode/qr/qr_version.h"

#include <gtest/gtest.h>

#include "main/lvx_img_readbarcode/qr/qr_format.h"

namespace matrixcore::qrcode {
namespace {

// 0 is not a version number, so it can stand for a null result in the expected values.
int NumberOf(const QRVersion* version) { return version ? version->versionNumber : 0; }

TEST(QRVersion, OfADimension) {
    // 19 and 23 fail the remainder test, while 17 and 181 pass it and lead to the numbers 0 and
    // 41, just outside the range.
    for (auto [dimension, number] : {std::pair(21, 1), {177, 40}, {45, 7}, {17, 0}, {19, 0}, {23, 0}, {181, 0}}) {
        EXPECT_EQ(NumberOf(QRVersion::getProvisionalVersionForDimension(dimension)), number) << dimension;
    }
}

TEST(QRVersion, InformationWithThreeWrongBits) {
    constexpr int kVersion7 = 0x07C94, kVersion40 = 0x28C69;  // published words
    // 0x20011 and 0x00700 flip three bits, which can still be corrected. 0x20015 flips four, so no
    // version may be returned.
    for (auto [word, number] : {std::pair(kVersion7, 7),
                                {kVersion40, 40},
                                {kVersion7 ^ 0x20011, 7},
                                {kVersion40 ^ 0x00700, 40},
                                {kVersion7 ^ 0x20015, 0}}) {
        EXPECT_EQ(NumberOf(QRVersion::decodeVersionInformation(word)), number) << word;
    }
}

TEST(QRVersion, DataModulesFillTheCodewords) {
    for (int number = -4; number <= 54; number++) {
        if (number == 0) continue;
        const QRVersion& version = *QRVersion::getVersionForNumber(number);
        EXPECT_EQ(version.versionNumber, number);
        const OVRef<BitMatrix> function = version.buildFunctionPattern();
        ASSERT_TRUE(function) << number;
        int modules = 0;
        for (uint64_t y = 0; y < function->height; y++) {
            for (uint64_t x = 0; x < function->width; x++) modules += !function->get(x, uint32_t(y));
        }
        if (version.isMicro) {
            // Rounded up, because M1 and M3 end in half a codeword: M1 has 36 free modules for 5
            // codewords.
            EXPECT_EQ((modules + 7) / 8, int(version.totalCodewords)) << number;
        } else {
            // Model 2 may leave a few modules over: version 2 has 359, enough for 44 codewords,
            // and 7 remain. Model 1 is four modules short of whole codewords: version 1 has 204,
            // and 208 / 8 = 26.
            EXPECT_EQ((modules + (version.isModel1() ? 4 : 0)) / 8, int(version.totalCodewords)) << number;
        }
    }
}

TEST(QRFormat, NearestWord) {
    const auto name = [](int word1, int word2, bool model1) {
        const auto format = FormatInformation::decodeFormatInformation(word1, word2, model1);
        return format ? format->level.name + std::to_string(format->dataMask) : "";
    };
    EXPECT_EQ(name(0x5412, 0x5412, false), "M0");
    EXPECT_EQ(name(0x0000, 0x0000, false), "M0") << "written without the mask";
    EXPECT_EQ(name(0x77C4 ^ 0x7, 0x1234, false), "L0") << "three wrong bits in one copy";
    // With the last argument true, the Model 1 mask applies, and the same level and data mask come
    // from another word.
    EXPECT_EQ(name(0x2825, 0x2825, true), "M0");
}

TEST(QRFormat, MicroSymbolNumbers) {
    const auto word = [](int value) {  // from its definition: the remainder of value x^10 by the generator
        int remainder = value << 10;
        for (int bit = 14; bit >= 10; bit--) {
            if (remainder >> bit & 1) remainder ^= 0x537 << (bit - 10);
        }
        return (value << 10 | remainder) ^ 0x4445;
    };
    // The text joins the level name, the symbol number and the data mask.
    const auto name = [](int bits) {
        const auto format = FormatInformation::decodeMicroFormatInformation(bits);
        return format ? format->level.name + std::to_string(format->level.bits) + std::to_string(format->dataMask) : "";
    };
    EXPECT_EQ(name(word(0)), "N01");
    // The value is the symbol number times four plus the mask. Micro masks 0, 2 and 3 are reported
    // under the full QR numbers 1, 6 and 7. Two flipped bits are still corrected here.
    EXPECT_EQ(name(word(2 << 2 | 2) ^ 0x11), "M26");
    EXPECT_EQ(name(word(5 << 2)), "L51");
    EXPECT_EQ(name(word(5 << 2) ^ 0x11), "") << "only exact from symbol number 4 on";
    EXPECT_EQ(name(word(7 << 2 | 3)), "Q77");
}

}  // namespace
}  // namespace matrixcore::qrcode
