#include "oned/sequence/row_collection.h"

#include <cstdlib>

#include "oned/rows/end_records.h"
#include "settings/format_families.h"

namespace orvane::lvx {

bool AnchorsMeet(LVXOnedDecoderBase& decoder, const OnedPositionRecord& first, const OnedPositionRecord& second) {
    if (first.unit < 0 || second.unit < 0 || decoder.mScanLength <= 0) return false;
    const int tolerance =
        static_cast<int>(2 * decoder.GetAverageWidthSample(-1) * kFineRowLength / decoder.mScanLength);
    return std::abs(decoder.mUnits[second.unit].mFirstElement - decoder.mUnits[first.unit].mLastElement) < tolerance;
}

void SequenceGrowth::SeedMiddleGuard() {
    mHasMiddleGuard = false;
    if (!(mDecoder.mBarcodeFormat & kEanUpcAFormats) || mDecoder.mCachedUnit != -1) return;
    const int guard = mDecoder.mCachedUnit = FindAgreedMiddleGuard(mDecoder, -1);
    if (guard < 0) return;
    EndAt(1) = MakeEndRecord(mDecoder, guard, 0, 1);
    EndAt(2) = MakeEndRecord(mDecoder, guard, 1, 2);
    mHasMiddleGuard = true;
}

void SequenceGrowth::GrowHalves(bool isLeftDone, bool isRightDone) {
    if (!isLeftDone) mDecoder.DecodeBetweenAnchors(EndAt(0), EndAt(1));
    if (!isRightDone && !IsTimeUp(mDecoder.mHints)) mDecoder.DecodeBetweenAnchors(EndAt(2), EndAt(3));
}

void SequenceGrowth::GrowUnlessMet() { GrowHalves(HaveMet(0, 1), HaveMet(2, 3)); }

void SequenceGrowth::GrowFromMiddleGuard() {
    SeedMiddleGuard();
    if (mHasMiddleGuard) GrowUnlessMet();
}

void SequenceGrowth::GrowFromEnds() {
    if (mStart.unit < 0 && EndAt(0).unit > 0) mStart = EndAt(0);
    if (mStop.unit < 0 && EndAt(3).unit > 0) mStop = EndAt(3);
    mDecoder.DecodeBetweenAnchors(EndAt(0), EndAt(3));
}

void SequenceGrowth::GrowWithNewestRow() {
    if (!mHasMiddleGuard) {
        if (mDecoder.ResolvePatternConflicts(false, false, false)) GrowFromEnds();
        SeedMiddleGuard();
    }
    if (!mHasMiddleGuard) return;
    const bool isLeftDone = HaveMet(0, 1), isRightDone = HaveMet(2, 3);
    if (mDecoder.ResolvePatternConflicts(true, isLeftDone, isRightDone)) GrowHalves(isLeftDone, isRightDone);
}

void SequenceGrowth::GrowFromPendingEnds() {
    while (!IsTimeUp(mDecoder.mHints) && !mDecoder.IsStopRequested() && mDecoder.PromotePendingEnds()) {
        if (!mHasMiddleGuard) {
            if (!HaveMet(0, 3)) mDecoder.DecodeBetweenAnchors(EndAt(0), EndAt(3));
            SeedMiddleGuard();
        }
        if (mHasMiddleGuard) GrowUnlessMet();
        if (mDecoder.IsSequenceComplete()) break;
    }
    mDecoder.AdoptBestAnchorUnits();
}

void SequenceGrowth::ReturnToEnds() {
    EndAt(0) = mStart;
    EndAt(3) = mStop;
}

bool LVXOnedDecoder::MergeRowResults(bool reverse) {
    constexpr int kRows = 3, kRowsOfUncertainCodes = 5;
    constexpr float kSmallModule = 2.0f;
    const bool isUncertain = (mBarcodeFormat & kEanUpcFormats) || GetAverageWidthSample(-1) < kSmallModule;
    TakeFirstRows(isUncertain ? kRowsOfUncertainCodes : kRows);
    if (mBarcodeFormat & BF_GS1_DATABAR) MeasureScanLength();

    const auto hasToStop = [this] { return IsTimeUp(mHints) || IsStopRequested(); };
    PairStartStopPatterns(-1);
    if (IsTimeUp(mHints)) return false;
    SequenceGrowth growth(*this);
    growth.GrowFromEnds();
    if (hasToStop()) return false;

    if (!IsSequenceComplete()) {
        growth.GrowFromMiddleGuard();
        while (!IsSequenceComplete()) {
            if (hasToStop()) return false;
            if (!NextRowGroup()) {
                growth.GrowFromPendingEnds();
                break;
            }
            growth.GrowWithNewestRow();
        }
    }
    if (hasToStop()) return false;
    growth.ReturnToEnds();
    FinishRowCollection(growth.GetStart(), growth.GetStop(), reverse);
    return true;
}

}  // namespace orvane::lvx
