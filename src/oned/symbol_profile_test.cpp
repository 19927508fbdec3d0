/*
 * Checks when SymbolProfile refuses a text because of the widths of its scan rows. ReadSymbol
 * draws a symbol and fills a decoder with units that match it, then AddRows or AddRow supplies the
 * rows. A test spoils either the units or the rows, so that the two disagree, and builds the
 * profile last, since its constructor already collects and averages the rows.
 */
#include "oned/symbol_profile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "oned/oned_decoder_base.h"
#include "testing/linear_codes.h"

namespace orvane::lvx {
namespace {

// A symbol that was read on some rows.
class ReadSymbol {
public:
    ReadSymbol(uint64_t format, int startElements, int stopElements, const testing::SymbolRequest& request) {
        decoder.mBarcodeFormat = format;
        SelectFragmentDecoder(format)->FillFragmentParams(decoder.mFragmentParams[0], 0, 0);
        std::mt19937 random(1);
        mSymbol = testing::DrawSymbol(request);
        // One pixel per module makes the widths module counts, which AddUnit copies as patterns.
        const std::vector<int> modules = testing::MeasureWidths(mSymbol, 1, 0, random);
        const OnedFragmentParams& params = decoder.mFragmentParams[0];
        const int end = static_cast<int>(modules.size()) - stopElements;
        // Characters of two widths are separated by a gap. Their wide elements are drawn with two modules, the tables
        // have three.
        mGap = startElements > params.elementsPerPattern ? 1 : 0;
        mStartElements = startElements;
        AddUnit(OUK_START, 0, startElements - mGap, modules);
        // The step passes over the gap behind each character. With Code 39 the characters begin at
        // 10, 20, 30 and so on, until the stop pattern is reached.
        for (int first = startElements; first < end; first += params.elementsPerPattern + mGap) {
            AddUnit(OUK_CHARACTER, first, params.elementsPerPattern, modules);
        }
        AddUnit(OUK_STOP, end, stopElements, modules);
    }

    ReadSymbol(uint64_t format, int startElements, int stopElements)
        : ReadSymbol(format, startElements, stopElements, testing::GetLinearCode(format).request) {}

    void AddRow(const std::vector<int>& widths) {
        decoder.mScanRows.push_back(MakeRowDecoderFromWidths(&decoder, widths, false));
    }

    // The fixed seed repeats the same rows on every run, while one generator serves all rows of a
    // call. At most two characters can be halfway, as many as kDecisiveElements lists.
    void AddRows(int count, double modulePixels, int halfwayCharacters = 0) {
        std::mt19937 random(1);
        for (int i = 0; i < count; ++i) {
            std::vector<int> widths = testing::MeasureWidths(mSymbol, modulePixels, 0, random);
            // The first character turns into a 0, the third one into a 9 when this element is narrow.
            constexpr int kDecisiveElements[][2] = {{1, 0}, {3, 1}};  // character, element
            for (int k = 0; k < halfwayCharacters; ++k) {
                const auto& [character, element] = kDecisiveElements[k];
                const int pitch = decoder.mFragmentParams[0].elementsPerPattern + mGap;
                // Characters count from 1. For Code 11 with 6 start elements and a pitch of 6, {3,
                // 1} is element 6 + 2 * 6 + 1 = 19. At 4 pixels per module it gets 6, midway
                // between narrow 4 and wide 8.
                widths[mStartElements + (character - 1) * pitch + element] = static_cast<int>(1.5 * modulePixels);
            }
            AddRow(widths);
        }
    }

    // Puts the first differing pattern of the table in place of the one read. The rows keep their
    // widths, so text and widths now disagree.
    void Misread(int unit) {  // 0 = the start pattern
        int* values = decoder.mUnits[decoder.mUnitSequence[unit]].mCandidates[0].mValues;
        const OnedFragmentParams& params = decoder.mFragmentParams[0];
        const int* other = params.patternTable;
        while (std::equal(other, other + params.elementsPerPattern, values)) other += params.elementsPerPattern;
        std::copy_n(other, params.elementsPerPattern, values);
    }

    LVXOnedDecoderBase decoder;

private:
    void AddUnit(int kind, int first, int elements, const std::vector<int>& modules) {
        int index = -1;
        OnedUnit& unit = decoder.NewUnit(index);
        unit.mKind = kind;
        // Scaled to the fine units in which FindBarAt looks for the bar on a row. Multiplying
        // comes first, as the integer quotient of the two sums alone would be 0.
        unit.mFirstElement = kFineRowLength * std::accumulate(modules.begin(), modules.begin() + first, 0) /
                             std::accumulate(modules.begin(), modules.end(), 0);
        OnedPattern& pattern = unit.mCandidates[0];
        pattern.mScore = 50;
        pattern.mElementCount = elements;
        std::copy_n(modules.begin() + first, elements, pattern.mValues);
        if (mGap) std::replace(std::begin(pattern.mValues), std::end(pattern.mValues), 2, 3);
        decoder.mUnitSequence.push_back(index);
    }

    testing::DrawnSymbol mSymbol;
    int mGap = 0, mStartElements = 0;
};

TEST(SymbolProfile, WidthsRefuseOtherCharacters) {
    struct Case {
        const char* name;
        uint64_t format;
        int startElements, stopElements;
        int rows;
        double modulePixels;
        int misread;            // place in the sequence, -1 = none
        int halfwayCharacters;  // with an element between narrow and wide
        bool isRefused;
    };
    // Two rows are below kLeastRows, so the misread character passes there. Place 0 changes just
    // the start pattern, which EndsAsRead has to notice. Code 11 gets exactly the three rows
    // needed, and its second halfway character takes the doubtful ones above 1.
    for (const Case& c : std::vector<Case>{
             {"as printed", BF_CODE_128, 6, 7, 9, 1.4, -1, 0, false},
             {"misread", BF_CODE_128, 6, 7, 9, 1.4, 3, 0, true},
             {"too few rows to tell", BF_CODE_128, 6, 7, 2, 1.4, 3, 0, false},
             {"two widths", BF_CODE_39, 10, 9, 9, 1.7, -1, 0, false},
             {"two widths, misread", BF_CODE_39, 10, 9, 9, 1.7, 3, 0, true},
             {"a character taken for the start", BF_CODE_39, 10, 9, 9, 1.7, 0, 0, true},
             {"a check digit settles one character", BF_CODE_11, 6, 5, 3, 4, -1, 1, false},
             {"but not two", BF_CODE_11, 6, 5, 3, 4, -1, 2, true},
         }) {
        ReadSymbol symbol(c.format, c.startElements, c.stopElements);
        symbol.AddRows(c.rows, c.modulePixels, c.halfwayCharacters);
        if (c.misread >= 0) symbol.Misread(c.misread);
        EXPECT_EQ(SymbolProfile(symbol.decoder).Contradicts({}), c.isRefused) << c.name;
    }
}

// As from rows on which a blot hides it.
TEST(SymbolProfile, RowsWithMoreCharactersRefuseATextWithoutThem) {
    ReadSymbol symbol(BF_CODE_39, 10, 9);
    symbol.AddRows(9, 1.7);
    // Taking out a middle character leaves the first one and the stop pattern where they were.
    // Each row then has 10 elements too many, a whole pitch, and counts as longer text.
    symbol.decoder.mUnitSequence.erase(symbol.decoder.mUnitSequence.begin() + 3);
    EXPECT_TRUE(SymbolProfile(symbol.decoder).Contradicts({}));
}

// Where the picture cuts a code off, a character may be one element away from a start pattern.
TEST(SymbolProfile, EndsWithoutPaperBesideThemMustBeClear) {
    ReadSymbol symbol(BF_CODABAR, 8, 7);
    symbol.AddRows(9, 3);
    // Being set is enough: it makes EndsAsRead treat the rows as a picture, which for Codabar
    // demands paper or a clear end pattern.
    symbol.decoder.mBinaryImage = MakeOVRefOfObject<OVMatrix>();
    EXPECT_FALSE(SymbolProfile(symbol.decoder).Contradicts({}));
    int& element = symbol.decoder.mUnits[symbol.decoder.mUnitSequence[0]].mCandidates[0].mValues[3];
    // One element of the wrong width makes an error of about 1. That is below kLargestError but
    // above kClearError, so it is refused where paper is missing.
    element = element == 1 ? 3 : 1;
    EXPECT_TRUE(SymbolProfile(symbol.decoder).Contradicts({}));
}

TEST(SymbolProfile, TellsZerosOfMsiFromAFence) {
    constexpr int kStart = 2, kStop = 3, kZeros = 5;
    const testing::SymbolRequest request{"47", std::string(kZeros, '0'), {"--vers=0"}};
    ReadSymbol zeros(BF_MSI_CODE, kStart, kStop, request), fence(BF_MSI_CODE, kStart, kStop, request);
    zeros.AddRows(3, 1.7);
    // Same units as the zeros, but 2 + 40 + 3 = 45 equal widths. StartStandsOut finds a contrast
    // of 1 here, below its limit of 1.5, where a wide start bar among true zeros comes near 2.
    for (int i = 0; i < 3; ++i) fence.AddRow(std::vector<int>(kStart + 8 * kZeros + kStop, 2));
    EXPECT_FALSE(SymbolProfile(zeros.decoder).Contradicts({}));
    EXPECT_TRUE(SymbolProfile(fence.decoder).Contradicts({}));
}

}  // namespace
}  // namespace orvane::lvx
