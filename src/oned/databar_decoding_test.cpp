/*
 * Draws DataBar symbols and checks what the decoders read from them, on two routes. Pictures go
 * through DecodeZone, which runs DecodeLinear on a drawn zone; module counts that CountModules
 * takes from the drawing go straight to the line and stacked-row decoders, without a picture. Some
 * symbols have to be refused. A test hands one random generator from picture to picture, so the
 * order of its cases can influence the pictures.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "decode/blurred/stacked_databar_rows.h"
#include "oned/characters/module_count_runs.h"
#include "oned/oned_decoder.h"
#include "settings/format_specification.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

// GS1 data without its brackets.
std::string TextOf(const std::string& data) {
    std::string text = data;
    std::erase_if(text, [](char c) { return c == '[' || c == ']'; });
    return text;
}

// `text` is made from `data` unless a case gives it, so it must be declared after `data`. Tests
// that compare the text of a 13 digit number give it themselves, as a check digit is added.
struct DataBarCase {
    uint64_t format;
    const char* symbology;
    std::string data;
    int height;  // modules
    std::vector<std::string> options;
    std::string text = TextOf(data);
};

// 13 digits without the check digit and 14 with it: the weighted sum is 50, so it is 0.
const std::string kNumber = "0950110153001", kNumberText = "09501101530010";

// The implied identifier is asked for with codes of these formats.
OVRef<matrixcore::Result> DecodeZone(testing::LinearZone& zone, uint64_t formats, uint64_t withIdentifier = 0) {
    // `others` has nothing set and stands alone in the list when no identifier is asked for.
    LVX_BarcodeFormatSpecification specification, others;
    specification.SetBarcodeFormatIds(withIdentifier);
    specification.includeImpliedAI01 = 1;
    std::vector<LVX_BarcodeFormatSpecification*> specifications{&others};
    // The specification that asks goes first, as `hints` below takes the one at the front.
    if (withIdentifier) specifications.insert(specifications.begin(), &specification);
    DecodeHints hints;
    hints.formats = formats;
    hints.specification = specifications.front();
    CodeAreaGroupInfo progress;
    LinearRelay relay;
    return DecodeLinear({&zone.area, zone.binary.get(), &specifications, &hints}, progress, relay);
}

OVRef<matrixcore::Result> Decode(const DataBarCase& c, const testing::Look& look, std::mt19937& random,
                                 uint64_t withIdentifier = 0) {
    testing::LinearZone zone(
        testing::MakePicture(testing::DrawSymbol({c.symbology, c.data, c.options}, c.height), look, random));
    return DecodeZone(zone, c.format, withIdentifier);
}

TEST(DataBarDecoding, CornersFollowTheBarsInAnAreaWithAnEdgeAskew) {
    constexpr int kModule = 3;
    std::mt19937 random(testing::TestSeed(1));
    const testing::SymbolPicture picture =
        testing::MakePicture(testing::DrawSymbol({"31", "[01]98898765432106[3202]012345[15]991231", {}}, 34),
                             {.modulePixels = kModule, .marginModules = 20}, random);
    for (int first : {0, 2}) {  // the area begins at either end of the bars
        testing::LinearZone zone(picture);
        OVQuadPoints vertices = zone.area.GetVertices();
        // Moves one corner up by 36 pixels; the result points compared below may differ by 3 at
        // most.
        vertices[0].y -= 12 * kModule;  // as if there were more print above the code's left half
        // Starting at vertex 2 turns the order by half, while the outline stays the same.
        std::rotate(vertices.begin(), vertices.begin() + first, vertices.end());
        zone.area.SetVertices(vertices);
        const OVRef<matrixcore::Result> result = DecodeZone(zone, BF_GS1_DATABAR_EXPANDED);
        ASSERT_TRUE(result) << first;
        const auto& points = result->resultPoints;
        ASSERT_EQ(points.size(), 4u);
        // Points 0 and 1 must be level, and so must 2 and 3, although the area's edge is not.
        for (int i : {0, 2}) EXPECT_NEAR(points[i]->getY(), points[i + 1]->getY(), kModule) << first << " " << i;
    }
}

TEST(DataBarDecoding, ZonesGiveTextAndFormat) {
    const std::string item = "[01]98898765432106";
    struct Kind {
        DataBarCase code;
        uint64_t format;  // as the height tells
        uint64_t columns, rows;
    };
    std::mt19937 random(testing::TestSeed(1));
    // The first format is the one asked for, the second the one expected back: symbology 29 comes
    // back as omnidirectional at a height of 33 modules and as truncated at 13. Columns count
    // modules, but rows count the rows of the symbol, so the stacked ones with --cols=1, 2 and 3
    // have 49, 98 and 147 columns.
    for (const Kind& kind : std::vector<Kind>{
             {{BF_GS1_DATABAR_OMNIDIRECTIONAL, "29", kNumber, 33, {}, kNumberText},
              BF_GS1_DATABAR_OMNIDIRECTIONAL,
              92,
              1},
             {{BF_GS1_DATABAR_OMNIDIRECTIONAL, "29", kNumber, 13, {}, kNumberText}, BF_GS1_DATABAR_TRUNCATED, 92, 1},
             {{BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, "80", kNumber, 69, {}, kNumberText},
              BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL,
              46,
              2},
             {{BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, "79", kNumber, 26, {}, kNumberText},
              BF_GS1_DATABAR_STACKED,
              46,
              2},
             {{BF_GS1_DATABAR_LIMITED, "30", kNumber, 20, {}, kNumberText}, BF_GS1_DATABAR_LIMITED, 70, 1},
             {{BF_GS1_DATABAR_EXPANDED, "31", item + "[3103]001750", 34, {}}, BF_GS1_DATABAR_EXPANDED, 147, 1},
             {{BF_GS1_DATABAR_EXPANDED, "31", item + "[3202]012345[15]991231", 34, {}},
              BF_GS1_DATABAR_EXPANDED,
              196,
              1},
             {{BF_GS1_DATABAR_EXPANDED, "31", item + "[3922]795", 34, {}}, BF_GS1_DATABAR_EXPANDED, 179, 1},
             {{BF_GS1_DATABAR_EXPANDED, "31", item + "[3932]040795", 34, {}}, BF_GS1_DATABAR_EXPANDED, 179, 1},
             {{BF_GS1_DATABAR_EXPANDED, "31", "[01]12345678901231[21]ab;C", 34, {}}, BF_GS1_DATABAR_EXPANDED, 228, 1},
             {{BF_GS1_DATABAR_EXPANDED, "31", "[21]x", 34, {}}, BF_GS1_DATABAR_EXPANDED, 98, 1},
             {{BF_GS1_DATABAR_EXPANDED_STACKED, "81", item + "[10]ABCDEF12345", 110, {"--cols=2"}},
              BF_GS1_DATABAR_EXPANDED_STACKED,
              98,
              3},
             {{BF_GS1_DATABAR_EXPANDED_STACKED, "81", item + "[3202]012345", 110, {"--cols=1"}},
              BF_GS1_DATABAR_EXPANDED_STACKED,
              49,
              4},
             {{BF_GS1_DATABAR_EXPANDED_STACKED, "81", item + "[10]ABCDEF12345", 70, {"--cols=3"}},
              BF_GS1_DATABAR_EXPANDED_STACKED,
              147,
              2},
         }) {
        // 181 degrees is upside down and one degree askew besides; `mirrored` is expected there
        // and not at 0.
        for (double degrees : {0.0, 181.0}) {
            const testing::Look look{.modulePixels = 3, .degrees = degrees, .blurModules = 0.3, .noiseSigma = 4};
            const OVRef<matrixcore::Result> result = Decode(kind.code, look, random);
            ASSERT_TRUE(result) << kind.code.data << " " << kind.code.symbology << " at " << degrees;
            EXPECT_EQ(result->text, kind.code.text);
            EXPECT_EQ(result->format, kind.format) << kind.code.symbology << " " << kind.code.height;
            EXPECT_EQ(result->mirrored, degrees > 90) << kind.code.data;
            ASSERT_TRUE(result->moduleMatrix) << kind.code.data;
            EXPECT_EQ(result->moduleMatrix->width, kind.columns) << kind.code.data;
            EXPECT_EQ(result->moduleMatrix->height, kind.rows) << kind.code.data;
        }
    }
}

// Where the last bars melt together, most rows show a last character with a module in the wrong place. One number in 79
// passes the check.
TEST(DataBarDecoding, MeltedGuardsMakeNoOtherNumber) {
    testing::DrawnSymbol symbol = testing::DrawSymbol({"29", "0340720697004", {}}, 40);
    cv::Mat& modules = symbol.modules;
    // Zero is dark. The view shares the matrix data, so this changes the symbol itself: the last
    // but one column turns dark in the lower two thirds, while the upper third keeps its bars.
    modules.col(modules.cols - 2).rowRange(modules.rows / 3, modules.rows) = 0;
    std::mt19937 random(1);
    testing::LinearZone zone(testing::MakePicture(symbol, {.modulePixels = 2}, random));
    const OVRef<matrixcore::Result> result = DecodeZone(zone, BF_GS1_DATABAR_OMNIDIRECTIONAL);
    ASSERT_TRUE(result);
    // A misread that passes the check would succeed with other digits, so success alone proves
    // nothing here.
    EXPECT_EQ(result->text, "03407206970040");
}

// Read upside down, their bars and spaces make a symbol again. These pass its check.
TEST(DataBarDecoding, LightCodesOnADarkGroundMakeNoOtherNumber) {
    std::mt19937 random(1);
    for (const DataBarCase& c : std::vector<DataBarCase>{
             {BF_GS1_DATABAR_OMNIDIRECTIONAL, "29", "6176520575344", 33, {}},
             {BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, "80", "8212292077687", 69, {}},
             {BF_GS1_DATABAR_LIMITED, "30", "1488800053086", 20, {}},
         }) {
        // Half a module of margin leaves hardly any ground around the bars; ten modules leave
        // plenty.
        for (const double margin : {0.5, 10.0}) {  // the ground may be cut off
            testing::SymbolPicture picture = testing::MakePicture(
                testing::DrawSymbol({c.symbology, c.data, {}}, c.height), {.marginModules = margin}, random);
            // Swaps dark and light in place once the picture is made, so that bars become spaces.
            cv::bitwise_not(picture.image, picture.image);
            testing::LinearZone zone(picture);
            const OVRef<matrixcore::Result> result = DecodeZone(zone, c.format);
            // The message is only put together when the expectation fails, so `result` isn't null
            // where its text is read.
            EXPECT_FALSE(result) << c.symbology << " " << margin << ": " << result->text;
        }
    }
}

TEST(DataBarDecoding, TheIdentifierIsAddedOnRequest) {
    std::mt19937 random(1);
    const DataBarCase full{BF_GS1_DATABAR_OMNIDIRECTIONAL, "29", kNumber, 33, {}};
    const DataBarCase truncated{BF_GS1_DATABAR_OMNIDIRECTIONAL, "29", kNumber, 13, {}};
    const DataBarCase stacked{BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, "79", kNumber, 26, {}};
    // `code` is a reference, so the three codes above must outlive the table.
    struct Case {
        const char* name;
        const DataBarCase& code;
        uint64_t withIdentifier;
        std::string text;
    };
    // What counts is the format found, not the one asked for: the full and the truncated code are
    // both read as omnidirectional, but 01 comes in front only if the format that the height tells
    // is in `withIdentifier`.
    for (const Case& c : std::vector<Case>{
             {"full", full, BF_GS1_DATABAR_OMNIDIRECTIONAL, "01" + kNumberText},
             {"truncated", truncated, BF_GS1_DATABAR_TRUNCATED, "01" + kNumberText},
             {"stacked", stacked, BF_GS1_DATABAR_STACKED, "01" + kNumberText},
             {"full, asked for with truncated ones", full, BF_GS1_DATABAR_TRUNCATED, kNumberText},
         }) {
        const OVRef<matrixcore::Result> result = Decode(c.code, {}, random, c.withIdentifier);
        ASSERT_TRUE(result) << c.name;
        EXPECT_EQ(result->text, c.text) << c.name;
    }
}

// Module counts of the drawn rows, from the first bar on.
std::vector<std::vector<int>> CountModules(const testing::DrawnSymbol& symbol, int rows) {
    std::vector<std::vector<int>> counts;
    for (int row = 0; row < rows; ++row) {
        const uint8_t* line = symbol.modules.ptr((2 * row + 1) * symbol.modules.rows / (2 * rows));
        int x = 0;
        while (line[x] != 0) ++x;
        std::vector<int>& widths = counts.emplace_back();
        // Goes one step beyond the last column to close the last run; the test of x comes first so
        // that nothing is read there.
        for (int start = x; x <= symbol.modules.cols; ++x) {
            if (x < symbol.modules.cols && line[x] == line[start]) continue;
            widths.push_back(x - start);
            start = x;
        }
        // Bars and spaces alternate from a bar on, so an even count ends in a space.
        if (widths.size() % 2 == 0) widths.pop_back();  // paper behind the last bar
    }
    return counts;
}

// As lines come from deblurring: settled module counts and nothing else.
TEST(DataBarDecoding, LinesOfModuleCountsAreRead) {
    for (const DataBarCase& c : std::vector<DataBarCase>{
             {BF_GS1_DATABAR_OMNIDIRECTIONAL, "29", kNumber, 33, {}, kNumberText},
             {BF_GS1_DATABAR_LIMITED, "30", kNumber, 20, {}, kNumberText},
             {BF_GS1_DATABAR_EXPANDED, "31", "[01]98898765432106[3202]012345", 34, {}},
         }) {
        const std::vector<int> counts = CountModules(testing::DrawSymbol({c.symbology, c.data, {}}, c.height), 1)[0];
        std::vector<SegmentInfo> runs;
        int length = 0;
        ModuleCountsToScanSegments(counts, runs, length);
        OnedScanRange range;
        OVRef<matrixcore::Result> result;
        const auto decode = [&](LVXOnedDecoder&& decoder) {
            // The decoder gets no code area; it has only the runs and the fragment decoder set
            // here for the format.
            decoder.mFragmentDecoder = SelectFragmentDecoder(c.format);
            decoder.DecodeByScanLine(result, {runs, length}, c.format, range);
        };
        // The format of a case picks one of the three; Limited is read with the base class.
        if (c.format == BF_GS1_DATABAR_OMNIDIRECTIONAL) decode(LVXDatabarDecoder(nullptr));
        if (c.format == BF_GS1_DATABAR_EXPANDED) decode(LVXDatabarExpandedDecoder(nullptr));
        if (c.format == BF_GS1_DATABAR_LIMITED) decode(LVXOnedDecoder(nullptr));
        ASSERT_TRUE(result) << c.symbology;
        EXPECT_EQ(result->text, c.text);
        EXPECT_LE(result->getConfidence(), 100);
    }
}

TEST(DataBarDecoding, StackedRowsOfModuleCountsAreJoined) {
    struct Case {
        DataBarCase code;
        int rows;
    };
    // Both symbols have two rows, so CountModules samples them at a quarter and at three quarters
    // of the height.
    for (const Case& c : std::vector<Case>{
             {{BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL, "80", kNumber, 69, {}, kNumberText}, 2},
             {{BF_GS1_DATABAR_EXPANDED_STACKED, "81", "[01]90012345678908[10]MW13", 70, {"--cols=2"}}, 2},
         }) {
        const testing::DrawnSymbol symbol =
            testing::DrawSymbol({c.code.symbology, c.code.data, c.code.options}, c.code.height);
        std::vector<std::vector<ModuleCountEntry>> rows;
        for (const std::vector<int>& counts : CountModules(symbol, c.rows)) {
            std::vector<ModuleCountEntry>& row = rows.emplace_back();
            for (int count : counts) row.emplace_back().moduleCount = count;
        }
        // One empty candidate list for each row.
        std::vector<std::vector<CandidateGroup>> candidates(rows.size());
        OVRef<matrixcore::Result> result;
        std::vector<int> sequence;
        DecodeStackedDataBarFromSegments(result, sequence, 0, rows, candidates, static_cast<int>(c.code.format),
                                         nullptr);
        ASSERT_TRUE(result) << c.code.symbology;
        EXPECT_EQ(result->text, c.code.text);
    }
}

TEST(DataBarDecoding, ExpandedSymbolsWithDoubtfulEndsAreRefused) {
    const testing::DrawnSymbol symbol = testing::DrawSymbol({"31", "[01]98898765432106[3202]012345", {}}, 34);
    std::vector<SegmentInfo> runs;
    int length = 0;
    ModuleCountsToScanSegments(CountModules(symbol, 1)[0], runs, length);
    LVXDatabarExpandedDecoder decoder(nullptr);
    decoder.mFragmentDecoder = SelectFragmentDecoder(BF_GS1_DATABAR_EXPANDED);
    OVRef<matrixcore::Result> result;
    OnedScanRange range;
    // This first reading fills the decoder's units and their sequence, which the steps below alter
    // and read again.
    decoder.DecodeByScanLine(result, {runs, length, {.tolerateOne = false}}, BF_GS1_DATABAR_EXPANDED, range);
    ASSERT_TRUE(result);

    // Reads the characters again from the units kept in the decoder, with fresh outputs and a
    // score of 100 each time.
    const auto isRead = [&decoder] {
        std::string text, rawText;
        std::vector<int> moduleCounts;
        bool isLinked = false;
        int score = 100, meanScore = 0;
        return decoder.mFragmentDecoder->DecodeCharacters(&decoder, text, rawText, {}, moduleCounts, isLinked, score,
                                                          meanScore);
    };
    // Gives the second candidate of a unit a score of 50, which makes it a rival to the first.
    const auto doubtFinder = [&decoder](size_t place) {
        decoder.mUnits[decoder.mUnitSequence[place]].mCandidates[1].mScore = 50;
    };
    EXPECT_TRUE(isRead());
    // The doubts pile up: with one doubtful end the symbol is still read, with both it is refused.
    doubtFinder(1);
    EXPECT_TRUE(isRead()) << "the other end is sure";
    doubtFinder(decoder.mUnitSequence.size() - 2);
    EXPECT_FALSE(isRead());
}

// The expanded finder sequences have their order; a row can't be followed by just any other.
TEST(DataBarDecoding, FindersFollowEachOtherAsTheSequencesSay) {
    LVXDataBarExpandedStackedDecoder decoder(nullptr);
    // The steps from 0 to 1 and from 9 to 10 are allowed; the same finder twice, 0 behind 12, and
    // -1 in front are not.
    for (const auto& [previous, next, isValid] : std::vector<std::tuple<int, int, bool>>{
             {0, 1, true}, {9, 10, true}, {2, 2, false}, {11, 11, false}, {12, 0, false}, {-1, 0, false}}) {
        EXPECT_EQ(decoder.IsValidSegmentLayout(previous, next), isValid) << previous << " " << next;
    }
}

}  // namespace
}  // namespace orvane::lvx
