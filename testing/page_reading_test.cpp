#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

double Pick(std::mt19937& random, double lowest, double highest) {
    return std::uniform_real_distribution<double>(lowest, highest)(random);
}

std::string PickText(std::mt19937& random, const std::string& characters, int longest) {
    std::string text(std::uniform_int_distribution<int>(1, longest)(random), ' ');
    for (char& c : text) c = characters[random() % characters.size()];
    return text;
}

const std::string kDigits = "0123456789";
const std::string kAlphanumeric = kDigits + "ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:";
const std::string kAnyText = kAlphanumeric + "abcdefghijklmnopqrstuvwxyz,;!?()=&#";

// Small versions are as likely as large ones: the encoder takes the smallest that holds the text.
SymbolRequest PickQR(std::mt19937& random) {
    const int level = 1 + random() % 4;
    const int longest = 1 << (3 + random() % 8);
    const std::string* characters[] = {&kDigits, &kAlphanumeric, &kAnyText};
    return {"58", PickText(random, *characters[random() % 3], longest), {"--secure=" + std::to_string(level)}};
}

SymbolRequest PickMicroQR(std::mt19937& random) {
    const int kind = random() % 3;
    if (kind == 0) return {"97", PickText(random, kDigits, 18), {}};
    if (kind == 1) return {"97", PickText(random, kAlphanumeric, 12), {}};
    return {"97", PickText(random, kAnyText, 9), {}};
}

using RequestPicker = SymbolRequest (*)(std::mt19937&);

struct Condition {
    const char* name;
    double smallestModule, largestModule;
    double perspective, lightFallOff, blurModules, noiseSigma;
};

Look PickLook(const Condition& condition, std::mt19937& random) {
    Look look;
    look.modulePixels = Pick(random, condition.smallestModule, condition.largestModule);
    look.degrees = Pick(random, 0, 360);
    look.perspective = condition.perspective;
    look.lightFallOff = condition.lightFallOff;
    look.blurModules = condition.blurModules;
    look.noiseSigma = condition.noiseSigma;
    return look;
}

struct Rate {
    int read = 0, lost = 0, wrong = 0;
};

// Pictures that weren't read are kept in the folder ORVANE_LOST_PICTURES, if it is set.
void KeepPicture(const std::string& name, const cv::Mat& picture) {
    if (const char* folder = std::getenv("ORVANE_LOST_PICTURES")) {
        WritePicture(std::string(folder) + "/" + name + ".png", picture);
    }
}

Rate MeasureRate(PageReader& reader, const std::string& format, RequestPicker pick, const Condition& condition,
                 int count, std::mt19937& random) {
    Rate rate;
    for (int i = 0; i < count; ++i) {
        const SymbolRequest request = pick(random);
        const DrawnSymbol symbol = DrawSymbol(request);
        if (symbol.modules.empty()) {  // more text than fits
            --i;
            continue;
        }
        const SymbolPicture picture = MakePicture(symbol, PickLook(condition, random), random);
        const std::vector<ReadCode> codes = reader.Read(picture.image);
        const bool isRead = codes.size() == 1 && codes[0].format == format && codes[0].text == request.data;
        const bool isWrong = !isRead && !codes.empty();
        (isRead ? rate.read : isWrong ? rate.wrong : rate.lost)++;
        if (isRead) continue;
        const std::string name = format + " " + condition.name + " " + std::to_string(i);
        std::printf("%s: %d modules of %.1f pixels at", name.c_str(), symbol.modules.cols, picture.modulePixels);
        for (const cv::Point2f& corner : picture.corners) std::printf(" (%.0f,%.0f)", corner.x, corner.y);
        std::printf(", %s\n",
                    isWrong ? ("read as " + codes[0].format + " '" + codes[0].text + "'").c_str() : "not read");
        KeepPicture(name, picture.image);
    }
    std::printf("%-9s %-12s read %3d, lost %3d, wrong %3d\n", format.c_str(), condition.name, rate.read, rate.lost,
                rate.wrong);
    std::fflush(stdout);
    return rate;
}

constexpr Condition kEverything{"everything", 3, 12, 0.06, 0.4, 0.3, 6};

TEST(PageReading, QRCodesAsCamerasShowThem) {
    std::mt19937 random(TestSeed(1));
    PageReader reader(1);
    constexpr int kCount = 12;
    EXPECT_EQ(MeasureRate(reader, "QR_CODE", PickQR, kEverything, kCount, random).read, kCount);
}

TEST(SlowPageReading, RatesOfQRCodes) {
    constexpr int kCount = 100;
    const std::vector<Condition> conditions{
        {"2 to 3 px", 2, 3, 0, 0, 0, 0},   {"3 to 5 px", 3, 5, 0, 0, 0, 0},
        {"5 to 12 px", 5, 12, 0, 0, 0, 0}, {"perspective", 3, 12, 0.06, 0, 0, 0},
        {"light", 3, 12, 0, 0.4, 0, 0},    {"blur", 3, 12, 0, 0, 0.3, 0},
        {"noise", 3, 12, 0, 0, 0, 6},      kEverything,
    };
    std::mt19937 random(TestSeed(2));
    PageReader reader(1);
    const std::pair<const char*, RequestPicker> kinds[] = {{"QR_CODE", PickQR}, {"MICRO_QR", PickMicroQR}};
    for (const auto& [format, pick] : kinds) {
        for (const Condition& condition : conditions) {
            const Rate rate = MeasureRate(reader, format, pick, condition, kCount, random);
            EXPECT_EQ(rate.wrong, 0) << format << " " << condition.name;
            const double wanted = condition.smallestModule >= 3 ? 0.99 * kCount : 0;
            EXPECT_GE(rate.read, wanted) << format << " " << condition.name;
        }
    }
}

}  // namespace
}  // namespace orvane::testing
