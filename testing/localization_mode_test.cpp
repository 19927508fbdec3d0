#include <gtest/gtest.h>
#include <json/json.h>

#include <opencv2/imgproc.hpp>
#include <sstream>

#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

TEST(LocalizationMode, FindsItsCodesAlone) {
    const SymbolRequest code128{"20", "HELLO 1234", {}}, ean{"13", "501234567890", {"--guarddescent=0"}};
    const SymbolRequest pdf417{"55", "Some text in rows", {}}, qr{"58", "Some text", {}},
        dataMatrix{"71", "Some text", {}};
    const SymbolRequest mail{"85", "01234567094987654321", {}}, postnet{"40", "12345", {}};
    struct Case {
        const char* mode;
        int mostMissed;  // of four directions
        std::vector<SymbolRequest> requests;
    };
    std::mt19937 random(TestSeed(2));
    for (const Case& c : std::vector<Case>{
             {"LM_CONNECTED_BLOCKS", 0, {code128, ean, pdf417, qr, dataMatrix, mail, postnet}},
             {"LM_SCAN_DIRECTLY", 1, {code128, ean, qr, mail}},
             {"LM_LINES", 0, {code128, ean, pdf417, qr, dataMatrix, mail, postnet}},
             {"LM_STATISTICS_POSTAL_CODE", 0, {mail, postnet}},
         }) {
        PageReader reader(MakeSettingsOfOneMode(c.mode));
        for (const SymbolRequest& request : c.requests) {
            const DrawnSymbol symbol =
                DrawSymbol(request, request.symbology == "85" || request.symbology == "40" ? 8 : 40);
            int read = 0;
            for (const double degrees : {0.0, 24.0, 90.0, 187.0}) {
                const Look look{.modulePixels = 4, .degrees = degrees, .noiseSigma = 2};
                read += static_cast<int>(reader.Read(MakePicture(symbol, look, random).image).size());
            }
            EXPECT_GE(read, 4 - c.mostMissed) << c.mode << ", symbology " << request.symbology;
        }
    }
}

// In small pictures the finder pattern tells a Micro QR code from a QR code by a pixel or two.
TEST(LocalizationMode, ConnectedBlocksFindQrCodesOfAnySize) {
    PageReader reader(MakeSettingsOfOneMode("LM_CONNECTED_BLOCKS"));
    std::mt19937 random(TestSeed(2));
    for (const SymbolRequest& request : {SymbolRequest{"97", "micro qr", {}}, {"58", "QR", {"--vers=1"}}}) {
        const DrawnSymbol symbol = DrawSymbol(request);
        for (int tenths = 20; tenths < 40; ++tenths) {
            const Look look{.modulePixels = tenths / 10., .marginModules = 20};
            EXPECT_EQ(reader.Read(MakePicture(symbol, look, random).image).size(), 1u)
                << request.data << ", pixels " << look.modulePixels;
        }
    }
}

// Texture tells where a code lies, but not which of its sides are the finder.
TEST(LocalizationMode, StatisticsFindDataMatrixCodesThatAreAskedForAlone) {
    constexpr int kPictures = 20, kLeastRead = 12;
    Json::Value settings;
    std::istringstream(MakeSettingsOfOneMode("LM_STATISTICS")) >> settings;
    Json::Value& formats = settings["BarcodeReaderTaskSettingOptions"][0]["BarcodeFormatIds"];
    formats.clear();
    formats.append("BF_DATAMATRIX");
    PageReader reader(settings.toStyledString());
    std::mt19937 random(TestSeed(2));
    const DrawnSymbol symbol = DrawSymbol({"71", "Some text for sixteen", {}});
    int read = 0;
    for (int i = 0; i < kPictures; ++i) {
        const Look look{.modulePixels = 6, .degrees = 360. * i / kPictures, .noiseSigma = 2};
        read += static_cast<int>(reader.Read(MakePicture(symbol, look, random).image).size());
    }
    EXPECT_GE(read, kLeastRead);
}

// Bars that a frame joins are spaces in a body of ink, as in many a picture: they count only where they are expected.
TEST(LocalizationMode, LinesFindFramedBarsWhenToldSo) {
    constexpr int kFrame = 12;
    const SymbolPicture picture = [] {
        std::mt19937 random(TestSeed(3));
        return MakePicture(DrawSymbol({"20", "FRAMED", {}}), {.modulePixels = 4, .marginModules = 20}, random);
    }();
    cv::Mat framed = picture.image.clone();
    const cv::Rect bars(picture.corners[0], picture.corners[2]);
    for (const int y : {bars.y - kFrame, bars.y + bars.height}) {
        cv::rectangle(framed, cv::Rect(bars.x - 60, y, bars.width + 120, kFrame), cv::Scalar(20), cv::FILLED);
    }
    for (const int hasQuietZone : {0, 1}) {
        Json::Value settings;
        std::istringstream(MakeSettingsOfOneMode("LM_LINES")) >> settings;
        Json::Value form;
        form["Name"] = "Framed";
        form["BarcodeFormatIds"].append("BF_ONED");
        form["HasVerticalQuietZone"] = hasQuietZone;
        settings["BarcodeFormatSpecificationOptions"].append(form);
        settings["BarcodeReaderTaskSettingOptions"][0]["BarcodeFormatSpecificationNameArray"].append("Framed");
        EXPECT_EQ(PageReader(settings.toStyledString()).Read(framed).size(), hasQuietZone ? 0u : 1u);
    }
}

}  // namespace
}  // namespace orvane::testing
