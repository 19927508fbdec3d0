#include "oned/oned_decoder_base.h"

#include <algorithm>
#include <iterator>

#include "oned/characters/linear_formats.h"

namespace orvane::lvx {
namespace {

// Below this the start and stop widths are too few pixels to tell the module size.
constexpr float kLeastMeasuredWidth = 3.0f;

// Elements of one data character; -1 leaves the count of the parameter block alone.
int DataBarElementCount(uint64_t format, int segmentCase, int finderCase) {
    switch (format) {
        case BF_GS1_DATABAR_OMNIDIRECTIONAL:
        case BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL:
        case BF_GS1_DATABAR_OMNIDIRECTIONAL | BF_GS1_DATABAR_TRUNCATED:
        case BF_MSI_CODE:
            return 8;
        case BF_GS1_DATABAR_LIMITED:
            return 14;
        case BF_GS1_DATABAR_EXPANDED:
        case BF_GS1_DATABAR_EXPANDED_STACKED:
            break;
        default:
            return -1;
    }
    if (segmentCase == 0) return finderCase == -1 ? 5 : 8;
    if (segmentCase == 1 && (finderCase == 0 || finderCase == 1)) return finderCase == 1 ? 8 : 5;
    if (segmentCase == 2 && (finderCase == 0 || finderCase == 1)) return finderCase == 1 ? 5 : 8;
    return finderCase == -1 ? 8 : -1;
}

}  // namespace

LVXOnedDecoderBase::LVXOnedDecoderBase() { ForgetEnds(); }

LVXOnedDecoderBase::LVXOnedDecoderBase(ScanSource source) : LVXOnedDecoderBase() {
    mSource = std::move(source);
    SeedUnitSequence();
}

void LVXOnedDecoderBase::SeedUnitSequence() {
    int index = -1;
    NewUnit(index).mLastElement = kFineRowLength;
    mUnitSequence.assign(1, index);
}

void LVXOnedDecoderBase::ForgetEnds() {
    for (int tag = 0; tag < 4; ++tag) {
        mEnds[tag] = {};
        mEnds[tag].position.tag = tag;
        mMatchedEndUnits[tag] = -1;
    }
}

OnedUnit& LVXOnedDecoderBase::NewUnit(int& index) {
    index = static_cast<int>(mUnits.size());
    OnedUnit& unit = mUnits.Add();
    unit.mIndex = index;
    return unit;
}

bool LVXOnedDecoderBase::IsValidSegmentLayout(int, int) { return false; }

bool LVXOnedDecoderBase::FillSegmentValues(LVXOnedRowDecoder&, const OnedPositionRecord&, const OnedPositionRecord&,
                                           std::pair<int, int>&) {
    return false;
}

const LVXIFragmentDecoder* LVXOnedDecoderBase::GetFragmentDecoder(bool refresh) {
    if (mFragmentDecoder && !refresh) return mFragmentDecoder;
    // Named by a text, these leave the decoder that read it.
    const bool isNamedByText = (mBarcodeFormat & BF_CODE_32) || mBarcodeFormat == kTelepenFormats;
    if (!isNamedByText && FindLinearFormat(mBarcodeFormat)) mFragmentDecoder = SelectFragmentDecoder(mBarcodeFormat);
    return mFragmentDecoder;
}

void LVXOnedDecoderBase::FillFragmentParams() {
    mFragmentDecoder->FillFragmentParams(mFragmentParams[0], 0, 0);
    if (mBarcodeFormat & kEanUpcAFormats) mFragmentDecoder->FillFragmentParams(mFragmentParams[1], 1, 0);
}

OnedFragmentParams& LVXOnedDecoderBase::GetFragmentParams(bool reverse, int segmentCase, int finderCase) {
    if (reverse) return mFragmentParams[1];
    const int elements = DataBarElementCount(mBarcodeFormat, segmentCase, finderCase);
    if (elements > 0) mFragmentParams[0].elementsPerPattern = elements;
    return mFragmentParams[0];
}

float LVXOnedDecoderBase::GetAverageWidthSample(int direction) const {
    const bool isForward = direction == 0, isReverse = direction == 1;
    const bool hasWideElements = (mBarcodeFormat & kTwoWidthFormatsAndVariants) != 0;
    const bool barsOnly = mBarcodeFormat == BF_INDUSTRIAL_25;  // its spaces carry nothing and vary

    const int startColumn = hasWideElements ? WC_NARROW : WC_MODULE, stopColumn = startColumn + 1;
    float sum = 0;
    int count = 0;
    const auto add = [&](int group, int column) {
        const float sample = mWidths.samples[group][column];
        if (sample <= 0) return;
        sum += sample;
        ++count;
    };
    for (int group = 0; group < 4; ++group) {
        const bool isStartSide = group < 2;
        if ((isForward && !isStartSide) || (isReverse && isStartSide)) continue;
        if (!isReverse && !barsOnly) add(group, startColumn);
        if (!isForward) add(group, stopColumn);
    }
    return count > 0 ? sum / count : 0;
}

float LVXOnedDecoderBase::GetRelativeModuleSize() {
    if (mWidths.differences & (WD_HALVES | WD_ENDS)) return 0;
    const float average = GetAverageWidthSample(-1);
    if (average <= kLeastMeasuredWidth) return 0;

    if (mScanLength <= 0) {
        const OVMatrix* image = GetImage();
        mScanLength = image ? image->GetCols() : 0;
    }
    return mScanLength > 0 ? average / mScanLength * kFineRowLength : 0;
}

const OVMatrix* LVXOnedDecoderBase::GetImage() const {
    return mUseAltImage && mAltImagePtr ? mAltImagePtr : mSource.image.get();
}

}  // namespace orvane::lvx
