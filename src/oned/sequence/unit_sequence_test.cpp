/*
 * Checks how units are placed, matched across rows and used by later decoding steps, on hand-made
 * units instead of images. AddUnit makes a unit in the decoder, and the UnitRows fixture adds rows
 * of even elements to which AddToRow attaches units. Rows count in elements and the sequence in
 * fine units, so elements 10 to 19 of a row stand for 1000 to 1999 there. Build resets the
 * decoder, so it must run first in each case.
 */
#include "oned/sequence/unit_sequence.h"

#include <gtest/gtest.h>

#include <string>
#include <tuple>
#include <vector>

#include "oned/oned_decoder.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

struct Span {
    int kind, first, last, score = 0;
};

// The score goes to the unit and to its first candidate. Starts and stops can do without a value,
// because matching goes by their kind.
int AddUnit(LVXOnedDecoderBase& decoder, const Span& span, int value = -1) {
    int index = -1;
    OnedUnit& unit = decoder.NewUnit(index);
    unit.mKind = span.kind;
    unit.mFirstElement = span.first;
    unit.mLastElement = span.last;
    unit.mScore = span.score;
    unit.mCandidates[0].mScore = span.score;
    unit.mCandidates[0].mSymbolValue = value;
    return index;
}

// Kinds come out as numbers, and each entry ends with a space, the last one too, so the expected
// texts must as well. The pair halves read 17 and 33: a character's 1 with a flag of 16 or 32.
std::string Describe(const LVXOnedDecoderBase& decoder) {
    std::string text;
    for (int index : decoder.mUnitSequence) {
        const OnedUnit& unit = decoder.mUnits[index];
        text += std::to_string(unit.mKind) + ":" + std::to_string(unit.mFirstElement) + "-" +
                std::to_string(unit.mLastElement) + " ";
    }
    return text;
}

// Scores count only where units compete: a unit of score 0 still goes into a gap.
TEST(UnitSequence, UnitsFindTheirPlace) {
    constexpr int kPairFirst = OUK_CHARACTER | OUK_PAIR_FIRST, kPairSecond = OUK_CHARACTER | OUK_PAIR_SECOND;
    // In the case of edges that snap, 1015 lies 15 from the gap's 1000, within the usual 20, so
    // the unit begins at 1000 and the gap goes on at 2001. The start at 30 in a gap from 0 is too
    // far to be moved.
    const std::vector<Span> withStart{{OUK_START, 0, 999, 120}, {OUK_GAP, 1000, 10000}};
    // 1500 to 2500 begins in the first character and ends in the second. Its 130 beats their 120,
    // so both leave and the gap of 1000 to 2999 is split around it; with 119 nothing changes.
    const std::vector<Span> twoCharacters{{OUK_START, 0, 999, 120},
                                          {OUK_CHARACTER, 1000, 1999, 120},
                                          {OUK_CHARACTER, 2000, 2999, 120},
                                          {OUK_GAP, 3000, 10000}};
    struct Case {
        const char* name;
        std::vector<Span> sequence;
        Span unit;
        bool isPlaced;
        const char* result;
        // Counts the decoded units that gave way; gaps are not reported.
        size_t removed = 0;
        uint64_t format = BF_CODE_39;
    };
    for (const Case& c : std::vector<Case>{
             {"start drops what lies before it",
              {{OUK_GAP, 0, 10000}},
              {OUK_START, 30, 900},
              true,
              "2:30-900 0:901-10000 "},
             {"edges snap", withStart, {OUK_CHARACTER, 1015, 2000}, true, "2:0-999 1:1000-2000 0:2001-10000 "},
             {"in the middle of a gap",
              withStart,
              {OUK_CHARACTER, 4000, 5000},
              true,
              "2:0-999 0:1000-3999 1:4000-5000 0:5001-10000 "},
             {"second start", withStart, {OUK_START, 2000, 3000}, false, "2:0-999 0:1000-10000 "},
             {"found again",
              twoCharacters,
              {OUK_CHARACTER, 1000, 1999, 130},
              false,
              "2:0-999 1:1000-1999 1:2000-2999 0:3000-10000 "},
             {"better than two weaker ones",
              twoCharacters,
              {OUK_CHARACTER, 1500, 2500, 130},
              true,
              "2:0-999 0:1000-1499 1:1500-2500 0:2501-2999 0:3000-10000 ",
              2},
             {"worse than what it would replace",
              twoCharacters,
              {OUK_CHARACTER, 1500, 2500, 119},
              false,
              "2:0-999 1:1000-1999 1:2000-2999 0:3000-10000 "},
             {"partner of a pair",
              {{OUK_START, 0, 999}, {kPairFirst, 1000, 1999}, {OUK_GAP, 2000, 10000}},
              {kPairSecond, 1000, 1999},
              true,
              "2:0-999 17:1000-1999 33:1000-1999 0:2000-10000 ",
              0,
              BF_ITF},
             {"digit of the other half",
              {{OUK_GAP, 0, 4500}, {OUK_MIDDLE_GUARD, 4501, 5500}, {OUK_GAP, 5501, 10000}},
              {OUK_CHARACTER, 1000, 2000},
              false,
              "0:0-4500 8:4501-5500 0:5501-10000 ",
              0,
              BF_EAN_13},
         }) {
        LVXOnedDecoderBase decoder;
        decoder.mBarcodeFormat = c.format;
        for (const Span& span : c.sequence) decoder.mUnitSequence.push_back(AddUnit(decoder, span));
        std::vector<int> removed;
        EXPECT_EQ(PlaceUnitInSequence(decoder, AddUnit(decoder, c.unit), removed, -1), c.isPlaced) << c.name;
        // Compared after a refusal too, since a refused unit must leave the sequence as it was.
        EXPECT_EQ(Describe(decoder), c.result) << c.name;
        EXPECT_EQ(removed.size(), c.removed) << c.name;
    }
}

// Rows of 100 elements, each 100 fine units and 4 pixels wide.
class UnitRows : public ::testing::Test {
protected:
    // 100 elements of 4 pixels make 400 pixels and 10000 fine units, so a pixel counts 25.
    static constexpr int kFine = 100, kPixels = 4;

    void Build(uint64_t format, int rows) {
        decoder.Reset(false);
        decoder.mBarcodeFormat = format;
        decoder.GetFragmentDecoder(true);
        decoder.FillFragmentParams();
        decoder.mScanLength = 100 * kPixels;
        for (int i = 0; i < rows; ++i) {
            const OVRef<LVXOnedRowDecoder> row =
                MakeRowDecoderFromWidths(&decoder, std::vector<int>(100, kPixels), false);
            decoder.mRows.push_back(row);
        }
        decoder.mScanLength = 100 * kPixels;
    }
    // The span counts elements here. The index returned is one of the decoder's unit list, and
    // matching wants it paired with the row's number.
    int AddToRow(int row, const Span& span, int value = -1) {
        const int unit = AddUnit(decoder, span, value);
        decoder.mRows[row]->InsertUnit(&decoder, unit);
        return unit;
    }

    LVXOnedDecoder decoder;
};

// Code 39 confirms with two rows and Code 128 asks for three, so two units of 60 give 60 + 2 * 28
// = 116 in the one and nothing in the other. Units at elements 10 and 20 lie 1000 fine units
// apart, too far to be grouped.
TEST_F(UnitRows, UnitsThatAgreeBecomeOne) {
    struct Case {
        const char* name;
        uint64_t format;
        std::vector<Span> units;  // one a row
        std::vector<int> values;
        int score;  // of the merged unit, 0 = not confirmed
    };
    for (const Case& c : std::vector<Case>{
             {"three starts", BF_CODE_128, {{2, 0, 5, 50}, {2, 0, 5, 60}, {2, 0, 5, 70}}, {1, 1, 1}, 144},
             {"two are enough", BF_CODE_39, {{2, 0, 8, 60}, {2, 0, 8, 60}}, {1, 1}, 116},
             {"but not for every code", BF_CODE_128, {{2, 0, 5, 60}, {2, 0, 5, 60}}, {1, 1}, 0},
             {"other characters", BF_CODE_39, {{1, 10, 19, 90}, {1, 10, 19, 90}}, {1, 2}, 0},
             {"another place", BF_CODE_39, {{1, 10, 19, 90}, {1, 20, 29, 90}}, {1, 1}, 0},
             {"alone", BF_CODE_39, {{1, 10, 19, 90}}, {1}, 0},
         }) {
        Build(c.format, static_cast<int>(c.units.size()));
        std::vector<std::pair<int, int>> candidates;
        for (size_t i = 0; i < c.units.size(); ++i) {
            candidates.emplace_back(i, AddToRow(static_cast<int>(i), c.units[i], c.values[i]));
        }
        OnedPositionRecord end;
        // Tag 0 makes the matcher write to mEndUnits[0], which is checked below.
        end.tag = 0;
        const int merged = decoder.MatchUnitsAcrossRows(end, candidates);
        EXPECT_EQ(merged >= 0 ? decoder.mUnits[merged].mScore : 0, c.score) << c.name;
        if (merged < 0) continue;
        // Element 8 ends just before 900, so the merged unit's last fine unit is 899.
        EXPECT_EQ(decoder.mUnits[merged].mLastElement, (c.units[0].last + 1) * kFine - 1) << c.name;
        // The row's end is its own unit, not the merged one.
        EXPECT_EQ(decoder.mRows[0]->mEndUnits[0], candidates[0].second) << c.name;
        EXPECT_TRUE(decoder.mRows[0]->mStartConfirmed) << c.name;
    }
}

// Two Code 128 rows are one short, so the merged unit is parked at the end of tag 0 with both
// members and the result is -1. PromotePendingEnds must then bring it into the sequence although
// no third row has come.
TEST_F(UnitRows, WeakAgreementWaitsForMoreRows) {
    Build(BF_CODE_128, 2);
    OnedPositionRecord end;
    end.tag = 0;
    EXPECT_EQ(decoder.MatchUnitsAcrossRows(end, {{0, AddToRow(0, {2, 0, 5, 60})}, {1, AddToRow(1, {2, 0, 5, 60})}}),
              -1);
    ASSERT_GE(decoder.mEnds[0].pendingUnit, 0);
    EXPECT_EQ(decoder.mEnds[0].pendingRows.size(), 2u);
    EXPECT_TRUE(decoder.PromotePendingEnds());
    EXPECT_EQ(decoder.mUnits[decoder.mUnitSequence.front()].mKind, OUK_START);
}

// The row's start covers elements 0 to 8, which is 0 to 900 in fine units. An offset of 90 is a
// tenth of that width and still found, 225 is a quarter and is not. A character must agree in both
// value and place.
TEST_F(UnitRows, EndsOfTheSequenceAreFoundOnNewRows) {
    struct Case {
        const char* name;
        Span wanted;  // in fine units
        int value;    // of the character
        bool isFound;
    };
    for (const Case& c : std::vector<Case>{
             {"start", {OUK_START, 0, 900}, -1, true},
             {"start a tenth of its width away", {OUK_START, 90, 990}, -1, true},
             {"start a quarter of its width away", {OUK_START, 225, 1125}, -1, false},
             {"stop", {OUK_STOP, 9100, 10000}, -1, true},
             {"character", {OUK_CHARACTER, 1000, 2000}, 5, true},
             {"another character", {OUK_CHARACTER, 1000, 2000}, 6, false},
             {"character elsewhere", {OUK_CHARACTER, 4000, 5000}, 5, false},
         }) {
        Build(BF_CODE_39, 1);
        LVXOnedRowDecoder& row = *decoder.mRows[0];
        row.mStartUnit = AddToRow(0, {OUK_START, 0, 8, 90});
        row.mStopUnit = AddToRow(0, {OUK_STOP, 91, 99, 90});
        AddToRow(0, {OUK_CHARACTER, 10, 19, 90}, 5);
        // The wanted unit exists in the decoder only and is not inserted into the row, which must
        // find its own unit for it. A row of -1 ties the record to no single row.
        OnedPositionRecord end{AddUnit(decoder, {c.wanted.kind, c.wanted.first, c.wanted.last, 90}, c.value), 1, -1, 0};
        EXPECT_EQ(decoder.RedecodeRowAtEnd(end, row, 0), c.isFound) << c.name;
        EXPECT_EQ(row.mSupporting, c.isFound) << c.name;
    }
}

// The end that grows towards the start stands on the second digit of a pair, and the row goes on from the first one.
TEST_F(UnitRows, PairsAreFoundFromBothSides) {
    constexpr int kFirst = OUK_CHARACTER | OUK_PAIR_FIRST, kSecond = OUK_CHARACTER | OUK_PAIR_SECOND;
    for (const auto& [direction, tag, wanted] : {std::tuple{1, 0, kSecond}, {0, 3, kSecond}, {0, 3, kFirst}}) {
        Build(BF_ITF, 1);
        // Both digits lie on the same elements, so only their pair flags and values tell them
        // apart.
        const int pair[] = {AddToRow(0, {kFirst, 10, 19, 90}, 5), AddToRow(0, {kSecond, 10, 19, 90}, 7)};
        OnedPositionRecord end{AddUnit(decoder, {wanted, 1000, 2000, 90}, wanted == kFirst ? 5 : 7), direction, -1,
                               tag};
        EXPECT_TRUE(decoder.RedecodeRowAtEnd(end, *decoder.mRows[0], 0)) << direction << wanted;
        // The direction serves as index into the pair: 1 expects the second digit and 0 the first,
        // even where the wanted unit is the second.
        EXPECT_EQ(decoder.mRows[0]->mEndUnits[tag], pair[direction]) << direction << wanted;
    }
}

// The character ends at element 90, right before the stop at 91, which the rows know only weakly,
// with a score of 30. From the decoder's stop of 90 the search must go on to the character.
// mConfirmed shows that it did, as Bind sets it on the members of a confirmed group.
TEST_F(UnitRows, StopFoundLateIsNotReadAsACharacter) {
    Build(BF_CODE_39, 2);
    std::vector<int> characters;
    for (int i = 0; i < 2; ++i) {
        LVXOnedRowDecoder& row = *decoder.mRows[i];
        characters.push_back(AddToRow(i, {OUK_CHARACTER, 82, 90, 90}, 5));
        row.mStopUnit = row.mEndUnits[3] = row.mEndStates[3] = AddToRow(i, {OUK_STOP, 91, 99, 30});
    }
    OnedPositionRecord start, stop{AddUnit(decoder, {OUK_STOP, 9100, 9999, 90}), 0, -1, 3};
    decoder.DecodeBetweenAnchors(start, stop);
    for (int unit : characters) EXPECT_TRUE(decoder.mUnits[unit].mConfirmed);
}

// Mode -1 rewrites all three elements, 0 only the first and 1 only the last. Pixels count from the
// first element's offset of 40. In mode -1 a pixel is about 10.1 fine units, so 20 pixels give 202
// and 60 give 607; in the other two it is 10, so the last element starts at 600 and is 300 long.
TEST_F(UnitRows, LinkedElementsTakeTheFineSpanOfTheConfirmedUnit) {
    struct Case {
        int mode;
        std::vector<std::pair<int, int>> fine;  // start and length
    };
    for (const Case& c : std::vector<Case>{{-1, {{0, 202}, {202, 404}, {607, 303}}},
                                           {1, {{1, 1}, {1, 1}, {600, 300}}},
                                           {0, {{0, 200}, {1, 1}, {1, 1}}}}) {
        Build(BF_CODE_39, 1);
        LVXOnedRowDecoder& row = *decoder.mRows.back();
        const int starts[] = {40, 60, 100}, lengths[] = {20, 40, 30};
        for (int i = 0; i < 3; ++i) {
            row.mElements[i].startOffset = starts[i];
            row.mElements[i].length = lengths[i];
            // A start and length of 1 mark an element as untouched, since no rewritten one is
            // expected to have them.
            row.mElements[i].finerStart = row.mElements[i].finerLength = 1;
        }
        const int rowIndex = static_cast<int>(decoder.mRows.size()) - 1;
        decoder.LinkMemberUnit(AddUnit(decoder, {OUK_START, 0, 900}), {rowIndex, AddUnit(decoder, {OUK_START, 0, 2})},
                               c.mode);
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(row.mElements[i].finerStart, c.fine[i].first) << c.mode << " " << i;
            EXPECT_EQ(row.mElements[i].finerLength, c.fine[i].second) << c.mode << " " << i;
        }
    }
}

// Each row proposes characters with their scores for one place.
TEST_F(UnitRows, CharactersAreChosenByVote) {
    using Proposals = std::vector<std::pair<int, int>>;  // value, score
    struct Case {
        const char* name;
        uint64_t format;
        std::vector<Proposals> rows;
        std::vector<std::pair<int, int>> result;
    };
    // For an add-on the better average wins even if one row alone proposes it: 4 gets (74 + 44 +
    // 74) / 3 = 64, so 5 with its 66 comes first. In Telepen a lone row's 90 must come down to 30,
    // while 60 on two rows of four stays 60.
    for (const Case& c : std::vector<Case>{
             {"two of four rows see another one",
              BF_TELEPEN,
              {{{5, 80}, {7, 45}}, {{5, 80}, {7, 45}}, {{5, 70}}, {{5, 70}}},
              {{5, 63}, {7, 9}}},
             {"a single row", BF_TELEPEN, {{{5, 90}}}, {{5, 30}}},
             {"no row", BF_TELEPEN, {{}}, {{-1, 0}}},
             {"bars that damage hides on half of the rows", BF_TELEPEN, {{{5, 60}}, {{5, 60}}, {}, {}}, {{5, 60}}},
             {"an add-on's digit that fits best, on one row",
              kAddOnFormats,
              {{{4, 74}}, {{4, 44}}, {{5, 66}}, {{4, 74}}},
              {{5, 66}, {4, 64}}},
         }) {
        Build(c.format, static_cast<int>(c.rows.size()));
        decoder.mUnitSequence = {AddUnit(decoder, {OUK_CHARACTER, 1000, 1999, 120})};
        for (size_t row = 0; row < c.rows.size(); ++row) {
            // Such a row gets no unit at all, which differs from a unit with poor candidates.
            if (c.rows[row].empty()) continue;
            const int index = AddToRow(static_cast<int>(row), {OUK_CHARACTER, 10, 19});
            int slot = 0;
            for (const auto& [value, score] : c.rows[row]) {
                OnedPattern& candidate = decoder.mUnits[index].mCandidates[slot++];
                candidate.mSymbolValue = value;
                candidate.mScore = candidate.mMatchScore = score;
            }
        }
        decoder.VoteCandidatePatterns();
        const OnedUnit& unit = decoder.mUnits[decoder.mUnitSequence[0]];
        // Slots beyond those listed are not checked.
        for (size_t i = 0; i < c.result.size(); ++i) {
            EXPECT_EQ(unit.mCandidates[i].mSymbolValue, c.result[i].first) << c.name;
            EXPECT_EQ(unit.mCandidates[i].mScore, c.result[i].second) << c.name;
        }
    }
}

}  // namespace
}  // namespace orvane::lvx
