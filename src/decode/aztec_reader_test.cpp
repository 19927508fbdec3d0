#include "decode/aztec_reader.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <string>

#include "decode/module_function_table.h"
#include "decode/multi_format_reader.h"
#include "main/lvx_img_readbarcode/binarizer.h"
#include "main/lvx_main/entry/module_table_fill.h"
#include "settings/barcode_format.h"
#include "testing/qr_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

// The symbol cut out, with its bull's-eye as the classifier reports it, up to so many modules off.
QRZone CutAztecZone(const SymbolPicture& picture, int modules, bool compact, Upright upright, double modulesOff,
                    std::mt19937& random) {
    constexpr double kZoneErrors = 0.3;
    QRZone zone = CutZone(picture, modules, upright, {kZoneErrors, 0, 0}, random);
    zone.area->formats.groups = BFG_AZTEC;
    const float middle = float(modules) / 2, radius = compact ? 4.5f : 6.5f, side = float(modules);
    const std::vector<cv::Point2f> grid = {{0, 0}, {side, 0}, {side, side}, {0, side}};
    std::vector<cv::Point2f> corners = {{middle - radius, middle - radius},
                                        {middle + radius, middle - radius},
                                        {middle + radius, middle + radius},
                                        {middle - radius, middle + radius}};
    cv::perspectiveTransform(
        corners, corners,
        cv::getPerspectiveTransform(grid, std::vector<cv::Point2f>(zone.corners.begin(), zone.corners.end())));
    std::uniform_real_distribution<float> off(-float(modulesOff * zone.modulePixels),
                                              float(modulesOff * zone.modulePixels));
    const cv::Point2f shift(off(random), off(random));
    AztecInfo& record = zone.area->aztec;
    for (int i = 0; i < 4; ++i) {
        record.corners[i].Set(int(std::lround(corners[i].x + shift.x)), int(std::lround(corners[i].y + shift.y)));
    }
    record.compact = compact;
    record.moduleSize = float(zone.modulePixels);
    return zone;
}

OVRef<matrixcore::Result> Read(const QRZone& zone, const OVRef<OVMatrix>& binary) {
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
    constexpr int kBlockPowers[] = {3, 2, 4};
    if (attempt == 0) return AdaptiveBinary(*zone.grey, 31, 10);
    if (attempt == 1) return AdaptiveBinary(*zone.grey, int(zone.modulePixels * 7) | 1, 10);
    return matrixcore::HybridBinarizer(zone.grey, kBlockPowers[attempt - 2], true).getMatrix();
}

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

std::string RandomText(int length, std::mt19937& random) {
    std::string text;
    while (int(text.size()) < length) text += char(32 + random() % 95);
    return text;
}

// Photographs of codes whose place is known about as well as localization tells it.
TEST(SlowAztecReader, PhotographedCodes) {
    struct Case {
        const char *symbology, *version;
        bool compact;
        int textLength;
    };
    constexpr int kPictures = 100, kAttempts = 5;
    std::mt19937 random(TestSeed(1));
    for (const Case& c : std::vector<Case>{{"128", "", true, 0},
                                           {"92", "1", true, 6},
                                           {"92", "2", true, 15},
                                           {"92", "4", true, 40},
                                           {"92", "5", false, 6},
                                           {"92", "8", false, 40},
                                           {"92", "9", false, 60},
                                           {"92", "16", false, 200},
                                           {"92", "36", false, 1200}}) {
        for (double modulePixels : {2.0, 3.0, 4.0, 12.0}) {
            if (modulePixels > 4 && c.textLength > 60) continue;
            for (Upright upright : {Upright::kTurned, Upright::kRectified}) {
                int first = 0, any = 0, wrong = 0;
                double milliseconds = 0;
                for (int i = 0; i < kPictures; ++i) {
                    const bool isRune = c.textLength == 0;
                    const std::string text = isRune ? std::to_string(random() % 256) : RandomText(c.textLength, random);
                    const DrawnSymbol symbol =
                        DrawSymbol({c.symbology, text,
                                    isRune ? std::vector<std::string>{}
                                           : std::vector<std::string>{std::string("--vers=") + c.version, "--binary"}});
                    ASSERT_EQ(symbol.error, "") << c.version;
                    const QRZone zone = CutAztecZone(MakePicture(symbol, RandomLook(modulePixels, random), random),
                                                     symbol.modules.cols, c.compact, upright, 0.3, random);
                    for (int attempt = 0; attempt < kAttempts; ++attempt) {
                        const OVRef<OVMatrix> binary = BinaryImage(zone, attempt);
                        const auto start = std::chrono::steady_clock::now();
                        const OVRef<matrixcore::Result> result = Read(zone, binary);
                        const std::chrono::duration<double, std::milli> spent =
                            std::chrono::steady_clock::now() - start;
                        if (attempt == 0) milliseconds += spent.count();
                        if (!result) continue;
                        wrong += result->text != text;
                        first += attempt == 0;
                        any++;
                        break;
                    }
                }
                char name[80];
                std::snprintf(name, sizeof name, "%s %s, %g pixels a module, %s", c.symbology, c.version, modulePixels,
                              upright == Upright::kRectified ? "rectified" : "turned");
                std::printf("%-44s first %3d, any %3d, wrong %d of %d, %.2f ms\n", name, first, any, wrong, kPictures,
                            milliseconds / kPictures);
                EXPECT_EQ(wrong, 0) << name;
                EXPECT_GE(any, modulePixels < 3 ? 0 : 98) << name;
            }
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
