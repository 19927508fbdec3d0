#include "matrix/dotcode/dotcode_decoder.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "testing/module_matrix.h"

namespace orvane::lvx {
namespace {

using matrixcore::BitMatrix;
using testing::DrawSymbol;

// The encoder leaves a pixel between its dots.
OVRef<BitMatrix> DrawDots(const std::string& text, std::vector<std::string> options = {}) {
    testing::DrawnSymbol symbol = DrawSymbol({"115", text, std::move(options)});
    EXPECT_EQ(symbol.error, "");
    cv::Mat dots((symbol.modules.rows + 1) / 2, (symbol.modules.cols + 1) / 2, CV_8U);
    for (int y = 0; y < dots.rows; ++y) {
        for (int x = 0; x < dots.cols; ++x) dots.at<uint8_t>(y, x) = symbol.modules.at<uint8_t>(2 * y, 2 * x);
    }
    return testing::ToBitMatrix({dots, {}});
}

std::string Decode(const OVRef<BitMatrix>& dots, int mirrorMode = MM_BOTH) {
    DotCodeDecodeState state{.mirrorMode = mirrorMode};
    const auto result = DecodeDotCodeCodewords(state, dots);
    return result ? result->getText() : "nothing";
}

template <class GetBit>
OVRef<BitMatrix> Draw(uint64_t width, uint64_t height, const GetBit& getBit) {
    auto turned = MakeOVRefOfObject<BitMatrix>(width, height);
    for (uint64_t y = 0; y < height; ++y) {
        for (uint64_t x = 0; x < width; ++x) {
            if (getBit(x, y)) turned->set(x, static_cast<uint32_t>(y));
        }
    }
    return turned;
}

TEST(DotCodeDecoder, ReadsEveryEncodation) {
    struct Case {
        const char* name;
        std::string data, text;
        std::vector<std::string> options;
    };
    const std::string digits(300, '7');
    for (const Case& c : {
             Case{"digits", "1234567890", "1234567890", {}},
             Case{"capitals and small letters", "Lorem IPSUM 12", "Lorem IPSUM 12", {}},
             Case{"control characters", "A\\t\\rB\\x01\\x02", "A\t\rB\x01\x02", {"--esc"}},
             Case{
                 "bytes", "\\xE4\\xF6\\xFC\\xDF\\xE9\\xE8\\xEA", "\xE4\xF6\xFC\xDF\xE9\xE8\xEA", {"--esc", "--binary"}},
             Case{"digits between bytes",
                  "\\xE4\\xF6\\xFC4010\\xDF\\xE9",
                  "\xE4\xF6\xFC"
                  "4010\xDF\xE9",
                  {"--esc", "--binary"}},
             Case{"two bytes", "ab\\xE4\\xF6", "ab\xE4\xF6", {"--esc", "--binary"}},
             Case{"GS1",
                  "[17]260115[10]AB",
                  "17260115"
                  "10AB",
                  {"--gs1"}},
             Case{"macro 05",
                  "[)>\\R05\\GABC\\R\\E",
                  "[)>\x1E"
                  "05\x1D"
                  "ABC\x1E\x04",
                  {"--esc"}},
             Case{"several blocks", digits, digits, {}},
         }) {
        EXPECT_EQ(Decode(DrawDots(c.data, c.options)), c.text) << c.name;
    }
}

TEST(DotCodeDecoder, TakesTheSymbolAsItLies) {
    const OVRef<BitMatrix> dots = DrawDots("AS IT LIES");
    const uint64_t w = dots->width, h = dots->height;
    const OVRef<BitMatrix> turned[] = {
        dots,
        Draw(h, w, [&](uint64_t x, uint64_t y) { return dots->get(y, h - 1 - x); }),
        Draw(w, h, [&](uint64_t x, uint64_t y) { return dots->get(w - 1 - x, h - 1 - y); }),
        Draw(h, w, [&](uint64_t x, uint64_t y) { return dots->get(w - 1 - y, x); }),
    };
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(Decode(turned[i], MM_NORMAL), "AS IT LIES") << i << " quarter turns";
        const OVRef<BitMatrix>& t = turned[i];
        const auto mirrored =
            Draw(t->width, t->height, [&](uint64_t x, uint64_t y) { return t->get(t->width - 1 - x, y); });
        EXPECT_EQ(Decode(mirrored, MM_BOTH), "AS IT LIES") << i << " quarter turns, mirrored";
        EXPECT_EQ(Decode(mirrored, MM_NORMAL), "nothing") << i << " quarter turns, mirrored";
    }
}

TEST(DotCodeDecoder, CorrectsLostDots) {
    const OVRef<BitMatrix> dots = DrawDots("SOME DOTS OF THIS SYMBOL WERE LOST");
    int lost = 0;
    for (uint32_t y = 0; y < dots->height && lost < 8; y += 3) {
        for (uint32_t x = 0; x < dots->width && lost < 8; x += 7) {
            if (!dots->get(x, y)) continue;
            dots->flip(x, y);
            ++lost;
        }
    }
    EXPECT_EQ(Decode(dots), "SOME DOTS OF THIS SYMBOL WERE LOST");
}

// The check characters of a whole symbol would come as text.
TEST(DotCodeDecoder, RefusesEmptyPlacesBehindASymbol) {
    const OVRef<BitMatrix> dots = DrawDots("5819813827");
    const uint64_t w = dots->width;
    EXPECT_EQ(Decode(dots), "5819813827");
    EXPECT_EQ(Decode(Draw(w + 2, dots->height, [&](uint64_t x, uint64_t y) { return x < w && dots->get(x, y); })),
              "nothing");
}

TEST(DotCodeDecoder, RefusesWhatIsNoSymbol) {
    for (const auto& [width, height] : {std::pair{4, 30}, {5, 6}, {8, 8}, {7, 5}, {12, 9}, {200, 201}}) {
        EXPECT_EQ(Decode(Draw(width, height, [](uint64_t, uint64_t) { return false; })), "nothing") << width;
        EXPECT_EQ(Decode(Draw(width, height, [](uint64_t x, uint64_t y) { return (x + y) % 2 == 0; })), "nothing");
    }
    EXPECT_EQ(Decode({}), "nothing");
}

}  // namespace
}  // namespace orvane::lvx
