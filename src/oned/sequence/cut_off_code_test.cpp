/*
 * Checks IsPartOfLongerCode against made-up rows of one printed symbol. AddRow turns module widths
 * into a decoded row, with paper, further bars or a ragged last bar at the symbol's ends, and
 * AddUnit lists the start, the characters and the stop. Rows must come first, since AddUnit takes
 * its places from the first one.
 */
#include "oned/sequence/cut_off_code.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// Industrial 2 of 5: 2 wide bars and a narrow one, two characters, then wide, narrow, wide.
const std::vector<int> kSymbol{3, 1, 3, 1, 1, 1, 1, 1, 1, 1, 3, 1, 3, 1, 1, 1,
                               3, 1, 1, 1, 1, 1, 1, 1, 3, 1, 3, 1, 1, 1, 3};

struct Row {
    int paperBefore = 12, paperBehind = 12;  // modules
    // With 0 the paper widths go unused, and the row starts and ends with the symbol's own bars.
    int bars = 0;                            // behind the paper
    int tear = 0;                            // modules that the last bar loses from row to row
};

void AddRow(LVXOnedDecoderBase& decoder, const Row& row, int index) {
    constexpr int kPixels = 4;
    std::vector<int> widths;
    for (int bar = 1; bar <= row.bars; ++bar) widths.insert(widths.end(), {1, bar < row.bars ? 1 : row.paperBefore});
    widths.insert(widths.end(), kSymbol.begin(), kSymbol.end());
    // For a tear of 1 the three rows end in bars of 12, 16 and 20 pixels. Their spread of 8
    // exceeds a quarter of the widest, 5, which counts as ragged.
    widths.back() += index * row.tear;
    for (int bar = 1; bar <= row.bars; ++bar) widths.insert(widths.end(), {bar == 1 ? row.paperBehind : 1, 1});
    for (int& width : widths) width *= kPixels;
    decoder.mScanRows.push_back(MakeRowDecoderFromWidths(&decoder, widths, false));
}

void AddUnit(LVXOnedDecoderBase& decoder, int kind, int element, int listed) {
    int index = -1;
    OnedUnit& unit = decoder.NewUnit(index);
    unit.mKind = kind;
    unit.mFirstElement = decoder.mScanRows.front()->mElements[element].finerStart;
    unit.mCandidates[0].mElementCount = listed;
    decoder.mUnitSequence.push_back(index);
}

TEST(PartOfLongerCode, IsToldByPrintBesideItsEnds) {
    struct Case {
        const char* name;
        Row row;
        bool isPart;
    };
    for (const Case& c : std::vector<Case>{
             {"alone, cropped closely", {}, false},
             {"bars beyond paper", {12, 12, 2}, false},
             {"a frame close to it", {2, 2, 1}, false},
             {"bars go on before it", {1, 12, 2}, true},
             {"bars go on behind it", {12, 1, 2}, true},
             {"a last bar close behind it", {12, 1, 1}, true},
             {"a torn last bar", {12, 12, 1, 1}, true},
         }) {
        LVXOnedDecoderBase decoder;
        decoder.mBarcodeFormat = BF_INDUSTRIAL_25;
        for (int i = 0; i < 3; ++i) AddRow(decoder, c.row, i);
        const int first = 2 * c.row.bars;
        AddUnit(decoder, OUK_START, first, 3);
        // The start covers 6 elements and a character 10, spaces included, so the stop begins at 6
        // + 2 * 10 = 26. The listed counts of 3 and 5 are bars alone.
        for (int i = 0; i < 2; ++i) AddUnit(decoder, OUK_CHARACTER, first + 6 + 10 * i, 5);
        AddUnit(decoder, OUK_STOP, first + 26, 3);
        EXPECT_EQ(IsPartOfLongerCode(decoder), c.isPart) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
