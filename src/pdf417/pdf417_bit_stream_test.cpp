#include "pdf417/pdf417_bit_stream.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/modulus_correction.h"
#include "pdf417/pdf417_types.h"
#include "pdf417/symbol_decoding.h"
#include "testing/symbol_picture.h"

namespace matrixcore::pdf417 {
namespace {

using orvane::testing::DrawnSymbol;
using orvane::testing::DrawSymbol;

struct DrawnCodewords {
    CodewordVector codewords;
    int ecLevel = 0;
};

// Reads the drawn modules: start pattern, left indicator, data, right indicator, stop pattern.
DrawnCodewords CodewordsOf(const DrawnSymbol& symbol) {
    DrawnCodewords drawn;
    const cv::Mat& modules = symbol.modules;
    const int columns = (modules.cols - 17 - 18) / 17 - 2;
    int previous = -1;
    for (int y = 0; y < modules.rows; ++y) {
        CodewordVector row;
        int cluster = -1;
        for (int column = 0; column < columns + 2; ++column) {
            std::vector<int> widths;
            for (int i = 0; i < 17; ++i) {
                const bool isBar = modules.at<uint8_t>(y, 17 * (column + 1) + i) < 128;
                if (isBar == (widths.size() % 2 == 0)) widths.push_back(0);
                ++widths.back();
            }
            CodewordPair pair;
            DecodeCodewordFromWidths(pair, widths, &cluster, nullptr, false);
            row.emplace_back(pair.value, pair.symbol);
        }
        if (cluster == previous) continue;  // a row is several modules high
        previous = cluster;
        if (cluster == 3) drawn.ecLevel = (row[0].first % 30) / 3;
        drawn.codewords.insert(drawn.codewords.end(), row.begin() + 1, row.end() - 1);
    }
    return drawn;
}

std::string TextOf(const OVRef<DecoderResult>& result) { return result ? result->getText() : "(nothing)"; }

OVRef<DecoderResult> Read(const std::string& data, std::vector<std::string> options = {}) {
    const DrawnSymbol symbol = DrawSymbol({"55", data, std::move(options)});
    EXPECT_FALSE(symbol.modules.empty()) << symbol.error;
    if (symbol.modules.empty()) return {};
    const DrawnCodewords drawn = CodewordsOf(symbol);
    return DecodePDF417BitStream(drawn.codewords, drawn.ecLevel, 0, false, false);
}

TEST(PDF417BitStream, ReadsWhatTheEncoderWrites) {
    std::string bytes, escapedBytes;
    for (int i = 0; i < 256; i += 5) {
        bytes += static_cast<char>(i);
        char escaped[8];
        std::snprintf(escaped, sizeof escaped, "\\x%02X", i);
        escapedBytes += escaped;
    }
    struct Case {
        const char* name;
        std::string data;
        std::vector<std::string> options;
        std::string text;
    };
    const std::string mixed = "Aa1;b2,C{d}~E f:G-9 (x) \"Y\" @home #3 50%";
    const std::string digits = "0012345678901234567890123456789012345678901234567890123456789";
    for (const Case& c : std::vector<Case>{
             {"all text tables", mixed, {}, mixed},
             {"digits beyond one group", digits, {}, digits},
             {"bytes", escapedBytes, {"--esc", "--binary"}, bytes},
             {"six bytes", "\\xE1\\xE2\\xE3\\xE4\\xE5\\xE6", {"--esc", "--binary"}, "\xE1\xE2\xE3\xE4\xE5\xE6"},
             {"five bytes", "\\xE1\\xE2\\xE3\\xE4\\xE5", {"--esc", "--binary"}, "\xE1\xE2\xE3\xE4\xE5"},
             {"one byte inside text", "abc\\xE4xyz", {"--esc", "--binary"}, "abc\xE4xyz"},
         }) {
        EXPECT_EQ(TextOf(Read(c.data, c.options)), c.text) << c.name;
    }
}

TEST(PDF417BitStream, SegmentsKeepTheirCharacterSets) {
    const OVRef<DecoderResult> result = Read("abcdef", {"--eci=9", "--seg1=26,\xC3\xA9tude", "--seg2=3,xyz"});
    ASSERT_TRUE(result);
    ASSERT_EQ(result->eciSegments.size(), 3u);
    EXPECT_EQ(result->getText(), "abcdef\xC3\xA9tudexyz");
    EXPECT_EQ(result->eciSegments[1].eci, 26);
    EXPECT_EQ(result->eciSegments[1].start, 6);
    EXPECT_EQ(result->eciSegments[1].length, 6);
}

TEST(PDF417BitStream, MacroBlockOfAnEncoder) {
    for (const auto& [position, isLast] :
         std::vector<std::pair<const char*, bool>>{{"1,2,017053", false}, {"2,2,017053", true}}) {
        const OVRef<DecoderResult> result = Read("part", {std::string("--structapp=") + position});
        ASSERT_TRUE(result);
        EXPECT_EQ(result->getText(), "part");
        EXPECT_EQ(result->pdf417Metadata->segmentIndex, isLast ? 1 : 0);
        EXPECT_EQ(result->pdf417Metadata->segmentCount, 2);
        EXPECT_EQ(result->pdf417Metadata->fileId, "017053");
        EXPECT_EQ(result->pdf417Metadata->lastSegment, isLast);
    }
}

// Data codewords with the length before them and two check words behind them.
OVRef<DecoderResult> Decode(std::vector<int> data, bool micro = false) {
    CodewordVector codewords;
    const int length = static_cast<int>(data.size()) + (micro ? 0 : 1);
    if (!micro) codewords.emplace_back(length, 0);
    for (int value : data) codewords.emplace_back(value, 0);
    codewords.insert(codewords.end(), 2, {7, 0});
    return DecodePDF417BitStream(codewords, micro ? 2 : 0, length, micro, false);
}

TEST(PDF417BitStream, ModesEndAndFailWhereTheyShould) {
    struct Case {
        const char* name;
        std::vector<int> data;
        bool micro;
        std::string text;
    };
    const std::string nothing = "(nothing)";
    for (const Case& c : std::vector<Case>{
             {"no data", {}, false, nothing},
             {"digits", {902, 1, 624}, false, "524"},
             {"number without its leading 1", {902, 2, 624}, false, nothing},
             {"character set inside text", {927, 3, 810, 32, 927, 9, 714, 779, 900, 900, 900}, false, "abcxyz"},
             {"full groups only", {924, 1, 2, 3, 4, 5, 6, 7}, false, std::string("\0\x98\xEF\x3A\x39\xD9", 6)},
             {"three bytes, then text", {901, 65, 66, 67, 900, 1}, false, "ABCAB"},
             {"bytes without a latch", {65, 66}, true, "AB"},
             {"terminator out of place", {900, 1, 922, 5}, false, nothing},
             {"character set without its value", {900, 1, 900, 926, 3}, false, nothing},
             {"macro block cut short", {900, 1, 928, 111}, false, nothing},
             {"macro field cut short", {900, 1, 928, 111, 100, 1, 923, 1, 111}, false, nothing},
         }) {
        const OVRef<DecoderResult> result = Decode(c.data, c.micro);
        if (c.text[0] == '\0') {
            ASSERT_TRUE(result) << c.name;
            EXPECT_EQ(result->getText().size(), c.text.size()) << c.name;
        } else {
            EXPECT_EQ(TextOf(result), c.text) << c.name;
        }
    }
    const CodewordVector longerThanTheSymbol{{9, 0}, {900, 0}, {1, 0}, {2, 0}};
    EXPECT_FALSE(DecodePDF417BitStream(longerThanTheSymbol, 0, 0, false, false));
}

TEST(PDF417BitStream, MacroFieldsEndOnlyWithTheTerminator) {
    std::vector<int> data{900, 1, 928, 111, 101, 17, 53, 923, 1, 111, 102, 923, 0, 14, 15};
    for (bool isLast : {false, true}) {
        if (isLast) data.push_back(922);
        const OVRef<DecoderResult> result = Decode(data);
        ASSERT_TRUE(result);
        EXPECT_EQ(result->getText(), "AB");
        EXPECT_EQ(result->pdf417Metadata->segmentIndex, 1);
        EXPECT_EQ(result->pdf417Metadata->segmentCount, 2);
        EXPECT_EQ(result->pdf417Metadata->fileId, "017053");
        EXPECT_EQ(result->pdf417Metadata->optionalData, (std::vector<int>{0, 14, 15}));
        EXPECT_EQ(result->pdf417Metadata->lastSegment, isLast);
    }
}

CodewordVector ToCodewords(const std::vector<int>& values) {
    CodewordVector codewords;
    for (int value : values) codewords.emplace_back(value, 1);
    return codewords;
}

TEST(ErrorCorrection, MendsUpToItsCapacity) {
    const DrawnSymbol symbol = DrawSymbol({"55", "The quick brown fox jumps over the lazy dog", {"--secure=4"}});
    const CodewordVector clean = CodewordsOf(symbol).codewords;
    constexpr int kCheckWords = 32;
    std::mt19937 random(5);
    for (int round = 0; round < 300; ++round) {
        const int erased = static_cast<int>(random() % 12);
        const int errors = (kCheckWords - erased) / 2 + (round % 10 == 0 ? 3 : 0);
        std::vector<int> order(clean.size());
        for (size_t i = 0; i < order.size(); ++i) order[i] = static_cast<int>(i);
        std::shuffle(order.begin(), order.end(), random);
        CodewordVector damaged = clean;
        for (int i = 0; i < erased + errors; ++i) {
            int& value = damaged[order[i]].first;
            value = i < erased ? 0 : (value + 1 + static_cast<int>(random() % 928)) % 929;
        }
        const CodewordVector before = damaged;
        int corrected = 0;
        const bool isMended = ErrorCorrection(ModulusGF::PDF417_GF, CR_NONE)
                                  .decode(damaged, kCheckWords, {order.begin(), order.begin() + erased}, &corrected);
        EXPECT_EQ(isMended, round % 10 != 0);
        for (size_t i = 0; i < clean.size(); ++i) {
            ASSERT_EQ(damaged[i].first, (isMended ? clean : before)[i].first) << round;
        }
    }
}

TEST(ErrorCorrection, KnownWords) {
    CodewordVector received = ToCodewords({763, 2, 617, 283, 565, 697, 820, 608, 881, 178, 695, 718, 387, 385});
    const std::vector<int> expected{763, 56, 656, 283, 565, 697, 820, 179, 881, 802, 695, 718, 387, 385};
    int corrected = 0;
    ASSERT_TRUE(ErrorCorrection(ModulusGF::PDF417_GF, CR_NONE).decode(received, 8, {}, &corrected));
    EXPECT_EQ(corrected, 4);
    for (size_t i = 0; i < expected.size(); ++i) EXPECT_EQ(received[i].first, expected[i]);
    EXPECT_EQ(received[1].second, 0);
    EXPECT_EQ(received[0].second, 1);

    // Four errors use all eight check words: too many where some stay in reserve.
    CodewordVector again = ToCodewords({763, 2, 617, 283, 565, 697, 820, 608, 881, 178, 695, 718, 387, 385});
    EXPECT_FALSE(ErrorCorrection(ModulusGF::PDF417_GF, CR_MICRO_PDF417).decode(again, 8, {}, &corrected));
}

TEST(SymbolDecoding, WidthsGiveTheNearestSymbol) {
    EXPECT_EQ(LookupCodewordBySymbol(0x1025e).value, 768);
    EXPECT_EQ(LookupCodewordBySymbol(0x1025f).symbol, -1);
    std::mt19937 random(9);
    int closest = 0, cluster = 0, quality = 0;
    for (int round = 0; round < 200; ++round) {
        // A symbol at three pixels a module, its bars a pixel wider and its spaces a pixel thinner.
        int symbol = 0;
        while (LookupCodewordBySymbol(symbol).symbol < 0) symbol = 0x10000 | static_cast<int>(random() % 0x10000);
        std::vector<int> widths;
        for (int bit = 16; bit >= 0; --bit) {
            const bool isBar = symbol >> bit & 1;
            if (isBar == (widths.size() % 2 == 0)) widths.push_back(isBar ? 1 : -1);
            widths.back() += 3;
        }
        closest += DecodeSymbolValue(widths, &quality) == symbol;
        CodewordPair pair;
        DecodeCodewordFromWidths(pair, widths, &cluster, &quality, true);
        EXPECT_EQ(cluster % 3, 0);
    }
    EXPECT_EQ(closest, 200);
    EXPECT_EQ(ScoreSymbolFit({2, 1, 4, 11, 1, 1}, SampleModuleCounts({2, 1, 4, 11, 1, 1}, true, nullptr), 2), 0);
    EXPECT_TRUE(SampleModuleCounts({0, 0, 0, 0, 0, 0, 0, 0}, false, nullptr).empty());
}

TEST(BarcodeValue, RanksByVotes) {
    struct Case {
        std::vector<int> votes;
        std::vector<int> ranked;
    };
    for (const Case& c :
         std::vector<Case>{{{7, 7, 5}, {7}}, {{7, 7, 5, 5, 5}, {5, 7}}, {{7, 7, 5, 5}, {5, 7}}, {{7}, {7}}, {{}, {}}}) {
        BarcodeValue value;
        for (int vote : c.votes) value.AddVote(vote, 0x1025e, vote, 3);
        std::vector<BarcodeValue::Positions> positions;
        std::vector<int> ranked;
        for (const RankedValue& entry : value.RankedValues(&positions)) ranked.push_back(entry.value);
        EXPECT_EQ(ranked, c.ranked);
        ASSERT_EQ(positions.size(), ranked.size());
        for (size_t i = 0; i < ranked.size(); ++i) EXPECT_EQ(positions[i][0].first, ranked[i]);
    }
    BarcodeValue value;
    value.AddVote(12, 5, 0, 0);
    value.AddVote(12, 5, 0, 0);
    value.BoostVotes({{12, 1, 5}, {40, 1, 5}});
    EXPECT_EQ(value.votes.size(), 1u);
    EXPECT_EQ(value.votes[12].count, 22);
    value.TransferVotes(12, 40);
    EXPECT_EQ(value.RankedValues()[0].value, 40);
    EXPECT_EQ(value.VotePercent(40), 100);
}

}  // namespace
}  // namespace matrixcore::pdf417
