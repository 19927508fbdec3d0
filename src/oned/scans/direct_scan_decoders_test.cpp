#include "oned/scans/direct_scan_decoders.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>

#include "oned/oned_decoder.h"
#include "testing/linear_codes.h"

namespace orvane::lvx {
namespace {

struct Lines {
    Lines(const testing::LinearCode& code, double modulePixels, bool reversed, std::mt19937& random) {
        const testing::DrawnSymbol symbol = testing::DrawSymbol(code.request);
        for (int i = 0; i < 3; ++i) {
            widths.push_back(testing::MeasureWidths(symbol, modulePixels, 0, random));
            if (reversed) std::reverse(widths.back().begin(), widths.back().end());
            const int length = std::accumulate(widths.back().begin(), widths.back().end(), 0);
            ends.push_back({OVPoint_<int>(50, 20 * i), OVPoint_<int>(50 + length - 1, 20 * i)});
        }
    }
    std::vector<std::vector<int>> widths;
    ScanLineEnds ends;
};

OVRef<matrixcore::Result> Decode(const Lines& lines, uint64_t formats, bool isStopped = false) {
    DecodeHints hints;
    hints.formats = formats;
    hints.skip = isStopped;
    LVXOnedDecoder decoder;
    decoder.mHints = &hints;
    return DecodeOnedScanLinesAllFormats(decoder, lines.widths, lines.ends, formats);
}

TEST(DirectScanDecoders, LinesGiveTheirText) {
    constexpr uint64_t kAll = BF_ONED | BF_TELEPEN | BF_MATRIX_25;
    std::mt19937 random(testing::TestSeed(1));
    int total = 0, read = 0, readAmongAll = 0;
    for (const testing::LinearCode& code : testing::PlainLinearCodes()) {
        for (double modulePixels : {2.0, 2.6, 4.0, 6.5}) {
            for (bool reversed : {false, true}) {
                const Lines lines(code, modulePixels, reversed, random);
                const auto result = Decode(lines, code.format);
                ++total;
                if (result && result->text == code.text && result->format == code.format) ++read;
                if (result) {
                    EXPECT_EQ(result->mirrored, reversed) << code.name;
                }
                const auto found = Decode(lines, kAll);
                if (found && found->text == code.text && found->format == code.format) ++readAmongAll;
            }
        }
    }
    EXPECT_GE(read, 0.99 * total) << read << " of " << total;
    EXPECT_GE(readAmongAll, 0.95 * total) << readAmongAll << " of " << total;
}

TEST(DirectScanDecoders, UpcACodesGetTheNameThatIsWanted) {
    std::mt19937 random(1);
    struct Case {
        const char* name;
        uint64_t printed, wanted;
        uint64_t format;  // 0 = nothing
        const char* text;
    };
    for (const Case& c : std::vector<Case>{
             {"UPC-A alone", BF_UPC_A, BF_UPC_A, BF_UPC_A, "725272702703"},
             {"UPC-A among others", BF_UPC_A, BF_UPC_A | BF_EAN_13, BF_UPC_A, "725272702703"},
             {"UPC-A not wanted", BF_UPC_A, BF_EAN_13, BF_EAN_13, "0725272702703"},
             {"EAN-13 not wanted", BF_EAN_13, BF_UPC_A, 0, ""},
             {"EAN-13 among others", BF_EAN_13, BF_UPC_A | BF_EAN_13, BF_EAN_13, "5901234123457"},
         }) {
        const auto result = Decode(Lines(testing::GetLinearCode(c.printed), 3, false, random), c.wanted);
        ASSERT_EQ(bool(result), c.format != 0) << c.name;
        if (!result) continue;
        EXPECT_EQ(result->format, c.format) << c.name;
        EXPECT_EQ(result->text, c.text) << c.name;
        EXPECT_EQ(result->rawBytes->size(), static_cast<std::ptrdiff_t>(result->text.size())) << c.name;
    }
}

TEST(DirectScanDecoders, NothingIsTriedWithoutLinesOrAfterAStop) {
    std::mt19937 random(1);
    const testing::LinearCode& code = testing::PlainLinearCodes().front();
    const Lines lines(code, 3, false, random);
    EXPECT_TRUE(Decode(lines, code.format));
    EXPECT_FALSE(Decode(lines, code.format, true));
    LVXOnedDecoder decoder;
    EXPECT_FALSE(DecodeOnedScanLinesOneFormat(decoder, {}, {}, code.format, false, nullptr));
}

}  // namespace
}  // namespace orvane::lvx
