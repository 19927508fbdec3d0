#include <algorithm>
#include <cstdlib>

#include "oned/oned_decoder_base.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

int SpanOf(const OnedUnit& unit) { return unit.mLastElement - unit.mFirstElement; }

// Fine width of a module by the rows that show the guard; -1 when none does.
int EstimateGuardModuleSize(const LVXOnedDecoderBase& decoder, int kind) {
    constexpr int kEndModules = 3, kMiddleModules = 5, kDigitModules = 7;
    const bool isGuard = kind == OUK_START || kind == OUK_STOP || kind == OUK_MIDDLE_GUARD;
    const bool isEanUpc = decoder.mBarcodeFormat == BF_EAN_13 || decoder.mBarcodeFormat == BF_EAN_8 ||
                          decoder.mBarcodeFormat == BF_UPC_A || decoder.mBarcodeFormat == BF_UPC_E;
    if (!isGuard || !isEanUpc) return -1;
    int modules = 0, fineLength = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mRows) {
        const std::vector<int>& units = row->mUnitList;
        const auto isConfirmedGuard = [&](int unit) {
            return decoder.mUnits[unit].mConfirmed && decoder.mUnits[unit].mKind == kind;
        };
        if (std::none_of(units.begin(), units.end(), isConfirmedGuard)) continue;
        for (int index : units) {
            const OnedUnit& unit = decoder.mUnits[index];
            if (!unit.mConfirmed || unit.mKind == kind) continue;
            modules += unit.mKind == OUK_START || unit.mKind == OUK_STOP ? kEndModules
                       : unit.mKind == OUK_MIDDLE_GUARD                  ? kMiddleModules
                                                                         : kDigitModules;
            for (int i = unit.mFirstElement; i <= unit.mLastElement; ++i) fineLength += row->mElements[i].finerLength;
        }
    }
    return modules > 0 ? static_cast<int>(std::lround(static_cast<float>(fineLength) / modules)) : -1;
}

// EAN/UPC digits are as wide as their neighbours, and guards have a few modules only.
bool IsEanUpcUnitPlausible(const LVXOnedDecoderBase& decoder, const OnedUnit& unit, const OnedUnit& next, int narrow) {
    constexpr float kLargestWidthDifference = 0.5f;
    if (unit.mKind & OUK_CHARACTER) {
        if (!(next.mKind & OUK_CHARACTER)) return true;
        const int width = SpanOf(unit) + 1, nextWidth = SpanOf(next) + 1;
        return std::abs(width - nextWidth) <= kLargestWidthDifference * std::min(width, nextWidth);
    }
    const int modules = unit.mKind == OUK_START || unit.mKind == OUK_STOP ? 5 : unit.mKind == OUK_MIDDLE_GUARD ? 8 : 0;
    if (modules == 0 || SpanOf(unit) <= modules * narrow) return true;
    const int moduleOfRows = EstimateGuardModuleSize(decoder, unit.mKind);
    return moduleOfRows != -1 && SpanOf(unit) <= modules * moduleOfRows;
}

}  // namespace

bool LVXOnedDecoderBase::IsUnitSequencePlausible() {
    if (mUnitSequence.size() < 2) return true;
    const float narrowPixels = GetAverageWidthSample(-1);
    const int narrow = mScanLength > 0 ? static_cast<int>(narrowPixels / mScanLength * kFineRowLength) : 0;
    const OnedUnit &first = mUnits[mUnitSequence.front()], &last = mUnits[mUnitSequence.back()];

    if (mBarcodeFormat & kEanUpcFormats) {
        for (size_t i = 0; i + 1 < mUnitSequence.size(); ++i) {
            if (!IsEanUpcUnitPlausible(*this, mUnits[mUnitSequence[i]], mUnits[mUnitSequence[i + 1]], narrow))
                return false;
        }
    }
    const int stopModules = mBarcodeFormat == BF_UPC_E ? 9 : mBarcodeFormat == BF_EAN_8 ? 5 : 0;
    if (stopModules > 0 && last.mKind == OUK_STOP && SpanOf(last) > stopModules * narrow) return false;

    constexpr float kLargestModuleRatio = 1.4f, kLargestMsiStart = 0.4f;
    if ((mBarcodeFormat & BF_CODE_128) &&
        first.mCandidates[0].mAuxFlags >= kLargestModuleRatio * last.mCandidates[0].mAuxFlags) {
        return false;
    }
    return !(mBarcodeFormat & BF_MSI_CODE) || SpanOf(first) <= kLargestMsiStart * SpanOf(mUnits[mUnitSequence[1]]);
}

bool LVXOnedDecoderBase::IsSequenceComplete() {
    constexpr size_t kLeastUnits = 3;
    if (mUnitSequence.size() < kLeastUnits) return false;
    if (mBarcodeFormat == kAddOnFormats) {
        // Start and two or five digits; what follows them is paper.
        constexpr int kLeastEnd = 6000;
        const size_t units = mUnitSequence.size();
        if (mUnits[mUnitSequence.back()].mKind == OUK_GAP && (units == 4 || units == 7)) mUnitSequence.pop_back();
        if (mUnits[mUnitSequence.back()].mLastElement < kLeastEnd) return false;
    }
    return std::none_of(mUnitSequence.begin(), mUnitSequence.end(),
                        [this](int unit) { return mUnits[unit].mKind == OUK_GAP; });
}

}  // namespace orvane::lvx
