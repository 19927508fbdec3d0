/*
 * Tests the bit stream decoder in two ways. The first two tests pack hand-written bit fields into
 * codewords and call the parser directly, which reaches malformed and truncated streams that an
 * encoder wouldn't produce. The last one draws whole symbols and runs them through Decoder, so
 * that format, masking and error correction are passed as well.
 */
#include "main/lvx_img_readbarcode/qr/qr_bit_stream.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/qr/qr_decoder.h"
#include "settings/mode_values.h"
#include "testing/module_matrix.h"

namespace matrixcore::qrcode {
namespace {

using orvane::testing::DrawSymbol;
using orvane::testing::ToBitMatrix;

// A number and the width it is written in, highest bit first.
struct Field {
    int value, bits;
};

// Joins the fields without gaps, so segments need not start on a byte boundary, just as in a real
// symbol.
OVRef<OVArray<unsigned char>> Pack(const std::vector<Field>& fields) {
    std::string bits;
    for (const Field& field : fields) {
        for (int b = field.bits - 1; b >= 0; b--) bits += char('0' + (field.value >> b & 1));
    }
    // Pads with zeros to a full byte. A byte segment of one character has 4 + 8 + 8 = 20 bits, and
    // the 4 added zeros then read as a terminator.
    bits.resize((bits.size() + 7) / 8 * 8, '0');
    auto bytes = orvane::MakeOVRefOfObject<OVArray<unsigned char>>(bits.size() / 8);
    // Bit 0 is the highest of byte 0; bit 9 goes to byte 1, shifted by 6. Bits are or'ed in, so
    // the new array has to start as zeros.
    for (size_t i = 0; i < bits.size(); i++) (*bytes)[i / 8] |= (bits[i] - '0') << (7 - i % 8);
    return bytes;
}

struct Case {
    const char* name;
    int version;
    std::vector<Field> fields;
    std::string text;  // empty = refused
};

// The fields of a case follow the stream: mode, count, then data. Cases that expect no text cover
// both malformed values and data that ends early.
TEST(QRBitStream, Segments) {
    const std::string gs = "\x1D";
    for (const Case& c : std::vector<Case>{
             {"terminator only", 1, {{0, 4}}, ""},
             {"count 0", 1, {{1, 4}, {0, 10}}, ""},
             {"numeric groups of 3, 2", 1, {{1, 4}, {5, 10}, {12, 10}, {34, 7}, {0, 4}}, "01234"},
             {"numeric group above 999", 1, {{1, 4}, {3, 10}, {1000, 10}}, ""},
             {"numeric cut short", 1, {{1, 4}, {6, 10}, {123, 10}}, ""},
             {"alphanumeric pair beyond the table", 1, {{2, 4}, {2, 9}, {2025, 11}}, ""},
             {"percent signs before FNC1", 1, {{2, 4}, {3, 9}, {38 * 45 + 38, 11}, {38, 6}}, "%%%"},
             {"percent signs after FNC1", 1, {{5, 4}, {2, 4}, {3, 9}, {38 * 45 + 38, 11}, {38, 6}}, "%" + gs},
             {"application indicator is skipped", 1, {{9, 4}, {37, 8}, {2, 4}, {1, 9}, {10, 6}, {0, 4}}, "A"},
             {"Hanzi of another subset", 1, {{13, 4}, {2, 4}, {5, 8}, {1, 4}, {1, 10}, {7, 4}}, "7"},
             {"Hanzi", 1, {{13, 4}, {1, 4}, {1, 8}, {0x0F * 0x60 + 0x22, 13}}, "\xB5\xC3"},
             {"unknown mode", 1, {{6, 4}, {0, 12}}, ""},
             {"ECI without form", 1, {{7, 4}, {0xE0, 8}, {4, 4}, {1, 8}, {65, 8}}, ""},
             {"structured append cut short", 1, {{3, 4}, {0, 8}}, ""},
             {"count of 16 bits from version 10 on", 10, {{4, 4}, {1, 16}, {65, 8}}, "A"},
             {"Model 1 starts at bit 4", 41, {{15, 4}, {4, 4}, {1, 8}, {65, 8}}, "A"},
             {"Model 1 version 10 counts as version 10", 50, {{15, 4}, {4, 4}, {1, 16}, {65, 8}}, "A"},
             {"M1", -1, {{3, 3}, {123, 10}}, "123"},
             {"M1 cut short", -1, {{7, 3}, {123, 10}, {456, 7}}, ""},
             {"M2 with a truncated last segment", -2, {{0, 1}, {3, 4}, {123, 10}, {1, 1}, {7, 3}, {0, 5}}, "123"},
             {"M2 with ink in the terminator", -2, {{0, 1}, {3, 4}, {123, 10}, {1, 1}, {0, 3}, {1, 1}}, ""},
             {"M3 without such a mode", -4, {{4, 3}, {1, 5}, {65, 8}}, ""},
             {"M4 Kanji", -4, {{3, 3}, {1, 4}, {0xD9F, 13}, {0, 9}}, "\x93\x5F"},
         }) {
        // The number selects the kind of symbol: negative for Micro QR, above 40 for Model 1.
        const QRVersion& version = *QRVersion::getVersionForNumber(c.version);
        const ErrorCorrectionLevel level{0, 1, "L"};
        const OVRef<DecoderResult> result = version.isMicro
                                                ? DecodedBitStreamParser::decodeMicro(Pack(c.fields), version, level)
                                                : DecodedBitStreamParser::decode(Pack(c.fields), version, level);
        // A refused stream compares as "". This can't hide an empty result, because the decoder
        // returns none for an empty text.
        EXPECT_EQ(result ? result->getText() : "", c.text) << c.name;
    }
}

// Checks start and length of the recorded character sets, counted in bytes of the text.
TEST(QRBitStream, CharacterSetSegments) {
    using Segments = std::vector<std::vector<int>>;
    // Plain lists of numbers can be compared and printed by the test framework without operators
    // for ECISegment.
    const auto list = [](const std::vector<ECISegment>& segments) {
        Segments out;
        for (const ECISegment& s : segments) out.push_back({s.eci, s.start, s.length});
        return out;
    };
    struct Charsets {
        const char* name;
        std::vector<Field> fields;
        Segments eci, runs;
    };
    // One byte character and one Kanji, as building blocks. They are joined as fields before
    // packing, so no padding falls between them.
    const std::vector<Field> a = {{4, 4}, {1, 8}, {65, 8}}, kanji = {{8, 4}, {1, 8}, {0xD9F, 13}};
    const auto join = [](std::vector<std::vector<Field>> parts) {
        std::vector<Field> all;
        for (const auto& part : parts) all.insert(all.end(), part.begin(), part.end());
        return all;
    };
    // Runs stay empty unless a Kanji is present. Two Kanji in a row form a single run of 4 bytes,
    // and after a designator the Kanji and the byte behind it share one of 2 + 1 = 3.
    for (const Charsets& c : std::vector<Charsets>{
             {"plain bytes", a, {}, {}},
             {"two designators in a row",
              join({a, {{7, 4}, {9, 8}}, {{7, 4}, {0x80, 8}, {26, 8}}, a}),
              {{9, 1, 0}, {26, 1, 1}},
              {}},
             {"Kanji between bytes", join({a, kanji, kanji, a}), {}, {{3, 0, 1}, {20, 1, 4}, {3, 5, 1}}},
             {"Kanji after a designator",
              join({a, {{7, 4}, {0xC0, 8}, {200, 16}}, kanji, a}),
              {{200, 1, 3}},
              {{3, 0, 1}, {200, 1, 3}}},
         }) {
        const OVRef<DecoderResult> result =
            DecodedBitStreamParser::decode(Pack(c.fields), *QRVersion::getVersionForNumber(1), {0, 1, "L"});
        // Stops here on failure, since the lines below dereference the result.
        ASSERT_TRUE(result) << c.name;
        EXPECT_EQ(list(result->eciSegments), c.eci) << c.name;
        EXPECT_EQ(list(result->charsetRuns), c.runs) << c.name;
    }
}

TEST(QRBitStream, EncodedSymbols) {
    const auto decode = [](const std::string& data, const std::vector<std::string>& options) {
        return Decoder(orvane::MM_NORMAL, false).decode(ToBitMatrix(DrawSymbol({"58", data, options})), false);
    };
    const OVRef<DecoderResult> utf8 = decode("é漢", {"--eci=26"});
    ASSERT_TRUE(utf8);
    EXPECT_EQ(utf8->getText(), "é漢");
    ASSERT_EQ(utf8->eciSegments.size(), 1u);
    EXPECT_EQ(utf8->eciSegments[0].eci, 26);
    EXPECT_EQ(utf8->byteSegments.values().size(), 1u);

    const OVRef<DecoderResult> kanji = decode("点茗", {});
    ASSERT_TRUE(kanji);
    // The expected text is Shift JIS, as character sets are recorded and not converted.
    EXPECT_EQ(kanji->getText(), "\x93\x5F\xE4\xAA");
    EXPECT_EQ(kanji->charsetRuns.size(), 1u);

    const OVRef<DecoderResult> appended = decode("third of five", {"--structapp=3,5,77"});
    ASSERT_TRUE(appended);
    // The 3 is the mode of the first segment, structured append. The low byte 0x24 holds index 2,
    // the third symbol, and 4, the last index of five.
    EXPECT_EQ(appended->getStructuredAppendSequence(), 0x324);
    EXPECT_EQ(appended->getStructuredAppendParity(), 77);
    // Byte mode comes first here, and 0xFF marks a symbol outside any sequence.
    EXPECT_EQ(decode("single", {})->getStructuredAppendSequence(), 0x4FF);

    // The separator ends the variable-length field 10. The literal is split so that the digits
    // after \x1D aren't taken into the escape.
    EXPECT_EQ(decode("[10]AB[21]7", {"--gs1"})->getText(),
              "10AB\x1D"
              "217");
}

}  // namespace
}  // namespace matrixcore::qrcode
