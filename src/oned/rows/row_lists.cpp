/*
 * Manages which scan rows are read, and in what order. SortRowGroups moves the most reliable rows
 * to the front, then NextRowGroup moves mRowCursor along mScanRows and appends one usable row to
 * mRows at each call. The cursor is a plain index, so sorting or replacing mScanRows later changes
 * what it points at. The MeasureScanLength methods set mScanLength from the same rows or from two
 * columns.
 */
#include <algorithm>
#include <cstdlib>

#include "oned/characters/element_structure.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// Shifted by two elements, many digits of Matrix 2 of 5 read as others, and no check digit would tell. Rows on which
// elements are lost would outvote the whole ones, which come first.
bool AgreesWithFirstRow(const LVXOnedRowDecoder& row, const LVXOnedDecoderBase::Rows& rows) {
    return rows.empty() || CountCharacters(row) == CountCharacters(*rows.front());
}

}  // namespace

void LVXOnedDecoderBase::TakeRows(const Rows& toRead, const Rows& alreadyRead) {
    mScanRows = toRead;
    mRows = alreadyRead;
}

void LVXOnedDecoderBase::DropPlaces(const std::function<bool(const LVXOnedRowDecoder&)>& isForeign) {
    std::erase_if(mRowsByPosition, [&](const OVRef<LVXOnedRowDecoder>& row) { return isForeign(*row); });
}

void LVXOnedDecoderBase::TakeFirstRows(int count) {
    mRowCursor = -1;
    // A call that finds no row left adds nothing, so count may exceed the rows there are. mRows
    // isn't emptied first.
    for (int i = 0; i < count; ++i) NextRowGroup();
}

void LVXOnedDecoderBase::MeasureScanLength() {
    int64_t pixels = 0;
    int count = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (row->mStartUnit == 0 || row->mStopUnit == 0 || row->mSpanLast < row->mSpanFirst) continue;
        pixels += std::abs(row->mElements[row->mSpanLast].endX - row->mElements[row->mSpanFirst].startX);
        ++count;
    }
    const int length = count > 0 ? static_cast<int>(pixels / count) : 0;
    // Without a complete row the earlier length stays, whereas MeasureScanLengthByLines sets 0
    // when it has no rows.
    if (length > 0) mScanLength = length;
}

void LVXOnedDecoderBase::MeasureScanLengthByLines() {
    int64_t length = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) length += std::abs(row->mStartPoint.x - row->mEndPoint.x);
    mScanLength = mScanRows.empty() ? 0 : static_cast<int>(length / static_cast<int64_t>(mScanRows.size()));
}

// Both columns count: 10 to 19 makes 10 pixels.
void LVXOnedDecoderBase::MeasureScanLengthBetween(int firstX, int lastX) { mScanLength = std::abs(firstX - lastX) + 1; }

bool LVXOnedDecoderBase::NextRowGroup() {
    const int rows = static_cast<int>(mScanRows.size());
    // The first comparison keeps the cursor from running on past the end in repeated calls.
    while (mRowCursor < rows && ++mRowCursor < rows) {
        if (mScanRows[mRowCursor]->mUnitList.empty()) continue;
        if (mBarcodeFormat == BF_MATRIX_25 && !AgreesWithFirstRow(*mScanRows[mRowCursor], mRows)) continue;
        mRows.push_back(mScanRows[mRowCursor]);
        return true;
    }
    return false;
}

void LVXOnedDecoderBase::SortRowGroups() {
    const auto rest = std::stable_partition(
        mScanRows.begin(), mScanRows.end(),
        [](const OVRef<LVXOnedRowDecoder>& row) { return row->mStartConfirmed && row->mStopConfirmed; });
    if (mBarcodeFormat != BF_MATRIX_25) return;
    // Rows of 8, 10 and 10 characters become 10, 10, 8. If mRows is still empty, the first row
    // taken then sets the count to 10, and NextRowGroup passes over the 8.
    std::stable_sort(mScanRows.begin(), rest, [](const OVRef<LVXOnedRowDecoder>& a, const OVRef<LVXOnedRowDecoder>& b) {
        return CountCharacters(*a) > CountCharacters(*b);
    });
}

}  // namespace orvane::lvx
