/*
 * Draws Aztec symbols and runes, cuts zones out of the pictures, turns them into binary images and
 * checks what reading gives. The tests send their zones through Read, which goes by way of
 * MultiFormatReader instead of calling the Aztec reader itself, and compare the result with what
 * was drawn. The quick tests look at result fields, runes, encodations and wrong zones, while the
 * slow one counts reads over random looks and prints rates and times. One generator is passed
 * along within a test, so the order of the draws decides which pictures it sees.
 */
#include "decode/readers/aztec_reader.h"

#include <gtest/gtest.h>

#include <chrono>
#include <climits>
#include <cstdio>
#include <string>

#include "decode/module_function_table.h"
#include "decode/readers/multi_format_reader.h"
#include "main/lvx_img_readbarcode/binarizer.h"
#include "main/lvx_main/entry/module_table_fill.h"
#include "settings/barcode_format.h"
#include "testing/aztec_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// Returns null when nothing was read. BF_AZTEC is the only format asked for, and the module
// samples are dropped.
OVRef<matrixcore::Result> Read(const QRZone& zone, const OVRef<OVMatrix>& binary) {
    // The table has to be filled before the reader is made; doing it on every call through
    // FillOnce lets each test run alone or in any order.
    LVXModuleLoader::Instance().FillOnce(FillModuleFunctionTable);
    DecodeHints hints;
    hints.formats = BF_AZTEC;
    OVRef<OVMatrix> moduleSamples;
    OVRef<matrixcore::Result> result;
    MultiFormatReader(zone.area.get(), nullptr, &hints).decode(result, binary, zone.grey, moduleSamples);
    return result;
}

// The binary images that a zone is tried with, in this order.
OVRef<OVMatrix> BinaryImage(const QRZone& zone, int attempt) {
    // Attempts 2, 3 and 4 take the powers 3, 2 and 4 from here. Attempt 5 would index past the
    // end, so kAttempts below can't grow without another entry.
    constexpr int kBlockPowers[] = {3, 2, 4};
    if (attempt == 0) return AdaptiveBinary(*zone.grey, 31, 10);
    // The window spans about seven modules, and the lowest bit makes it odd so that it has a
    // middle pixel: 4 pixels a module give 28, then 29.
    if (attempt == 1) return AdaptiveBinary(*zone.grey, int(zone.modulePixels * 7) | 1, 10);
    return matrixcore::HybridBinarizer(zone.grey, kBlockPowers[attempt - 2], true).getMatrix();
}

// The draws happen in a fixed order, so one added or moved here changes every later picture of the
// same generator.
Look RandomLook(double modulePixels, std::mt19937& random) {
    std::uniform_real_distribution<double> share(0, 1);
    Look look;
    look.modulePixels = modulePixels;
    look.degrees = 360 * share(random);
    look.perspective = 0.06 * share(random);
    look.lightFallOff = 0.4 * share(random);
    look.blurModules = 0.3 * share(random);
    look.noiseSigma = 6 * share(random);
    look.mirrored = random() % 4 == 0;
    return look;
}

// The codes run from 32 to 126, the printable ASCII characters with the space.
std::string RandomText(int length, std::mt19937& random) {
    std::string text;
    while (int(text.size()) < length) text += char(32 + random() % 95);
    return text;
}

// The generator starts from the same seed on each call and no corner error is asked for, so a
// failure here comes back with the same picture.
QRZone DrawZone(const SymbolRequest& request, const Look& look, bool compact) {
    std::mt19937 random(5);
    const DrawnSymbol symbol = DrawSymbol(request);
    // ASSERT_EQ can't be used in a function that returns a value, so a drawing error is recorded
    // and the work goes on.
    EXPECT_EQ(symbol.error, "") << request.data;
    return CutAztecZone(MakePicture(symbol, look, random), symbol.modules.cols, compact, Upright::kAsItLies, 0, random);
}

TEST(AztecReader, ResultOfASymbol) {
    // The full symbol is also the mirrored one, so one pass covers two differences at once.
    for (bool compact : {true, false}) {
        const QRZone zone =
            DrawZone({"92", "result", {compact ? "--vers=3" : "--vers=8"}}, {.mirrored = !compact}, compact);
        const OVRef<matrixcore::Result> result = Read(zone, BinaryImage(zone, 0));
        ASSERT_TRUE(result);
        EXPECT_EQ(result->text, "result");
        EXPECT_EQ(result->format, BF_AZTEC);
        EXPECT_EQ(result->moduleSize, 4);
        // A compact symbol is 11 modules wide plus 4 a layer, a full one of this size 15 plus 4 a
        // layer: 11 + 4 * 3 = 23 and 15 + 4 * 4 = 31. The layer number below is negative for the
        // compact kind.
        EXPECT_EQ(result->aztecDetails.rows, compact ? 23 : 31);
        EXPECT_EQ(result->aztecDetails.columns, compact ? 23 : 31);
        EXPECT_EQ(result->aztecDetails.layerNumber, compact ? -3 : 4);
        // That is 92 or 124 pixels, with 2 to spare on either side.
        EXPECT_NEAR(result->width, result->aztecDetails.columns * 4, 2);
        EXPECT_EQ(result->mirroredSymbol, !compact);
        EXPECT_GE(result->confidence, 90);
        EXPECT_TRUE(result->moduleMatrix);
        Corners found;
        for (int i = 0; i < 4; ++i) found[i] = {result->resultPoints[i]->getX(), result->resultPoints[i]->getY()};
        // The corners are compared with those of the zone as cut, in pixels, so an offset of half
        // a module (2 pixels) already fails.
        EXPECT_LT(LargestCornerDistance(zone.corners, found), 1.5);
    }
}

// The value also serves as the angle in degrees, so the four runes lie differently. The text is
// the plain number without leading zeros, and the raw bytes hold the value itself.
TEST(AztecReader, Runes) {
    for (int value : {0, 25, 170, 255}) {
        const std::string text = std::to_string(value);
        const QRZone zone = DrawZone({"128", text, {}}, {.degrees = double(value)}, true);
        const OVRef<matrixcore::Result> result = Read(zone, BinaryImage(zone, 0));
        ASSERT_TRUE(result) << value;
        EXPECT_EQ(result->text, text);
        // The size is asserted first because the next check indexes the byte.
        ASSERT_EQ(result->rawBytes->size(), 1u);
        EXPECT_EQ((*result->rawBytes)[0], value);
        EXPECT_EQ(result->aztecDetails.layerNumber, 0);
        // All integers: 9000 / 121 gives 74, so confidences from 66 to 82 pass.
        EXPECT_NEAR(result->confidence, 90 * 100 / 121, 8);  // both outlines, 10 and 11 modules wide
    }
}

TEST(AztecReader, EveryEncodation) {
    struct Case {
        const char* name;
        std::string data;
        std::vector<std::string> options;
        std::string text;
        int eci;
    };
    // Builds the escapes \x87, \x97 and so on to \xF7, over and over, while the loop after it
    // builds the bytes they stand for. Seventy are more than the 31 that the short form of Aztec's
    // binary shift can count.
    std::string bytes;
    for (int i = 0; i < 70; ++i) bytes += "\\x" + std::string(1, "89ABCDEF"[i % 8]) + "7";
    std::string read;
    for (int i = 0; i < 70; ++i) read += char(0x87 + 16 * (i % 8));
    // The expected GS1 text is split into several literals because a hex escape swallows all the
    // hex digits behind it: "\x1D10AB" in one piece would be a single character that is out of
    // range.
    for (const Case& c : std::vector<Case>{
             {"letters and digits", "UPPER lower 0123456789,.", {}, "UPPER lower 0123456789,.", -1},
             {"punctuation", "a. b, c: [d] {e} \"f\" ~^_`|@", {}, "a. b, c: [d] {e} \"f\" ~^_`|@", -1},
             {"control characters", "A\\r\\nB\\x01\\x1F", {"--esc"}, "A\r\nB\x01\x1F", -1},
             {"bytes", "few \\xE9\\xE8.", {"--esc", "--binary"}, "few \xE9\xE8.", -1},
             {"many bytes", bytes, {"--esc", "--binary"}, read, -1},
             {"UTF-8", "\xE6\xBC\xA2", {"--eci=26"}, "\xE6\xBC\xA2", 26},
             {"GS1",
              "[10]AB[21]12",
              {"--gs1"},
              "\x1D"
              "10AB\x1D"
              "2112",
              -1},
         }) {
        const QRZone zone = DrawZone({"92", c.data, c.options}, {}, true);
        const OVRef<matrixcore::Result> result = Read(zone, BinaryImage(zone, 0));
        ASSERT_TRUE(result) << c.name;
        EXPECT_EQ(result->text, c.text) << c.name;
        // An eci of -1 stands for a result without segments; the test for empty keeps the index
        // valid.
        EXPECT_EQ(result->eciSegments.empty() ? -1 : result->eciSegments[0].eci, c.eci) << c.name;
    }
}

// Wrong zones, records and sizes of all kinds, over pictures that hold parts of a code.
TEST(AztecReader, EndsOnAnyZone) {
    std::mt19937 random(TestSeed(4));
    // Gives 0 to end - 1, so end must be at least 1; the callers add 1 where a span could be 0.
    const auto below = [&random](int end) { return int(random() % unsigned(end)); };
    const cv::Mat pictures[] = {ToMat(*DrawZone({"92", "any zone", {"--vers=2"}}, {}, true).grey),
                                ToMat(*DrawZone({"92", "any zone", {"--vers=13"}}, {.degrees = 20}, false).grey)};
    for (int i = 0; i < 2000; ++i) {
        const cv::Mat& picture = pictures[i % 2];
        const int width = 1 + below(picture.cols), height = 1 + below(picture.rows);
        // The offset goes up to what the size leaves over, so the part stays inside the picture.
        // With the full width, below(1) gives 0.
        const cv::Rect part(below(picture.cols - width + 1), below(picture.rows - height + 1), width, height);
        QRZone zone;
        zone.grey = ToOVMatrix(picture(part).clone());
        zone.area = MakeOVRefOfObject<LVX_CodeArea>(width, height);
        // Half of the records carry the true size of 4 pixels, the others -1.
        zone.area->moduleSize = below(2) ? 4 : -1;
        // Either 10 to 29 pixels or 0 to 99; at 0 all four corners fall on one point.
        const int reach = below(2) ? 10 + below(20) : below(100);
        // The middle of the picture in coordinates of the part, up to 3 pixels off. It may lie
        // outside the part, since the part needn't hold the middle.
        const int x = picture.cols / 2 - part.x + below(7) - 3, y = picture.rows / 2 - part.y + below(7) - 3;
        zone.area->aztec.corners = {
            {{x - reach, y - reach}, {x + reach, y - reach}, {x + reach, y + reach}, {x - reach, y + reach}}};
        // In one of four zones a single corner is thrown far away, up to INT_MAX - 1, to provoke
        // overflow in the reader's arithmetic.
        if (below(4) == 0) zone.area->aztec.corners[below(4)].Set(below(INT_MAX), below(INT_MAX));
        zone.modulePixels = 4;
        const OVRef<matrixcore::Result> result = Read(zone, AdaptiveBinary(*zone.grey, 31, 10));
        // Finding nothing is fine, but a result must be right. Both pictures hold the same text,
        // so one comparison serves for either.
        if (result) {
            EXPECT_EQ(result->text, "any zone");
        }
    }
    // A null binary image must end in no result as well.
    EXPECT_FALSE(Read(DrawZone({"92", "no picture", {}}, {}, true), {}));
}

// Photographs of codes whose place is known about as well as localization tells it.
class SlowAztecReader : public ::testing::TestWithParam<double> {};

TEST_P(SlowAztecReader, PhotographedCodes) {
    const double modulePixels = GetParam();
    struct Case {
        const char *symbology, *version;
        bool compact;
        int textLength;
    };
    constexpr int kPictures = 100, kAttempts = 5;
    constexpr double kModulesOff = 0.3;
    std::mt19937 random(TestSeed(1));
    // A text length of 0 marks the rune, whose text is then a random number from 0 to 255 and
    // which gets no options.
    for (const Case& c : std::vector<Case>{{"128", "", true, 0},
                                           {"92", "1", true, 6},
                                           {"92", "4", true, 40},
                                           {"92", "5", false, 6},
                                           {"92", "9", false, 60},
                                           {"92", "16", false, 200},
                                           {"92", "36", false, 1200}}) {
        const bool isRune = c.textLength == 0;
        // Drops the versions with 200 and 1200 characters at 12 pixels a module, where the
        // pictures would be largest.
        if (modulePixels > 4 && c.textLength > 60) continue;
        for (Upright upright : {Upright::kAsItLies, Upright::kTurned, Upright::kRectified}) {
            int first = 0, any = 0, wrong = 0;
            double milliseconds = 0;  // of the first attempts
            for (int i = 0; i < kPictures; ++i) {
                const std::string text = isRune ? std::to_string(random() % 256) : RandomText(c.textLength, random);
                std::vector<std::string> options;
                if (!isRune) options = {std::string("--vers=") + c.version, "--binary"};
                const DrawnSymbol symbol = DrawSymbol({c.symbology, text, options});
                ASSERT_EQ(symbol.error, "") << c.version;
                const QRZone zone = CutAztecZone(MakePicture(symbol, RandomLook(modulePixels, random), random),
                                                 symbol.modules.cols, c.compact, upright, kModulesOff, random);
                for (int attempt = 0; attempt < kAttempts; ++attempt) {
                    const OVRef<OVMatrix> binary = BinaryImage(zone, attempt);
                    // The clock starts after the binary image is made, so the time is that of
                    // reading alone.
                    const auto start = std::chrono::steady_clock::now();
                    const OVRef<matrixcore::Result> result = Read(zone, binary);
                    const std::chrono::duration<double, std::milli> spent = std::chrono::steady_clock::now() - start;
                    // Failed first attempts count too, so every picture adds one time and the
                    // division by kPictures gives a true mean.
                    if (attempt == 0) milliseconds += spent.count();
                    if (!result) continue;
                    wrong += result->text != text;
                    first += attempt == 0;
                    // The first result ends the attempts even if its text is wrong. A wrong read
                    // is thus counted in any as well, and any tells the right reads only as long
                    // as wrong is 0.
                    any++;
                    break;
                }
            }
            char name[80];
            std::snprintf(name, sizeof name, "%s, %g pixels a module, %s",
                          isRune ? "rune" : ("version " + std::string(c.version)).c_str(), modulePixels,
                          upright == Upright::kAsItLies ? "as it lies"
                          : upright == Upright::kTurned ? "turned"
                                                        : "rectified");
            std::printf("%-44s first %3d, any %3d, wrong %d of %d, %.2f ms\n", name, first, any, wrong, kPictures,
                        milliseconds / kPictures);
            EXPECT_EQ(wrong, 0) << name;
            // Below 3 pixels a module no rate is asked for, only that nothing is misread; from 3
            // on, 98 of the 100 pictures must be read within the five attempts.
            EXPECT_GE(any, modulePixels < 3 ? 0 : 98) << name;
        }
    }
}

// One test a size, so that all cores help.
INSTANTIATE_TEST_SUITE_P(ModulePixels, SlowAztecReader, ::testing::Values(2.0, 3.0, 4.0, 12.0),
                         [](const auto& info) { return std::to_string(static_cast<int>(10 * info.param)) + "Tenths"; });

}  // namespace
}  // namespace orvane::lvx
