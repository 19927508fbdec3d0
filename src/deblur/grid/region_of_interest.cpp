/*
 * Turns a strip of a grey image into a one-dimensional profile and finds its peaks and valleys,
 * from which the module size follows. The constructor clips the strip, SumLines adds up the lines
 * across it, and FindExtrema evaluates the stored profile, so it can run again with another module
 * size without reading the image. Each search replaces extrema, transition width and module size
 * together. FillMissingExtrema and HasWideTransitions work on the result of the last search.
 */
#include "deblur/grid/region_of_interest.h"

#include <algorithm>
#include <cstdlib>

namespace orvane::lvx {
namespace {

// The contrast that counts: a part of the range between the profile's tenths, so that single spikes don't widen it.
struct ContrastRange {
    // Takes a copy, since sorting destroys the order of the samples. With 50 samples the range
    // lies between the sorted entries 5 and 45; where these are equal, the full range from least
    // to greatest counts instead.
    explicit ContrastRange(std::vector<int> profile) {
        if (profile.empty()) return;
        std::sort(profile.begin(), profile.end());
        const size_t count = profile.size();
        const int low = profile[count / 10], high = profile[9 * count / 10];
        range = high == low ? profile.back() - profile.front() : high - low;
    }
    int Part(int divisor) const { return range >= divisor ? range / divisor : 1; }

    int range = 0;
};

// The plain mean loses the wide gaps of a code with long runs; where it did so wrongly, the two-sided one is far above.
float ModuleSizeFrom(const ProfilePositions& positions) {
    // With a narrow mean of 4, a two-sided one of 13 wins because it is above 12, while 11
    // doesn't. Above 20 pixels the two-sided mean counts whatever the other says.
    const float narrow = RobustMeanSpacing(positions);
    const float twoSided = RobustMeanSpacingTwoSided(positions);
    return twoSided > 3 * narrow || twoSided > 20 ? twoSided : narrow;
}

// Adds up what valueOf(pixel) gives in each column. Narrow sums first: that way more columns are added at a time.
template <class ValueOf>
void SumColumns(const OVMatrix& image, int firstRow, int lastRow, int firstColumn, std::vector<int>& sums,
                const ValueOf& valueOf) {
    // 257 * 255 is 65535, the greatest uint16_t; one more row could wrap around. So the narrow
    // sums go into `sums` after each block, and valueOf must not give more than 255.
    constexpr int kMostRows = 257;  // of bytes fit into a narrow sum
    std::vector<uint16_t> part(sums.size());
    for (int begin = firstRow; begin <= lastRow; begin += kMostRows) {
        std::fill(part.begin(), part.end(), uint16_t(0));
        for (int y = begin; y <= std::min(lastRow, begin + kMostRows - 1); ++y) {
            const uint8_t* const row = image.ptr(y) + firstColumn;
            uint16_t* const partSums = part.data();
            const size_t columns = part.size();
            for (size_t x = 0; x < columns; ++x) partSums[x] = uint16_t(partSums[x] + valueOf(row + x));
        }
        for (size_t x = 0; x < sums.size(); ++x) sums[x] += part[x];
    }
}

int SumRow(const uint8_t* row, int from, int to) {
    int sum = 0;
    for (int x = from; x <= to; ++x) sum += row[x];
    return sum;
}

int SumStepsBetween(const uint8_t* above, const uint8_t* below, int from, int to) {
    int sum = 0;
    for (int x = from; x <= to; ++x) sum += std::abs(above[x] - below[x]);
    return sum;
}

// Grey values of a slope between a valley and a peak, without the outer tenths of its height.
int CountSlopeSamples(std::span<const int> profile, int from, int to, int valleyLevel, int peakLevel) {
    // A valley of 100 and a peak of 200 give the band 110 to 190. The 64-bit factors keep large
    // line sums from overflowing. A valley above its peak gives low > high, so nothing counts.
    const int low = int((peakLevel + 9LL * valleyLevel) / 10), high = int((9LL * peakLevel + valleyLevel) / 10);
    int count = 0;
    for (int i = from + 1; i < to; ++i) count += profile[size_t(i)] >= low && profile[size_t(i)] <= high;
    return count;
}

}  // namespace

RegionOfInterest1D::RegionOfInterest1D(const OVMatrix& greyImage, const PixelRect& strip, ProfileAxis axis,
                                       ProfileKind kind, float moduleSize)
    : mAxis(axis), mKind(kind) {
    const int top = std::max(strip.top, 0), bottom = std::min(strip.bottom, greyImage.GetRows() - 1);
    const int left = std::max(strip.left, 0), right = std::min(strip.right, greyImage.GetCols() - 1);
    const bool isDownRows = axis == ProfileAxis::kDownRows;
    mProfileStart = isDownRows ? top : left;
    mProfileEnd = isDownRows ? bottom : right;
    mCrossStart = isDownRows ? left : top;
    mCrossEnd = isDownRows ? right : bottom;
    SumLines(greyImage);
    FindExtrema(moduleSize);
}

// Only the first half reads pixels; the second is the whole profile minus the first. This needs
// both copies to keep the ends of the profile, so that the lengths agree, and the same image that
// this region was summed from.
std::array<RegionOfInterest1D, 2> RegionOfInterest1D::Split(const OVMatrix& greyImage, float moduleSize) const {
    const int middle = (mCrossStart + mCrossEnd) / 2;
    std::array<RegionOfInterest1D, 2> halves = {*this, *this};
    for (RegionOfInterest1D& half : halves) half.mDepth = mDepth + 1;
    halves[0].mCrossEnd = middle;
    halves[1].mCrossStart = middle;
    halves[0].SumLines(greyImage);
    for (size_t i = 0; i < mProfile.size(); ++i) halves[1].mProfile[i] -= halves[0].mProfile[i];
    for (RegionOfInterest1D& half : halves) half.FindExtrema(moduleSize);
    return halves;
}

void RegionOfInterest1D::SumLines(const OVMatrix& greyImage) {
    const bool isGradient = mKind == ProfileKind::kGradient, isDownRows = mAxis == ProfileAxis::kDownRows;
    const int extent = isDownRows ? greyImage.GetRows() : greyImage.GetCols();
    // A gradient entry compares the lines before and behind it, so the first and last line of the
    // image have none. In an image of 100 rows a full strip gives 98 entries, and position 0 means
    // row 1.
    mFirstCoordinate = isGradient ? std::max(mProfileStart, 1) : mProfileStart;
    const int last = isGradient ? std::min(mProfileEnd, extent - 2) : mProfileEnd;
    mProfile.assign(size_t(std::max(last - mFirstCoordinate + 1, 0)), 0);
    if (mProfile.empty()) return;

    if (isDownRows) {
        for (int y = mFirstCoordinate; y <= last; ++y) {
            mProfile[size_t(y - mFirstCoordinate)] =
                isGradient ? SumStepsBetween(greyImage.ptr(y - 1), greyImage.ptr(y + 1), mCrossStart, mCrossEnd)
                           : SumRow(greyImage.ptr(y), mCrossStart, mCrossEnd);
        }
        return;
    }
    if (isGradient) {
        SumColumns(greyImage, mCrossStart, mCrossEnd, mFirstCoordinate, mProfile, [](const uint8_t* pixel) {
            const uint8_t before = pixel[-1], behind = pixel[1];
            return uint8_t(std::max(before, behind) - std::min(before, behind));
        });
    } else {
        SumColumns(greyImage, mCrossStart, mCrossEnd, mFirstCoordinate, mProfile,
                   [](const uint8_t* pixel) { return *pixel; });
    }
}

void RegionOfInterest1D::FindExtrema(float moduleSize) {
    mExtrema = {};
    mTransitionWidth = 0;
    if (mKind == ProfileKind::kGradient) {
        FindGradientExtrema(moduleSize);
    } else {
        FindGreyExtrema(moduleSize);
    }
}

void RegionOfInterest1D::FindGradientExtrema(float moduleSize) {
    constexpr float kSmallModule = 7;        // pixels; weak borders between small modules count too
    constexpr float kWideTransition = 0.3f;  // of a module; the borders then lie more surely than the centres
    mModuleSize = 0;
    const std::vector<int> smooth = SmoothProfile3(mProfile);
    const ContrastRange contrast(smooth);
    int leastContrast = contrast.Part(5);
    // Without a size, a first search for extrema of any width supplies one from the spacing of the
    // valleys, and the search below uses it as the least width. The negated comparison catches NaN
    // too.
    if (!(moduleSize > 0)) {
        const ProfileExtrema found = FindProfileExtrema(smooth, leastContrast, -1);
        if (found.peaks.size() <= 1 && found.valleys.size() < 2) return;
        moduleSize = ModuleSizeFrom(found.valleys);
    }
    if (moduleSize < kSmallModule) leastContrast = contrast.Part(15);

    mExtrema = FindProfileExtrema(smooth, leastContrast, moduleSize);
    if (mExtrema.peaks.size() <= 1 && mExtrema.valleys.size() <= 1) return;
    mTransitionWidth = EstimateEdgeTransitionWidth(smooth, mExtrema.valleys, moduleSize);
    // With modules of 10 pixels, transitions of 3 or more let the peaks decide the size, narrower
    // ones the valleys.
    const bool isBlurred = mTransitionWidth >= kWideTransition * moduleSize;
    mModuleSize = ModuleSizeFrom(isBlurred ? mExtrema.peaks : mExtrema.valleys);
}

void RegionOfInterest1D::FindGreyExtrema(float moduleSize) {
    constexpr int kLeastContrast = 2;
    mModuleSize = 0;
    mExtrema = FindProfileExtrema(SmoothProfile3(mProfile), kLeastContrast, moduleSize);
    if (mExtrema.peaks.size() >= 2 || mExtrema.valleys.size() >= 2) mModuleSize = ModuleSizeFrom(mExtrema.valleys);
}

void RegionOfInterest1D::FillMissingExtrema(float moduleSize) {
    const int end = mProfileEnd - mProfileStart;
    // The valleys are filled first, against the measured peaks. The lines put in have contrast 0,
    // so they don't keep away the peaks that are filled in next.
    InsertMissingGridLines(mExtrema.valleys, mExtrema.peaks, moduleSize, end);
    InsertMissingGridLines(mExtrema.peaks, mExtrema.valleys, moduleSize, end);
}

bool RegionOfInterest1D::HasWideTransitions(float moduleSize) const {
    constexpr float kWideTransition = 0.3f;
    const ProfilePositions &peaks = mExtrema.peaks, &valleys = mExtrema.valleys;
    const std::ptrdiff_t surplus = std::ssize(peaks) - std::ssize(valleys);
    // The pairing below takes peaks and valleys to alternate, so their counts may differ by one at
    // most. Too few or unbalanced extrema count as wide.
    if (peaks.size() <= 2 || valleys.size() <= 2 || std::abs(surplus) > 1) return true;

    // Leads from a valley to the peak before it: with a valley first, valley i lies between peaks
    // i - 1 and i, otherwise between i and i + 1.
    const std::ptrdiff_t peakBefore = peaks[0].position >= valleys[0].position ? -1 : 0;
    int sampleCount = 0, slopeCount = 0;
    for (std::ptrdiff_t i = 0; i < std::ssize(valleys); ++i) {
        const int valley = valleys[size_t(i)].position;
        for (const std::ptrdiff_t j : {i + peakBefore, i + peakBefore + 1}) {
            if (j < 0 || j >= std::ssize(peaks)) continue;
            const int peak = peaks[size_t(j)].position;
            sampleCount += CountSlopeSamples(mProfile, std::min(valley, peak), std::max(valley, peak),
                                             mProfile[size_t(valley)], mProfile[size_t(peak)]);
            ++slopeCount;
        }
    }
    // The division drops the fraction: 17 samples on 6 slopes give 2, which is below the 2.4 that
    // modules of 8 ask for.
    return slopeCount == 0 || float(sampleCount / slopeCount) >= kWideTransition * moduleSize;
}

void CreateEdgeRegionsOfInterest1D(const OVMatrix& greyImage, const PixelRect& codeRect, const ModuleSizes& moduleSizes,
                                   EdgeRegions& out) {
    // Index 0 is the size down the rows, index 1 the one across the columns. A size of 7.8 gives a
    // margin of 7.
    const int marginY = int(moduleSizes[0]), marginX = int(moduleSizes[1]);
    const PixelRect rowStrip{codeRect.top - marginY, codeRect.bottom + marginY, codeRect.left, codeRect.right};
    const PixelRect columnStrip{codeRect.top, codeRect.bottom, codeRect.left - marginX, codeRect.right + marginX};
    out[0] = RegionOfInterest1D(greyImage, rowStrip, ProfileAxis::kDownRows, ProfileKind::kGradient, moduleSizes[0]);
    out[1] =
        RegionOfInterest1D(greyImage, columnStrip, ProfileAxis::kAcrossColumns, ProfileKind::kGradient, moduleSizes[1]);
    for (size_t axis = 0; axis < 2; ++axis) out[axis].FillMissingExtrema(moduleSizes[axis]);
}

}  // namespace orvane::lvx
