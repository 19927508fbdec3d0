/*
 * Feeds codewords straight to DecodedBitStreamParser, so that code sets, character sets, numbers
 * and carrier fields are tested without error correction, and sends whole matrices through
 * DecodeMaxiCode to see them refused. Decode wraps a few codewords in a full message of mode 4 and
 * takes the wrapping off the text again.
 */
#include "matrix/maxicode/maxicode_decoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

namespace matrixcore::maxicode {
namespace {

constexpr unsigned char kPad = 33;

struct Decoded {
    std::string text;
    std::vector<std::vector<int>> segments;
    bool operator==(const Decoded&) const = default;
};

// The codewords begin the message of mode 4, or end it.
Decoded Decode(const std::vector<unsigned char>& message, bool atEnd = false) {
    // 10 + 84 codewords, as they are in mode 4 without checks. 33 is a pad in sets A and B only,
    // so a case that ended in another set would get extra characters.
    std::vector<unsigned char> codewords(94, kPad);
    codewords[0] = 4;
    codewords[1] = codewords[2] = 49;  // a one, so that no pad stands first
    std::copy(message.begin(), message.end(), atEnd ? codewords.end() - message.size() : codewords.begin() + 3);
    const OVRef<DecoderResult> result = DecodedBitStreamParser::decode(codewords, 4);
    if (!result) return {"nothing", {}};
    // Drops the two ones from the text. Segment starts still count them, so the first one possible
    // is 2.
    Decoded decoded{result->getText().substr(2), {}};
    for (const ECISegment& s : result->eciSegments) decoded.segments.push_back({s.eci, s.start, s.length});
    return decoded;
}

TEST(MaxiCodeText, FollowsShiftsAndLatches) {
    struct Case {
        const char* name;
        std::vector<unsigned char> codewords;
        std::string text;
    };
    for (const Case& c : {
             Case{"shift to set B for one character", {1, 59, 1, 1}, "AaA"},
             Case{"latch to set B, two and three characters back", {63, 1, 56, 1, 2, 1, 57, 1, 2, 3, 1}, "aABaABCa"},
             Case{"lock in a shift to set C",
                  {60, 60, 1, 1, 58, 1},
                  "\xC1\xC1"
                  "A"},
             Case{"number", {31, 0, 0, 0, 1, 2, 1}, "000000066A"},
             Case{"number of ten digits", {31, 63, 63, 63, 63, 63, 1}, "A"},
             Case{"pad in between", {1, kPad, 2}, "AB"},
         }) {
        EXPECT_EQ(Decode(c.codewords).text, c.text) << c.name;
    }
}

TEST(MaxiCodeText, MarksCharacterSets) {
    EXPECT_EQ(Decode({27, 3, 1, 2, 27, 26, 3}), (Decoded{"ABC", {{3, 2, 2}, {26, 4, 1}}}));
    // The more codewords follow, the fewer bits the first one keeps, and its 1 is worth 64, 4096
    // or 262144.
    EXPECT_EQ(Decode({27, 32 + 1, 5, 1}), (Decoded{"A", {{64 + 5, 2, 1}}}));
    EXPECT_EQ(Decode({27, 48 + 1, 0, 5, 1}), (Decoded{"A", {{4096 + 5, 2, 1}}}));
    EXPECT_EQ(Decode({27, 56 + 1, 0, 0, 5, 1}), (Decoded{"A", {{262144 + 5, 2, 1}}}));
}

TEST(MaxiCodeText, RefusesWhatTheEndCutsOff) {
    for (const std::vector<unsigned char>& end :
         {std::vector<unsigned char>{31}, {31, 1, 1, 1, 1}, {27}, {27, 56}, {27, 32}}) {
        EXPECT_EQ(Decode(end, true).text, "nothing") << end.size() << " codewords from " << int(end[0]);
    }
    // Five codewords that end exactly with the message are enough.
    EXPECT_EQ(Decode({31, 0, 0, 0, 0, 7}, true).text, "000000007");
}

TEST(MaxiCodeText, PutsCarrierFieldsBehindAHeaderWithoutItsYear) {
    std::vector<unsigned char> codewords(94, kPad);
    // Zeros give a postcode of length 0 and 000 for the other two fields.
    std::fill_n(codewords.begin(), 10, 0);
    const std::vector<unsigned char> header{59, 42, 41, 59, 40, 30, 48, 49, 29};  // "[" and ">" lie in set B
    std::copy(header.begin(), header.end(), codewords.begin() + 10);
    const OVRef<DecoderResult> result = DecodedBitStreamParser::decode(codewords, 2);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->getText(),
              "[)>\x1E"
              "01\x1D"
              "\x1D"
              "000\x1D"
              "000\x1D");
}

TEST(MaxiCodeDecoder, RefusesOtherSizesAndEmptyMatrices) {
    // The last matrix has the right size. All zeros are a valid Reed-Solomon word, so it is
    // refused for its mode, 0.
    for (const auto& [columns, rows] : {std::pair{31, 33}, {30, 32}, {30, 33}}) {
        OVRef<DecoderResult> result;
        DecodeMaxiCode(result, orvane::MakeOVRefOfObject<BitMatrix>(columns, rows));
        EXPECT_FALSE(result) << columns << " x " << rows;
    }
}

}  // namespace
}  // namespace matrixcore::maxicode
