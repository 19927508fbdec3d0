#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "oned/oned_decoder.h"
#include "settings/format_specification.h"
#include "testing/linear_zone.h"
#include "testing/symbol_picture.h"

namespace orvane::lvx {
namespace {

struct Code {
    const char* name;
    uint64_t format;
    testing::SymbolRequest request;
    std::string text;
};

const std::vector<Code>& Codes() {
    static const std::vector<Code> codes{
        {"Code 39", BF_CODE_39, {"8", "CODE-39 $/+%", {}}, "CODE-39 $/+%"},
        {"Code 93", BF_CODE_93, {"25", "Code 93 abc", {}}, "Code 93 abc"},
        {"Code 128", BF_CODE_128, {"20", "Hello, World 42", {}}, "Hello, World 42"},
        {"Codabar", BF_CODABAR, {"18", "A40156-7:8B", {}}, "40156-7:8"},
        {"ITF", BF_ITF, {"3", "0123456789", {}}, "0123456789"},
        {"Industrial 2 of 5", BF_INDUSTRIAL_25, {"7", "0123456789", {}}, "0123456789"},
        {"EAN-13", BF_EAN_13, {"13", "590123412345", {"--guarddescent=0"}}, "5901234123457"},
        {"EAN-8", BF_EAN_8, {"13", "9638507", {"--guarddescent=0"}}, "96385074"},
        {"UPC-A", BF_UPC_A, {"34", "72527270270", {"--guarddescent=0"}}, "725272702703"},
        {"UPC-E", BF_UPC_E, {"37", "123456", {"--guarddescent=0"}}, "01234565"},
        {"MSI", BF_MSI_CODE, {"47", "1234567", {"--vers=1"}}, "12345674"},
        {"Code 11", BF_CODE_11, {"1", "123-45678", {}}, "123-45678-2"},
        {"Telepen", BF_TELEPEN, {"32", "Telepen 12", {}}, "Telepen 12"},
    };
    return codes;
}

OVRef<matrixcore::Result> Decode(testing::LinearZone& zone, DecodeHints& hints) {
    constexpr unsigned kBothWays[] = {0, 1};
    CodeAreaGroupInfo progress;
    LinearRelay relay;
    OVRef<matrixcore::Result> result;
    CreateOnedDecoderAndDecode(result, nullptr, &zone.area, zone.binary.get(), false, progress, relay, 0, 0, 0,
                               kBothWays, &hints);
    return result;
}

OVRef<matrixcore::Result> Decode(testing::LinearZone& zone, uint64_t format) {
    DecodeHints hints;
    hints.formats = format;
    return Decode(zone, hints);
}

// From the printed symbol's top left corner on, whichever way it lies.
double LargestCornerDistance(const testing::Corners& truth, const matrixcore::Result& result) {
    double largest = 0;
    for (int i = 0; i < 4; ++i) {
        const cv::Point2f found(result.resultPoints[i]->getX(), result.resultPoints[i]->getY());
        largest = std::max(largest, cv::norm(truth[i] - found));
    }
    return largest;
}

struct Print {
    double modulePixels, blurModules, noiseSigma;
};

struct Tally {
    int read = 0, total = 0, misplaced = 0;
};

// Every code several times, upright and upside down, slightly turned.
Tally ReadPictures(const Print& print, int picturesOfCode, std::mt19937& random) {
    constexpr float kCornerTolerance = 2;  // modules
    Tally tally;
    for (const Code& code : Codes()) {
        const testing::DrawnSymbol symbol = testing::DrawSymbol(code.request, 30);
        for (int i = 0; i < picturesOfCode; ++i) {
            testing::Look look;
            look.modulePixels = print.modulePixels;
            look.blurModules = print.blurModules;
            look.noiseSigma = print.noiseSigma;
            look.degrees = (i % 2 == 0 ? 0 : 180) + std::uniform_real_distribution<>(-1.5, 1.5)(random);
            const testing::SymbolPicture picture = testing::MakePicture(symbol, look, random);
            testing::LinearZone zone(picture);
            const OVRef<matrixcore::Result> result = Decode(zone, code.format);
            if (!result) continue;
            EXPECT_EQ(result->text, code.text) << code.name;
            EXPECT_EQ(result->format, code.format) << code.name;
            EXPECT_EQ(result->mirrored, i % 2 == 1) << code.name;
            if (result->text == code.text) ++tally.read;
            if (LargestCornerDistance(picture.corners, *result) > kCornerTolerance * print.modulePixels) {
                ++tally.misplaced;
            }
        }
        tally.total += picturesOfCode;
    }
    return tally;
}

TEST(LinearDecoding, ZonesGiveTextAndCorners) {
    std::mt19937 random(testing::TestSeed(1));
    for (double modulePixels : {2.0, 3.0, 5.0}) {
        const Tally tally = ReadPictures({modulePixels, 0.3, 6}, 4, random);
        EXPECT_EQ(tally.read, tally.total) << modulePixels;
        EXPECT_LE(tally.misplaced, 0.02 * tally.total) << modulePixels;
    }
}

}  // namespace
}  // namespace orvane::lvx
