/*
 * Checks how a row keeps its unit list and its elements in step, on rows built from plain lists of
 * widths instead of an image. The fixture owns the zone, the decoder and a row; tests register
 * units with the decoder, insert them into the row and compare the list as text. Merging and fine
 * positions are tested on rows with widths of their own.
 */
#include "oned/rows/oned_row_decoder.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// A row of 20 elements; units are written as kind and range.
class RowDecoder : public ::testing::Test {
protected:
    // The members are built in the order of their declaration, and each needs the address of the
    // one before, so that order matters.
    RowDecoder()
        : area(400, 100), decoder(&area), row(MakeRowDecoderFromWidths(&decoder, std::vector<int>(20, 5), false)) {}

    // Only registers the unit with the decoder; it isn't on the row until InsertUnit takes its
    // index.
    int AddUnit(int kind, int first, int last, int score = 80) {
        int index = -1;
        OnedUnit& unit = decoder.NewUnit(index);
        unit.mKind = kind;
        unit.mFirstElement = first;
        unit.mLastElement = last;
        unit.mScore = score;
        return index;
    }
    // Writes gaps too, as kind 0, so a hole or an overlap between units shows up in the text. Each
    // unit leaves a blank behind it, also the last.
    std::string List() const {
        std::string text;
        for (int index : row->mUnitList) {
            const OnedUnit& unit = decoder.mUnits[index];
            text += std::to_string(unit.mKind) + ":" + std::to_string(unit.mFirstElement) + "-" +
                    std::to_string(unit.mLastElement) + " ";
        }
        return text;
    }

    LVX_CodeArea area;
    LVXOnedDecoderBase decoder;
    OVRef<LVXOnedRowDecoder> row;
};

// The last field is the result expected from InsertUnit.
struct Insert {
    int kind, first, last;
    bool accepted;
};

TEST_F(RowDecoder, InsertedUnitsPartitionTheRow) {
    struct Case {
        const char* name;
        std::vector<Insert> inserts;
        std::string list;
    };
    // Kind 2 is a start and 4 a stop; 17 and 33 are the first and second character of a pair
    // sharing one range. Refused inserts must leave the list as it was.
    for (const Case& c : std::vector<Case>{
             {"character in the middle", {{1, 6, 9, true}}, "0:0-5 1:6-9 0:10-19 "},
             {"character at the start", {{1, 0, 3, true}}, "1:0-3 0:4-19 "},
             {"character at the end", {{1, 16, 19, true}}, "0:0-15 1:16-19 "},
             {"whole gap", {{1, 0, 19, true}}, "1:0-19 "},
             {"start drops what lies before", {{1, 2, 3, true}, {2, 6, 8, true}}, "2:6-8 0:9-19 "},
             {"stop drops what lies behind", {{1, 12, 15, true}, {4, 6, 8, true}}, "0:0-5 4:6-8 "},
             {"second start", {{2, 0, 2, true}, {2, 5, 7, false}}, "2:0-2 0:3-19 "},
             {"second stop", {{4, 17, 19, true}, {4, 5, 7, false}}, "0:0-16 4:17-19 "},
             {"over two units", {{1, 6, 9, true}, {1, 8, 12, false}}, "0:0-5 1:6-9 0:10-19 "},
             {"part of a character", {{1, 6, 9, true}, {1, 6, 8, false}}, "0:0-5 1:6-9 0:10-19 "},
             {"pair of one window", {{33, 4, 13, true}, {17, 4, 13, true}}, "0:0-3 17:4-13 33:4-13 0:14-19 "},
             {"pair the other way round",
              {{17, 4, 13, true}, {33, 4, 13, true}, {33, 4, 13, false}},
              "0:0-3 17:4-13 33:4-13 0:14-19 "},
         }) {
        // Every case gets a fresh row, while the units of earlier cases stay in the decoder under
        // their own indexes.
        row = MakeRowDecoderFromWidths(&decoder, std::vector<int>(20, 5), false);
        for (const Insert& insert : c.inserts) {
            const int unit = AddUnit(insert.kind, insert.first, insert.last);
            EXPECT_EQ(row->InsertUnit(&decoder, unit), insert.accepted) << c.name;
        }
        EXPECT_EQ(List(), c.list) << c.name;
    }
}

TEST_F(RowDecoder, SameUnitOnlyBringsItsScore) {
    const int first = AddUnit(1, 6, 9, 50);
    ASSERT_TRUE(row->InsertUnit(&decoder, first));
    // Refused as an insertion, yet the listed unit's score goes from 50 to 90.
    EXPECT_FALSE(row->InsertUnit(&decoder, AddUnit(1, 6, 9, 90)));
    EXPECT_EQ(decoder.mUnits[first].mScore, 90);
}

TEST_F(RowDecoder, NarrowElementsJoinTheirNeighbours) {
    row = MakeRowDecoderFromWidths(&decoder, {10, 1, 10, 6, 9, 7}, false);
    // Only the space of 1 pixel is below the minimum of 2. It joins the bars around it, 10 + 1 +
    // 10 = 21, which leaves four of six elements.
    EXPECT_EQ(row->MergeNarrowElements(2, 2), 1);
    ASSERT_EQ(row->mElements.size(), 4u);
    EXPECT_EQ(row->mElements[0].length, 21);
    // Holds only if the merged element took its end from the last of its parts.
    EXPECT_EQ(row->mElements[0].endX, row->mElements[1].startX - 1);
    EXPECT_EQ(row->mElements[3].index, 3);
    EXPECT_EQ(List(), "0:0-3 ");
}

TEST_F(RowDecoder, FinePositionsLeaveNoGaps) {
    row = MakeRowDecoderFromWidths(&decoder, {3, 7, 1, 2, 2, 5, 1}, false);
    int position = 0;
    for (const SegmentInfo& element : row->mElements) {
        // The tolerance allows for rounding at each edge.
        EXPECT_NEAR(element.finerStart, position, 1);
        position = element.finerStart + element.finerLength;
    }
    EXPECT_NEAR(position, kFineRowLength, 2);
    EXPECT_TRUE(MakeRowDecoderFromWidths(&decoder, {0, 0}, false)->mElements.empty());
}

}  // namespace
}  // namespace orvane::lvx
