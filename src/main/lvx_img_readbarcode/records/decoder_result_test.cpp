/*
 * Checks bit reading across byte borders, the macro prefix, and the segment lengths. The BitSource
 * cases run several reads on one source, so a read that moved the position wrongly would spoil the
 * ones after it.
 */
#include "main/lvx_img_readbarcode/records/decoder_result.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace matrixcore {
namespace {

using orvane::MakeOVRefOfObject;

BitSource Source(std::initializer_list<unsigned char> bytes, int bitOffset) {
    auto array = MakeOVRefOfObject<OVArray<unsigned char>>(bytes.size());
    std::copy(bytes.begin(), bytes.end(), array->data());
    return BitSource(array, bitOffset);
}

TEST(BitSource, ReadsAcrossBytesAndStopsAtTheEnd) {
    struct Read {
        int bits;
        bool answered;
        uint32_t value;
    };
    struct Case {
        const char* name;
        int bitOffset;
        std::vector<Read> reads;
    };
    // In the second case, reading starts at bit 6 of 32 and takes 3 + 16 bits, which leaves 7. The
    // request for 8 is therefore refused, and the 7 after it must still succeed.
    for (const Case& c : {
             Case{"whole word", 0, {{32, true, 0xA5C3F00F}, {1, false, 0}}},
             Case{"border inside a read", 6, {{3, true, 0b011}, {16, true, 0x87E0}, {8, false, 0}, {7, true, 0x0F}}},
             Case{"inside one byte", 1, {{2, true, 0b01}, {2, true, 0b00}, {3, true, 0b101}}},
             Case{"impossible counts", 0, {{0, false, 0}, {33, false, 0}, {8, true, 0xA5}}},
         }) {
        BitSource source = Source({0xA5, 0xC3, 0xF0, 0x0F}, c.bitOffset);
        for (const Read& read : c.reads) {
            // A marker that no successful read here returns; finding it again proves that a
            // refused read left the output alone.
            uint32_t value = 0xDEAD;
            EXPECT_EQ(source.readBits(read.bits, &value), read.answered) << c.name;
            EXPECT_EQ(value, read.answered ? read.value : 0xDEAD) << c.name;
        }
    }
}

TEST(DecoderResult, MacroPrefixNamesFileAndSegment) {
    DecoderResult result(nullptr, "AB");
    result.pdf417Metadata = MakeOVRefOfObject<pdf417::PDF417ResultMetadata>();
    result.pdf417Metadata->segmentIndex = 2;
    // An empty file id gives no prefix at all. Otherwise the segment index 2 appears twice.
    for (const auto& [fileId, expected] : {std::pair{"", "AB"}, {"000", "{000_2_2}AB"}}) {
        result.pdf417Metadata->fileId = fileId;
        const auto bytes = result.GetTextWithMacroPrefix();
        EXPECT_EQ(std::string(bytes->data(), bytes->data() + bytes->size()), expected);
    }
}

TEST(ECISegments, EachEndsWhereTheNextBegins) {
    // The text has 12 bytes, so starts 0 and 5 give lengths 5 - 0 and 12 - 5.
    std::vector<ECISegment> segments = {{3, 0, 0}, {26, 5, 0}};
    ComputeSegmentLengths(segments, "twelve bytes");
    EXPECT_EQ(segments[0].length, 5);
    EXPECT_EQ(segments[1].length, 7);
}

}  // namespace
}  // namespace matrixcore
