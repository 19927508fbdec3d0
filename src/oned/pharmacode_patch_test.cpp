/*
 * Checks the readers of one-track pharmacodes and patch codes on drawn pictures. The pharmacode
 * tests draw a symbol or a list of element widths, put it into a LinearZone and decode that with a
 * module size chosen by the test. The patch code tests paint bars directly into a blank page and
 * read the page as a whole. Refusals matter as much as readings here, since both codes are little
 * more than a few stripes.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <climits>
#include <random>
#include <string>
#include <vector>

#include "oned/codes/patch_code_decoder.h"
#include "oned/codes/pharmacode_decoder.h"
#include "testing/linear_codes.h"
#include "testing/linear_zone.h"

namespace orvane::lvx {
namespace {

// The symbol is drawn at 4 pixels a module whatever moduleSize says, so a test can give the
// decoder a wrong or unknown size. The generator is seeded anew on each call.
OVRef<matrixcore::Result> DecodePharmacode(const testing::DrawnSymbol& symbol, double degrees, float moduleSize,
                                           uint64_t formats = BF_PHARMACODE_ONE_TRACK) {
    std::mt19937 random(testing::TestSeed(1));
    const testing::Look look{
        .modulePixels = 4, .degrees = degrees, .blurModules = 0.3, .noiseSigma = 4, .marginModules = 4};
    testing::LinearZone zone(testing::MakePicture(symbol, look, random));
    zone.area.moduleSize = moduleSize;
    DecodeHints hints;
    hints.formats = formats;
    return DecodeOneTrackPharmacode(zone.area, zone.binary, hints);
}

TEST(Pharmacode, IsReadFromBothEnds) {
    struct Case {
        std::string value, fromOtherEnd;
    };
    // From the right, the bar at place n adds 2^n if narrow and twice that if wide. 32 is four
    // narrow bars and a wide one at the right, 16+8+4+2+2; from the other end the wide bar counts
    // 32, and 32+8+4+2+1 = 47. 31 and 510 have bars of one width only and read alike both ways.
    for (const auto& [value, fromOtherEnd] :
         std::vector<Case>{{"1234", "1835"}, {"31", "31"}, {"32", "47"}, {"510", "510"}}) {
        const testing::DrawnSymbol symbol = testing::DrawSymbol({"51", value, {}}, 40);
        for (float moduleSize : {4.0f, -1.0f}) {
            const OVRef<matrixcore::Result> result = DecodePharmacode(symbol, 0, moduleSize);
            ASSERT_TRUE(result) << value;
            EXPECT_EQ(result->text, value);
            ASSERT_EQ(result->attachedObjects.size(), 1u);
            EXPECT_EQ(result->attachedObjects[0]->text, fromOtherEnd);
            // The module matrix has one column for each module of the drawn symbol.
            EXPECT_EQ(result->moduleMatrix->width, static_cast<uint64_t>(symbol.modules.cols));
        }
        const OVRef<matrixcore::Result> turned = DecodePharmacode(symbol, 180, 4);
        ASSERT_TRUE(turned) << value;
        EXPECT_EQ(turned->text, fromOtherEnd);
    }
}

// Ink widens the bars by a quarter of a module, or makes them as much thinner.
TEST(Pharmacode, InkChangesNoValue) {
    struct Case {
        std::vector<int> quarters;
        const char* value;
    };
    // Widths are in quarters of a module: 4 for a narrow bar, 12 for a wide one and 8 for a space,
    // each off by one. Narrow, wide, narrow, narrow, wide gives 16+16+4+2+2 = 40. Where the bars
    // are all alike, only the spaces tell 31 from 62.
    for (const auto& [quarters, value] : std::vector<Case>{
             {{5, 7, 13, 7, 5, 7, 5, 7, 13}, "40"},
             {{3, 9, 11, 9, 3, 9, 3, 9, 11}, "40"},
             {{5, 7, 5, 7, 5, 7, 5, 7, 5}, "31"},
             {{13, 7, 13, 7, 13, 7, 13, 7, 13}, "62"},
             {{11, 9, 11, 9, 11, 9, 11, 9, 11}, "62"},
         }) {
        std::mt19937 random(testing::TestSeed(1));
        const testing::Look look{.modulePixels = 1.5, .degrees = 0, .marginModules = 20};
        testing::LinearZone zone(testing::MakePicture(testing::DrawElements(quarters), look, random));
        // Four quarters of 1.5 pixels make a module of 6.
        zone.area.moduleSize = 6;
        DecodeHints hints;
        hints.formats = BF_PHARMACODE_ONE_TRACK;
        const OVRef<matrixcore::Result> result = DecodeOneTrackPharmacode(zone.area, zone.binary, hints);
        ASSERT_TRUE(result) << value;
        EXPECT_EQ(result->text, value);
    }
}

TEST(Pharmacode, OtherStripesAreRefused) {
    const testing::DrawnSymbol code = testing::DrawSymbol({"51", "117480", {}}, 40);
    EXPECT_FALSE(DecodePharmacode(code, 0, 4, BF_CODE_128));
    // At 4 pixels a module, half a pixel makes the code seem eight times as many modules wide.
    EXPECT_FALSE(DecodePharmacode(code, 0, 0.5f));                                       // too many modules
    EXPECT_FALSE(DecodePharmacode(testing::DrawSymbol({"51", "117480", {}}, 3), 0, 4));  // too flat
    EXPECT_FALSE(DecodePharmacode(testing::DrawSymbol({"51", "12", {}}, 40), 0, 4));     // bars that ran together
    // One space three times as wide as the others, as in codes that lost their thin bars.
    EXPECT_FALSE(DecodePharmacode(testing::DrawElements({1, 2, 3, 2, 1, 6, 1, 2, 3}), 0, 4));
    // In the last case, four units make a module of 16 pixels. Bars of 4 and 12 units would pass
    // for narrow and wide, but spaces of 5 units are far from the two modules of a pharmacode.
    EXPECT_FALSE(DecodePharmacode(testing::DrawElements({2, 2, 2, 2, 2, 2, 2, 2, 2, 2, 2}), 0, 4));  // a fence
    EXPECT_FALSE(DecodePharmacode(testing::DrawElements({1, 2, 5, 2, 1, 2, 5, 2, 5, 2, 1}), 0, 4));  // too wide
    // Bars of Industrial 2 of 5, a little thinner than printed.
    EXPECT_FALSE(DecodePharmacode(testing::DrawElements({4, 5, 12, 5, 4, 5, 4, 5, 12, 5, 4}), 0, 16));
}

// A blank page, with 0 for paper and 255 for ink, into which bars are painted.
struct PatchPage {
    PatchPage(int columns, int rows) : binary(MakeOVRefOfObject<OVMatrix>(rows, columns, OVMatrix::k8U)) {
        for (int y = 0; y < rows; ++y) std::fill_n(binary->ptr(y), columns, 0);
    }
    // Nothing is clipped, so the rectangle has to lie within the page.
    void Draw(int x, int y, int width, int height) {
        for (int row = y; row < y + height; ++row) std::fill_n(binary->ptr(row) + x, width, 255);
    }
    // Bars along the left (or right) edge, or along the upper one.
    void DrawPatch(const std::vector<int>& elements, int unit, int margin, bool isUpright = true) {
        int place = margin;
        for (size_t i = 0; i < elements.size(); ++i) {
            const int width = elements[i] * unit;
            // Even places are bars and odd ones spaces, which only move the place on. The bars
            // stop 60 pixels short of the page at both ends.
            if (i % 2 == 0 && isUpright) Draw(place, 60, width, binary->GetRows() - 120);
            if (i % 2 == 0 && !isUpright) Draw(60, place, binary->GetCols() - 120, width);
            place += width;
        }
    }
    OVRef<OVMatrix> binary;
};

std::string ReadPatch(const PatchPage& page, const PatchCodeSearchingMarginSetting* margins = nullptr) {
    const OVRef<matrixcore::Result> result = LVXPatchCodeDecoder(page.binary, margins).Decode();
    return result ? result->text : "";
}

TEST(PatchCode, EveryTypeIsReadInTheMargins) {
    for (int type = 0; type < 6; ++type) {
        std::string name;
        std::vector<int> elements;
        GetPatchCodeInfo(name, type, elements);
        for (bool isUpright : {true, false}) {
            PatchPage page(1000, 1400);
            page.DrawPatch(elements, 4, 30, isUpright);
            EXPECT_EQ(ReadPatch(page), name) << isUpright;
        }
        PatchPage opposite(1000, 1400);  // read from the page's edge inwards
        // The list is turned round in place, so this has to follow the loop that draws it
        // forwards. From 850, the 20 units of patch 1 take 80 pixels and end 70 before the right
        // edge.
        std::reverse(elements.begin(), elements.end());
        opposite.DrawPatch(elements, 4, 850);
        EXPECT_EQ(ReadPatch(opposite), name);
    }
}

TEST(PatchCode, OnlyMarksInTheMarginsCount) {
    const std::vector<int> patch1{5, 2, 5, 2, 2, 2, 2};
    PatchPage blank(1000, 1400), inside(1000, 1400), large(1000, 1400);
    inside.DrawPatch(patch1, 4, 450);
    EXPECT_EQ(ReadPatch(blank), "");
    EXPECT_EQ(ReadPatch(inside), "");
    EXPECT_EQ(ReadPatch(PatchPage(3, 2)), "");

    PatchCodeSearchingMarginSetting margins;
    margins.measuredByPercentage = 0;
    margins.left = INT_MAX;  // the whole page
    EXPECT_EQ(ReadPatch(inside, &margins), "Patch 1");
    // 20 units of 14 pixels make 280 of the 1000 columns, too large a mark even though the margin
    // now covers the page.
    large.DrawPatch(patch1, 14, 30);  // a quarter of the page
    EXPECT_EQ(ReadPatch(large, &margins), "");

    // In each of these the first four bars alone would look like a whole patch code, so the bar
    // behind them has to be noticed. In going they end at 120 + 80 = 200 and the fifth begins at
    // 208.
    PatchPage begun(1000, 1400), going(1000, 1400), wide(1000, 1400);  // codes that the page cuts off
    begun.DrawPatch({5, 2, 5, 2, 2, 2, 2, 2, 5}, 4, 30);
    going.DrawPatch({2, 2, 5, 2, 5, 2, 2, 2, 2}, 4, 120);  // its fifth bar lies behind the margin
    wide.DrawPatch({5, 2, 5, 2, 2, 2, 2, 6, 5}, 4, 30);    // with a wide space behind four bars
    EXPECT_EQ(ReadPatch(begun), "");
    EXPECT_EQ(ReadPatch(going), "");
    EXPECT_EQ(ReadPatch(wide), "");
}

}  // namespace
}  // namespace orvane::lvx
