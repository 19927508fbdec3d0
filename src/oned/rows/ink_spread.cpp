/*
 * Works out how much wider spaces are printed than bars, as half the difference of their mean
 * widths, for the start and the stop side. The getters measure on demand, while the value for the
 * start isn't positive, and derive the fine units from the pixels and the scan length. Another
 * method measures the elements of the scan rows directly and returns its result without storing
 * it.
 */
#include <algorithm>

#include "oned/characters/linear_formats.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/width_estimates.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

struct SampleMean {
    float sum = 0;
    int count = 0;
    void Add(float sample) {
        // Keeps out the -1 of a sample that wasn't measured.
        if (sample <= 0) return;
        sum += sample;
        ++count;
    }
    SampleMean operator+(const SampleMean& other) const { return {sum + other.sum, count + other.count}; }
};

// Half of what spaces are wider than bars; the old value when one of them wasn't measured.
float SpreadOf(const SampleMean& spaces, const SampleMean& bars, float oldValue) {
    if (spaces.count == 0 || bars.count == 0) return oldValue;
    // Spaces of 4 pixels and bars of 3 give 0.5; the result is negative where bars are the wider
    // ones.
    return (spaces.sum / spaces.count - bars.sum / bars.count) * 0.5f;
}

void MeasureSpreadBySamples(LVXOnedDecoderBase& decoder) {
    MeasuredWidths& widths = decoder.mWidths;
    if (!(widths.differences & WD_COLOURS) || (decoder.mBarcodeFormat & (BF_MSI_CODE | BF_INDUSTRIAL_25))) return;
    const int column = decoder.mBarcodeFormat & kTwoWidthFormats ? WC_NARROW : WC_MODULE;
    SampleMean spaces[2], bars[2];
    for (int group = 0; group < 4; ++group) {
        // Quarters 0 and 1 belong to the start side, 2 and 3 to the stop side.
        spaces[group / 2].Add(widths.samples[group][column]);
        bars[group / 2].Add(widths.samples[group][column + 1]);
    }
    // Only here do the sides get values of their own. Otherwise both get the same one, from all
    // four quarters.
    const bool hasTwoSides = (widths.differences & WD_HALVES) && (decoder.mBarcodeFormat & kEanUpcAFormats);
    for (int side = 0; side < 2; ++side) {
        float& spread = widths.inkSpread[side];
        spread = hasTwoSides ? SpreadOf(spaces[side], bars[side], spread)
                             : SpreadOf(spaces[0] + spaces[1], bars[0] + bars[1], spread);
    }
}

}  // namespace

const float* LVXOnedDecoderBase::GetInkSpread() {
    if (mWidths.inkSpread[0] <= 0) MeasureSpreadBySamples(*this);
    if (mWidths.relativeInkSpread[0] <= 0 && mScanLength > 0) {
        for (int side = 0; side < 2; ++side) {
            mWidths.relativeInkSpread[side] = static_cast<int>(mWidths.inkSpread[side] / mScanLength * kFineRowLength);
        }
    }
    return mWidths.inkSpread;
}

const int* LVXOnedDecoderBase::GetRelativeInkSpread() {
    GetInkSpread();
    return mWidths.relativeInkSpread;
}

// Returns 0 when the difference says too little: the wider colour needs 5 pixels, and the
// difference a quarter of the narrower width. Spaces of 6 and bars of 4 differ by 2, more than the
// 1 needed, and give 1 pixel, returned in fine units.
float LVXOnedDecoderBase::MeasureInkSpread() {
    constexpr float kLeastDifference = 0.25f, kLeastWidth = 5.0f;
    constexpr int kLeastElements = 10;  // of a row that says anything
    std::vector<int> spaceWidths, barWidths;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        if (row->mSpanLast - row->mSpanFirst + 1 < kLeastElements) continue;
        for (const SegmentInfo& element : row->mElements) {
            (element.colour == kPaper ? spaceWidths : barWidths).push_back(element.length);
        }
    }
    float space = 0, bar = 0;
    EstimateWidthByPercentile(*this, spaceWidths, {20, false, false, -1}, false, space);
    EstimateWidthByPercentile(*this, barWidths, {20, false, false, -1}, false, bar);
    const auto [narrower, wider] = std::minmax(space, bar);
    if (narrower <= 0 || wider < kLeastWidth || wider - narrower < kLeastDifference * narrower) return 0;

    const Elements& elements = mScanRows.front()->mElements;
    const bool hasScale = !elements.empty() && elements.front().length > 0;
    const int finePerPixel = hasScale ? elements.front().finerLength / elements.front().length : 0;
    return (space - bar) * 0.5f * finePerPixel;
}

}  // namespace orvane::lvx
