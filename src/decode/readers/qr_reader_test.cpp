/*
 * Checks the reading of QR and Micro QR codes on drawn symbols that are rendered as pictures and
 * cut into zones. Read runs a MultiFormatReader over a given binary image; ReadDrawn puts drawing,
 * cutting and a check of the corners around it. The slow tests make random pictures at several
 * module sizes, let ReadZone try the images of BinaryImage in order until one gives a result, and
 * hold the sums in Tally against limits. Pictures and zones draw from one generator in turn, so an
 * extra draw changes the ones after it.
 */
#include "decode/readers/qr_reader.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <string>

#include "decode/readers/multi_format_reader.h"
#include "main/lvx_img_readbarcode/binarizer.h"
#include "settings/barcode_format.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

OVRef<matrixcore::Result> Read(const QRZone& zone, const OVRef<OVMatrix>& binary, uint64_t formats, bool skip = false) {
    DecodeHints hints;
    hints.formats = formats;
    hints.skip = skip;
    OVRef<OVMatrix> moduleSamples;
    OVRef<matrixcore::Result> result;
    // The reader is a temporary that gets a plain pointer to hints, so hints has to be declared
    // outside this statement. The second argument, null here, isn't needed for these formats.
    MultiFormatReader(zone.area.get(), nullptr, &hints).decode(result, binary, zone.grey, moduleSamples);
    return result;
}

OVRef<matrixcore::Result> ReadDrawn(const SymbolRequest& request, const Look& look, uint64_t formats) {
    // The fixed seed gives each call the same random numbers, whatever ran before.
    std::mt19937 random(9);
    const DrawnSymbol symbol = DrawSymbol(request);
    const QRZone zone = CutZone(MakePicture(symbol, look, random), symbol.modules.cols, Upright::kAsItLies, {}, random);
    const OVRef<matrixcore::Result> result = Read(zone, AdaptiveBinary(*zone.grey, 31, 10), formats);
    // A missing result is no failure here; the callers decide whether they expected one.
    if (result) {
        Corners found;
        for (int i = 0; i < 4; i++) found[i] = {result->resultPoints[i]->getX(), result->resultPoints[i]->getY()};
        // Two pixels are half a module in the default look, where a module measures 4 pixels.
        EXPECT_LT(LargestCornerDistance(zone.corners, found), 2) << request.data;
    }
    return result;
}

TEST(QRReader, ResultOfAnAppendedSymbol) {
    const OVRef<matrixcore::Result> result = ReadDrawn(
        {"58", "third of five", {"--structapp=3,5,77", "--vers=3", "--secure=3", "--mask=5"}}, {}, BF_QR_CODE);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->text, "third of five");
    EXPECT_EQ(result->format, BF_QR_CODE);
    EXPECT_EQ(result->moduleSize, 4);
    // Version 3 has 17 + 4 * 3 = 29 modules a side, which makes 116 pixels.
    EXPECT_NEAR(result->width, 29 * 4, 2);
    EXPECT_EQ(result->confidence, 92);  // the most that level Q gives
    EXPECT_TRUE(result->moduleMatrix);
    const CQRCodeDetails& details = result->qrDetails;
    EXPECT_EQ(details.columns, 29);
    EXPECT_EQ(details.version, 3);
    EXPECT_EQ(details.errorCorrectionLevel, ECL_Q);
    EXPECT_EQ(details.model, 2);
    EXPECT_EQ(details.mode, 3);
    // The option counts symbols from one and page counts from zero, so the third is page 2.
    EXPECT_EQ(details.page, 2);
    EXPECT_EQ(details.totalPage, 5);
    EXPECT_EQ(details.parityData, 77);
    EXPECT_EQ(details.extraValue, 5);
    // These are all 70 codewords of a version 3 symbol, data and check codewords together, not the
    // 13 characters of the text.
    EXPECT_EQ(details.bytesLength, 70);
}

TEST(QRReader, MirroredPictures) {
    Look mirrored;
    mirrored.mirrored = true;
    const OVRef<matrixcore::Result> result = ReadDrawn({"58", "mirrored", {"--vers=2"}}, mirrored, BF_QR_CODE);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->text, "mirrored");
    EXPECT_TRUE(result->mirroredSymbol);
    // A symbol that belongs to no series has page -1.
    EXPECT_EQ(result->qrDetails.page, -1);
}

TEST(QRReader, MicroSymbolsComeAfterQRCodes) {
    for (const char* version : {"1", "2", "3", "4"}) {
        const OVRef<matrixcore::Result> result =
            ReadDrawn({"97", "12345", {std::string("--vers=") + version}}, {}, BF_QR_CODE | BF_MICRO_QR);
        ASSERT_TRUE(result) << version;
        EXPECT_EQ(result->text, "12345");
        EXPECT_EQ(result->format, BF_MICRO_QR);
        EXPECT_GE(result->confidence, 80);
    }
}

TEST(QRReader, NothingToRead) {
    std::mt19937 random(9);
    const DrawnSymbol symbol = DrawSymbol({"58", "stopped", {}});
    const QRZone zone = CutZone(MakePicture(symbol, {}, random), symbol.modules.cols, Upright::kAsItLies, {}, random);
    const OVRef<OVMatrix> binary = AdaptiveBinary(*zone.grey, 31, 10);
    // This read has to succeed: it shows that the zone is readable, so the failures below come
    // from what each of them changes.
    EXPECT_TRUE(Read(zone, binary, BF_QR_CODE));
    EXPECT_FALSE(Read(zone, binary, BF_QR_CODE, true)) << "another unit was faster";
    EXPECT_FALSE(Read(zone, binary, BF_CODE_128));
    EXPECT_FALSE(Read(zone, {}, BF_QR_CODE | BF_MICRO_QR));
    const auto blank = MakeOVRefOfObject<OVMatrix>(zone.grey->GetRows(), zone.grey->GetCols(), OVMatrix::k8U);
    QRZone paper = zone;
    paper.grey = blank;
    EXPECT_FALSE(Read(paper, blank, BF_QR_CODE | BF_MICRO_QR));
}

// Wrong zones, records and sizes of all kinds, over pictures that hold parts of a code.
TEST(QRReader, EndsOnAnyZone) {
    std::mt19937 random(TestSeed(4));
    const DrawnSymbol symbol = DrawSymbol({"58", "any zone", {"--vers=7"}});
    // Version 7 has 17 + 4 * 7 = 45 modules a side.
    const QRZone whole = CutZone(MakePicture(symbol, {}, random), 45, Upright::kAsItLies, {}, random);
    const cv::Mat picture = ToMat(*whole.grey);
    // Zero, negative, tiny, huge, infinite and NaN values stand in for centres and module sizes
    // that a faulty record might hold.
    const float oddNumbers[] = {0, -1, 0.01f, 1, 3, 4, 1e9f, -1e9f, INFINITY, NAN};
    // end has to be at least 1, since a remainder by zero is undefined.
    const auto below = [&random](int end) { return int(random() % unsigned(end)); };
    // One number in four is an odd one; the others are whole numbers from 0 to end - 1.
    const auto anyNumber = [&](int end) { return below(4) == 0 ? oddNumbers[below(10)] : float(below(end)); };
    for (int i = 0; i < 3000; i++) {
        const int width = 1 + below(picture.cols), height = 1 + below(picture.rows);
        // The + 1 keeps the divisor above zero: a part as wide as the picture gives below(1),
        // which is 0, so it starts at the left edge.
        const cv::Rect part(below(picture.cols - width + 1), below(picture.rows - height + 1), width, height);
        QRZone zone;
        zone.grey = ToOVMatrix(picture(part).clone());
        zone.area = MakeOVRefOfObject<LVX_CodeArea>(width, height);
        OVQuadPoints vertices;
        // Vertices lie between 10 pixels before the picture and 9 beyond its size, in no
        // particular order, so sides may cross.
        for (OVPoint_<int>& vertex : vertices) vertex = {below(width + 20) - 10, below(height + 20) - 10};
        // Half of the zones span nearly the whole part instead. For a width or height of 1 the far
        // corner comes to -1.
        if (below(2)) vertices = {{{0, 0}, {width - 2, 0}, {width - 2, height - 2}, {0, height - 2}}};
        zone.area->SetVertices(vertices);
        for (FinderPatternRecord& record : zone.area->finderPatterns) {
            record.centreX = anyNumber(width);
            record.centreY = anyNumber(height);
            record.moduleSize = anyNumber(12);
            record.score = below(101);
            record.reliability = uint8_t(below(101));
        }
        const OVRef<matrixcore::Result> result =
            Read(zone, AdaptiveBinary(*zone.grey, 31, 10), BF_QR_CODE | BF_MICRO_QR);
        // Finding nothing is fine, but a QR code that is reported must have the right text. The
        // text of Micro QR results isn't compared.
        if (result && result->format == BF_QR_CODE) {
            EXPECT_EQ(result->text, "any zone");
        }
    }
}

// The binary images that a zone is tried with, in this order.
OVRef<OVMatrix> BinaryImage(const QRZone& zone, int attempt) {
    constexpr int kBlockPowers[] = {3, 2, 4};
    if (attempt == 0) return AdaptiveBinary(*zone.grey, 31, 10);
    // At 4 pixels a module the size is 28 and then 29, as "| 1" makes it odd.
    if (attempt == 1) return AdaptiveBinary(*zone.grey, int(zone.modulePixels * 7) | 1, 10);
    // Attempts 2 to 4 use the three block powers, so attempt must stay below 5, the kAttempts of
    // ReadZone. Another power needs a change in both places.
    return matrixcore::HybridBinarizer(zone.grey, kBlockPowers[attempt - 2], true).getMatrix();
}

// Sums over the zones of one case. A result counts in any, and in first if the first attempt gave
// it, even when its text is wrong.
struct Tally {
    int symbols = 0, first = 0, any = 0, wrong = 0;
    double milliseconds = 0;  // of the first attempts
};

void ReadZone(const QRZone& zone, const std::string& text, uint64_t format, Tally& tally) {
    constexpr int kAttempts = 5;
    tally.symbols++;
    for (int attempt = 0; attempt < kAttempts; attempt++) {
        const OVRef<OVMatrix> binary = BinaryImage(zone, attempt);
        // The clock starts after the binary image is made, so the time is that of reading alone.
        const auto start = std::chrono::steady_clock::now();
        const OVRef<matrixcore::Result> result = Read(zone, binary, format);
        const std::chrono::duration<double, std::milli> spent = std::chrono::steady_clock::now() - start;
        if (attempt == 0) tally.milliseconds += spent.count();
        if (!result) continue;
        tally.wrong += result->text != text;
        tally.first += attempt == 0;
        tally.any++;
        // The first result ends the attempts, even a wrong one, so a zone adds at most one to any
        // and to wrong.
        return;
    }
}

Look RandomLook(double modulePixels, double perspective, std::mt19937& random) {
    // Every property gets a share of its own, so strong blur may meet weak noise. The order of the
    // draws is part of what a seed reproduces.
    std::uniform_real_distribution<double> share(0, 1);
    Look look;
    look.modulePixels = modulePixels;
    look.degrees = 360 * share(random);
    look.perspective = perspective * share(random);
    look.lightFallOff = 0.4 * share(random);
    look.blurModules = 0.3 * share(random);
    look.noiseSigma = 6 * share(random);
    return look;
}

// Photographs of codes whose place is known about as well as localization tells it.
class SlowQRReader : public ::testing::TestWithParam<double> {};

TEST_P(SlowQRReader, PhotographedCodes) {
    const double modulePixels = GetParam();
    struct Case {
        const char *symbology, *version;
        double leastShare;  // to be read from 3 pixels a module on
        int mostWrong;
    };
    constexpr int kPictures = 100;
    constexpr ZoneErrors kErrors = {0.3, 0.4, 0.08};
    std::mt19937 random(TestSeed(1));
    // A Micro QR code has no pattern at its last corner. M1 has hardly any check codewords.
    for (const Case& c : std::vector<Case>{{"58", "1", 0.99, 0},
                                           {"58", "2", 0.99, 0},
                                           {"58", "7", 0.99, 0},
                                           {"58", "25", 0.99, 0},
                                           {"97", "1", 0.85, 4},
                                           {"97", "2", 0.9, 0},
                                           {"97", "3", 0.9, 0},
                                           {"97", "4", 0.9, 0}}) {
        const bool isMicro = std::string("97") == c.symbology;
        const std::string text = isMicro ? "12345" : "SWEEP 1";
        const DrawnSymbol symbol = DrawSymbol({c.symbology, text, {std::string("--vers=") + c.version}});
        for (Upright upright : {Upright::kTurned, Upright::kRectified}) {
            const bool rectified = upright == Upright::kRectified;
            Tally tally;
            // ReadZone counts a zone whether it is read or not, so this ends after kPictures
            // zones.
            while (tally.symbols < kPictures) {
                // Rectified zones get up to three times the perspective of turned ones, 0.06
                // against 0.02.
                const Look look = RandomLook(modulePixels, rectified ? 0.06 : 0.02, random);
                const QRZone zone =
                    CutZone(MakePicture(symbol, look, random), symbol.modules.cols, upright, kErrors, random);
                ReadZone(zone, text, isMicro ? BF_MICRO_QR : BF_QR_CODE, tally);
            }
            char name[80];
            std::snprintf(name, sizeof name, "%s%s, %g pixels a module, %s", isMicro ? "M" : "version ", c.version,
                          modulePixels, rectified ? "rectified" : "turned");
            std::printf("%-44s first %3d, any %3d, wrong %d of %d, %.2f ms\n", name, tally.first, tally.any,
                        tally.wrong, tally.symbols, tally.milliseconds / tally.symbols);
            EXPECT_LE(tally.wrong, c.mostWrong) << name;
            // At 2 pixels a module no share has to be read, though the limit on wrong texts above
            // still holds. From 3 on, a share of 0.99 asks for 99 of 100.
            EXPECT_GE(tally.any, modulePixels < 3 ? 0 : c.leastShare * tally.symbols) << name;
        }
    }
}

// One test a size, so that all cores help.
INSTANTIATE_TEST_SUITE_P(ModulePixels, SlowQRReader, ::testing::Values(2.0, 3.0, 4.0, 12.0),
                         [](const auto& info) { return std::to_string(static_cast<int>(10 * info.param)) + "Tenths"; });

}  // namespace
}  // namespace orvane::lvx
