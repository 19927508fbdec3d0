/*
 * Judges by the number of their elements whether scan rows are noisy, and closes small gaps in the
 * image for rows that are then built from it. The elements are counted in finished row decoders or
 * directly in the image, and both kinds of counts go through the same test. The cleaning applies
 * that test to a narrow band to choose a kernel, replaces the source image with the cleaned whole
 * and builds the scan rows from it.
 */
#include "oned/rows/noisy_rows.h"

#include <algorithm>
#include <cmath>

#include "oned/oned_decoder_base.h"
#include "oned/rows/scan_row_cache.h"

namespace orvane::lvx {
namespace {

// More elements than a code of the format has beside a little print around it.
int UsualElementLimit(uint64_t format) {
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

// Elements of an image row, as a row decoder would have them.
int CountElements(const uint8_t* row, int firstX, int lastX) {
    // One element to begin with and one more for each change of colour: pixels 0 0 1 1 0 make
    // three.
    int count = 1;
    for (int x = firstX + 1; x <= lastX; ++x) count += (row[x] != 0) != (row[x - 1] != 0);
    return count;
}

// First and last; none when the last one is the lower.
ColumnRange GetReadColumns(const LVXOnedDecoderBase& decoder) {
    const int last = decoder.mSource.image->GetCols() - 1;
    if (!decoder.mAddOnRange) return {0, last};
    return {std::max(decoder.mAddOnRange->first, 0), std::min(decoder.mAddOnRange->last, last)};
}

// Most rows are crowded, and they don't agree on the number of their elements.
bool AreNoisy(const std::vector<int>& counts, int usualLimit) {
    constexpr int kFewRows = 6;
    constexpr float kCrowdedShare = 0.6f, kAgreeingShare = 0.7f;
    if (counts.empty()) return false;
    const int rows = static_cast<int>(counts.size());
    const auto [lowest, highest] = std::minmax_element(counts.begin(), counts.end());
    const auto crowded = std::count_if(counts.begin(), counts.end(), [=](int count) { return count > usualLimit; });
    // Of ten rows, seven have to be above the limit; six aren't enough.
    if (crowded <= kCrowdedShare * rows) return false;

    std::vector<int> histogram(*highest + 1), smoothed(*highest + 1);
    for (int count : counts) ++histogram[count];
    // How far apart two counts may lie and still support each other. Few rows with counts from 140
    // to 160 get radius 0, so only equal counts agree; with six rows or more it is at least 2.
    const int radius = rows < kFewRows ? static_cast<int>(std::lround(0.01 * (*highest - *lowest)))
                                       : std::max(static_cast<int>(std::lround(0.01 * *highest)), 2);
    SmoothCountProfile(histogram.data(), smoothed.data(), *highest + 1, radius, 0.5f);
    // The peak is about the number of rows that agree on a count. Rows that are crowded but alike
    // aren't noisy.
    return *std::max_element(smoothed.begin(), smoothed.end()) < kAgreeingShare * rows;
}

}  // namespace

// Each output is a weighted sum that isn't divided by the weights, so a peak still counts rows.
// The weight falls evenly from 1 in the middle to `edgeWeight` at the rim: radius 2 with 0.5 gives
// 0.5, 0.75, 1, 0.75, 0.5. A negative `edgeWeight` is taken as 0.5.
void SmoothCountProfile(const int* input, int* output, int count, int radius, float edgeWeight) {
    if (radius <= 0 || count < 3) {
        std::copy_n(input, std::max(count, 0), output);
        return;
    }
    const float lostWeight = 1 - (edgeWeight < 0 ? 0.5f : edgeWeight);
    const int reach = std::min((count - 1) / 2, radius);
    for (int i = 0; i < count; ++i) {
        int sum = 0;
        for (int k = -reach; k <= reach; ++k) {
            // Positions outside are mirrored at the ends: of ten values, -2 reads 2 and 11 reads
            // 7. As `reach` is less than half the count, mirroring once is enough.
            int position = std::abs(i + k);
            if (position >= count) position = 2 * (count - 1) - position;
            sum = static_cast<int>(sum + (1 - std::abs(k) * lostWeight / reach) * input[position]);
        }
        output[i] = sum;
    }
}

bool AreScanRowsNoisy(const LVXOnedDecoderBase& decoder) {
    std::vector<int> counts;
    for (const OVRef<LVXOnedRowDecoder>& row : decoder.mScanRows) counts.push_back(CountElements(*row));
    return AreNoisy(counts, UsualElementLimit(decoder.mBarcodeFormat));
}

bool ArePlannedRowsNoisy(const LVXOnedDecoderBase& decoder, int maxRows) {
    const OVMatrix& image = *decoder.mSource.image;
    const auto [firstX, lastX] = GetReadColumns(decoder);
    std::vector<int> counts;
    for (int row : decoder.mPlannedRows) {
        if (maxRows > 0 && static_cast<int>(counts.size()) >= maxRows) break;
        // A range without columns counts as no elements, which never makes a row crowded.
        counts.push_back(lastX < firstX ? 0 : CountElements(image.ptr(row), firstX, lastX));
    }
    return AreNoisy(counts, UsualElementLimit(decoder.mBarcodeFormat));
}

// Closes the gaps that specks tear into bars. How strongly is tried on a band of a module's height; the image itself is
// only changed as a whole.
void CleanRowsByMorphology(LVXOnedDecoderBase& decoder, bool reversed, int maxRows) {
    constexpr int kMostPasses = 3, kLeastKernel = 3, kLargestFirstKernel = 6;
    const OVRef<OVMatrix> whole = decoder.mSource.image;
    const float moduleSize = decoder.mSource.area ? decoder.mSource.area->moduleSize : -1;
    const int rows = whole->GetRows();
    // Without a known module size the band is the whole image. A module of 8 pixels gives 9 rows
    // from the middle.
    const int bandRows = !(moduleSize > 0) ? rows : static_cast<int>(std::min<float>(1.125f * moduleSize, rows));
    OVRef<OVMatrix> band =
        MakeOVRefOfObject<OVMatrix>(*whole, OVRect_<int>(0, (rows - bandRows) / 2, whole->GetCols(), bandRows));
    if (band->empty()) return decoder.BuildScanRowDecoders(reversed, maxRows);

    const auto [firstX, lastX] = GetReadColumns(decoder);
    int kernel = 0;
    bool isNoisy = true;
    for (int pass = 0; pass < kMostPasses && isNoisy; ++pass) {
        if (IsTimeUp(decoder.mHints)) {
            // Out of time, no rows are left to decode, and the source image is still the uncleaned
            // one.
            decoder.mScanRows.clear();
            decoder.mRowsByPosition.clear();
            return;
        }
        // A module of 10 pixels tries kernels 5, 7 and 10, each on the band as the pass before
        // left it.
        kernel = pass == 0 ? std::clamp(static_cast<int>(0.5f * moduleSize), kLeastKernel, kLargestFirstKernel)
                           : kernel * 3 / 2;
        band = CloseGaps(*band, kernel);
        std::vector<int> counts;
        for (int y = 0; y < band->GetRows() && (maxRows <= 0 || y < maxRows); ++y) {
            counts.push_back(CountElements(band->ptr(y), firstX, lastX));
        }
        isNoisy = AreNoisy(counts, UsualElementLimit(decoder.mBarcodeFormat));
    }
    // The whole image is closed once, with the last kernel tried, even if the band was still noisy
    // with it.
    decoder.mSource.image =
        decoder.mSource.rowCache ? decoder.mSource.rowCache->CloseGaps(whole, kernel) : CloseGaps(*whole, kernel);
    decoder.BuildScanRowDecoders(reversed, maxRows);
}

}  // namespace orvane::lvx
