#include <gtest/gtest.h>
#include <json/json.h>

#include <random>
#include <sstream>
#include <string>

#include "testing/dot_picture.h"
#include "testing/page_reader.h"

namespace orvane::testing {
namespace {

std::string MakePartMarkSettings() {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(4)) >> settings;
    for (Json::Value& task : settings["BarcodeReaderTaskSettingOptions"]) {
        for (const char* format : {"BF_DATAMATRIX", "BF_QR_CODE"}) {
            Json::Value mode;
            mode["Mode"] = "DPMCRM_GENERAL";
            mode["BarcodeFormat"] = format;
            task["DPMCodeReadingModes"].append(mode);
        }
    }
    return settings.toStyledString();
}

struct Tally {
    int read = 0, wrong = 0, count = 0;
};

Tally ReadDots(const char* symbology, double textureLevels, std::mt19937& random) {
    PageReader reader(MakePartMarkSettings());
    Tally tally;
    for (int i = 0; i < 20; ++i) {
        const std::string text = std::to_string(100000 + random() % 900000);
        Look look{.modulePixels = double(6 + random() % 9), .degrees = double(random() % 360), .perspective = 0.02};
        look.dark = 60;
        look.light = 180;
        DotLook dots;
        dots.diameter = 0.5 + 0.1 * (i % 5);
        dots.textureLevels = textureLevels;
        const DotPicture picture = MakeDotPicture(DrawSymbol({symbology, text, {}}), look, dots, random);
        const std::vector<ReadCode> codes = reader.Read(picture.picture.image);
        ++tally.count;
        tally.read += codes.size() == 1 && codes[0].text == text;
        for (const ReadCode& code : codes) tally.wrong += code.text != text;
        if (codes.empty())
            printf("missing %s %g px %g deg dot %g tex %g\n", symbology, look.modulePixels, look.degrees, dots.diameter,
                   textureLevels);
    }
    return tally;
}

TEST(PartMarkReading, ReadsCodesOfDots) {
    std::mt19937 random(TestSeed(41));
    for (const char* symbology : {"71", "58"}) {
        for (const double texture : {0.0, 12.0}) {
            const Tally tally = ReadDots(symbology, texture, random);
            printf("%s texture %g: %d/%d wrong %d\n", symbology, texture, tally.read, tally.count, tally.wrong);
        }
    }
}

}  // namespace
}  // namespace orvane::testing
