/*
 * Draws PDF417 symbols, renders them with a chosen module size, tilt, blur and noise, and checks
 * what PDF417Reader makes of the pictures. The tests go through Read, which binarises the picture,
 * builds the zone from the known corners and calls the reader directly, and through TextOf, which
 * turns the outcome into a string to compare. The quick tests look at text, corners, width and
 * side flags, while the slow one counts how many random texts are read at several module sizes.
 */
#include "decode/readers/pdf417_reader.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "settings/barcode_format.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// The whole picture, with the zone where the symbol is.
OVRef<matrixcore::Result> Read(const SymbolPicture& picture, double cutFromRight = 0) {
    cv::Mat image = picture.image;
    // With 0.2 the left 80 % of the columns stay. A cut made with a Rect is a view that keeps the
    // wide rows of the full picture, so clone gives it rows of its own width.
    if (cutFromRight > 0) image = image(cv::Rect(0, 0, int(image.cols * (1 - cutFromRight)), image.rows)).clone();
    const OVRef<OVMatrix> grey = ToOVMatrix(image);
    // The "| 1" makes the size odd: 3 pixels a module give 36 and then 37.
    const OVRef<OVMatrix> binary = AdaptiveBinary(*grey, int(picture.modulePixels * 12) | 1, 10);
    const OVMatrix before(*binary);
    auto area = MakeOVRefOfObject<LVX_CodeArea>(image.cols, image.rows);
    OVQuadPoints vertices;
    for (int i = 0; i < 4; ++i) {
        // Corners that were cut away move to the last column: with 400 columns left, a corner at x
        // = 480 ends up at 399.
        vertices[i] = {std::min(int(picture.corners[i].x), image.cols - 1), int(picture.corners[i].y)};
    }
    area->SetVerticesToClockWise(vertices);
    area->SetVertices(OVQuadPoints(area->GetVertices()));
    area->angle = 0;
    DecodeHints hints;
    hints.formats = BF_PDF417;
    PDF417Reader reader;
    // The reader keeps plain pointers, so area and hints have to live until decode has returned.
    reader.codeArea = area.get();
    reader.hints = &hints;
    OVRef<matrixcore::Result> result;
    OVRef<OVMatrix> samples;
    reader.decode(result, binary, grey, samples);
    for (int y = 0; y < before.GetRows(); ++y) {
        EXPECT_TRUE(std::equal(before.ptr(y), before.ptr(y) + before.GetCols(), binary->ptr(y)));  // shared with others
    }
    return result;
}

std::string TextOf(const OVRef<matrixcore::Result>& result) {
    // Null is tested first because the other two cases dereference the result.
    return !result ? "nothing" : result->isDecodeInfoOnly() ? "not decoded" : result->text;
}

TEST(PDF417Reader, ReadsEverySize) {
    std::mt19937 random(TestSeed(4));
    struct Case {
        const char* name;
        std::vector<std::string> options;
        Look look;
    };
    // 29 columns by 32 rows make 928 codewords, the limit of the symbology.
    for (const Case& c : std::vector<Case>{
             {"one column", {"--cols=1", "--secure=1"}, {}},
             {"five columns", {"--cols=5", "--secure=2"}, {}},
             {"thirty columns", {"--cols=30", "--secure=8"}, {.modulePixels = 2}},
             {"as many codewords as there can be", {"--cols=29", "--rows=32"}, {.modulePixels = 2}},
             {"small modules", {"--cols=4"}, {.modulePixels = 2}},
             {"large modules", {"--cols=4"}, {.modulePixels = 9}},
             {"upside down", {"--cols=4"}, {.degrees = 180}},
             {"leaning", {"--cols=4"}, {.degrees = 4}},
             {"leaning upside down", {"--cols=4"}, {.degrees = 176}},
             {"blurred and noisy", {"--cols=4"}, {.modulePixels = 3, .blurModules = 0.3, .noiseSigma = 6}},
         }) {
        const std::string text = "Some text, 0123456789 and more";
        std::vector<std::string> options = c.options;
        const DrawnSymbol symbol = DrawSymbol({"55", text, options});
        ASSERT_EQ(symbol.error, "") << c.name;
        const SymbolPicture picture = MakePicture(symbol, c.look, random);
        const OVRef<matrixcore::Result> result = Read(picture);
        EXPECT_EQ(TextOf(result), text) << c.name;
        // Without a result there are no points or matrix to look at below.
        if (TextOf(result) != text) continue;
        Corners found;
        for (int i = 0; i < 4; ++i) found[i] = {result->resultPoints[i]->getX(), result->resultPoints[i]->getY()};
        // The tolerance grows with the picture: 4 pixels at 2 pixels a module, 18 at 9.
        EXPECT_LT(LargestCornerDistance(picture.corners, found), 2 * picture.modulePixels) << c.name;
        EXPECT_EQ(int(result->moduleMatrix->width), symbol.modules.cols) << c.name;
    }
}

TEST(PDF417Reader, ReadsWithOneSideCutOff) {
    std::mt19937 random(TestSeed(4));
    const DrawnSymbol symbol = DrawSymbol({"55", "only the left side", {"--cols=4", "--secure=5"}});
    const OVRef<matrixcore::Result> result = Read(MakePicture(symbol, {}, random), 0.2);
    ASSERT_EQ(TextOf(result), "only the left side");
    // Just the right side was cut away, so the first flag is set and the second isn't.
    EXPECT_EQ(result->pdf417Details.areaFlag1, 1);
    EXPECT_EQ(result->pdf417Details.areaFlag2, 0);
}

TEST(SlowPDF417Reader, Rates) {
    const uint32_t seed = TestSeed(17);
    std::mt19937 random(seed);
    for (const double pixels : {2.0, 3.0, 5.0}) {
        int right = 0, wrong = 0;
        constexpr int kCount = 100;
        for (int i = 0; i < kCount; ++i) {
            std::string text;
            // Texts have 5 to 64 characters out of printable ASCII, from 32 to 126.
            for (int n = 5 + int(random() % 60); n > 0; --n) text += char(32 + random() % 95);
            const std::string columns = "--cols=" + std::to_string(1 + random() % 10);
            const DrawnSymbol symbol = DrawSymbol({"55", text, {columns, "--binary"}});
            // A symbol that can't be drawn still counts among the kCount, so it lowers the rate
            // that is checked below.
            if (!symbol.error.empty()) continue;
            const Look look{.modulePixels = pixels,
                            .degrees = double(random() % 3) - 1,
                            .blurModules = 0.3,
                            .lightFallOff = 0.4,
                            .noiseSigma = 6};
            const std::string read = TextOf(Read(MakePicture(symbol, look, random)));
            right += read == text;
            // Finding nothing is a miss, not an error; wrong counts texts that were reported but
            // differ.
            wrong += read != text && read != "nothing" && read != "not decoded";
        }
        std::printf("%.0f pixels a module: %d of %d read, %d wrong\n", pixels, right, kCount, wrong);
        EXPECT_EQ(wrong, 0) << pixels;
        EXPECT_GE(right, pixels >= 3 ? 98 : 90) << pixels;
    }
}

}  // namespace
}  // namespace orvane::lvx
