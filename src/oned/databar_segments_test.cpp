/*
 * Checks how groups of rows become the rows of a stacked symbol: scoring groups by their finders,
 * storing a better assembly, splitting rows by likeness, mirroring finder records and finding rows
 * by element count. The fixture builds synthetic rows whose units live in its one decoder, so the
 * tests set finder count and score directly instead of decoding an image.
 */
#include <gtest/gtest.h>

#include <vector>

#include "oned/databar/databar_segment_assembly.h"
#include "oned/oned_decoder.h"

namespace orvane::lvx {
namespace {

// Rows with finders, over a code area 100 pixels high.
class FinderRows : public ::testing::Test {
protected:
    FinderRows() : area(400, 120), decoder(&area) {
        area.SetVertices({OVPoint_<int>(10, 10), {390, 10}, {390, 110}, {10, 110}});
        area.moduleSize = 2;
        decoder.mSource.image = MakeOVRefOfObject<OVMatrix>(120, 400, OVMatrix::k8U);
        decoder.mBarcodeFormat = BF_GS1_DATABAR_EXPANDED_STACKED;
    }
    OVRef<LVXOnedRowDecoder> MakeRow(int y, int finders, int score) {
        const OVRef<LVXOnedRowDecoder> row = MakeRowDecoderFromWidths(&decoder, std::vector<int>(60, 3), false);
        row->mRowNumber = y;
        for (int i = 0; i < finders; ++i) {
            int index = -1;
            // The decoder keeps the unit and the row gets only its index, so the row has meaning
            // only together with this decoder.
            OnedUnit& unit = decoder.NewUnit(index);
            unit.mScore = score;
            unit.mCandidates[0].mElementCount = 5;
            unit.mCandidates[0].mAuxValue = i;
            row->mUnitList.push_back(index);
        }
        return row;
    }
    LVXOnedDecoderBase::Rows MakeGroup(int firstRow, int rows, int finders, int score) {
        LVXOnedDecoderBase::Rows group;
        for (int i = 0; i < rows; ++i) group.push_back(MakeRow(firstRow + 5 * i, finders, score));
        return group;
    }

    // Declared before the decoder, which is constructed with its address; members are initialized
    // in the order of declaration.
    LVX_CodeArea area;
    LVXOnedDecoder decoder;
};

TEST_F(FinderRows, FindersMakeTheScore) {
    EXPECT_EQ(ScoreSegmentGroups(decoder, {MakeGroup(20, 2, 3, 80), MakeGroup(60, 2, 3, 80)}), 76);
    EXPECT_EQ(ScoreSegmentGroups(decoder, {MakeGroup(20, 6, 3, 80), MakeGroup(60, 6, 3, 80)}), 86);  // many rows
    EXPECT_EQ(ScoreSegmentGroups(decoder, {MakeGroup(20, 2, 6, 80)}), 0);  // a stacked code has several
    EXPECT_EQ(ScoreSegmentGroups(decoder, {MakeGroup(20, 2, 0, 80), MakeGroup(60, 2, 0, 80)}), 0);
    EXPECT_EQ(ScoreSegmentGroups(decoder, {}), 0);
}

TEST_F(FinderRows, BetterAssembliesReplaceTheRecord) {
    std::vector<LVXOnedDecoderBase::Rows> groups{MakeGroup(20, 3, 3, 80), MakeGroup(60, 3, 3, 80)};
    ASSERT_TRUE(decoder.AssembleSegmentRows(groups, false));
    EXPECT_EQ(decoder.mGroupInfo.rowCount, 2);
    // The groups cover y 20 to 30 and 60 to 70. Measured from the area's top at 10, the first top
    // is 10 and the last bottom 60; with a height of 100, pixels and percent agree.
    EXPECT_EQ(decoder.mGroupInfo.rows[0].top, 10);
    EXPECT_EQ(decoder.mGroupInfo.rows[1].bottom, 60);
    EXPECT_FALSE(decoder.AssembleSegmentRows(groups, false));  // no better than before

    // Six finders at 100 outdo the stored three at 80, so the refusals below come from the single
    // row and the flat area, not from the comparison with the record.
    groups = {MakeGroup(20, 3, 6, 100), MakeGroup(60, 1, 6, 100)};  // a single row proves nothing
    EXPECT_FALSE(decoder.AssembleSegmentRows(groups, false));
    area.SetVertices({OVPoint_<int>(10, 10), {10, 10}, {10, 10}, {10, 10}});
    groups = {MakeGroup(20, 3, 6, 100), MakeGroup(60, 3, 6, 100)};
    EXPECT_FALSE(decoder.AssembleSegmentRows(groups, false));  // no height
}

TEST_F(FinderRows, RowsThatLookAlikeAreOneGroup) {
    std::vector<int> other;
    // Ten elements of 12 and twenty of 3 add up to 180, as do sixty of 3, so the rows differ in
    // pattern but not in total width. Five rows, y 15 to 55, have the first pattern.
    for (int i = 0; i < 30; ++i) other.push_back(i % 3 == 0 ? 12 : 3);
    for (int y = 15; y <= 105; y += 10) {
        const OVRef<LVXOnedRowDecoder> row =
            MakeRowDecoderFromWidths(&decoder, y < 60 ? std::vector<int>(60, 3) : other, false);
        row->mRowNumber = y;
        decoder.mRowsByPosition.push_back(row);
    }
    std::vector<LVXOnedDecoderBase::Rows> groups;
    EXPECT_EQ(RegroupRowsBySimilarity(decoder, groups), 100);
    ASSERT_EQ(groups.size(), 2u);
    EXPECT_EQ(groups[0].size(), 5u);
}

TEST(DataBarSegments, MirroredFindersAreTurned) {
    DataBarRowRecord row;
    row.finderCount = 1;
    for (int i = 0; i < 5; ++i) row.finders[0].positions[i] = static_cast<uint8_t>(10 * i);
    row.finders[0].widest = 1;
    MirrorSegmentRecords(row);
    // Index 1 of five elements becomes 4 - 1 = 3, and the last position, 40, comes first.
    EXPECT_EQ(row.finders[0].widest, 3);
    EXPECT_EQ(row.finders[0].positions[0], 40);
}

// Bars only in the lower half of the image.
TEST_F(FinderRows, RowsAreFoundByTheirNumberOfElements) {
    for (int y = 60; y < 120; ++y) {
        // A period of 20 pixels gives 20 light and 20 dark elements over 400 pixels, just the 40
        // asked for below; asking for 80 finds no row.
        for (int x = 0; x < 400; ++x) decoder.mSource.image->ptr(y)[x] = x % 20 < 10 ? 255 : 0;
    }
    EXPECT_EQ(FindRowWithElementCount(decoder, 0, 100, 1, 40, false), 60);
    EXPECT_EQ(FindRowWithElementCount(decoder, 0, 100, -1, 40, false), 94);
    EXPECT_EQ(FindRowWithElementCount(decoder, 0, 100, 1, 80, false), 0);
    EXPECT_EQ(FindRowWithElementCount(decoder, 0, 100, 0, 40, false), 0);
}

}  // namespace
}  // namespace orvane::lvx
