#include <gtest/gtest.h>
#include <json/json.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

std::string MakeSettingsForMode(const char* mode) {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(1)) >> settings;
    for (Json::Value& section : settings["BarcodeReaderTaskSettingOptions"][0]["SectionArray"]) {
        if (section["Section"] != "BarcodeLocalization") continue;
        Json::Value& modes = section["StageArray"][0]["LocalizationModes"];
        modes.clear();
        modes[0]["Mode"] = mode;
    }
    return settings.toStyledString();
}

std::vector<std::string> TextsOf(const std::vector<ReadCode>& codes) {
    std::vector<std::string> texts;
    for (const ReadCode& code : codes) texts.push_back(code.text);
    std::sort(texts.begin(), texts.end());
    return texts;
}

TEST(ScanDirectlyMode, ReadsCodesAlone) {
    PageReader reader(MakeSettingsForMode("LM_SCAN_DIRECTLY"));
    std::mt19937 random(TestSeed(5));
    for (const SymbolRequest& request : std::vector<SymbolRequest>{{"20", "Rows 128", {}},
                                                                   {"13", "4006381333931", {}},
                                                                   {"3", "1234567890", {}},
                                                                   {"58", "Rows", {}},
                                                                   {"97", "12345", {}},
                                                                   {"92", "Rows", {}},
                                                                   {"55", "Rows and columns", {}}}) {
        const DrawnSymbol symbol = DrawSymbol(request);
        ASSERT_TRUE(symbol.error.empty()) << symbol.error;
        for (double degrees : {0, 8, 90, 180}) {
            Look look;
            look.degrees = degrees;
            look.marginModules = 40;
            const cv::Mat picture = MakePicture(symbol, look, random).image;
            EXPECT_EQ(TextsOf(reader.Read(picture)), std::vector<std::string>{request.data})
                << request.symbology << " at " << degrees;
        }
    }
}

TEST(FastScanMode, ReadsLinearCodesAlone) {
    PageReader reader(MakeSettingsForMode("LM_ONED_FAST_SCAN"));
    std::mt19937 random(TestSeed(7));
    for (const SymbolRequest& request : std::vector<SymbolRequest>{
             {"20", "Fast 128", {}}, {"13", "4006381333931", {}}, {"3", "1234567890", {}}, {"25", "FAST93", {}}}) {
        const DrawnSymbol symbol = DrawSymbol(request);
        for (double degrees : {0, 8, 40, 90, 180}) {
            Look look;
            look.degrees = degrees;
            EXPECT_EQ(TextsOf(reader.Read(MakePicture(symbol, look, random).image)),
                      std::vector<std::string>{request.data})
                << request.symbology << " at " << degrees;
        }
    }
}

TEST(ScanDirectlyMode, GoesOnBesideAFoundCode) {
    PageReader reader(MakeSettingsForMode("LM_SCAN_DIRECTLY"));
    std::mt19937 random(TestSeed(6));
    PageDrawer page(1200, 300);
    for (int i = 0; i < 3; ++i) {
        const DrawnSymbol symbol = DrawSymbol({i == 1 ? "58" : "20", "code " + std::to_string(i), {}});
        Look look;
        look.modulePixels = 2;
        page.Add(symbol, look, cv::Point2f(200.0f + 400 * i, 150), random);
    }
    EXPECT_EQ(TextsOf(reader.Read(page.Finish(0, 0, 0, random))),
              (std::vector<std::string>{"code 0", "code 1", "code 2"}));
}

// So narrow that its columns are fewer than the bands a page is divided into.
TEST(ScanDirectlyMode, ReadsAnUprightCodeInANarrowPicture) {
    PageReader reader(MakeSettingsForMode("LM_SCAN_DIRECTLY"));
    const DrawnSymbol symbol = DrawSymbol({"20", "12", {}}, 26);
    cv::Mat upright;
    cv::rotate(symbol.modules, upright, cv::ROTATE_90_CLOCKWISE);
    cv::Mat picture(upright.rows * 2 + 60, 30, CV_8U, cv::Scalar(255));
    cv::resize(upright, picture(cv::Rect(2, 30, 26, upright.rows * 2)), {26, upright.rows * 2}, 0, 0,
               cv::INTER_NEAREST);
    EXPECT_EQ(TextsOf(reader.Read(picture)), std::vector<std::string>{"12"});
}

}  // namespace
}  // namespace orvane::testing
