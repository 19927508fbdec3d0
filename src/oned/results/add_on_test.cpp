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

}  // namespace
}  // namespace orvane::lvx
