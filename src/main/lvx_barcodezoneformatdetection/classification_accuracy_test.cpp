/*
 * Measures how often BarcodeFormatClassifier is right about drawn symbols and about prints that
 * are no code. ExpectNearlyAll gives each symbol other text, draws it and sends it through
 * ClassifyPhoto, which picks size, rotation and first vertex at random; a verdict then judges the
 * resulting LVX_CodeArea. The tests demand a share of right answers, so single misses are
 * tolerated. One random generator runs through a whole series, so an added kind or one more draw
 * changes everything after it.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <functional>
#include <opencv2/imgproc.hpp>

#include "main/lvx_barcodezoneformatdetection/classifiers/format_classifier.h"
#include "settings/format_families.h"
#include "testing/symbol_zone.h"

namespace orvane::lvx {
namespace {

using namespace orvane::testing;

constexpr uint32_t kGroupsOfBars = BFG_LINEAR | BFG_PDF417 | BFG_DATABAR;
constexpr uint32_t kAnyGroup = kGroupsOfBars | BFG_DATAMATRIX | BFG_QR | BFG_MICRO_QR | BFG_AZTEC;

// What a locator hands over, with the direction of its rows.
struct Photo {
    // Tests fill these fields by position, as in {1.9, 4, kAnyGroup, 0.5}, so their order matters.
    double smallestModule = 2, largestModule = 6;  // pixels
    uint32_t groups = kGroupsOfBars;
    // The most that each coordinate of a corner moves: 0.5 at 4 pixels a module is up to 2 pixels
    // either way.
    double modulesOff = 0;  // of the corners
};

OVRef<LVX_CodeArea> ClassifyPhoto(const DrawnSymbol& symbol, const Photo& photo, std::mt19937& random) {
    Look look;
    look.modulePixels = std::uniform_real_distribution<>(photo.smallestModule, photo.largestModule)(random);
    look.degrees = std::uniform_real_distribution<>(0, 360)(random);
    look.blurModules = 0.3;
    look.noiseSigma = 6;
    SymbolPicture picture = MakePicture(symbol, look, random);
    // The corners move after the picture is made, so the zone is off while the ink stays. Numbers
    // are drawn even if modulesOff is 0, which keeps the random sequence the same with and without
    // an error.
    std::uniform_real_distribution<float> off(-1, 1);
    for (cv::Point2f& corner : picture.corners) {
        corner += cv::Point2f(off(random), off(random)) * (photo.modulesOff * look.modulePixels);
    }
    const int firstVertex = static_cast<int>(random() % 4);
    const SymbolZone zone(picture, photo.groups, firstVertex);
    // The zone may begin at any corner of the symbol. Beginning at an odd one swaps the edges that
    // run along the rows with those across, so the direction has to follow, or the classifier
    // would be told to read along the bars.
    zone.area->directionState = firstVertex % 2 == 0 ? RD_ALONG_FIRST_EDGE : RD_ALONG_SECOND_EDGE;
    constexpr uint64_t kFormats = kLinearFormatMask | BF_GS1_DATABAR | BF_PDF417;
    BarcodeFormatClassifier(zone.image.get(), zone.area.get(), kFormats, nullptr)
        .Classify({}, BarcodeFormatContainer(static_cast<int>(photo.groups)));
    return zone.area;
}

struct Kind {
    const char* name;
    SymbolRequest request;  // with other text for every symbol
    int barHeight = 40;
};

using Verdict = std::function<bool(const LVX_CodeArea&)>;

// All kinds share one count, so the misses may all fall on one of them. The texts and areas in
// `wrong` show which.
void ExpectNearlyAll(const std::vector<Kind>& kinds, int symbolsOfKind, const Verdict& isRight, const Photo& photo = {},
                     double leastShare = 0.98) {
    std::mt19937 random(TestSeed(5));
    int right = 0;
    std::string wrong;
    for (const Kind& kind : kinds) {
        for (int i = 0; i < symbolsOfKind; ++i) {
            const SymbolRequest request = WithOtherText(kind.request, random);
            const DrawnSymbol symbol = DrawSymbol(request, kind.barHeight);
            // Stops this helper at the first symbol that can't be drawn, since a share of fewer
            // symbols would mean nothing.
            ASSERT_FALSE(symbol.modules.empty()) << kind.name << ": " << symbol.error;
            const OVRef<LVX_CodeArea> area = ClassifyPhoto(symbol, photo, random);
            if (isRight(*area)) {
                ++right;
            } else {
                wrong += std::string("\n") + kind.name + " " + request.data + ": " + area->ToText();
            }
        }
    }
    // For 18 kinds of 20 symbols and a share of 0.98 the limit is 352.8, so 353 must be right and
    // 7 may be wrong.
    EXPECT_GE(right, leastShare * symbolsOfKind * kinds.size()) << wrong;
}

// GS1 DataBar may stay possible: some widths look like its finders.
TEST(SlowClassification, LinearCodes) {
    ExpectNearlyAll({{"Code 39", {"8", "ORVANE 39", {}}},
                     {"Code 128", {"20", "Orvane-128", {}}},
                     {"Code 128, long", {"20", "Orvane-128 with a longer text in it 123456789", {}}},
                     {"Code 93", {"25", "ORVANE93", {}}},
                     {"Codabar", {"18", "A1234567B", {}}},
                     {"ITF", {"3", "12345678", {}}},
                     {"ITF-14 in its frame", {"89", "1234567891234", {}}},
                     {"Industrial 2 of 5", {"7", "1234567", {}}},
                     {"Matrix 2 of 5", {"2", "1234567", {}}},
                     {"EAN-13", {"13", "591123412345", {}}},
                     {"EAN-13 with add-on", {"13", "591123412345+12345", {}}},
                     {"EAN-8", {"13", "1234567", {}}},
                     {"UPC-A", {"34", "12345678912", {}}},
                     {"UPC-E", {"37", "023450", {}}},
                     {"MSI", {"47", "1234567", {}}},
                     {"Code 11", {"1", "123-456", {}}},
                     {"Telepen", {"32", "Telepen", {}}},
                     {"low Code 39", {"8", "ORVANE 39", {}}, 10}},
                    20, [](const LVX_CodeArea& area) {
                        // Takes the DataBar bit out before comparing, so linear must be left and
                        // no other group may be. A DataBar that counts as confirmed is still an
                        // error.
                        return (area.formats.groups & ~uint32_t{BFG_DATABAR}) == BFG_LINEAR && !area.dataBar.confirmed;
                    });
}

TEST(SlowClassification, DataBar) {
    // Seven kinds of 30 symbols at a share of 0.9 leave room for 21 misses.
    ExpectNearlyAll(
        {{"omnidirectional", {"29", "1234567891234", {}}, 33},
         {"truncated", {"29", "1234567891234", {}}, 13},
         {"stacked", {"79", "1234567891234", {}}, 13},
         {"stacked omnidirectional", {"80", "1234567891234", {}}, 69},
         {"expanded", {"31", "[10]ORVANE12345", {}}, 34},
         {"expanded stacked", {"81", "[10]ORVANE12345", {}}, 71},
         {"expanded stacked in three rows", {"81", "[10]ORVANE1234567", {"--cols=2"}}, 108}},
        30,
        [](const LVX_CodeArea& area) {
            // Linear may stay possible beside DataBar here; only PDF417 has to be ruled out, which
            // also has rows of bars on top of each other.
            return area.formats.HasAnyFormat(BFG_DATABAR) && !area.formats.HasAnyFormat(BFG_PDF417);
        },
        {}, 0.9);
}

TEST(SlowClassification, PDF417) {
    ExpectNearlyAll({{"small", {"55", "Orvane 123456", {}}},
                     {"four columns", {"55", "Orvane PDF417 with a longer text 123456789", {"--cols=4"}}},
                     {"eight columns", {"55", std::string("Orvane 123456789 ") + std::string(150, '5'), {"--cols=8"}}}},
                    40, [](const LVX_CodeArea& area) { return area.formats.IsFormat(BFG_PDF417); });
}

// All groups are offered here, so the bars and the other matrix codes compete with Aztec. The
// modules are small, 1.9 to 4 pixels, and the corners are up to half a module off.
TEST(SlowClassification, AztecCodes) {
    ExpectNearlyAll({{"one layer", {"92", "Orv1", {"--vers=1"}}},
                     {"three layers", {"92", "Orvane 123456", {"--vers=3"}}},
                     {"full range, three layers", {"92", "Orvane 123456", {"--vers=7"}}},
                     {"full range, seven layers", {"92", "Orvane 123456", {"--vers=11"}}}},
                    60, [](const LVX_CodeArea& area) { return area.formats.IsFormat(BFG_AZTEC); },
                    {1.9, 4, kAnyGroup, 0.5});
}

// Their data may hold what looks like patterns of other codes.
TEST(SlowClassification, DataMatrixCodes) {
    constexpr char kText[] = "Orvane reads matrix codes";
    const std::vector<Kind> kinds = {{"10x10", {"71", "123456", {}}},
                                     {"24x24", {"71", kText, {"--vers=9"}}},
                                     {"8x32", {"71", "Orvane12", {"--vers=26"}}},
                                     {"16x48", {"71", kText, {"--vers=30"}}}};
    ExpectNearlyAll(
        kinds, 60, [](const LVX_CodeArea& area) { return area.formats.IsFormat(BFG_DATAMATRIX); }, {2, 6, kAnyGroup},
        0.92);
    // Runs the same kinds again with corners up to half a module off and a different check of the
    // formats. An assertion that ends the first series doesn't keep this one from running.
    ExpectNearlyAll(
        kinds, 60, [](const LVX_CodeArea& area) { return area.formats.HasAnyFormat(BFG_DATAMATRIX); },
        {2, 6, kAnyGroup, 0.5}, 0.92);
}

using Draw = std::function<cv::Mat(std::mt19937&)>;

// Both limits can come up.
int Pick(std::mt19937& random, int least, int most) { return std::uniform_int_distribution(least, most)(random); }

cv::Mat DrawBlockOfText(std::mt19937& random) {
    PageDrawer page(400, 200);
    page.AddTextBlock({0, 0, 400, 200}, 24, random);
    // The cut begins 10 pixels inside the page and reaches at most x = 369 and y = 179, so it
    // stays within 400 x 200. It may go through letters and lines. The clone has its own pixels
    // instead of a view into the page.
    return page.Finish(0, 0, 0, random)(cv::Rect(10, 10, Pick(random, 60, 359), Pick(random, 40, 169))).clone();
}

// Cut out as closely as a locator does.
cv::Mat DrawLetters(int count, int height, std::mt19937& random) {
    constexpr int kInkGrey = 30, kPaperGrey = 235;
    std::string text(count, ' ');
    const char first = random() % 2 == 0 ? 'A' : 'a';
    // All letters of a word are capitals or all are small, depending on `first`.
    for (char& c : text) c = static_cast<char>(first + random() % 26);
    // Leaves two heights of width for each letter and two more for the margins, so that the text
    // isn't cut off before its bounds are measured.
    cv::Mat page(4 * height, (count + 2) * 2 * height, CV_8U, cv::Scalar(kPaperGrey));
    cv::putText(page, text, {height, 2 * height}, cv::FONT_HERSHEY_SIMPLEX, height / 22.0, kInkGrey,
                std::max(1, height / 10), cv::LINE_AA);
    // Smoothed strokes have grey rims; what is darker than the middle of both greys, 132, counts
    // as ink. The cut then touches the outermost ink on all four sides.
    return page(cv::boundingRect(page < (kInkGrey + kPaperGrey) / 2)).clone();
}

cv::Mat DrawTexture(std::mt19937& random) {
    cv::Mat texture(Pick(random, 60, 160), Pick(random, 100, 400), CV_8U);
    cv::RNG(random()).fill(texture, cv::RNG::UNIFORM, 0, 255);
    // The vertical blur may be much wider than the horizontal one, up to 8 against 1, which draws
    // the noise out into upright streaks much like bars. The empty size lets OpenCV derive the
    // kernel from these two values.
    cv::GaussianBlur(texture, texture, {}, Pick(random, 1, 3), Pick(random, 1, 8));
    // Blurring pulls noise towards a medium grey; stretching it again gives the texture full
    // contrast.
    cv::normalize(texture, texture, 0, 255, cv::NORM_MINMAX);
    return texture;
}

// Decoders refuse what is left: the strokes of a word may run on like bars.
TEST(SlowClassification, WhatElseIsPrintedIsNoCode) {
    constexpr int kZones = 500;
    struct Decoy {
        const char* name;
        Draw draw;
        // Of the zones that must be refused: 0.98 of 500 is 490, while 0.77 lets 115 large words
        // pass as bars.
        double leastShare;
    };
    std::mt19937 random(TestSeed(6));
    for (const Decoy& decoy : std::vector<Decoy>{
             {"block of text", DrawBlockOfText, 0.98},
             {"line of text",
              [](auto& random) { return DrawLetters(Pick(random, 12, 40), Pick(random, 12, 40), random); }, 0.8},
             {"large word", [](auto& random) { return DrawLetters(Pick(random, 3, 7), Pick(random, 60, 90), random); },
              0.77},
             {"texture", DrawTexture, 0.98},
         }) {
        int refused = 0;
        for (int i = 0; i < kZones; ++i) {
            // Equal limits of 1 fix the scale at one pixel a module, so the decoys keep the size
            // they were drawn in; rotation, blur and noise still apply. Only the groups of bars
            // are offered, and a single one left over counts as not refused.
            refused += !ClassifyPhoto({decoy.draw(random), {}}, {1, 1}, random)->formats.HasAnyFormat(kGroupsOfBars);
        }
        // Printed on success too, so that a slow decline shows before the limit is reached.
        std::printf("%-14s %d of %d refused\n", decoy.name, refused, kZones);
        EXPECT_GE(refused, decoy.leastShare * kZones) << decoy.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
