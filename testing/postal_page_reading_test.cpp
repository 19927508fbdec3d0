#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

struct PostalKind {
    const char* name;
    const char* format;  // as the result names it
    SymbolRequest request;
    std::string text;       // how the result begins
    int mostDegrees = 180;  // to either side; nothing tells which way up some codes stand
    double smallestModule = 3;
    bool hasCheck = true;  // else a text with a bar missing can't be told
};

const std::vector<PostalKind>& PostalKinds() {
    static const std::vector<PostalKind> kinds{
        {"POSTNET", "POSTNET", {"40", "12345678901", {}}, "123456789014"},
        {"PLANET", "PLANET", {"82", "12345678901", {}}, "123456789014"},
        {"Intelligent Mail",
         "USPSINTELLIGENTMAIL",
         {"85", "01234567094987654321-01234567891", {}},
         "0123456709498765432101234567891"},
        {"Australia Post", "AUSTRALIANPOST", {"63", "96184209", {}}, "11,96184209,"},
        {"Royal Mail", "RM4SCC", {"70", "SN34RD1A", {}}, "SN34RD1A"},
        {"KIX", "KIX", {"90", "2500GG30250", {}}, "2500GG30250", 40},
        {"two-track pharmacode", "PHARMACODE_TWO_TRACK", {"53", "29876543", {}}, "29876543", 40, 5, false},
    };
    return kinds;
}

// Pictures read of the count; none gives a wrong text where something checks it.
int CountRead(PageReader& reader, const PostalKind& kind, int count, std::mt19937& random) {
    constexpr int kBarHeight = 10;  // modules, as such codes are printed
    const DrawnSymbol symbol = DrawSymbol(kind.request, kBarHeight);
    EXPECT_FALSE(symbol.modules.empty()) << symbol.error;
    int read = 0;
    for (int i = 0; i < count; ++i) {
        Look look;
        look.modulePixels = std::uniform_real_distribution<double>(kind.smallestModule, 8)(random);
        look.degrees = std::uniform_real_distribution<double>(-kind.mostDegrees, kind.mostDegrees)(random);
        look.noiseSigma = 5;  // 2 % of the range
        const SymbolPicture picture = MakePicture(symbol, look, random);
        const std::vector<ReadCode> codes = reader.Read(picture.image);
        if (codes.size() == 1 && codes[0].format == kind.format && codes[0].text.starts_with(kind.text)) {
            ++read;
            continue;
        }
        std::printf("%s, %.1f pixels at %.0f degrees:", kind.name, look.modulePixels, look.degrees);
        for (const ReadCode& code : codes) std::printf(" %s '%s'", code.format.c_str(), code.text.c_str());
        std::printf("\n");
        if (const char* folder = std::getenv("ORVANE_LOST_PICTURES")) {
            WritePicture(std::string(folder) + "/" + kind.name + " " + std::to_string(i) + ".png", picture.image);
        }
        EXPECT_TRUE(codes.empty() || !kind.hasCheck) << kind.name;
    }
    return read;
}

TEST(PostalPageReading, EveryKindIsReadAtAnyAngle) {
    PageReader reader(1);
    std::mt19937 random(TestSeed(3));
    for (const PostalKind& kind : PostalKinds()) EXPECT_GE(CountRead(reader, kind, 8, random), 7) << kind.name;
}

TEST(PostalPageReading, CodesOnTheirSideBeginAtTheirFirstBar) {
    std::mt19937 random(TestSeed(6));
    PageReader reader(MakeSettingsOfOneMode("LM_SCAN_DIRECTLY"));
    for (const double degrees : {90, 270}) {
        const Look look{.modulePixels = 6, .degrees = degrees, .blurModules = 0.2, .noiseSigma = 4};
        const SymbolPicture picture = MakePicture(DrawSymbol({"70", "SN34RD1A", {}}, 10), look, random);
        const std::vector<ReadCode> codes = reader.Read(picture.image);
        ASSERT_EQ(codes.size(), 1u) << degrees;
        EXPECT_EQ(codes[0].text, "SN34RD1A");
        EXPECT_LT(cv::norm(codes[0].corners[0] - picture.corners[0]), 4 * look.modulePixels) << degrees;
    }
}

TEST(PostalPageReading, LinesFindEveryCodeOfARow) {
    std::mt19937 random(TestSeed(6));
    std::vector<cv::Mat> codes;
    for (const char* digits : {"11532871", "59703848", "27479267"}) {
        codes.push_back(MakePicture(DrawSymbol({"63", digits, {}}, 8), {.modulePixels = 3}, random).image);
    }
    cv::Mat row;
    cv::hconcat(codes, row);
    EXPECT_EQ(PageReader(MakeSettingsOfOneMode("LM_LINES")).Read(row).size(), codes.size());
}

// Letters close above and below come into the group of bars, and where these lean, tall ones don't stand above
// themselves.
TEST(PostalPageReading, LeaningCodesBetweenLinesOfPrint) {
    constexpr int kPages = 40, kFewestRead = 24;
    std::mt19937 random(TestSeed(6));
    PageReader reader(MakeSettingsOfOneMode("LM_CONNECTED_BLOCKS"));
    int read = 0;
    for (int i = 0; i < kPages; ++i) {
        PageDrawer page(700, 300);
        const Look look{.modulePixels = 4, .shear = -0.3 + 0.6 * i / kPages};
        const Corners corners = page.Add(DrawSymbol({"40", "123456789", {}}, 8), look, {350, 150}, random);
        const int gap = 6 + int(random() % 8);
        page.AddTextBlock({150, int(corners[0].y) - gap - 60, 400, 60}, 20, random);
        page.AddTextBlock({150, int(corners[2].y) + gap, 400, 40}, 20, random);
        const std::vector<ReadCode> codes = reader.Read(page.Finish(0.6, 0, 3, random));
        read += std::ranges::any_of(codes, [](const ReadCode& code) { return code.text == "1234567895"; });
    }
    EXPECT_GE(read, kFewestRead);
}

TEST(SlowPostalPageReading, Rates) {
    PageReader reader(1);
    std::mt19937 random(TestSeed(4));
    const int count = TestCount(60);
    for (const PostalKind& kind : PostalKinds()) {
        const int read = CountRead(reader, kind, count, random);
        std::printf("%-24s %d of %d\n", kind.name, read, count);
        EXPECT_GE(read, count * 95 / 100) << kind.name;
    }
}

}  // namespace
}  // namespace orvane::testing
