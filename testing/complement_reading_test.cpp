#include <gtest/gtest.h>
#include <json/json.h>

#include <opencv2/imgproc.hpp>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

std::string MakeSettingsWithComplement(const std::vector<std::string>& modes) {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(1)) >> settings;
    for (Json::Value& section : settings["BarcodeReaderTaskSettingOptions"][0]["SectionArray"]) {
        if (section["Section"] != "BarcodeDecoding") continue;
        Json::Value stage;
        stage["Stage"] = "ComplementBarcode";
        for (const std::string& mode : modes) {
            Json::Value value;
            value["Mode"] = mode;
            stage["BarcodeComplementModes"].append(value);
        }
        section["StageArray"].append(stage);
    }
    return settings.toStyledString();
}

struct Cover {
    const char* name;
    SymbolRequest request;
    std::vector<cv::Rect> modules;
};

TEST(ComplementMode, ReadsCodesWithACoveredCornerOrEdge) {
    const SymbolRequest qr{"58", "Corner missing", {"--vers=3", "--secure=4"}};          // 29 modules
    const SymbolRequest larger{"58", "Finder missing", {"--vers=5", "--secure=4"}};      // 37 modules
    const SymbolRequest small{"71", "Edge missing 1234567", {"--vers=7"}};               // 22 modules
    const SymbolRequest regions{"71", "Edge missing 123456789", {"--vers=10"}};          // 32 modules
    const SymbolRequest manyRegions{"71", "Edge missing among regions", {"--vers=17"}};  // 72 modules
    const SymbolRequest rectangle{"71", "Edge 12345", {"--vers=28"}};                    // 36 x 12 modules
    PageReader complementing(MakeSettingsWithComplement({"BCM_SKIP", "BCM_GENERAL"})),
        plain(MakeSettingsWithComplement({"BCM_SKIP"}));
    std::mt19937 random(TestSeed(3));
    for (const Cover& cover : std::vector<Cover>{{"top left finder", qr, {{0, 0, 7, 7}}},
                                                 {"top right finder", qr, {{22, 0, 7, 7}}},
                                                 {"bottom left finder", qr, {{0, 22, 7, 7}}},
                                                 {"finder beside data like it", larger, {{0, 30, 7, 7}}},
                                                 {"left edge", small, {{0, 0, 1, 22}}},
                                                 {"bottom edge", small, {{0, 21, 22, 1}}},
                                                 {"left edge of a rectangle", rectangle, {{0, 0, 1, 12}}},
                                                 {"bottom edge of a rectangle", rectangle, {{0, 11, 36, 1}}},
                                                 {"left edge of four regions", regions, {{0, 0, 1, 32}}},
                                                 {"bottom edge of four regions", regions, {{0, 31, 32, 1}}},
                                                 {"left edge of sixteen regions", manyRegions, {{0, 0, 1, 72}}}}) {
        DrawnSymbol symbol = DrawSymbol(cover.request);
        ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
        for (const cv::Rect& covered : cover.modules) symbol.modules(covered) = 255;
        for (double degrees : {0, 90, 180, 270}) {
            const cv::Mat picture = MakePicture(symbol, {.modulePixels = 8, .degrees = degrees}, random).image;
            const std::vector<ReadCode> codes = complementing.Read(picture);
            ASSERT_EQ(codes.size(), 1u) << cover.name << " at " << degrees;
            EXPECT_EQ(codes[0].text, cover.request.data) << cover.name << " at " << degrees;
            EXPECT_TRUE(plain.Read(picture).empty()) << cover.name << " at " << degrees;
        }
    }
}

// Neither the finder nor a dense upright block shows them.
TEST(ComplementMode, ReadsTurnedRectanglesWithoutASolidSide) {
    PageReader reader(MakeSettingsWithComplement({"BCM_SKIP", "BCM_GENERAL"}));
    std::mt19937 random(TestSeed(4));
    for (const char* version : {"--vers=25", "--vers=26", "--vers=27", "--vers=28", "--vers=29", "--vers=30"}) {
        const DrawnSymbol symbol = DrawSymbol({"71", "Side", {version}});
        ASSERT_FALSE(symbol.modules.empty()) << symbol.error;
        const int rows = symbol.modules.rows, columns = symbol.modules.cols;
        for (const cv::Rect& side : {cv::Rect(0, 0, 1, rows), cv::Rect(0, rows - 1, columns, 1)}) {
            DrawnSymbol covered = symbol;
            covered.modules = symbol.modules.clone();
            covered.modules(side) = 255;
            for (double degrees : {25, 65, 160, 250}) {
                const cv::Mat picture = MakePicture(covered, {.modulePixels = 8, .degrees = degrees}, random).image;
                const std::vector<ReadCode> codes = reader.Read(picture);
                ASSERT_EQ(codes.size(), 1u) << version << " without " << side << " at " << degrees;
                EXPECT_EQ(codes[0].text, "Side") << version << " without " << side << " at " << degrees;
            }
        }
    }
}

}  // namespace
}  // namespace orvane::testing
