/*
 * Draws Data Matrix symbols with an encoder, turns them into module matrices and checks what the
 * decoder reads back. The drawing helpers feed the round trips over sizes, encodings, mirror modes
 * and character set segments. Other tests enter further down: one damages codewords and calls the
 * error correction by itself, another hands bare codewords to the bit stream parser. A refused
 * symbol compares as the text "(nothing)", so one comparison covers success and refusal.
 */
#include "matrix/datamatrix/dm_decoder.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "matrix/datamatrix/dm_bit_matrix_parser.h"
#include "matrix/datamatrix/dm_bit_stream.h"
#include "settings/mode_values.h"
#include "testing/module_matrix.h"
#include "testing/symbol_picture.h"

namespace matrixcore::datamatrix {
namespace {

using orvane::MakeOVRefOfObject;
using orvane::testing::DrawnSymbol;
using orvane::testing::DrawSymbol;
using orvane::testing::ToBitMatrix;

std::string TextOf(const OVRef<DecoderResult>& result) { return result ? result->getText() : "(nothing)"; }

OVRef<BitMatrix> Draw(const std::string& text, std::vector<std::string> options = {}) {
    const DrawnSymbol symbol = DrawSymbol({"71", text, std::move(options)});
    EXPECT_FALSE(symbol.modules.empty()) << symbol.error;
    return ToBitMatrix(symbol);
}

// Reflects the modules across the diagonal from top left to bottom right's counterpart, the one
// through the bottom left corner. That corner stays in place while the left and bottom sides
// change places. Width and height are swapped, so rectangles work too: the bottom left module (0,
// height - 1) lands at (0, width - 1).
OVRef<BitMatrix> MirrorImage(const BitMatrix& bits) {
    auto mirrored = MakeOVRefOfObject<BitMatrix>(bits.height, bits.width);
    for (uint64_t y = 0; y < bits.height; ++y) {
        for (uint64_t x = 0; x < bits.width; ++x) {
            if (bits.get(x, y)) mirrored->set(bits.height - 1 - y, static_cast<uint32_t>(bits.width - 1 - x));
        }
    }
    return mirrored;
}

TEST(DataMatrixDecoder, ReadsEverySizeFilledAndWithOneFlippedModule) {
    // The fixed seed gives the same digits on each run, so a failure can be repeated.
    std::mt19937 random(11);
    for (const OVRef<DMVersion>& version : DMVersion::getAllVersions()) {
        const int number = version->versionNumber;
        int capacity = 0;
        for (const OVRef<ECB>& run : version->ecBlocks->ecBlocks) capacity += run->count * run->dataCodewords;
        std::string text;
        // Two digits share one codeword, so twice the capacity in digits fills the symbol without
        // padding: 3 data codewords take 6 digits.
        for (int i = 0; i < capacity * 2; ++i) text += static_cast<char>('0' + random() % 10);

        const OVRef<BitMatrix> bits = Draw(text, {"--vers=" + std::to_string(number)});
        ASSERT_EQ(bits->width, version->symbolSizeColumns) << number;
        ASSERT_EQ(bits->height, version->symbolSizeRows) << number;
        const OVRef<DecoderResult> result = Decoder(orvane::MM_NORMAL).decode(bits);
        ASSERT_EQ(TextOf(result), text) << number;
        EXPECT_EQ(result->getErrorsCorrected(), 0) << number;

        // The border is one module wide, so (2, 2) lies among the data and its flip damages a
        // single codeword.
        bits->flip(2, 2);
        const OVRef<DecoderResult> mended = Decoder(orvane::MM_NORMAL).decode(bits);
        ASSERT_EQ(TextOf(mended), text) << number;
        EXPECT_EQ(mended->getErrorsCorrected(), 1) << number;
    }
}

TEST(DataMatrixDecoder, MendsAsManyCodewordsAsTheChecksCarry) {
    const std::string text = "The quick brown fox jumps over the lazy dog";
    const OVRef<BitMatrix> bits = Draw(text, {"--vers=9"});  // 28 check codewords
    BitMatrixParser parser(bits);
    ASSERT_TRUE(parser.prepare());
    const OVRef<OVArray<unsigned char>> codewords = parser.readCodewords();
    ASSERT_TRUE(codewords);
    // Reed-Solomon mends half as many unknown errors as there are check codewords: 28 / 2 = 14
    // must pass and 15 must fail.
    for (int damaged : {14, 15}) {
        auto block = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(codewords->size()));
        std::copy_n(codewords->data(), codewords->size(), block->data());
        // Steps of 5 spread the damage over data and checks: 15 errors end at index 70, still
        // inside the 44 + 28 = 72 codewords. XOR with a value other than zero changes each
        // codeword that it meets.
        for (int i = 0; i < damaged; ++i) (*block)[i * 5] ^= 0x5A;
        // Shares the array with `block`, which is how the corrected codewords can be checked there
        // afterwards.
        OVRef<OVArray<unsigned char>> lent = block;
        int errors = 0;
        const bool corrected = CorrectCodewordErrors(Decoder(0).rsDecoder, lent, 44, &errors);
        EXPECT_EQ(corrected, damaged == 14);
        if (corrected) {
            EXPECT_EQ(errors, damaged);
            EXPECT_TRUE(std::equal(block->data(), block->data() + 44, codewords->data()));
        }
    }
}

TEST(DataMatrixDecoder, MirrorModeDecidesWhichPrintsAreRead) {
    // Version 25 is a rectangle, so its mirror image is taller than wide; version 3 covers the
    // squares.
    for (const char* size : {"--vers=3", "--vers=25"}) {
        const OVRef<BitMatrix> plain = Draw("AB12", {size});
        const OVRef<BitMatrix> mirrored = MirrorImage(*plain);
        for (uint32_t mode : {orvane::MM_NORMAL, orvane::MM_MIRROR, orvane::MM_BOTH}) {
            EXPECT_EQ(TextOf(Decoder(mode).decode(plain)), mode == orvane::MM_MIRROR ? "(nothing)" : "AB12") << size;
            const OVRef<DecoderResult> result = Decoder(mode).decode(mirrored);
            EXPECT_EQ(TextOf(result), mode == orvane::MM_NORMAL ? "(nothing)" : "AB12") << size;
            EXPECT_TRUE(!result || result->isMirroredSymbol());
        }
    }
}

TEST(DataMatrixDecoder, OtherMatricesGiveNothing) {
    // The sizes 7 by 8, 146 by 146 and 30 by 30 don't exist in ECC 200. 18 by 18 does, but no
    // module of it is set here.
    for (const auto& [width, height] : std::vector<std::pair<int, int>>{{7, 8}, {146, 146}, {30, 30}, {18, 18}}) {
        EXPECT_FALSE(Decoder(orvane::MM_BOTH).decode(MakeOVRefOfObject<BitMatrix>(width, height))) << width;
    }
}

TEST(DataMatrixDecoder, ReadsWhatTheEncoderWrites) {
    struct Case {
        const char* name;
        std::string data;
        std::vector<std::string> options;
        std::string text;
    };
    const std::string upper = "LOREM IPSUM DOLOR SIT AMET 12 A", lower = "lorem ipsum dolor sit amet 34 b";
    // With "--esc" the encoder resolves the backslashes itself, which is why they are doubled
    // here. In the GS1 case the brackets vanish, and \x1D stands at the front and after AB, since
    // field 10 has no fixed length. Expected strings are split after a hex escape because digits
    // that follow would be taken into it: "\x1D" "05" must not become one escape.
    for (const Case& c : std::vector<Case>{
             {"digits", "123456", {}, "123456"},
             {"C40", upper, {}, upper},
             {"text", lower, {}, lower},
             {"C40 with shifts", "ABC{DEF}GHI~JKL_MNO", {}, "ABC{DEF}GHI~JKL_MNO"},
             {"X12", "ABC>ABC*ABC>DEF*GHI>JKL\\r", {"--esc"}, "ABC>ABC*ABC>DEF*GHI>JKL\r"},
             {"EDIFACT", ".A.C1.3.X.X2..Q.W,/\\\\-+.", {"--esc"}, ".A.C1.3.X.X2..Q.W,/\\-+."},
             {"upper half", "\\xE4\\xF6\\xFC", {"--esc", "--binary"}, "\xE4\xF6\xFC"},
             {"base 256",
              "\\x01\\x80\\xFF\\x90\\xAB\\xCD\\xEF\\x81\\x82",
              {"--esc", "--binary"},
              "\x01\x80\xFF\x90\xAB\xCD\xEF\x81\x82"},
             {"GS1",
              "[01]09521234543213[10]AB[21]7",
              {"--gs1"},
              "\x1D"
              "010952123454321310AB\x1D"
              "217"},
             {"macro",
              "[)>\\R05\\GABC\\R\\E",
              {"--esc"},
              "[)>\x1E"
              "05\x1D"
              "ABC\x1E\x04"},
             {"structured append", "PART ONE", {"--structapp=1,2"}, "PART ONE"},
         }) {
        EXPECT_EQ(TextOf(Decoder(orvane::MM_BOTH).decode(Draw(c.data, c.options))), c.text) << c.name;
    }
}

TEST(DataMatrixDecoder, RecordsEciSegments) {
    const OVRef<DecoderResult> result = Decoder(orvane::MM_BOTH)
                                            .decode(Draw("ab", {"--eci=9",
                                                                "--seg1=26,\xC3\xA9"
                                                                "cd"}));
    ASSERT_TRUE(result);
    ASSERT_EQ(result->eciSegments.size(), 2u);
    EXPECT_EQ(result->eciSegments[0].eci, 9);
    EXPECT_EQ(result->eciSegments[0].length, 2);
    EXPECT_EQ(result->eciSegments[1].eci, 26);
    // Places count bytes of the text, not characters: "ab" takes 0 and 1, and the UTF-8 letter of
    // two bytes plus "cd" makes the length 4.
    EXPECT_EQ(result->eciSegments[1].start, 2);
    EXPECT_EQ(result->eciSegments[1].length, 4);
}

// Goes past the matrix and the error correction, so sequences can be tried that no encoder would
// write.
std::string DecodeCodewords(const std::vector<int>& codewords) {
    auto bytes = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(codewords.size()));
    std::copy(codewords.begin(), codewords.end(), bytes->data());
    std::vector<ECISegment> segments;
    return TextOf(DecodedBitStreamParser(segments).decode(bytes));
}

TEST(DataMatrixBitStream, EndsAndRefusalsAsTheStandardSays) {
    struct Case {
        const char* name;
        std::vector<int> codewords;
        std::string text;
    };
    const std::string nothing = "(nothing)";
    // An ASCII codeword is the character plus one: 66 is A, and after upper shift 65 + 128 gives
    // \xC1. The pair 89, 191 is 22975 = 14 * 1600 + 14 * 40 + 14 + 1, hence AAA; the lone 89 after
    // it is read as ASCII again, X. The pair 0, 0 falls below that range and 255, 255 gives a
    // first value of 40, beyond 39. The length 160 at the second codeword unmasks to 116, with one
    // codeword left.
    for (const Case& c : std::vector<Case>{
             {"only padding", {129, 70, 20}, nothing},
             {"upper shift", {235, 66}, "\xC1"},
             {"zero codeword", {66, 0}, nothing},
             {"reserved codeword", {66, 245}, nothing},
             {"triple below the first value", {230, 0, 0, 254}, nothing},
             {"triple beyond the last value", {230, 255, 255, 254}, nothing},
             {"single codeword after a latch", {230, 66}, "A"},
             {"half a triple", {230, 89, 191, 89}, "AAAX"},
             {"two last codewords after EDIFACT latch", {240, 66, 67}, "AB"},
             {"negative interpretation", {241, 0, 1, 1, 66}, nothing},
             {"interpretation cut short", {66, 241, 200, 1}, nothing},
             {"length beyond the end", {231, 160, 66}, nothing},
         }) {
        EXPECT_EQ(DecodeCodewords(c.codewords), c.text) << c.name;
    }
}

}  // namespace
}  // namespace matrixcore::datamatrix
