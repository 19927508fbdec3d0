/*
 * Turns lists of pixel widths into one typical width, and stored samples into module sizes.
 * EstimateWidthByPercentile sorts the widths into a histogram and averages a percentile band,
 * widened step by step until it holds enough of them. MeasureWidthSamples keeps such means in
 * mWidths.samples, and GetAverageWidthSample averages those. GetRelativeModuleSize and
 * GetModuleTolerance scale that average from pixels to fine units, so both give 0 until samples
 * have been measured.
 */
#include "oned/rows/width_estimates.h"

#include <algorithm>
#include <cmath>

#include "oned/characters/linear_formats.h"
#include "oned/oned_decoder_base.h"

namespace orvane::lvx {
namespace {

// How many percent of the widths, counted from the narrowest, the upper end of a band takes in.
int UpperPercent(uint64_t format, int percent, bool fromTop) {
    // Where the end is fixed, a growing reach widens the band at its lower side only: with centre
    // 20, Code 128 gets 10 to 35, then 5 to 35, then 0 to 35.
    switch (format) {
        case BF_CODE_128:
            return 35;
        case BF_EAN_13:
        case BF_EAN_8:
        case BF_UPC_A:
        case BF_UPC_E:
            return 40;
        case BF_CODE_39:
        case BF_CODE_39_EXTENDED:
        case BF_CODE_11:
        case BF_MATRIX_25:
            return fromTop ? percent : 60;
        default:
            return percent;
    }
}

// Collects widths from one band after the other. A width that a band takes in part may be taken again by the next.
class WidthBands {
public:
    explicit WidthBands(const std::vector<int>& widths) : mCount(static_cast<int>(widths.size())) {
        // Widths index the histogram, so negative ones count as 0. The list must not be empty;
        // EstimateWidthByPercentile returns earlier for fewer than ten widths.
        mHistogram.resize(std::max(*std::max_element(widths.begin(), widths.end()), 0) + 1);
        for (int width : widths) ++mHistogram[std::max(width, 0)];
        mIsTaken.resize(mHistogram.size());
    }

    void Take(int lower, int upper, float minWidth) {
        int passed = 0, percentBefore = 0;
        for (int width = 0; width < static_cast<int>(mHistogram.size()); ++width) {
            const int count = mHistogram[width];
            passed += count;
            const int percent = static_cast<int>(100LL * passed / mCount);
            // A width is in the band if its running percentage reaches the lower end and starts no
            // later than the upper one. One that straddles the lower end therefore counts in full.
            const bool isInBand = percent >= lower && (width == 0 || percentBefore <= upper);
            if (isInBand && !mIsTaken[width] && width > minWidth) {
                const bool isWhole = width == 0 || percent <= upper;
                mIsTaken[width] = isWhole;
                // Of a width that straddles the upper end only the part below it counts: with 40
                // widths, an upper end of 40 and a width running from 25 to 50 percent, (40 - 25)
                // * 40 / 100 = 6 of its 10 are added.
                Add(width, isWhole ? count : (upper - percentBefore) * mCount / 100);
            }
            percentBefore = percent;
        }
    }
    int GetTakenCount() const { return mTakenCount; }
    // Needs at least one taken width, or it divides by zero.
    float GetMean() const { return static_cast<float>(mTakenSum) / mTakenCount; }

private:
    void Add(int width, int count) {
        mTakenSum += static_cast<int64_t>(width) * count;
        mTakenCount += count;
    }

    int mCount;
    std::vector<int> mHistogram;
    std::vector<bool> mIsTaken;
    int64_t mTakenSum = 0;
    int mTakenCount = 0;
};

}  // namespace

void EstimateWidthByPercentile(LVXOnedDecoderBase& decoder, const std::vector<int>& widths, const WidthBand& band,
                               bool updateFlag, float& estimate) {
    constexpr size_t kLeastWidths = 10;
    constexpr int kEnoughWidths = 15;
    if (widths.size() < kLeastWidths) return;
    const int centre = band.fromTop ? 100 - band.percent : band.percent;
    WidthBands bands(widths);
    for (int reach : {10, 15, 20}) {
        const int lower = band.useLower ? centre - reach : 0;
        const int upper = UpperPercent(decoder.mBarcodeFormat, centre + reach, band.fromTop);
        // A band that would leave 0 to 100 ends the widening, and what was taken so far stands.
        // Centre 85 with a free upper end gives 75 to 95, then 70 to 100, and stops before 105.
        if (lower < 0 || upper > 100) break;
        bands.Take(lower, upper, band.minWidth);
        if (bands.GetTakenCount() > kEnoughWidths) break;
    }

    const double share = static_cast<double>(bands.GetTakenCount()) / widths.size();
    bool& isBanded = decoder.mWidths.isBanded;
    // The flag is harder to set than to keep, so it doesn't flip between similar rows: from the
    // top, a share of 0.07 keeps a set flag but doesn't set a cleared one. Once set, only an
    // estimate from the top can clear it here.
    if (updateFlag && isBanded) {
        if (band.fromTop) isBanded = share < 0.1;
    } else if (updateFlag) {
        isBanded = band.fromTop ? share < 0.05 : share > 0.8;
    }
    if (bands.GetTakenCount() > 0) estimate = bands.GetMean();
}

float GetModuleTolerance(const LVXOnedDecoderBase& decoder) {
    constexpr float kModules = 1.2f;
    if (decoder.mScanLength <= 0) return 0;
    return kModules * decoder.GetAverageWidthSample(-1) / decoder.mScanLength * kFineRowLength;
}

// Direction 0 averages the space samples of the second half of the row, 1 the bar samples of the
// first half, and other values take both colours of all quarters. Samples of 0 or less count as
// not measured; with none left the result is 0.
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
    // Where halves or ends differ in module size, one average would fit no part of the row.
    if (mWidths.differences & (WD_HALVES | WD_ENDS)) return 0;
    constexpr float kLeastMeasuredWidth = 3.0f;  // below, a width is too few pixels to tell the module size
    const float average = GetAverageWidthSample(-1);
    if (average <= kLeastMeasuredWidth) return 0;

    // The length is stored in the decoder, so later calls, GetModuleTolerance among them, use it
    // too.
    if (mScanLength <= 0) {
        const OVMatrix* image = GetImage();
        mScanLength = image ? image->GetCols() : 0;
    }
    return mScanLength > 0 ? average / mScanLength * kFineRowLength : 0;
}

}  // namespace orvane::lvx
