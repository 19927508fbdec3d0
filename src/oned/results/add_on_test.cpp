#include "oned/results/add_on.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// Start, digit, separator, digit.
constexpr int kStartElements = 3, kDigitElements = 4, kSeparatorElements = 2;

void AddRow(LVXOnedDecoderBase& decoder, const std::string& digits, std::vector<int> widths) {
    const OVRef<LVXOnedRowDecoder> row = MakeRowDecoderFromWidths(&decoder, widths, false);
    const auto addUnit = [&](int kind, int value, int first, int last) {
        int index = -1;
        OnedUnit& unit = decoder.NewUnit(index);
        unit.mKind = kind;
        unit.mFirstElement = first;
        unit.mLastElement = last;
        unit.mCandidates[0].mSymbolValue = value;
        row->mUnitList.push_back(index);
    };
    addUnit(OUK_START, 0, 0, kStartElements - 1);
    const int second = kStartElements + kDigitElements + kSeparatorElements;
    addUnit(OUK_CHARACTER, digits[0] - '0', kStartElements, second - 1);
    addUnit(OUK_CHARACTER, digits[1] - '0', second, second + kDigitElements - 1);
    decoder.mScanRows.push_back(row);
}

TEST(AddOnOnRows, HasDigitsOfOneWidth) {
    struct Case {
        const char* name;
        std::vector<int> widths;  // pixels
        bool isSeen;
    };
    for (const Case& c : std::vector<Case>{
             {"printed", {4, 4, 8, 8, 8, 4, 8, 4, 4, 4, 16, 4, 4}, true},
             {"blurred", {5, 3, 9, 7, 9, 3, 9, 3, 5, 3, 17, 3, 5}, true},
             {"the end of another code behind the first", {4, 4, 8, 8, 8, 4, 8, 4, 4, 3, 4, 3, 4}, false},
         }) {
        LVXOnedDecoderBase decoder;
        for (int i = 0; i < 2; ++i) AddRow(decoder, "27", c.widths);
        EXPECT_EQ(IsAddOnSeenOnRows(decoder, "27"), c.isSeen) << c.name;
    }
}

TEST(AddOnPlace, IsBehindTheEndOfItsCode) {
    constexpr int kModule = 3, kCodeWidth = 95 * kModule, kAddOnWidth = 20 * kModule, kHeight = 100;
    const auto quadAt = [](int x, int width) {
        return OV_Quad({x, 0}, {x + width, 0}, {x + width, kHeight}, {x, kHeight});
    };
    struct Case {
        const char* name;
        int firstModule;  // of the add-on, from the code's start
        bool isBehind;
    };
    for (const Case& c : std::vector<Case>{{"printed", 95 + 9, true},
                                           {"behind the next code", 95 + 30, false},
                                           {"out of the code's own bars", 95 - 29, false}}) {
        const OV_Quad addOn = quadAt(c.firstModule * kModule, kAddOnWidth);
        EXPECT_EQ(StandsBehind(addOn, 2, quadAt(0, kCodeWidth)), c.isBehind) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
