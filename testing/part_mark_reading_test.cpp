#include <gtest/gtest.h>
#include <json/json.h>

#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "testing/dot_picture.h"
#include "testing/page_reader.h"

namespace orvane::testing {
namespace {

// Codes marked directly on parts, dark dots or, with the picture inverted, light ones.
std::string MakePartMarkSettings(bool areLight) {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(4)) >> settings;
    for (Json::Value& task : settings["BarcodeReaderTaskSettingOptions"]) {
        task["BarcodeFormatIds"].clear();
        for (const char* format : {"BF_DATAMATRIX", "BF_QR_CODE"}) {
            Json::Value mode;
            mode["Mode"] = "DPMCRM_GENERAL";
            mode["BarcodeFormat"] = format;
            task["DPMCodeReadingModes"].append(mode);
            task["BarcodeFormatIds"].append(format);
        }
    }
    for (Json::Value& stage : settings["ImageParameterOptions"][0]["StageArray"]) {
        if (!areLight || stage["Stage"] != "TransformGrayscale") continue;
        stage["GrayscaleTransformationModes"][0]["Mode"] = "GTM_INVERTED";
    }
    return settings.toStyledString();
}

struct Case {
    const char* name;
    const char* symbology;
    bool isLight;
    double textureLevels;
};

// Nine of ten are read at 6 pixels a module and more, and none with another text.
TEST(PartMarkReading, ReadsCodesOfDots) {
    constexpr int kPictures = 10, kFewestRead = 9;
    std::mt19937 random(TestSeed(41));
    for (const Case& c : std::vector<Case>{{"DataMatrix", "71", false, 0},
                                           {"DataMatrix on brushed metal", "71", false, 12},
                                           {"light DataMatrix", "71", true, 12},
                                           {"QR code", "58", false, 0},
                                           {"QR code on brushed metal", "58", false, 12},
                                           {"light QR code", "58", true, 12}}) {
        PageReader reader(MakePartMarkSettings(c.isLight));
        int read = 0;
        for (int i = 0; i < TestCount(kPictures); ++i) {
            const std::string text = std::to_string(100000 + random() % 900000);
            const Look look{.modulePixels = double(6 + random() % 9),
                            .degrees = double(random() % 360),
                            .perspective = 0.02,
                            .dark = 60,
                            .light = 180};
            const DotLook dots{.diameter = 0.5 + 0.1 * (i % 5), .textureLevels = c.textureLevels, .isLight = c.isLight};
            const DotPicture picture = MakeDotPicture(DrawSymbol({c.symbology, text, {}}), look, dots, random);
            const std::vector<ReadCode> codes = reader.Read(picture.picture.image);
            read += !codes.empty();
            for (const ReadCode& code : codes) EXPECT_EQ(code.text, text) << c.name;
        }
        EXPECT_GE(read * kPictures, kFewestRead * TestCount(kPictures)) << c.name << ": " << read;
    }
}

}  // namespace
}  // namespace orvane::testing
