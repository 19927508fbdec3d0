/*
 * Tells whether specks have torn up the scan rows of a linear code, and mends the binary image.
 * DetectNoisyRows compares the element counts of the rows through a smoothed histogram.
 * CleanRowsByMorphology calls it after each trial on a band of the image, with a growing kernel,
 * then closes the whole image and rebuilds the rows. The verdict is kept in mWidthFlags.
 */
#include "oned/noisy_rows.h"

#include <algorithm>
#include <cmath>

#include "oned/oned_decoder_base.h"
#include "platform/imaging/ov_blur.h"

namespace orvane::lvx {
namespace {

constexpr unsigned kNoisyRows = 8;  // width flag

// More elements than a code of the format has beside a little print around it.
int UsualElementLimit(uint64_t format) {
    // EAN-13 has 59 elements, EAN-8 43 and UPC-E 33. A mask of several formats gets the default.
    switch (format) {
        case BF_EAN_13:
        case BF_UPC_A:
            return 70;
        case BF_EAN_8:
            return 60;
        case BF_UPC_E:
            return 45;
        default:
            return 130;
    }
}

int CountElements(const LVXOnedRowDecoder& row) { return std::max(row.mSpanLast - row.mSpanFirst + 1, 0); }

// The kernel is one column wide, so neighbouring bars can't run together.
OVRef<OVMatrix> CloseGaps(const OVMatrix& image, int kernelHeight) {
    return OVBlur::Morphology(image, OVMORPH_CLOSE, OVMORPH_RECT, 1, kernelHeight);
}

}  // namespace

// The weights fall from 1 in the middle to edgeWeight at the reach, and the sum isn't divided by
// them: with radius 1 and weight 0.5, the 6 in {0, 4, 6, 2} becomes 2 + 6 + 1 = 9. Input and
// output must not overlap, as later places still read earlier input.
void SmoothCountProfile(const int* input, int* output, int count, int radius, float edgeWeight) {
    if (radius <= 0 || count < 3) {
        std::copy_n(input, std::max(count, 0), output);
        return;
    }
    const float lostWeight = 1 - (edgeWeight < 0 ? 0.5f : edgeWeight);
    // At most half the profile, so that a position mirrored at either end stays inside it.
    const int reach = std::min((count - 1) / 2, radius);
    for (int i = 0; i < count; ++i) {
        int sum = 0;
        for (int k = -reach; k <= reach; ++k) {
            int position = std::abs(i + k);
            if (position >= count) position = 2 * (count - 1) - position;
            sum = static_cast<int>(sum + (1 - std::abs(k) * lostWeight / reach) * input[position]);
        }
        output[i] = sum;
    }
}

bool LVXOnedDecoderBase::DetectNoisyRows() {
    constexpr int kFewRows = 6;
    constexpr float kCrowdedShare = 0.6f, kAgreeingShare = 0.7f;
    if (mScanRows.empty()) return false;
    const int limit = UsualElementLimit(mBarcodeFormat), rows = static_cast<int>(mScanRows.size());
    int crowded = 0, lowest = CountElements(*mScanRows.front()), highest = 0;
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) {
        const int count = CountElements(*row);
        if (count > limit) ++crowded;
        lowest = std::min(lowest, count);
        highest = std::max(highest, count);
    }
    std::vector<int> histogram(highest + 1), smoothed(highest + 1);
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) ++histogram[CountElements(*row)];
    // With few rows, counts up to 49 apart give radius 0 and thus no smoothing.
    const int radius = rows < kFewRows ? static_cast<int>(std::lround(0.01 * (highest - lowest)))
                                       : std::max(static_cast<int>(std::lround(0.01 * highest)), 2);
    SmoothCountProfile(histogram.data(), smoothed.data(), highest + 1, radius, 0.5f);
    const int agreeing = *std::max_element(smoothed.begin(), smoothed.end());
    // Many elements alone may be real, so the rows also have to disagree about their number.
    const bool isNoisy = crowded > kCrowdedShare * rows && agreeing < kAgreeingShare * rows;
    if (isNoisy) mWidthFlags |= kNoisyRows;
    return isNoisy;
}

// Closes the gaps that specks tear into bars. How strongly is tried on a band of a module's height; the image itself is
// only changed as a whole.
void LVXOnedDecoderBase::CleanRowsByMorphology(bool reversed, int maxRows) {
    constexpr int kMostPasses = 3, kLeastKernel = 3, kLargestFirstKernel = 6;
    const OVRef<OVMatrix> whole = mBinaryImage;
    const float moduleSize = mCodeArea ? mCodeArea->moduleSize : -1;
    const int rows = whole->GetRows();
    const int bandRows = !(moduleSize > 0) ? rows : static_cast<int>(std::min<float>(1.125f * moduleSize, rows));
    OVRef<OVMatrix> band =
        MakeOVRefOfObject<OVMatrix>(*whole, OVRect_<int>(0, (rows - bandRows) / 2, whole->GetCols(), bandRows));
    if (band->empty()) return;

    int kernel = 0;
    bool isNoisy = true;
    for (int pass = 0; pass < kMostPasses && isNoisy; ++pass) {
        if (IsTimeUp(mHints)) {
            mBinaryImage = whole;
            mScanRows.clear();
            mRowsByPosition.clear();
            return;
        }
        // Each pass closes the band left by the last one. A module of 10 pixels gives kernels of
        // 5, 7 and 10; an unknown size starts at 3.
        kernel = pass == 0 ? std::clamp(static_cast<int>(0.5f * moduleSize), kLeastKernel, kLargestFirstKernel)
                           : kernel * 3 / 2;
        band = CloseGaps(*band, kernel);
        mBinaryImage = band;
        mScanRows.clear();
        for (int y = 0; y < band->GetRows() && (maxRows <= 0 || y < maxRows); ++y) {
            mScanRows.push_back(MakeRowDecoderAlongLine(this, y, reversed));
        }
        mRowsByPosition = mScanRows;
        isNoisy = DetectNoisyRows();
    }
    mBinaryImage = CloseGaps(*whole, kernel);
    BuildScanRowDecoders(reversed, maxRows);
    // DetectNoisyRows only sets the flag, so one left by an earlier pass has to be cleared here.
    mWidthFlags = isNoisy ? mWidthFlags | kNoisyRows : mWidthFlags & ~kNoisyRows;
}

}  // namespace orvane::lvx
