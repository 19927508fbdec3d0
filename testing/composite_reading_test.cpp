#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

#include "testing/page_reader.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {
namespace {

struct CompositeKind {
    const char* name;
    const char* symbology;
    std::string linear;  // data, then the text
    std::string linearText;
    std::vector<std::string> options;
};

const std::vector<CompositeKind>& CompositeKinds() {
    static const std::vector<CompositeKind> kinds{
        {"EAN13", "130", "331234567890", "3312345678903", {}},
        {"EAN8", "130", "9638507", "96385074", {}},
        {"UPCA", "135", "72527270270", "725272702703", {}},
        {"UPCE", "136", "0123456", "01234565", {}},
        {"Code128", "131", "[01]03312345678903", "{GS}0103312345678903", {}},
        {"Code128WithPdf417", "131", "[01]03312345678903", "{GS}0103312345678903", {"--mode=3"}},
        {"DataBar", "132", "0950110153001", "09501101530010", {}},
        {"DataBarLimited", "133", "0950110153001", "09501101530010", {}},
        {"DataBarExpanded", "134", "[01]98898765432106[3202]012345", "01988987654321063202012345", {}},
        {"DataBarStacked", "137", "0950110153001", "09501101530010", {}},
        {"DataBarStackedOmnidirectional", "138", "0950110153001", "09501101530010", {}},
        {"DataBarExpandedStacked", "139", "[01]98898765432106[3202]012345", "01988987654321063202012345", {}},
    };
    return kinds;
}

struct Rate {
    int right = 0, linearOnly = 0, wrong = 0, none = 0;
};

Rate MeasureRate(const CompositeKind& kind, const Look& look, double largestModule, int pictures,
                 std::mt19937& random) {
    PageReader reader(1);
    Rate rate;
    for (int i = 0; i < pictures; ++i) {
        std::string lot(4 + random() % 12, ' ');
        for (char& c : lot) c = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ"[random() % 36];
        SymbolRequest request{kind.symbology, "[21]" + lot, kind.options};
        request.options.push_back("--primary=" + kind.linear);
        const DrawnSymbol symbol = DrawSymbol(request, 0);
        Look own = look;
        own.modulePixels = std::uniform_real_distribution(look.modulePixels, largestModule)(random);
        own.degrees = std::uniform_real_distribution(0.0, 360.0)(random);
        const SymbolPicture picture = MakePicture(symbol, own, random);
        const std::vector<ReadCode> codes = reader.Read(picture.image);
        const std::string text = kind.linearText + "|21" + lot;
        if (codes.empty()) {
            ++rate.none;
        } else if (codes.size() == 1 && codes[0].format == "GS1_COMPOSITE" && codes[0].text == text) {
            ++rate.right;
            continue;
        } else if (codes.size() == 1 && codes[0].text == kind.linearText) {
            ++rate.linearOnly;
        } else {
            ++rate.wrong;
        }
        std::printf("%s %d '%s', modules of %.1f pixels, %.0f degrees:", kind.name, i, lot.c_str(), own.modulePixels,
                    own.degrees);
        for (const ReadCode& code : codes) std::printf(" %s '%s'", code.format.c_str(), code.text.c_str());
        std::printf("\n");
        if (const char* folder = std::getenv("ORVANE_LOST_PICTURES")) {
            WritePicture(std::string(folder) + "/" + kind.name + std::to_string(i) + ".png", picture.image);
        }
    }
    std::printf("%-30s right %3d, linear code alone %3d, wrong %3d, none %3d\n", kind.name, rate.right, rate.linearOnly,
                rate.wrong, rate.none);
    return rate;
}

TEST(CompositeReading, BothPartsMakeOneText) {
    std::mt19937 random(TestSeed(1));
    int lost = 0;
    for (const CompositeKind& kind : CompositeKinds()) {
        const Rate rate = MeasureRate(kind, {.modulePixels = 3}, 5, 2, random);
        EXPECT_EQ(rate.wrong, 0) << kind.name;
        lost += 2 - rate.right;
    }
    EXPECT_LE(lost, 1);
}

// The component is as wide as the code below it and looks like more of it.
TEST(CompositeReading, StackedDataBarBelowALongText) {
    constexpr int kPictures = 12;
    std::mt19937 random(TestSeed(1));
    const CompositeKind kind{"LongText", "137", "0950110153001", "09501101530010", {"--mode=2"}};
    EXPECT_GE(MeasureRate(kind, {.modulePixels = 3}, 8, kPictures, random).right, kPictures - 2);
}

std::string WithoutBrackets(std::string data) {
    std::erase_if(data, [](char sign) { return sign == '[' || sign == ']'; });
    return data;
}

// One zone may take in several of them, and then each seems to stand below the component of any other.
TEST(CompositeReading, NeighboursKeepTheirOwnComponents) {
    struct Case {
        const char *name, *symbology, *mode;
        std::vector<std::array<std::string, 2>> codes;  // the linear data and the component
        bool isColumn = false;
        size_t leastWhole = 2;
        int gap = 12;  // modules
    };
    constexpr int kBorder = 12, kPixels = 3;
    PageReader reader(1);
    for (const Case& c : std::vector<Case>{
             {"Code 128",
              "131",
              "--mode=3",
              {{"[01]03312345678903", "[99]Q6U86RE"}, {"[01]09501101530010", "[10]LY3O"}}},
             {"DataBar", "132", "--mode=1", {{"4583322732139", "[10]4ZU1W14D"}, {"7930894722375", "[21]QJNSQ"}}},
             {"DataBar Expanded Stacked",
              "139",
              "--mode=1",
              {{"[01]99834928392442[3202]756248", "[99]QHXQ8ZKDG4G9"},
               {"[01]99235675226828[3202]953595", "[10]QVZ3MMK4A"}}},
             {"DataBar Limited",
              "133",
              "--mode=1",
              {{"1068675391631", "[21]X9XISKQB"}, {"1242192000736", "[21]AWSJ49RI"}, {"1841167286924", "[21]GDR7IL"}},
              false,
              3},
             {"EAN-8 close together",
              "130",
              "--mode=1",
              {{"9645264", "[10]6VX48QMB7U"}, {"6472397", "[10]YXZBZP1"}},
              false,
              2,
              5},
             {"DataBar close together",
              "132",
              "--mode=1",
              {{"4583322732139", "[10]4ZU1W14D"}, {"7930894722375", "[21]QJNSQ"}},
              false,
              2,
              9},
             {"DataBar Expanded taken for one code",
              "134",
              "--mode=2",
              {{"[01]99783616319226[3202]048924", "[10]ZPK6C"}, {"[01]98991519573633[3202]695061", "[10]2RUFTSG"}},
              true,
              0},
         }) {
        cv::Mat sheet(200, 540, CV_8U, cv::Scalar(255));
        cv::Point place(kBorder, kBorder);
        for (const auto& [linear, component] : c.codes) {
            const cv::Mat code = DrawSymbol({c.symbology, component, {c.mode, "--primary=" + linear}}, 0).modules;
            ASSERT_FALSE(code.empty()) << linear;
            code.copyTo(sheet(cv::Rect(place, code.size())));
            place += c.isColumn ? cv::Point(0, code.rows + c.gap) : cv::Point(code.cols + c.gap, 0);
        }
        cv::resize(sheet, sheet, {}, kPixels, kPixels, cv::INTER_NEAREST);
        size_t whole = 0;
        for (const ReadCode& code : reader.Read(sheet)) {
            if (code.format != "GS1_COMPOSITE") continue;
            ++whole;
            EXPECT_TRUE(std::any_of(c.codes.begin(), c.codes.end(),
                                    [&code](const auto& parts) {
                                        return code.text.find(WithoutBrackets(parts[0])) != std::string::npos &&
                                               code.text.ends_with(WithoutBrackets("|" + parts[1]));
                                    }))
                << c.name << ": " << code.text;
        }
        EXPECT_GE(whole, c.leastWhole) << c.name;
    }
}

// Read as a component, its codewords would give some text or other.
TEST(CompositeReading, AStackedCodeCloseAboveADataBarIsNoComponent) {
    constexpr int kGap = 4;
    const cv::Mat upper = DrawSymbol({"84", "jndvllaohfdoka", {"--cols=4", "--heightperrow"}}, 2).modules;
    const cv::Mat lower = DrawSymbol({"31", "[01]09501101530010[10]abc", {}}, 30).modules;
    DrawnSymbol both{cv::Mat(upper.rows + kGap + lower.rows, lower.cols, CV_8U, cv::Scalar(255)), ""};
    upper.copyTo(both.modules(cv::Rect({0, 0}, upper.size())));
    lower.copyTo(both.modules(cv::Rect({0, upper.rows + kGap}, lower.size())));
    std::mt19937 random(1);
    const std::vector<ReadCode> codes = PageReader(1).Read(MakePicture(both, {.modulePixels = 3}, random).image);
    EXPECT_EQ(codes.size(), 2u);
    for (const ReadCode& code : codes) EXPECT_NE(code.format, "GS1_COMPOSITE") << code.text;
}

void PrintTo(const CompositeKind& kind, std::ostream* out) { *out << kind.name; }

class SlowCompositeReading : public ::testing::TestWithParam<CompositeKind> {};

TEST_P(SlowCompositeReading, Rates) {
    const int pictures = TestCount(50);
    std::mt19937 random(TestSeed(1));
    const Rate rate =
        MeasureRate(GetParam(), {.modulePixels = 3, .blurModules = 0.2, .noiseSigma = 5}, 12, pictures, random);
    EXPECT_GE(rate.right, 0.88 * pictures);
    EXPECT_EQ(rate.wrong, 0);
}

INSTANTIATE_TEST_SUITE_P(Kinds, SlowCompositeReading, ::testing::ValuesIn(CompositeKinds()),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
}  // namespace orvane::testing
