#include <algorithm>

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

void LVXOnedDecoderBase::TakeFirstRows(int count) {
    mRowCursor = -1;
    for (int i = 0; i < count; ++i) NextRowGroup();
}

bool LVXOnedDecoderBase::NextRowGroup() {
    const int rows = static_cast<int>(mScanRows.size());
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
    std::stable_sort(mScanRows.begin(), rest, [](const OVRef<LVXOnedRowDecoder>& a, const OVRef<LVXOnedRowDecoder>& b) {
        return CountCharacters(*a) > CountCharacters(*b);
    });
}

}  // namespace orvane::lvx
