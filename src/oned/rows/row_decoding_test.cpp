#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_context.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/row_ends.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Rows of elements that are as many pixels wide as they have modules.
class WidthRow : public ::testing::Test {
protected:
    void Build(uint64_t format, const std::vector<int>& modules) {
        decoder.mBarcodeFormat = format;
        decoder.GetFragmentDecoder(true);
        decoder.FillFragmentParams();
        row = MakeRowDecoderFromWidths(&decoder, modules, false);
        for (auto& group : decoder.mWidths.samples) {
            group[0] = group[1] = group[4] = group[5] = 1;
            group[2] = group[3] = 3;
        }
    }
    static std::vector<int> Join(const std::vector<std::vector<int>>& parts) {
        std::vector<int> all;
        for (const std::vector<int>& part : parts) all.insert(all.end(), part.begin(), part.end());
        return all;
    }

    LVXOnedDecoderBase decoder;
    OVRef<LVXOnedRowDecoder> row;
};

const std::vector<int> kA39{3, 1, 1, 1, 1, 3, 1, 1, 3, 1}, kStart39{1, 3, 1, 1, 3, 1, 3, 1, 1, 1};
const std::vector<int> kStop39{1, 3, 1, 1, 3, 1, 3, 1, 1};

TEST_F(WidthRow, RunsStepOverGapsInBothDirections) {
    Build(BF_CODE_39, Join({kStart39, kA39, kA39, kStop39}));
    for (int step : {1, -1}) {
        OnedMatchOptions options = MakeCharacterOptions(*row);
        OnedFragmentContext context = MakeFragmentContext(*row, decoder.mFragmentParams[0], options);
        ContinousOnedUnit run;
        ASSERT_TRUE(decoder.mFragmentDecoder->BuildPatternList(context, false, 10, 29, run, step, -1, true));
        ASSERT_EQ(run.mUnitIndices.size(), 2u);
        const OnedUnit& first = decoder.mUnits[run.mUnitIndices[0]];
        EXPECT_EQ(first.mFirstElement, step > 0 ? 10 : 20);
        EXPECT_EQ(first.mLastElement, step > 0 ? 19 : 29);
        EXPECT_EQ(first.mCandidates[0].mSymbolValue, 10);

        ContinousOnedUnit single;
        decoder.mFragmentDecoder->BuildPatternList(context, false, 10, 29, single, step, -1, false);
        EXPECT_EQ(single.mUnitIndices.size(), 1u);
    }
}

// Lines that were deblurred come as module counts, with the edges that the counts were made of.
class EdgeRow : public WidthRow {
protected:
    // `stray` names an element that was given a module of its neighbour behind it.
    void BuildWithEdges(uint64_t format, std::vector<int> modules, int stray, bool reversed) {
        constexpr float kModulePixels = 2.6f;
        float position = 10;
        for (int count : modules) {
            edges.push_back({count, count, position, position + count * kModulePixels});
            position = edges.back().endPos;
        }
        if (stray >= 0) {
            ++modules[stray];
            --modules[stray + 1];
        }
        if (reversed) std::reverse(edges.begin(), edges.end());
        Build(format, modules);
        for (SegmentInfo& element : row->mElements) {
            element.finerLength = element.length * kModuleUnit;
            element.finerStart = element.startOffset * kModuleUnit;
        }
        options.format = format;
        options.moduleWidth = options.narrowWidth = kModuleUnit;
        options.wideWidth = 3 * kModuleUnit;
        options.edgeMode = options.tolerateOne = true;
        options.edgesReversed = reversed;
    }
    std::vector<int> ReadValues(int first, int last, bool reversed) {
        OnedFragmentContext context = MakeFragmentContext(*row, decoder.mFragmentParams[0], options);
        context.edges = &edges;
        ContinousOnedUnit run;
        decoder.mFragmentDecoder->BuildPatternList(context, reversed, first, last, run, 1, -1, true);
        std::vector<int> values;
        for (int unit : run.mUnitIndices) values.push_back(decoder.mUnits[unit].mCandidates[0].mSymbolValue);
        return values;
    }
    std::vector<DeblurredElementInfo> edges;
    OnedMatchOptions options;
};

TEST_F(EdgeRow, CharactersAreReadByTheirEdges) {
    const std::vector<int> startB{2, 1, 1, 2, 1, 4}, a{1, 1, 1, 3, 2, 3}, b{1, 3, 1, 1, 2, 3},
        stop{2, 3, 3, 1, 1, 1, 2};
    BuildWithEdges(BF_CODE_128, Join({startB, a, b, a, stop}), -1, false);
    EXPECT_EQ(ReadValues(6, 23, false), (std::vector<int>{33, 34, 33}));

    const std::pair<int, int> ends = row->DecodeRow({.measure = {&edges}});
    ASSERT_GE(ends.first, 0);
    ASSERT_GE(ends.second, 0);
    EXPECT_EQ(decoder.mUnits[ends.first].mCandidates[0].mSymbolValue, 4);
    EXPECT_EQ(decoder.mUnits[ends.second].mFirstElement, 24);
}

TEST_F(EdgeRow, MisplacedModuleLeavesTheCharacterAmongTheCandidates) {
    const std::vector<int> startB{2, 1, 1, 2, 1, 4}, a{1, 1, 1, 3, 2, 3}, b{1, 3, 1, 1, 2, 3},
        stop{2, 3, 3, 1, 1, 1, 2};
    for (bool reversed : {false, true}) {
        edges.clear();
        BuildWithEdges(BF_CODE_128, Join({startB, a, b, a, stop}), 15, reversed);
        ReadValues(6, 23, reversed);
        bool isFound = false;
        for (size_t index = 0; index < decoder.mUnits.size(); ++index) {
            const OnedUnit& unit = decoder.mUnits[index];
            if (unit.mFirstElement != 12 || unit.mLastElement != 17) continue;
            for (int i = 0; i < CountCandidates(unit); ++i) isFound |= GetCandidate(unit, i)->mSymbolValue == 34;
        }
        EXPECT_TRUE(isFound) << reversed;
    }
}

TEST_F(WidthRow, CharactersStandAtTheEndsOfACodeWithoutStartAndStop) {
    const std::vector<int> quietZone{12}, lastBars(kA39.begin(), kA39.end() - 1);
    Build(BF_CODE_39, Join({kA39, kA39, kA39, lastBars, quietZone}));
    decoder.mUseAltImage = decoder.mNoStartStop = true;
    row->DecodeRowsFrom(1);
    row->DecodeRowsFrom(2);
    ASSERT_GE(row->mStartUnit, 0);
    ASSERT_GE(row->mStopUnit, 0);
    EXPECT_EQ(decoder.mUnits[row->mStartUnit].mKind, OUK_START);
    EXPECT_EQ(decoder.mUnits[row->mStartUnit].mLastElement, 9);
    EXPECT_EQ(decoder.mUnits[row->mStopUnit].mFirstElement, 30);
    EXPECT_EQ(decoder.mUnits[row->mStopUnit].mCandidates[0].mSymbolValue, 10);
}

TEST(EndRegions, ReachAQuarterOfTheRow) {
    struct Case {
        uint64_t format;
        int elements;
        std::pair<int, int> start, end;
    };
    for (const Case& c : std::vector<Case>{
             {BF_CODE_128, 40, {0, 10}, {29, 39}},
             {BF_CODE_39, 40, {0, 11}, {28, 39}},
             {BF_CODABAR, 20, {0, 10}, {9, 19}},
             {BF_TELEPEN, 40, {0, 14}, {29, 39}},
             {BF_INDUSTRIAL_25, 16, {0, 7}, {8, 15}},
             {BF_CODE_128, 2, {-1, -1}, {-1, -1}},
         }) {
        LVXOnedDecoderBase decoder;
        const OVRef<LVXOnedRowDecoder> row = MakeRowDecoderFromWidths(&decoder, std::vector<int>(c.elements, 5), false);
        std::pair<int, int> range;
        const LVXIFragmentDecoder* fragment = SelectFragmentDecoder(c.format);
        fragment->FindElementAtPosition(range, row->mElements, 0, c.elements - 1, true, c.format, 4);
        EXPECT_EQ(range, c.start) << c.format;
        fragment->FindElementAtPosition(range, row->mElements, 0, c.elements - 1, false, c.format, 4);
        EXPECT_EQ(range, c.end) << c.format;
    }
}

TEST_F(WidthRow, GuardsOfAnEanCodeArePaired) {
    const std::vector<int> digits(24, 2), middle(5, 1), guard(3, 1);
    Build(BF_EAN_13, Join({guard, digits, middle, digits, guard}));
    decoder.mUseAltImage = true;
    std::vector<std::pair<int, int>> pairs;
    row->PairEanUpcGuards(decoder.mFragmentDecoder, pairs);
    ASSERT_EQ(pairs.size(), 1u);
    EXPECT_EQ(decoder.mUnits[pairs[0].first].mFirstElement, 0);
    EXPECT_EQ(decoder.mUnits[pairs[0].second].mLastElement, 58);

    EXPECT_TRUE(row->FindMiddleGuard(25, 33));
    EXPECT_EQ(decoder.mUnits[row->mMiddleGuardUnit].mFirstElement, 27);
    Build(BF_EAN_13, std::vector<int>(59, 1));
    EXPECT_FALSE(row->FindMiddleGuard(25, 33));  // more than one place
}

TEST_F(WidthRow, StagesSearchOnce) {
    Build(BF_CODE_39, Join({kStart39, kA39, kA39, kStop39}));
    decoder.mUseAltImage = true;
    row->mEndStates[0] = kFinishedEnd;
    row->DecodeRowsFrom(1);
    EXPECT_EQ(row->mStartUnit, -1);
    row->mEndStates[0] = kUnreadEnd;
    row->DecodeRowsFrom(1);
    row->DecodeRowsFrom(2);
    ASSERT_GE(row->mStartUnit, 0);
    ASSERT_GE(row->mStopUnit, 0);
    EXPECT_EQ(decoder.mUnits[row->mStartUnit].mLastElement, 9);
    EXPECT_EQ(decoder.mUnits[row->mStopUnit].mFirstElement, 30);
    EXPECT_EQ(row->DecodeRunBesideUnit({row->mStopUnit, 0, -1, -1}, true), 2);
    EXPECT_EQ(row->mUnitList.size(), 4u);
}

// A code in a table, and one upside down that begins and ends with P.
TEST_F(WidthRow, Code39EndsBesideLinesAndNotBesideCharacters) {
    struct Case {
        const char* name;
        std::vector<int> beside;  // from the row's end on, the paper at last
        bool isEnd;
    };
    LVX_CodeArea area(200, 10);
    area.moduleSize = 1;
    decoder.mSource.area = &area;
    for (const Case& c : std::vector<Case>{
             {"line", {1, 2}, true},
             {"double line", {1, 2, 1, 2}, true},
             {"character", {1, 1, 1, 3, 1, 3, 1, 1, 3, 1}, false},
             {"character behind a wide gap", {1, 1, 1, 3, 1, 3, 1, 1, 3, 3}, false},
             {"character that is cut off", {1, 3, 1, 1, 3, 1}, false},
         }) {
        const std::vector<int> behind(c.beside.rbegin(), c.beside.rend());
        Build(BF_CODE_39, Join({c.beside, kStart39, kA39, kA39, kA39, kA39, kA39, kA39, kStop39, behind}));
        decoder.mMinQuietZone = 1;
        row->DecodeRowsFrom(1);
        row->DecodeRowsFrom(2);
        EXPECT_EQ(row->mStartUnit >= 0, c.isEnd) << c.name;
        EXPECT_EQ(row->mStopUnit >= 0, c.isEnd) << c.name;
    }
}

// A wide space is as wide as the paper in a table's cell.
TEST_F(WidthRow, CodabarEndsBesideLinesAndNotBesideDigits) {
    const std::vector<int> startA{1, 1, 3, 3, 1, 3, 1}, stopB{1, 3, 1, 3, 1, 1, 3}, zero{1, 1, 1, 1, 1, 3, 3, 1};
    LVX_CodeArea area(200, 10);
    area.moduleSize = 1;
    decoder.mSource.area = &area;
    for (const bool isEnd : {true, false}) {
        const std::vector<int> beside = isEnd ? std::vector{1, 3} : std::vector{1, 1, 1, 3, 1, 1, 3, 3};
        const std::vector<int> behind(beside.rbegin(), beside.rend());
        Build(BF_CODABAR, Join({beside, startA, {1}, zero, zero, zero, zero, zero, zero, stopB, behind}));
        decoder.mMinQuietZone = 2;
        row->DecodeRowsFrom(1);
        row->DecodeRowsFrom(2);
        EXPECT_EQ(row->mStartUnit >= 0, isEnd);
        EXPECT_EQ(row->mStopUnit >= 0, isEnd);
    }
}

TEST_F(WidthRow, GapsAreReadCharacterByCharacter) {
    Build(BF_CODE_39, Join({kStart39, kA39, kA39, kStop39}));
    LVX_CodeArea area(static_cast<int>(row->mElements.size()), 10);
    area.moduleSize = 1;
    decoder.mSource.area = &area;
    for (int stage : {1, 2, 4, 4}) row->DecodeRowsFrom(stage);
    ASSERT_EQ(row->mUnitList.size(), 4u);
    for (int i : {1, 2}) EXPECT_EQ(decoder.mUnits[row->mUnitList[i]].mCandidates[0].mSymbolValue, 10);
}

TEST_F(WidthRow, EanDigitsAreReadOnFromAnyOfThem) {
    const std::vector<int> guard{1, 1, 1}, middle{1, 1, 1, 1, 1}, one{2, 2, 2, 1}, two{2, 1, 2, 2};
    const std::vector<int> half = Join({one, two, one, two, one, two});
    Build(BF_EAN_13, Join({guard, half, middle, half, guard}));
    decoder.mUseAltImage = true;
    row->DecodeRowsFrom(1);
    row->DecodeRowsFrom(2);
    ASSERT_GE(row->mStartUnit, 0);
    const SegmentInfo& lastOfFirstDigit = row->mElements[6];
    const int end = lastOfFirstDigit.finerStart + lastOfFirstDigit.finerLength / 2;
    row->DecodeRunBesideUnit({row->mStartUnit, 1, end, -1}, true);
    const int digit = row->mUnitList[1];
    EXPECT_EQ(decoder.mUnits[digit].mLastElement, 6);
    EXPECT_EQ(row->DecodeRunBesideUnit({digit, 1, -1, -1}, true), 11);
    EXPECT_EQ(row->mUnitList.size(), 15u);
}

TEST(RowEnds, LieOnTheLineThroughOtherRows) {
    LVXOnedDecoderBase decoder;
    LVXOnedRowDecoder above(&decoder, 100, 10, 500, 10, {}), below(&decoder, 110, 30, 520, 30, {});
    EXPECT_EQ(InterpolateRowEndX(above, below, 0, 20), 105);
    EXPECT_EQ(InterpolateRowEndX(above, below, 1, 50), 540);
    EXPECT_EQ(InterpolateRowEndX(above, above, 0, 50), 100);
}

TEST(UnitSequence, IsCompleteWithoutGaps) {
    struct Case {
        const char* name;
        uint64_t format;
        std::vector<int> kinds;
        int lastPosition;
        bool isComplete;
    };
    for (const Case& c : std::vector<Case>{
             {"characters", BF_CODE_128, {2, 1, 4}, 10000, true},
             {"gap", BF_CODE_128, {2, 0, 4}, 10000, false},
             {"too short", BF_CODE_128, {2, 4}, 10000, false},
             {"add-on with paper behind it", kAddOnFormats, {2, 129, 129, 0}, 6000, true},
             {"add-on that ends early", kAddOnFormats, {2, 129, 129, 0}, 5999, false},
         }) {
        LVXOnedDecoderBase decoder;
        decoder.mBarcodeFormat = c.format;
        for (int kind : c.kinds) {
            int index = -1;
            OnedUnit& unit = decoder.NewUnit(index);
            unit.mKind = kind;
            unit.mLastElement = c.lastPosition;
            decoder.mUnitSequence.push_back(index);
        }
        EXPECT_EQ(decoder.IsSequenceComplete(), c.isComplete) << c.name;
    }
}

TEST(UnitSequence, WidthsMustFitTheModules) {
    struct Unit {
        int kind, first, last, module = 0;
    };
    struct Case {
        const char* name;
        uint64_t format;
        std::vector<Unit> units;
        bool isPlausible;
    };
    for (const Case& c : std::vector<Case>{
             {"digits", BF_EAN_13, {{2, 0, 299}, {1, 300, 999}, {1, 1000, 1499}}, true},
             {"digit much wider than its neighbour", BF_EAN_13, {{2, 0, 299}, {1, 300, 1099}, {1, 1100, 1599}}, false},
             {"wide start guard", BF_EAN_13, {{2, 0, 600}, {1, 601, 1300}}, false},
             {"wide middle guard", BF_EAN_13, {{1, 0, 699}, {8, 700, 1600}, {1, 1601, 2300}}, false},
             {"wide stop guard", BF_EAN_8, {{1, 0, 699}, {4, 700, 1300}}, false},
             {"end guard of UPC-E is longer", BF_UPC_E, {{1, 0, 699}, {4, 700, 1300}}, true},
             {"modules that grow", BF_CODE_128, {{2, 0, 999, 100}, {4, 9000, 10000, 130}}, true},
             {"modules that shrink", BF_CODE_128, {{2, 0, 999, 140}, {4, 9000, 10000, 100}}, false},
             {"MSI start as wide as a character", BF_MSI_CODE, {{2, 0, 500}, {1, 501, 1501}}, false},
         }) {
        LVXOnedDecoderBase decoder;
        decoder.mBarcodeFormat = c.format;
        decoder.mScanLength = 400;
        decoder.mWidths.samples[0][0] = 4;  // 100 fine units
        for (const Unit& given : c.units) {
            int index = -1;
            OnedUnit& unit = decoder.NewUnit(index);
            unit.mKind = given.kind;
            unit.mFirstElement = given.first;
            unit.mLastElement = given.last;
            unit.mCandidates[0].mAuxFlags = given.module;
            decoder.mUnitSequence.push_back(index);
        }
        EXPECT_EQ(decoder.IsUnitSequencePlausible(), c.isPlausible) << c.name;
    }
}

}  // namespace
}  // namespace orvane::lvx
