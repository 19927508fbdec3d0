#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "oned/oned_decoder.h"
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
    };
    return codes;
}

OVRef<matrixcore::Result> Decode(testing::LinearZone& zone, uint64_t format,
                                 std::vector<unsigned> directions = {0, 1}) {
    DecodeHints hints;
    hints.formats = format;
    CodeAreaGroupInfo progress;
    LinearRelay relay;
    OVRef<matrixcore::Result> result;
    CreateOnedDecoderAndDecode(result, nullptr, &zone.area, zone.binary.get(), false, progress, relay, 0, 0, 0,
                               directions.data(), &hints);
    return result;
}

TEST(LinearDecoding, ZonesGiveTheTextOfTheirCode) {
    std::mt19937 random(testing::TestSeed(1));
    constexpr int kPictures = 8;
    for (double modulePixels : {2.0, 3.0, 5.0}) {
        int read = 0, total = 0;
        for (const Code& code : Codes()) {
            const testing::DrawnSymbol symbol = testing::DrawSymbol(code.request, 30);
            for (int i = 0; i < kPictures; ++i) {
                testing::Look look;
                look.modulePixels = modulePixels;
                look.blurModules = 0.3;
                look.noiseSigma = 6;
                look.degrees = std::uniform_real_distribution<>(-1.5, 1.5)(random);
                testing::LinearZone zone(testing::MakePicture(symbol, look, random));
                const OVRef<matrixcore::Result> result = Decode(zone, code.format);
                ++total;
                if (!result) continue;
                EXPECT_EQ(result->text, code.text) << code.name;
                if (result->text == code.text) ++read;
            }
        }
        EXPECT_GE(read, 0.98 * total) << modulePixels;
    }
}

}  // namespace
}  // namespace orvane::lvx
