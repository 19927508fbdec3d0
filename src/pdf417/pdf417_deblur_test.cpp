/*
 * Draws symbols with known text, blurs, turns or damages them, and checks that the readers recover
 * the text from the grey image. Symbol holds the image with a code area as a detector might have
 * left it, CountedBefore invents the attempts that came before, and Read runs a fresh reader over
 * both. Single tests then take away a pattern, the widths or clean edges to force the other ways
 * of finding columns and rows. The last one feeds random zones and counts, and has no expectation
 * but that the readers come through.
 */
#include "pdf417/pdf417_deblur.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <opencv2/core.hpp>
#include <random>
#include <string>
#include <tuple>

#include "testing/fuzz_run.h"
#include "testing/picture_matrix.h"
#include "testing/symbol_picture.h"

namespace matrixcore::pdf417 {
namespace {

// A row of the symbol may be several lines high, so a new one is counted where a line differs from
// the line above. Neighbouring rows of PDF417 use different sets of bar patterns and can't look
// alike. There must be at least one line.
int CountRows(const cv::Mat& modules) {
    int rows = 1;
    for (int y = 1; y < modules.rows; ++y) rows += cv::norm(modules.row(y), modules.row(y - 1)) > 0;
    return rows;
}

struct Symbol {
    Symbol(const char* symbology, const std::string& text, int columns, orvane::testing::Look look,
           std::mt19937& random)
        : drawn(orvane::testing::DrawSymbol({symbology, text, {"--cols=" + std::to_string(columns)}}, 60)) {
        EXPECT_EQ(drawn.error, "");
        const auto picture = orvane::testing::MakePicture(drawn, look, random);
        image = orvane::testing::ToMatrix(picture.image);
        area = orvane::MakeOVRefOfObject<orvane::lvx::LVX_CodeArea>(image->GetCols(), image->GetRows());
        orvane::OVQuadPoints vertices;
        for (int i = 0; i < 4; ++i) vertices[i].Set(int(picture.corners[i].x), int(picture.corners[i].y));
        area->SetVertices(vertices);
        // The angle is derived from the vertices, so these have to be set first.
        area->SetAngle(area->GetOrientationAngle(360));
        area->pdf417.startFound = area->pdf417.stopFound = true;
        // The exact width, as if both patterns had been measured: 17 modules of 5 pixels make 85.
        area->pdf417.minCodewordWidth = area->pdf417.maxCodewordWidth = float(kSymbolModules * look.modulePixels);
    }

    orvane::testing::DrawnSymbol drawn;
    OVRef<OVMatrix> image;
    OVRef<orvane::lvx::LVX_CodeArea> area;
};

// The type of the reader matters beyond Run: CollectVotes isn't virtual, and the micro reader has
// its own. Run may move the zone in `symbol.area`, so a second call on the same symbol starts from
// what the first one left.
template <class Deblur>
std::string Read(Symbol& symbol, const PDF417_Deblur::DecodeInfos& infos) {
    Deblur deblur(nullptr, nullptr);
    deblur.SetDecodeInfos(&infos);
    deblur.CollectVotes(infos);
    const auto reading = deblur.Run(*symbol.image, *symbol.area);
    return reading.decoded ? reading.decoded->getText() : "nothing";
}

// What an attempt that read no text may have counted.
PDF417_Deblur::DecodeInfos CountedBefore(const Symbol& symbol, int columns, int otherRows) {
    PDF417_Deblur::DecodeInfos infos;
    // The true count gets two votes and the other one, so the vote must settle on the true one.
    for (int rows : {CountRows(symbol.drawn.modules), CountRows(symbol.drawn.modules), otherRows}) {
        const auto info = orvane::MakeOVRefOfObject<PDF417DecodeInfo>();
        info->rowCount = rows;
        info->columnCount = columns;
        // Both indicators were seen, hence two intervals more than there are columns.
        info->sides = 3;
        infos.push_back(info);
    }
    return infos;
}

TEST(PDF417Deblur, ReadsBlurredSymbols) {
    std::mt19937 random(orvane::testing::TestSeed(6));
    // The sizes cover the enlargements: two codewords of 51 pixels sum to 102 and are tripled, two
    // of 85 to 170 and are doubled, and two of 136 reach 272 and stay.
    for (const auto& [pixels, blur, degrees] :
         {std::tuple{3.0, 0.6, 0.0}, {5.0, 0.5, 7.0}, {8.0, 0.5, 180.0}, {3.0, 0.5, 90.0}}) {
        for (int columns : {2, 5}) {
            const std::string text = "Blurred " + std::to_string(random());
            Symbol symbol("55", text, columns, {.modulePixels = pixels, .degrees = degrees, .blurModules = blur},
                          random);
            // Without attempts the rows are counted in the picture, with them by the votes. Both
            // patterns count as seen, so the first reading leaves the zone as it was for the
            // second.
            EXPECT_EQ(Read<PDF417_Deblur>(symbol, {}), text) << pixels << " pixels at " << degrees;
            EXPECT_EQ(Read<PDF417_Deblur>(symbol, CountedBefore(symbol, columns, 40)), text)
                << pixels << " pixels at " << degrees << ", counted before";
        }
    }
}

TEST(PDF417Deblur, ReadsBlurredMicroSymbolsOfEveryWidth) {
    std::mt19937 random(orvane::testing::TestSeed(6));
    for (int columns : {1, 2, 3, 4}) {
        const std::string text = "Blurred " + std::to_string(random());
        Symbol symbol("84", text, columns, {.modulePixels = 4, .blurModules = 0.5}, random);
        EXPECT_EQ(Read<MicroPDF417_Deblur>(symbol, {}), text) << columns << " columns";
        // The patterns are gone, but the codeword widths in the area remain to give the scale.
        symbol.area->pdf417.startFound = symbol.area->pdf417.stopFound = false;
        EXPECT_EQ(Read<MicroPDF417_Deblur>(symbol, {}), text) << columns << " columns, by the zone alone";
    }
}

// Blur hides the patterns that tell how wide a codeword is and which end comes first.
TEST(PDF417Deblur, ReadsMicroSymbolsOfWhichOnlyTheZoneIsKnown) {
    std::mt19937 random(orvane::testing::TestSeed(6));
    for (int columns : {1, 2, 3, 4}) {
        const std::string text = "Blurred " + std::to_string(random());
        Symbol symbol("84", text, columns, {.modulePixels = 4, .blurModules = 0.5}, random);
        const orvane::OVQuadPoints upright = symbol.area->GetVertices();
        for (const bool isUpsideDown : {false, true}) {
            orvane::OVQuadPoints zone = upright;
            // Starts the zone at the opposite corner: corners 0, 1, 2, 3 become 2, 3, 0, 1, the
            // same outline turned by half.
            if (isUpsideDown) std::rotate(zone.begin(), zone.begin() + 2, zone.end());
            symbol.area->SetVertices(zone);
            // Clears the widths along with the patterns, so nothing but the outline is left to
            // measure by.
            symbol.area->pdf417 = {};
            EXPECT_EQ(Read<MicroPDF417_Deblur>(symbol, {}), text) << columns << " columns, " << isUpsideDown;
            // The reading must also leave the area right: the first vertex back at the symbol's
            // upper left, and the codeword width of 68 pixels filled in.
            EXPECT_EQ(symbol.area->GetVertices()[0], upright[0]) << columns << " columns, " << isUpsideDown;
            EXPECT_NEAR(symbol.area->pdf417.minCodewordWidth, 17 * 4, 2) << columns << " columns";
        }
    }
}

TEST(PDF417Deblur, ReadsASymbolWithoutItsStopPattern) {
    std::mt19937 random(orvane::testing::TestSeed(6));
    Symbol symbol("55", "ONE SIDE", 5, {.modulePixels = 5, .blurModules = 0.3}, random);
    const auto corners = symbol.area->GetVertices();
    // The stop pattern is 18 modules wide, one more than a codeword, which makes 90 pixels here.
    const int cut = corners[1].x - 5 * 18;  // the stop pattern
    for (int y = 0; y < symbol.image->GetRows(); ++y) {
        // Paints everything from the cut to the right edge in a light grey, and the zone below
        // ends at the cut too.
        std::fill(symbol.image->ptr(y) + cut, symbol.image->ptr(y) + symbol.image->GetCols(), uint8_t(235));
    }
    symbol.area->pdf417.stopFound = false;
    symbol.area->SetVertices({corners[0], {cut, corners[1].y}, {cut, corners[2].y}, corners[3]});
    EXPECT_EQ(Read<PDF417_Deblur>(symbol, {}), "ONE SIDE");
}

// Blur hides a pattern more easily than the columns beside it: those must be counted from the right side.
TEST(PDF417Deblur, ReadsSymbolsOfWhichOnePatternWasSeen) {
    for (const bool isStartSeen : {true, false}) {
        // Seeded anew in the loop, so both directions are tried on the same text and look.
        std::mt19937 random(orvane::testing::TestSeed(6));
        Symbol symbol("55", "ONE PATTERN", 4, {.modulePixels = 5, .blurModules = 0.4}, random);
        symbol.area->pdf417.startFound = isStartSeen;
        symbol.area->pdf417.stopFound = !isStartSeen;
        orvane::OVQuadPoints zone = symbol.area->GetVertices();
        // The zone reaches 25 pixels of blank paper below the symbol. The reading has to find the
        // last row and pull the lower edge back to within 5 pixels of it.
        const int bottom = zone[2].y, paper = 25;
        zone[2].y += paper;
        zone[3].y += paper;
        symbol.area->SetVertices(zone);
        EXPECT_EQ(Read<PDF417_Deblur>(symbol, {}), "ONE PATTERN") << isStartSeen;
        EXPECT_NEAR(symbol.area->GetVertices()[2].y, bottom, 5) << isStartSeen;

        constexpr int kLevel = 2;
        const PDF417_Deblur::DecodeInfos infos = CountedBefore(symbol, 4, 40);
        for (const auto& info : infos) {
            // All three attempts name the same single side. The sides therefore don't add up to 3,
            // and 4 columns are voted to have 5 intervals instead of 6.
            info->sides = isStartSeen ? 2 : 1;
            info->ecLevel = kLevel;
        }
        EXPECT_EQ(Read<PDF417_Deblur>(symbol, infos), "ONE PATTERN") << isStartSeen << ", counted before";
    }
}

TEST(PDF417Deblur, ReadsHeavyInk) {
    constexpr int kSpread = 4, kLevel = 2;  // pixels of a module of five
    std::mt19937 random(orvane::testing::TestSeed(6));
    Symbol symbol("55", "HEAVY INK", 4, {.modulePixels = 5, .blurModules = 0.3}, random);
    const OVMatrix printed(*symbol.image);
    for (int y = 0; y < printed.GetRows(); ++y) {
        const uint8_t* row = printed.ptr(y);
        for (int x = kSpread; x < printed.GetCols(); ++x) {
            // Each pixel takes the darkest value among itself and the four to its left. A bar of
            // one module grows from 5 to 9 pixels and a gap of one module shrinks from 5 to 1. The
            // first four pixels of a line lack such neighbours and stay.
            symbol.image->ptr(y)[x] = *std::min_element(row + x - kSpread, row + x + 1);
        }
    }
    const PDF417_Deblur::DecodeInfos infos = CountedBefore(symbol, 4, 40);
    for (const auto& info : infos) info->ecLevel = kLevel;
    EXPECT_EQ(Read<PDF417_Deblur>(symbol, infos), "HEAVY INK");
}

TEST(PDF417Deblur, FindsNothingInOtherPictures) {
    std::mt19937 random(orvane::testing::TestSeed(6));
    for (const bool isNoise : {false, true}) {
        Symbol symbol("55", "NOTHING", 3, {.modulePixels = 3}, random);
        // The image is overwritten but the area still claims both patterns and a codeword width,
        // so it is the picture itself that must make the readers give up.
        for (int y = 0; y < symbol.image->GetRows(); ++y) {
            uint8_t* row = symbol.image->ptr(y);
            std::generate_n(row, symbol.image->GetCols(), [&] { return uint8_t(isNoise ? random() : 200); });
        }
        EXPECT_EQ(Read<PDF417_Deblur>(symbol, {}), "nothing");
        EXPECT_EQ(Read<MicroPDF417_Deblur>(symbol, {}), "nothing");
    }
}

TEST(PDF417Deblur, VotesTheSizeOfTheSymbol) {
    PDF417_Deblur deblur(nullptr, nullptr);
    // No attempts at all: the score is 0, and -1 marks the rows as unknown.
    EXPECT_EQ(deblur.CollectVotes({}), 0);
    EXPECT_EQ(deblur.GetSymbol().rows, -1);
    PDF417_Deblur::DecodeInfos infos;
    for (int rows : {12, 10}) {
        infos.push_back(orvane::MakeOVRefOfObject<PDF417DecodeInfo>());
        infos.back()->rowCount = rows;
        infos.back()->columnCount = 5;
        // Each attempt saw one side. Together they make 3, so 5 columns have 7 intervals.
        infos.back()->sides = rows == 12 ? 1 : 2;
        // The negative hint counts as 0, so the sum is 4.
        infos.back()->candidateHint = rows == 12 ? -1 : 4;
        infos.back()->score = float(rows);
    }
    EXPECT_EQ(deblur.CollectVotes(infos), 12);
    EXPECT_EQ(deblur.GetSymbol().rows, 10) << "the smaller of equal ones";
    EXPECT_EQ(deblur.GetSymbol().intervals, 7);
    EXPECT_EQ(deblur.GetCandidateHint(), 4);
}

// What an attempt may hand on when it took something else for the symbol.
OVRef<PDF417DecodeInfo> MakeWildInfo(std::mt19937& random) {
    const auto info = orvane::MakeOVRefOfObject<PDF417DecodeInfo>();
    // Both ends are included. The remainder becomes an int before `least` is added, or negative
    // bounds would wrap around in unsigned arithmetic.
    const auto pick = [&random](int least, int most) { return least + int(random() % (most - least + 1)); };
    info->rowCount = pick(-1, 95);
    info->columnCount = pick(-1, 35);
    info->ecLevel = pick(-1, 9);
    info->sides = uint8_t(pick(0, 3));
    info->codewordWidth = float(pick(-1, 200));
    info->upsideDown = pick(0, 1) == 1;
    info->ccA = pick(0, 1) == 1;
    for (auto& point : info->points) point.Set(pick(-50, 700), pick(-50, 400));
    // About half of the attempts with a usable size still go without votes, as the merge must skip
    // those.
    if (info->rowCount < 1 || info->columnCount < 1 || pick(0, 1) == 0) return info;
    // One or two columns more than counted, for one indicator or both, so the matrix doesn't
    // always fit the size that is voted.
    info->valueVotes = orvane::MakeOVRefOfObject<ValueVotes>(info->rowCount, info->columnCount + pick(1, 2));
    for (std::vector<RankedValue>& values : info->valueVotes->cells) {
        // Braces evaluate their parts from left to right, so the same random state gives the same
        // values.
        for (int i = pick(0, 2); i > 0; --i) values.push_back({pick(-1, 1000), pick(0, 9), pick(-1, 0x1FFFF)});
    }
    return info;
}

TEST(SlowPDF417DeblurFuzz, WildZonesAndCounts) {
    constexpr int kSeconds = 5;
    orvane::testing::FuzzRun run(kSeconds);
    const Symbol pdf417("55", "FUZZED", 4, {.modulePixels = 3, .blurModules = 0.3}, run.random);
    const Symbol micro("84", "FUZZED", 3, {.modulePixels = 3, .blurModules = 0.3}, run.random);
    do {
        run.StartRound();
        const auto pick = [&run](int least, int most) { return least + int(run.random() % (most - least + 1)); };
        const OVMatrix& whole = pick(0, 1) ? *pdf417.image : *micro.image;
        // The rectangle may stick out of the picture or miss part of the symbol, so the crop can
        // cut through patterns and rows.
        const OVMatrix image(whole, orvane::OVRect_<int>(pick(-20, 60), pick(-20, 60), pick(20, 500), pick(5, 300)));
        // In a do loop, continue goes on to the condition, so the time limit holds for empty crops
        // too.
        if (image.empty()) continue;
        const auto area = orvane::MakeOVRefOfObject<orvane::lvx::LVX_CodeArea>(image.GetCols(), image.GetRows());
        const int right = image.GetCols(), bottom = image.GetRows();
        orvane::OVQuadPoints zone{{{0, 0}, {right, 0}, {right, bottom}, {0, bottom}}};
        // Corners move by up to 30 pixels either way, beyond the image as well, and in a low crop
        // they may even cross.
        for (auto& corner : zone) corner.Set(corner.x + pick(-30, 30), corner.y + pick(-30, 30));
        area->SetVertices(zone);
        area->pdf417.startFound = pick(0, 1);
        area->pdf417.stopFound = pick(0, 1);
        area->pdf417.minCodewordWidth = float(pick(-1, 120));
        // The larger width is drawn as an addition, so the pair stays in order even when both are
        // negative.
        area->pdf417.maxCodewordWidth = area->pdf417.minCodewordWidth + float(pick(0, 5));
        PDF417_Deblur::DecodeInfos infos;
        for (int i = pick(0, 3); i > 0; --i) infos.push_back(MakeWildInfo(run.random));
        for (const bool isMicro : {false, true}) {
            // A generic lambda keeps the real type of the reader, so the micro reader's own
            // CollectVotes is called. The micro reader gets the area as the first one left it.
            const auto read = [&](auto&& deblur) {
                deblur.SetDecodeInfos(&infos);
                deblur.CollectVotes(infos);
                deblur.Run(image, *area);
            };
            if (isMicro) {
                read(MicroPDF417_Deblur(nullptr, nullptr));
            } else {
                read(PDF417_Deblur(nullptr, nullptr));
            }
        }
    } while (run.HasTime());
}

}  // namespace
}  // namespace matrixcore::pdf417
