/*
 * Reads synthetic pictures with the whole reader and compares the answers with what was drawn.
 * Most tests pick a random text and look, draw the symbol, spoil the picture and read it;
 * MeasureRate does this many times and counts the outcomes, while other tests place several codes
 * on one page and check their corners too. All random choices of a test come from one seeded
 * generator, so adding or moving a draw changes every picture after it. The tests named Slow cover
 * far more symbols than the others.
 */
#include <gtest/gtest.h>
#include <json/json.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include "platform/base/ovlog.h"
#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

double Pick(std::mt19937& random, double lowest, double highest) {
    return std::uniform_real_distribution<double>(lowest, highest)(random);
}

// The length is drawn first, from 1 to the longest, so the text is never empty.
std::string PickText(std::mt19937& random, const std::string& characters, int longest) {
    std::string text(std::uniform_int_distribution<int>(1, longest)(random), ' ');
    for (char& c : text) c = characters[random() % characters.size()];
    return text;
}

// These strings have to stay in this order, since each of the next two is built from the one
// before when the program starts.
const std::string kDigits = "0123456789";
const std::string kAlphanumeric = kDigits + "ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:";
const std::string kAnyText = kAlphanumeric + "abcdefghijklmnopqrstuvwxyz,;!?()=&#";

// Small versions are as likely as large ones: the encoder takes the smallest that holds the text.
SymbolRequest PickQR(std::mt19937& random) {
    const int level = 1 + random() % 4;
    // The limit is a power of two from 8 to 1024, each as likely as the others: a draw of 5 gives
    // 1 << 8 = 256. The length itself is then drawn up to that limit.
    const int longest = 1 << (3 + random() % 8);
    const std::string* characters[] = {&kDigits, &kAlphanumeric, &kAnyText};
    return {"58", PickText(random, *characters[random() % 3], longest), {"--secure=" + std::to_string(level)}};
}

// The three kinds of characters are equally likely. Each has its own limit, because digits take
// the least room in a symbol and mixed text the most.
SymbolRequest PickMicroQR(std::mt19937& random) {
    const int kind = random() % 3;
    if (kind == 0) return {"97", PickText(random, kDigits, 18), {}};
    if (kind == 1) return {"97", PickText(random, kAlphanumeric, 12), {}};
    return {"97", PickText(random, kAnyText, 9), {}};
}

using RequestPicker = SymbolRequest (*)(std::mt19937&);

// The range of module sizes is drawn from anew for each picture, while the other four values go
// into every look as they are.
struct Condition {
    const char* name;
    double smallestModule, largestModule;
    double perspective, lightFallOff, blurModules, noiseSigma;
};

// Even a condition without any distortion turns the symbol by a random angle.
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

// Every measured picture adds to just one of these, so their sum is the number of pictures.
struct Rate {
    int read = 0, lost = 0, wrong = 0;
};

// Pictures that weren't read are kept in the folder ORVANE_LOST_PICTURES, if it is set.
void KeepPicture(const std::string& name, const cv::Mat& picture) {
    if (const char* folder = std::getenv("ORVANE_LOST_PICTURES")) {
        WritePicture(std::string(folder) + "/" + name + ".png", picture);
    }
}

// Draws, spoils and reads as many pictures as asked, prints a line with text, place and size for
// each failure and a summary at the end. The caller decides which rate is good enough.
Rate MeasureRate(PageReader& reader, const std::string& format, RequestPicker pick, const Condition& condition,
                 int count, std::mt19937& random) {
    Rate rate;
    for (int i = 0; i < count; ++i) {
        const SymbolRequest request = pick(random);
        const DrawnSymbol symbol = DrawSymbol(request);
        if (symbol.modules.empty()) {  // more text than fits
            // Taking the index back keeps the number of measured pictures at count. The generator
            // has moved on, so the next request is another one; a picker whose texts never fit
            // would keep this loop from ending.
            --i;
            continue;
        }
        const SymbolPicture picture = MakePicture(symbol, PickLook(condition, random), random);
        const std::vector<ReadCode> codes = reader.Read(picture.image);
        // Just one result with the right format and text counts as read. The right code together
        // with a second, invented one is wrong, and no result at all is lost.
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
    // Brings the line out at once, so that a long run shows its progress even when the output goes
    // to a pipe or a file.
    std::fflush(stdout);
    return rate;
}

// Modules of 3 to 12 pixels with perspective, uneven light, blur and noise all at once.
constexpr Condition kEverything{"everything", 3, 12, 0.06, 0.4, 0.3, 6};

TEST(PageReading, QRCodesAsCamerasShowThem) {
    std::mt19937 random(TestSeed(1));
    PageReader reader(1);
    constexpr int kCount = 12;
    // Not a single picture may fail. Both kinds draw from the same generator, so a change to the
    // QR codes also changes the Micro QR pictures.
    EXPECT_EQ(MeasureRate(reader, "QR_CODE", PickQR, kEverything, kCount, random).read, kCount);
    EXPECT_EQ(MeasureRate(reader, "MICRO_QR", PickMicroQR, kEverything, kCount, random).read, kCount);
}

// The padding of a nearly empty symbol repeats itself, and single dark modules of it pass for alignment patterns.
TEST(PageReading, QRCodesWithDotsLikeAlignmentPatterns) {
    struct Case {
        const char *version, *level, *text;
    };
    constexpr int kPictures = 5;
    constexpr Condition kSlightlyTilted{"", 3, 5, 0.02, 0.2, 0.2, 3};
    std::mt19937 random(TestSeed(1));
    PageReader reader(1);
    // Texts of one to three characters leave these large symbols almost wholly to padding: version
    // 29 is 17 + 4 * 29 = 133 modules wide.
    for (const Case& c : {Case{"29", "4", "O"}, {"35", "2", "9"}, {"36", "3", "fB7"}}) {
        const DrawnSymbol symbol =
            DrawSymbol({"58", c.text, {std::string("--vers=") + c.version, std::string("--secure=") + c.level}});
        int read = 0;
        for (int i = 0; i < kPictures; ++i) {
            const SymbolPicture picture = MakePicture(symbol, PickLook(kSlightlyTilted, random), random);
            const std::vector<ReadCode> codes = reader.Read(picture.image);
            // The comparison adds 0 or 1, so all five pictures are tried before the count is
            // judged.
            read += codes.size() == 1 && codes[0].text == c.text;
        }
        EXPECT_EQ(read, kPictures) << "version " << c.version;
    }
}

// The statistics only find dark regions; the search for borders has to turn them into zones.
TEST(PageReading, StatisticsAloneFindQRCodes) {
    std::mt19937 random(TestSeed(1));
    PageReader reader(MakeSettingsOfOneMode("LM_STATISTICS"));
    // Three of the 16 pictures may fail here. They are turned by any angle but otherwise
    // undistorted.
    EXPECT_GE(MeasureRate(reader, "QR_CODE", PickQR, {"statistics", 4, 8, 0, 0, 0, 0}, 16, random).read, 13);
}

// Where only linear codes are wanted, the dark region itself is where the search for borders begins.
TEST(PageReading, StatisticsAloneFindTiltedLinearCodes) {
    std::string settings = MakeSettingsOfOneMode("LM_STATISTICS");
    const std::string all = "BF_ALL";
    // Replaces the first BF_ALL in the text of the settings. If there were none, find would return
    // npos and replace would throw, so the test can't go on with the wrong formats unnoticed.
    settings.replace(settings.find(all), all.size(), "BF_ONED");
    std::mt19937 random(TestSeed(1));
    PageReader reader(settings);
    // Seven digits are given and the encoder adds the check digit. The weighted sum 27 + 6 + 9 + 8
    // + 15 + 0 + 21 is 86, and 4 are missing to 90, hence the 96385074 expected below.
    const DrawnSymbol symbol = DrawSymbol({"13", "9638507", {"--guarddescent=0"}}, 40);
    // Thirteen angles in steps of 5 degrees, on both sides of upright.
    for (int degrees = -30; degrees <= 30; degrees += 5) {
        const Look look{.modulePixels = 5, .degrees = static_cast<double>(degrees), .blurModules = 0.1};
        const std::vector<ReadCode> codes = reader.Read(MakePicture(symbol, look, random).image);
        ASSERT_EQ(codes.size(), 1u) << degrees;
        EXPECT_EQ(codes[0].text, "96385074") << degrees;
    }
}

// Zones keep the binary image that they were found on.
TEST(PageReading, TheImageOfALocalizationModeIsDecoded) {
    std::mt19937 random(1);
    const SymbolPicture picture = MakePicture(DrawSymbol({"58", "Found and read", {}}), {.modulePixels = 6}, random);
    for (const char* mode : {"LM_CONNECTED_BLOCKS", "LM_STATISTICS"}) {
        PageReader reader(MakeSettingsOfOneMode(mode, "DM_BASED_ON_LOC_BIN"));
        EXPECT_EQ(reader.Read(picture.image).size(), 1u) << mode;
    }
}

// What was drawn and where, to be compared with a ReadCode. The module size serves as the
// tolerance for the corners.
struct PlacedCode {
    std::string format, text;
    Corners corners;
    double modulePixels;
};

struct DrawnPage {
    cv::Mat image;
    std::vector<PlacedCode> codes;
};

// QR codes of versions 1 to 8 and Micro QR codes in four columns, each with its own size and angle.
DrawnPage DrawTwelveCodes(std::mt19937& random) {
    constexpr int kColumns = 4, kRows = 3, kCell = 420;
    DrawnPage drawn;
    PageDrawer page(kColumns * kCell, kRows * kCell);
    for (int i = 0; i < kColumns * kRows; ++i) {
        // Every fourth code is a Micro QR code, so these fill the last column: 3 of the 12.
        const bool isMicro = i % 4 == 3;
        std::string text = PickText(random, kAlphanumeric, isMicro ? 8 : 150);
        // The index makes two equal texts on a page very unlikely, which matters because codes are
        // looked up by format and text. A Micro QR text grows to 10 characters at most, 8 and the
        // index 11.
        text += std::to_string(i);
        const DrawnSymbol symbol = DrawSymbol({isMicro ? "97" : "58", text, {}});
        // A square of 260 pixels has a diagonal of about 368, less than the 420 of a cell.
        const double side = Pick(random, 130, 260);  // turned by any angle it stays in its cell
        Look look;
        // A small symbol meets the upper limit: 21 modules over 260 pixels would be 12.4 each, so
        // they get 12.
        look.modulePixels = std::clamp(side / symbol.modules.cols, 3.0, 12.0);
        look.degrees = Pick(random, 0, 360);
        // Cells are filled row by row: i = 5 is column 1 of row 1, with its centre at (630, 630).
        const cv::Point2f centre((i % kColumns + 0.5f) * kCell, (i / kColumns + 0.5f) * kCell);
        // Add returns the corners as they lie on the page, so the list holds true positions rather
        // than planned ones.
        drawn.codes.push_back(
            {isMicro ? "MICRO_QR" : "QR_CODE", text, page.Add(symbol, look, centre, random), look.modulePixels});
    }
    drawn.image = page.Finish(0.7, 0.2, 3, random);
    return drawn;
}

TEST(PageReading, EveryCodeOfAPageIsFoundInItsPlace) {
    std::mt19937 random(TestSeed(3));
    const DrawnPage page = DrawTwelveCodes(random);
    KeepPicture("twelve codes", page.image);
    const std::vector<ReadCode> codes = PageReader(4).Read(page.image);
    // Together with the search for each placed code this also catches codes that were reported
    // twice or made up.
    EXPECT_EQ(codes.size(), page.codes.size());
    for (const PlacedCode& placed : page.codes) {
        const auto code = std::find_if(codes.begin(), codes.end(), [&](const ReadCode& found) {
            return found.format == placed.format && found.text == placed.text;
        });
        ASSERT_NE(code, codes.end()) << placed.format << " '" << placed.text << "'";
        // No corner may be further off than one module of its own code, which is 3 to 12 pixels
        // here.
        EXPECT_LE(LargestCornerDistance(placed.corners, code->corners), placed.modulePixels)
            << placed.format << " '" << placed.text << "' with modules of " << placed.modulePixels;
    }
}

// To a page a small code is a spot; its modules have to come apart all the same.
TEST(PageReading, SmallCodesOfALargePage) {
    std::mt19937 random(TestSeed(8));
    const std::vector<std::pair<SymbolRequest, std::string>> kinds{
        {{"58", "small QR", {}}, "small QR"},       {{"71", "small matrix", {}}, "small matrix"},
        {{"92", "small rings", {}}, "small rings"}, {{"55", "small rows", {}}, "small rows"},
        {{"20", "small bars", {}}, "small bars"},   {{"8", "SMALL 39", {}}, "SMALL 39"}};
    constexpr int kWidth = 2400, kHeight = 3000;
    constexpr double kModulePixels = 2.5;
    PageDrawer page(kWidth, kHeight);
    for (size_t i = 0; i < kinds.size(); ++i) {
        // Two columns and three rows: i = 3 has its centre at (1800, 1500). The integer division i
        // / 2 gives the row.
        const cv::Point2f centre(kWidth * (i % 2 + 0.5f) / 2, kHeight * (i / 2 + 0.5f) / 3);
        page.Add(DrawSymbol(kinds[i].first), {.modulePixels = kModulePixels, .degrees = Pick(random, 0, 360)}, centre,
                 random);
    }
    const std::vector<ReadCode> codes = PageReader(4).Read(page.Finish(0.3 * kModulePixels, 0.2, 4, random));
    EXPECT_EQ(codes.size(), kinds.size());
    for (const auto& [request, text] : kinds) {
        // The init capture gives the lambda a name of its own for the text, since not every
        // compiler lets a structured binding be captured directly.
        EXPECT_TRUE(std::any_of(codes.begin(), codes.end(), [&text = text](const ReadCode& code) {
            return code.text == text;
        })) << text;
    }
}

TEST(PageReading, TextIsNoBarcode) {
    std::mt19937 random(TestSeed(4));
    PageDrawer page(1200, 1600);
    page.AddTextBlock({80, 80, 1040, 700}, 26, random);
    page.AddTextBlock({80, 820, 480, 700}, 16, random);
    page.AddTextBlock({620, 820, 500, 700}, 60, random);
    const std::vector<ReadCode> codes = PageReader(4).Read(page.Finish(0.6, 0.2, 3, random));
    // One failure for each code, so that the output shows what the text was mistaken for and not
    // just how often.
    for (const ReadCode& code : codes) ADD_FAILURE() << code.format << " '" << code.text << "'";
}

TEST(PageReading, ThreadsDontChangeTheAnswer) {
    std::mt19937 random(TestSeed(5));
    const DrawnPage page = DrawTwelveCodes(random);
    // The answer of a single thread is the measure for the others.
    const std::vector<ReadCode> expected = PageReader(1).Read(page.image);
    PageReader reader(8);
    // Threads may be scheduled differently each time, so the page is read three times.
    for (int run = 0; run < 3; ++run) {
        const std::vector<ReadCode> codes = reader.Read(page.image);
        ASSERT_EQ(codes.size(), expected.size());
        // Codes are compared by index and corners without tolerance, so the order of the results
        // and every coordinate have to be the same too.
        for (size_t i = 0; i < codes.size(); ++i) {
            EXPECT_EQ(codes[i].format, expected[i].format);
            EXPECT_EQ(codes[i].text, expected[i].text);
            EXPECT_EQ(codes[i].corners, expected[i].corners) << codes[i].text;
        }
    }
}

TEST(PageReading, ADetailedLogTellsOfEveryStep) {
    // The reader has to exist before the Log below: made afterwards, it would undo the level and
    // mode set there.
    PageReader reader(1);  // switches the log off
    // Turns the log on for the rest of the test and off again when the test ends, however it ends,
    // so that later tests of this process don't write to it.
    struct Log {
        // The process number keeps test programs that run at the same time out of each other's
        // folders.
        Log() : folder(std::filesystem::temp_directory_path() / ("orvane_page_log_" + std::to_string(::getpid()))) {
            OVLog::m_instance.SetDirectory(folder);
            Set(9, LOG_MODE_TEXT);
        }
        ~Log() {
            // Logging stops before the folder is removed, so nothing is written to it any more.
            Set(0, 0);
            OVLog::m_instance.SetDirectory("");
            std::filesystem::remove_all(folder);
        }
        static void Set(int level, int mode) {
            OVLog::m_instance.SetLevel(level);
            OVLog::m_instance.SetMode(mode);
        }
        std::filesystem::path folder;
    } log;
    const cv::Mat paper(300, 400, CV_8U, cv::Scalar(230));  // no mode finds a zone
    EXPECT_TRUE(reader.Read(paper).empty());
    OVLog::m_instance.OutputCacheLog();
    std::stringstream text;
    // A missing file gives no characters, so the search below fails instead of passing unnoticed.
    text << std::ifstream(log.folder / "OrvaneLog.txt").rdbuf();
    EXPECT_NE(text.str().find("\"UnitType\""), std::string::npos);
}

TEST(SlowPageReading, EveryVersionAndLevelOfQRCodes) {
    std::mt19937 random(TestSeed(6));
    PageReader reader(1);
    for (int version = 1; version <= 40; ++version) {
        for (int level = 1; level <= 4; ++level) {
            // The text has at most seven characters because it also has to fit version 1 at level
            // 4.
            const SymbolRequest request{"58",
                                        PickText(random, kAnyText, 7),
                                        {"--vers=" + std::to_string(version), "--secure=" + std::to_string(level)}};
            const DrawnSymbol symbol = DrawSymbol(request);
            // Version 1 has 21 modules and version 40 has 177. A symbol that couldn't be drawn
            // ends the test here with the encoder's own message.
            ASSERT_EQ(symbol.modules.cols, 17 + 4 * version) << symbol.error;
            const Condition condition{"", 3, 5, 0.02, 0.2, 0.2, 3};
            const SymbolPicture picture = MakePicture(symbol, PickLook(condition, random), random);
            const std::vector<ReadCode> codes = reader.Read(picture.image);
            ASSERT_EQ(codes.size(), 1u) << "version " << version << " level " << level;
            EXPECT_EQ(codes[0].text, request.data) << "version " << version << " level " << level;
        }
    }
}

TEST(SlowPageReading, RatesOfQRCodes) {
    constexpr int kCount = 100;
    // After the three ranges of module size, each condition adds one distortion alone, so that a
    // falling rate points to its cause; the last one combines them all.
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
            // With modules of 3 pixels or more, 99 of 100 pictures have to be read. Below that no
            // rate is asked for, but a wrong answer still fails the test.
            const double wanted = condition.smallestModule >= 3 ? 0.99 * kCount : 0;
            EXPECT_GE(rate.read, wanted) << format << " " << condition.name;
        }
    }
}

}  // namespace
}  // namespace orvane::testing
