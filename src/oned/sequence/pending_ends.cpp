#include "oned/oned_decoder_base.h"
#include "oned/rows/end_records.h"

namespace orvane::lvx {
namespace {

// For ITF, together with the other character of its pair. False when the unit has no place.
bool PlacePendingEnd(LVXOnedDecoderBase& decoder, int endIndex, bool& isPairBroken) {
    const int unit = decoder.mEnds[endIndex].pendingUnit;
    std::vector<int> units{unit};
    if (decoder.mBarcodeFormat == BF_ITF) {
        units = endIndex == 0 ? std::vector{unit - 1, unit} : std::vector{unit, unit + 1};
    }
    for (size_t i = 0; i < units.size(); ++i) {
        decoder.mUnits[units[i]].mScore = kConfirmedScore + 1;
        if (decoder.EstimateUnitModuleSize({units[i]})) continue;
        isPairBroken = i > 0;
        return false;
    }
    return true;
}

}  // namespace

bool LVXOnedDecoderBase::PromotePendingEnds() {
    constexpr int kSecondChanceScore = 80;
    if (mBarcodeFormat & BF_MATRIX_25) return false;
    bool isAnyPromoted = false;
    for (int end = 0; end < 4; ++end) {
        const int unit = mEnds[end].pendingUnit;
        if (unit < 0 || mUnits[unit].mScore < kSecondChanceScore) continue;
        bool isPairBroken = false;
        if (!PlacePendingEnd(*this, end, isPairBroken)) {
            if (isPairBroken) return false;
            if (mBarcodeFormat != BF_ITF) mEnds[end].DropPending();
            continue;
        }
        if (mUnits[unit].mKind == OUK_MIDDLE_GUARD) mCachedUnit = unit;

        OnedPositionRecord& record = mEnds[end].position;
        if (record.tag >= 0) {
            for (const OVRef<LVXOnedRowDecoder>& row : mRows) row->mEndUnits[record.tag] = -1;
        }
        for (const auto& [rowIndex, member] : mEnds[end].pendingRows) {
            mUnits[member].mConfirmed = true;
            mRows[rowIndex]->mEndUnits[end] = mRows[rowIndex]->mSecondEndUnits[end] = member;
        }
        for (const std::pair<int, int>& rowAndUnit : mEnds[end].pendingRows) {
            LinkMemberUnit(unit, rowAndUnit, record.direction);
        }
        record.unit = unit;
        record.direction = end % 2 == 0 ? 1 : 0;
        mEnds[end].DropPending();
        if (record.tag >= 0) SettleEndInRows(record);
        isAnyPromoted = true;
    }
    return isAnyPromoted;
}

}  // namespace orvane::lvx
