/*
 * Draws codes with known texts, reads them under settings that allow a single localization mode,
 * and compares what was read with what was drawn. MakeSettingsForMode narrows the usual settings,
 * and TextsOf puts the results in a fixed order. As whole lists are compared, a missing code fails
 * a test just as an extra or repeated one does. Only the test with scratched patterns reads with
 * the reader's own settings instead of a chosen mode.
 */
#include <gtest/gtest.h>
#include <json/json.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <random>
#include <sstream>
#include <string>
#include <tuple>
#include <vector>

#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

// Takes the usual settings for one thread as JSON and replaces the list of localization modes by a
// single one, so no other mode can find what this one misses. argument, when given, sets one
// number of that mode.
std::string MakeSettingsForMode(const char* mode, const char* argument = nullptr, int value = 0) {
    Json::Value settings;
    std::istringstream(MakeUsualSettings(1)) >> settings;
    for (Json::Value& section : settings["BarcodeReaderTaskSettingOptions"][0]["SectionArray"]) {
        // Sections are found by name, the stage within by its place: the localization modes must
        // be in the first stage.
        if (section["Section"] != "BarcodeLocalization") continue;
        Json::Value& modes = section["StageArray"][0]["LocalizationModes"];
        // Empties the list but keeps it an array; the index 0 below then adds the only entry.
        modes.clear();
        modes[0]["Mode"] = mode;
        if (argument) modes[0][argument] = value;
    }
    return settings.toStyledString();
}

// Sorted, because the order in which codes are reported is not under test. Repeats are kept, so a
// code read twice is noticed.
std::vector<std::string> TextsOf(const std::vector<ReadCode>& codes) {
    std::vector<std::string> texts;
    for (const ReadCode& code : codes) texts.push_back(code.text);
    std::sort(texts.begin(), texts.end());
    return texts;
}

// One reader serves all pictures, so nothing left from one reading may disturb the next. Each kind
// of code is tried level, slightly tilted, upright and upside down.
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
        // Ends the test when the encoder fails, so that this isn't mistaken for a code that could
        // not be read.
        ASSERT_TRUE(symbol.error.empty()) << symbol.error;
        for (double degrees : {0, 8, 90, 180}) {
            Look look;
            look.degrees = degrees;
            // A wide empty border of 40 modules, so the code stands alone on its page.
            look.marginModules = 40;
            const cv::Mat picture = MakePicture(symbol, look, random).image;
            EXPECT_EQ(TextsOf(reader.Read(picture)), std::vector<std::string>{request.data})
                << request.symbology << " at " << degrees;
        }
    }
}

// Linear codes only, and also at 40 degrees, where a straight line along the rows crosses the bars
// of a long, low code only in part.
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

TEST(FastScanMode, ReadsTallCodesOnce) {
    // The height in modules. Many scan lines cross such a tall code, yet it must be reported once,
    // which the comparison with a list of one text checks.
    constexpr int kRows = 80;
    PageReader reader(MakeSettingsForMode("LM_ONED_FAST_SCAN"));
    std::mt19937 random(TestSeed(7));
    for (const auto& [symbology, data, degrees] : std::vector<std::tuple<const char*, std::string, double>>{
             {"13", "4006381333931", 8}, {"25", "FAST93", 8}, {"25", "FAST93", 20}, {"3", "1234567890", 20}}) {
        const cv::Mat picture =
            MakePicture(DrawSymbol({symbology, data, {}}, kRows), {.degrees = degrees}, random).image;
        EXPECT_EQ(TextsOf(reader.Read(picture)), std::vector<std::string>{data}) << degrees;
    }
}

// Forms of one symbology are told apart by the code's height, or by its text.
TEST(ScanModes, NameTheFormOfACode) {
    // rows is the height the symbol is drawn with, in modules. The first two cases share symbology
    // and data and differ only in height, 33 against 13, so nothing else can lead to their
    // different names.
    struct Case {
        const char* mode;
        SymbolRequest request;
        int rows;
        const char* format;
    };
    std::mt19937 random(TestSeed(10));
    for (const Case& c : std::vector<Case>{
             {"LM_SCAN_DIRECTLY", {"29", "2001234567890", {}}, 33, "GS1_DATABAR_OMNIDIRECTIONAL"},
             {"LM_SCAN_DIRECTLY", {"29", "2001234567890", {}}, 13, "GS1_DATABAR_TRUNCATED"},
             {"LM_ONED_FAST_SCAN", {"87", "1234567890", {}}, 40, "TELEPEN_NUMERIC"},
         }) {
        const Look look{.modulePixels = 4, .degrees = 12};
        const std::vector<ReadCode> codes = PageReader(MakeSettingsForMode(c.mode))
                                                .Read(MakePicture(DrawSymbol(c.request, c.rows), look, random).image);
        // Must stop the test here, since codes[0] below needs an entry.
        ASSERT_EQ(codes.size(), 1u) << c.format;
        EXPECT_EQ(codes[0].format, c.format);
    }
}

// Three codes stand side by side at x = 200, 600 and 1000, the middle one a QR code between two
// linear ones. A search that stops at its first find would return one text instead of three.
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

// Crisp codes of two widths look as even as a fence.
TEST(ScanDirectlyMode, ReadsAPageOfCrispCodes) {
    // Whole pixels per module and no blur. The margin is added to every code, so neighbours in the
    // stack are 80 pixels apart.
    constexpr int kModule = 3, kMargin = 40;
    // Already in sorted order, as TextsOf returns them. All have ten digits, so the codes of one
    // symbology come out equally wide, which vconcat requires.
    const std::vector<std::string> texts{"1234567890", "2345678901", "3456789012", "4567890123"};
    PageReader reader(MakeSettingsForMode("LM_SCAN_DIRECTLY"));
    for (const char* symbology : {"3", "8"}) {
        std::vector<cv::Mat> codes;
        for (const std::string& text : texts) {
            cv::Mat& code = codes.emplace_back();
            cv::resize(DrawSymbol({symbology, text, {}}).modules, code, {}, kModule, kModule, cv::INTER_NEAREST);
            cv::copyMakeBorder(code, code, kMargin, kMargin, kMargin, kMargin, cv::BORDER_CONSTANT, 255);
        }
        cv::Mat page;
        cv::vconcat(codes, page);
        EXPECT_EQ(TextsOf(reader.Read(page)), texts) << symbology;
    }
}

TEST(ScanDirectlyMode, ReadsLowCodesAboveEachOtherWhenTheyAreExpected) {
    // The rows are 12 pixels high and begin every 16, at 40, 56 and 72, so only 4 pixels separate
    // one code from the next.
    constexpr int kMargin = 40, kHeight = 12, kModule = 2;
    const std::vector<std::string> texts{"low 1", "low 2", "low 3"};
    cv::Mat page(2 * kMargin + 3 * 16, 500, CV_8U, cv::Scalar(235));
    for (int i = 0; i < 3; ++i) {
        const cv::Mat modules = DrawSymbol({"20", texts[i], {}}, 1).modules;
        const cv::Rect place(kMargin, kMargin + 16 * i, kModule * modules.cols, kHeight);
        // place has exactly the target size, so resize writes into the page itself; with another
        // size it would allocate a new picture and leave the page blank.
        cv::resize(modules, page(place), place.size(), 0, 0, cv::INTER_NEAREST);
    }
    // Stacking is switched on explicitly, as codes this close together are expected only then.
    PageReader reader(MakeSettingsForMode("LM_SCAN_DIRECTLY", "IsOneDStacked", 1));
    EXPECT_EQ(TextsOf(reader.Read(page)), texts);
}

TEST(ScanModes, LookOnlyInTheDirectionAskedFor) {
    // Named after the lines that are scanned. Columns cross the bars of the code turned by 90
    // degrees, rows those of the level one, and direction 0 takes both.
    constexpr int kColumnsOnly = 1, kRowsOnly = 2;
    std::mt19937 random(TestSeed(8));
    PageDrawer drawer(1000, 500);
    for (int i : {0, 1}) {
        Look look;
        look.modulePixels = 3;
        // The first code stays level on the left half, the second is turned upright on the right
        // half.
        look.degrees = 90 * i;
        drawer.Add(DrawSymbol({"20", i == 0 ? "level" : "upright", {}}), look, cv::Point2f(250.0f + 500 * i, 250),
                   random);
    }
    const cv::Mat page = drawer.Finish(0, 0, 0, random);
    for (const char* mode : {"LM_SCAN_DIRECTLY", "LM_ONED_FAST_SCAN"}) {
        // A new reader for each direction, but the same page, so the setting alone makes the
        // difference.
        const auto read = [&](int direction) {
            return TextsOf(PageReader(MakeSettingsForMode(mode, "ScanDirection", direction)).Read(page));
        };
        EXPECT_EQ(read(0), (std::vector<std::string>{"level", "upright"})) << mode;
        EXPECT_EQ(read(kColumnsOnly), std::vector<std::string>{"upright"}) << mode;
        EXPECT_EQ(read(kRowsOnly), std::vector<std::string>{"level"}) << mode;
    }
}

// The blocks of a bull's-eye or finder pattern fall apart where something crosses them; single rows still show it.
TEST(ScanDirectlyMode, ReadsCodesWithAScratchedPattern) {
    PageReader reader(1);
    std::mt19937 random(TestSeed(9));
    Look look;
    look.marginModules = 20;
    SymbolPicture aztec = MakePicture(DrawSymbol({"92", "scratched rings", {"--secure=3"}}), look, random);
    // The midpoint between opposite corners is the centre of the rings, as this look adds no
    // perspective.
    const cv::Point centre = (aztec.corners[0] + aztec.corners[2]) / 2;
    // Light ink breaks the dark rings, dark ink joins them across the light ones.
    for (int ink : {look.light, look.dark}) {
        // A fresh copy for each ink, so the second scratch doesn't lie on top of the first.
        cv::Mat scratched = aztec.image.clone();
        // Covers 8 to 3 pixels above the centre and 20 to each side, so the rows through the
        // centre itself stay whole.
        cv::rectangle(scratched, cv::Rect(centre.x - 20, centre.y - 8, 40, 6), cv::Scalar(ink), cv::FILLED);
        EXPECT_EQ(TextsOf(reader.Read(scratched)), std::vector<std::string>{"scratched rings"}) << ink;
    }
}

// So narrow that its columns are fewer than the bands a page is divided into.
TEST(ScanDirectlyMode, ReadsAnUprightCodeInANarrowPicture) {
    PageReader reader(MakeSettingsForMode("LM_SCAN_DIRECTLY"));
    // 26 rows become 26 columns once the code is turned.
    const DrawnSymbol symbol = DrawSymbol({"20", "12", {}}, 26);
    cv::Mat upright;
    cv::rotate(symbol.modules, upright, cv::ROTATE_90_CLOCKWISE);
    // 30 pixels wide: the code's 26 and 2 on each side. Above and below it 30 pixels stay white.
    cv::Mat picture(upright.rows * 2 + 60, 30, CV_8U, cv::Scalar(255));
    // Stretched only along the code, to 2 pixels a module; across the bars' length one pixel per
    // row is kept, so the picture stays narrow.
    cv::resize(upright, picture(cv::Rect(2, 30, 26, upright.rows * 2)), {26, upright.rows * 2}, 0, 0,
               cv::INTER_NEAREST);
    EXPECT_EQ(TextsOf(reader.Read(picture)), std::vector<std::string>{"12"});
}

}  // namespace
}  // namespace orvane::testing
