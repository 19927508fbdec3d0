/*
 * Draws Aztec symbols, locates them in the picture and decodes the sampled modules, so that the
 * sampler is checked from pixels to text. DrawZone makes the picture and cuts out the zone, Locate
 * binarises it and runs the sampler, SampleAztecGrid fills in the modules and Decode reads them.
 * The result starts with an empty bit matrix, so sampling has to come between locating and
 * decoding. The cases cover sizes, mirroring, damage, curved paper and the two other ways to a
 * full-range grid.
 */
#include "matrix/aztec/aztec_sampler.h"

#include <gtest/gtest.h>

#include <opencv2/imgproc.hpp>

#include "matrix/aztec/aztec_entries.h"
#include "pipeline/decode_hints.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"
#include "testing/aztec_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// The sampler is kept beside its result because sampling needs both: the image comes from the one,
// the transform from the other.
struct Reading {
    OVRef<AztecSampler> sampler;
    OVRef<AztecSamplerResult> symbol;
};

Reading Locate(const QRZone& zone, DecodeHints* hints = nullptr) {
    Reading reading;
    CreateAztecSampler(reading.sampler, AdaptiveBinary(*zone.grey, 31, 10), zone.grey, hints);
    RunAztecSamplerEntry(reading.sampler, reading.symbol, zone.area.get());
    return reading;
}

// A failed decoding gives the same empty string as an empty text, and leaves the error count as it
// was.
std::string Decode(const OVRef<AztecSamplerResult>& symbol, int* errorsCorrected = nullptr) {
    OVRef<matrixcore::DecoderResult> decoded;
    DecodeAztecSymbol(decoded, symbol, nullptr);
    if (decoded && errorsCorrected) *errorsCorrected = decoded->getErrorsCorrected();
    return decoded ? decoded->getText() : "";
}

QRZone DrawZone(const SymbolRequest& request, const Look& look, bool compact) {
    // A fixed seed makes the random generator deliver the same sequence on each run.
    std::mt19937 random(5);
    const DrawnSymbol symbol = DrawSymbol(request);
    return CutAztecZone(MakePicture(symbol, look, random), symbol.modules.cols, compact, Upright::kAsItLies, 0, random);
}

TEST(AztecSampler, EverySize) {
    // Versions 1 to 4 are the compact symbols of 1 to 4 layers; versions 5 to 36 are the
    // full-range ones of 1 to 32, hence the 4 taken off below.
    for (int version = 1; version <= 36; ++version) {
        const std::string text = "Size " + std::to_string(version);
        const bool compact = version <= 4;
        const QRZone zone = DrawZone({"92", text, {"--vers=" + std::to_string(version)}}, {}, compact);
        const Reading reading = Locate(zone);
        ASSERT_TRUE(reading.symbol) << version;
        // Starts as the wrong answer, so that a value left unset fails the check.
        bool isCompact = !compact;
        int layers = 0, dataCodewords = 0;
        float moduleSize = 0;
        GetAztecParameters(reading.symbol, isCompact, dataCodewords, layers, moduleSize);
        EXPECT_EQ(isCompact, compact) << version;
        EXPECT_EQ(layers, compact ? version : version - 4);
        EXPECT_NEAR(moduleSize, 4, 0.1);
        OVRef<OVMatrix> samples;
        ASSERT_TRUE(SampleAztecGrid(reading.sampler, reading.symbol, samples)) << version;
        EXPECT_EQ(Decode(reading.symbol), text);
    }
}

// Taken for data, the first check words would add letters to the text.
TEST(AztecSampler, ASpoiltMessageOfMoreDataIsNotBelieved) {
    const Reading reading = Locate(DrawZone({"92", "NO MORE THAN THIS", {"--vers=3"}}, {}, true));
    OVRef<OVMatrix> samples;
    ASSERT_TRUE(reading.symbol && SampleAztecGrid(reading.sampler, reading.symbol, samples));
    // An unsure message must not cost a symbol its text as long as the count is right.
    reading.symbol->isMessageSure = false;
    EXPECT_EQ(Decode(reading.symbol), "NO MORE THAN THIS");
    // One check word now counts as data, and the decoder has to refuse rather than return a longer
    // text.
    ++reading.symbol->nbDataBlocks;
    EXPECT_EQ(Decode(reading.symbol), "");
}

TEST(AztecSampler, MirrorModes) {
    LVX_BarcodeFormatSpecification specification;
    DecodeHints hints;
    hints.specification = &specification;
    for (bool isMirrored : {false, true}) {
        const QRZone zone = DrawZone({"92", "mirror", {}}, {.mirrored = isMirrored}, true);
        for (int mode : {MM_NORMAL, MM_MIRROR, MM_BOTH}) {
            specification.SetMirrorMode(mode);
            const Reading reading = Locate(zone, &hints);
            // MM_BOTH finds either symbol, MM_MIRROR just the mirrored one and MM_NORMAL just the
            // upright one.
            EXPECT_EQ(bool(reading.symbol), mode == MM_BOTH || isMirrored == (mode == MM_MIRROR)) << mode;
            if (reading.symbol) {
                EXPECT_EQ(reading.symbol->mirrored, isMirrored);
            }
        }
    }
}

// Read backwards, its message passes for that of a larger symbol.
TEST(AztecSampler, MirroredMessagesAreNotReadBackwards) {
    const Reading reading = Locate(DrawZone({"92", std::string(59, 'a'), {"--vers=9"}}, {.mirrored = true}, false));
    ASSERT_TRUE(reading.symbol);
    EXPECT_TRUE(reading.symbol->mirrored);
    // Version 9 is the full-range symbol of 9 - 4 = 5 layers.
    EXPECT_EQ(reading.symbol->nbLayers, 5);
}

// With half of the check codewords wrong a symbol may as well be another one.
TEST(AztecDecoder, KeepsAReserve) {
    const Reading reading = Locate(DrawZone({"92", "reserve", {"--vers=1"}}, {}, true));
    ASSERT_TRUE(reading.symbol);
    OVRef<OVMatrix> samples;
    ASSERT_TRUE(SampleAztecGrid(reading.sampler, reading.symbol, samples));
    // One compact layer has 104 bits, which make 17 codewords of 6 bits with 2 bits left over.
    const int checkCodewords = 17 - reading.symbol->nbDataBlocks;
    const OVRef<matrixcore::BitMatrix> modules = reading.symbol->GetBitMatrix();
    int errors = 0, damaged = 0;
    // Damages the symbol until one more wrong codeword would reach half of the check codewords.
    // With 10 of them the loop ends at 4 errors, since 2 * (4 + 1) is no longer below 10.
    while (2 * (errors + 1) < checkCodewords) {
        modules->flip(0, uint32_t(damaged++));  // three rows hold a codeword
        // Ends the test if the error count stops growing, before the flips run down the whole
        // side.
        ASSERT_LT(damaged, 13);
        ASSERT_EQ(Decode(reading.symbol, &errors), "reserve") << damaged;
    }
    // Rows 4, 7 and 10 lie three apart and so fall into three different codewords, which takes the
    // errors past the half.
    for (uint32_t row = 4; row < 12; row += 3) modules->flip(14, row);
    EXPECT_EQ(Decode(reading.symbol), "");
}

// Paper that isn't flat: the sides of the symbol are off by so many modules.
QRZone DrawCurved(const Look& look, double modulesOff) {
    QRZone zone = DrawZone({"92", "curved paper", {"--vers=22"}}, look, false);
    const cv::Mat flat = ToMat(*zone.grey);
    cv::Mat x(flat.size(), CV_32F), y(flat.size(), CV_32F), curved;
    // The shift is 0 in the middle of the picture, which leaves the bull's-eye nearly in place,
    // and grows to the full amount at the edges. With 1.5 modules of 5 pixels the cosine is -1 at
    // place 0, which gives -7.5 pixels.
    const auto bend = [&](int place, int size) {
        return modulesOff * look.modulePixels * (std::cos(2 * CV_PI * (place - size / 2.0) / size) - 1) / 2;
    };
    for (int row = 0; row < flat.rows; ++row) {
        for (int column = 0; column < flat.cols; ++column) {
            // The maps hold the place in the flat picture that each curved pixel is taken from.
            // Rows shift sideways and columns up or down, so both pairs of sides bend.
            x.at<float>(row, column) = float(column + bend(row, flat.rows));
            y.at<float>(row, column) = float(row + bend(column, flat.cols));
        }
    }
    cv::remap(flat, curved, x, y, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    zone.grey = ToOVMatrix(curved);
    return zone;
}

TEST(AztecSampler, ReferenceGridOfACurvedSymbol) {
    for (double degrees : {0, 90, 180, 270}) {
        for (bool isMirrored : {false, true}) {
            const Look look = {.modulePixels = 5, .degrees = degrees, .mirrored = isMirrored};
            const Reading reading = Locate(DrawCurved(look, 1.5));
            ASSERT_TRUE(reading.symbol) << degrees;
            OVRef<OVMatrix> samples;
            SampleAztecGrid(reading.sampler, reading.symbol, samples);
            // The plain transform has to fail here, or the reference grid would prove nothing.
            EXPECT_EQ(Decode(reading.symbol), "") << "not curved enough";

            OVRef<AztecSamplerResult> again;
            LocateAztecReferenceGridEntry(reading.sampler, again, reading.symbol);
            // The crossings are added to the first result, so the same object comes back.
            ASSERT_EQ(again, reading.symbol) << degrees << isMirrored;
            // Version 22 has 18 layers and 91 modules a side. Reference lines run through the
            // centre and every 16 modules from it, here at 0, 16 and 32 to either side.
            EXPECT_EQ(again->gridLineCount, 5);
            EXPECT_TRUE(SampleAztecGridByCellsEntry(reading.sampler, again, samples));
            EXPECT_EQ(Decode(again), "curved paper") << degrees << isMirrored;
        }
    }
}

TEST(AztecSampler, RefitByLinesThroughTheCentre) {
    for (double degrees : {0, 90, 180, 270}) {
        for (bool isMirrored : {false, true}) {
            const Look look = {.modulePixels = 5, .degrees = degrees, .mirrored = isMirrored};
            int read = 0;
            for (const char* version : {"--vers=10", "--vers=12", "--vers=16"}) {  // lines may lie a little askew
                const Reading reading = Locate(DrawZone({"92", "refit", {version}}, look, false));
                ASSERT_TRUE(reading.symbol);
                OVRef<AztecSamplerResult> again;
                RefitAztecSymbolEntry(reading.sampler, again, reading.symbol);
                OVRef<OVMatrix> samples;
                // A refit that finds nothing is passed over, since one success among the three
                // sizes is enough for each orientation.
                if (!again || !SampleAztecGrid(reading.sampler, again, samples)) continue;
                EXPECT_EQ(again->mirrored, isMirrored);
                read += Decode(again) == "refit";
            }
            EXPECT_GE(read, 1) << degrees << isMirrored;
        }
    }
}

TEST(AztecSampler, CompactSymbolsHaveNoSecondWay) {
    const Reading reading = Locate(DrawZone({"92", "compact", {}}, {}, true));
    ASSERT_TRUE(reading.symbol);
    OVRef<AztecSamplerResult> again;
    // Both ways are meant for full-range symbols, so a compact one must leave the result empty.
    RefitAztecSymbolEntry(reading.sampler, again, reading.symbol);
    EXPECT_FALSE(again);
    LocateAztecReferenceGridEntry(reading.sampler, again, reading.symbol);
    EXPECT_FALSE(again);
}

}  // namespace
}  // namespace orvane::lvx
