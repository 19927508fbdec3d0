/*
 * Analyses a histogram for peaks, valleys and grey thresholds. The constructor keeps the raw
 * counts and a smoothed copy; peaks and valleys are read from the smoothed one, the separating
 * threshold from the raw one. CalcPeaksOrValleys stores its lists, and
 * SortPeaksOrValleysInfoByValue works on what was stored, so it has to come later. Both return
 * references to members that a later call overwrites.
 */
#include "platform/base/ovstatisticalindicator.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <numeric>

#include "platform/base/mathutils.h"

namespace orvane {
namespace {

// Gives sums, not averages. sumBefore[i] holds the total of the first i counts, so a window costs
// one subtraction whatever its radius. Windows are cut at the ends: 1, 2, 3 with radius 1 becomes
// 3, 6, 5.
std::vector<int> SumsOverWindow(const std::vector<int>& counts, int radius) {
    if (radius < 1) return counts;
    const std::int64_t size = counts.size();
    std::vector<std::int64_t> sumBefore(size + 1, 0);
    std::partial_sum(counts.begin(), counts.end(), sumBefore.begin() + 1, std::plus<std::int64_t>());
    std::vector<int> sums(size);
    for (std::int64_t i = 0; i < size; ++i) {
        const std::int64_t first = std::max<std::int64_t>(i - radius, 0), end = std::min(i + radius + 1, size);
        sums[i] = MathUtils::truncate(static_cast<double>(sumBefore[end] - sumBefore[first]));
    }
    return sums;
}

// Returns the index after the last value equal to the one at first, but at most end.
int EndOfStretch(const std::vector<int>& values, int first, int end) {
    int next = first + 1;
    while (next < end && values[next] == values[first]) ++next;
    return next;
}

}  // namespace

OVStatisticalIndicator::OVStatisticalIndicator(const int* values, int length, int window, bool windowIsRadius, bool,
                                               bool) {
    if (values && length > 0) mCounts.assign(values, values + length);
    // A width is halved to a radius, so widths 4 and 5 both reach two places to each side, and
    // width 1 leaves the counts as they are.
    mSmoothed = SumsOverWindow(mCounts, windowIsRadius ? window : window / 2);
}

OVStatisticalIndicator::PeakList OVStatisticalIndicator::FindPeaks(int leastCount, int leastDistance) const {
    PeakList peaks;
    const int size = static_cast<int>(mSmoothed.size());
    if (size < 3) return peaks;
    for (int first = 0, next; first < size; first = next) {
        next = EndOfStretch(mSmoothed, first, size);
        const int count = mSmoothed[first];
        // Beyond either end counts as lower, so a stretch at the border can be a peak. A flat top
        // is one peak at its middle: indexes 4 to 7 give 5.
        const bool rises = first == 0 || mSmoothed[first - 1] < count;
        const bool falls = next == size || mSmoothed[next] < count;
        if (count > 0 && rises && falls && count >= leastCount) peaks.emplace_back((first + next - 1) / 2, count);
    }

    // The strongest come first so that weaker ones nearby give way. With distance 5, peaks of 50
    // at 10, 80 at 13 and 40 at 20 leave those at 13 and 20. Among equals the leftmost wins.
    std::stable_sort(peaks.begin(), peaks.end(), [](const auto& a, const auto& b) { return a.second > b.second; });
    PeakList kept;
    for (const auto& peak : peaks) {
        const bool isFree = std::none_of(kept.begin(), kept.end(), [&](const auto& stronger) {
            return std::abs(stronger.first - peak.first) < leastDistance;
        });
        if (isFree) kept.push_back(peak);
    }
    // Back to order of position, which the search for valleys between neighbours needs.
    std::sort(kept.begin(), kept.end());
    return kept;
}

const OVStatisticalIndicator::PeakList& OVStatisticalIndicator::CalcPeaksOrValleys(int leastCount, int leastDistance,
                                                                                   int method) {
    // The peaks are renewed for any method, the valleys for method 1 alone; otherwise the earlier
    // valleys remain.
    mPeaks = FindPeaks(leastCount, leastDistance);
    if (method != 1) return mPeaks;
    mValleys.clear();
    for (std::size_t i = 1; i < mPeaks.size(); ++i) {
        const int end = mPeaks[i].first;
        // Kept peaks have different, ascending positions, so this range is not empty. The valley
        // is the middle of its lowest stretch.
        const auto lowest = std::min_element(mSmoothed.begin() + mPeaks[i - 1].first, mSmoothed.begin() + end);
        const int first = static_cast<int>(lowest - mSmoothed.begin());
        mValleys.emplace_back((first + EndOfStretch(mSmoothed, first, end) - 1) / 2, *lowest);
    }
    return mValleys;
}

const OVStatisticalIndicator::PeakList& OVStatisticalIndicator::SortPeaksOrValleysInfoByValue(int which,
                                                                                              bool descending,
                                                                                              double leastCount) {
    // Sorting a copy leaves the stored lists in order of position.
    mSorted = which == 1 ? mValleys : mPeaks;
    std::erase_if(mSorted, [=](const auto& entry) { return entry.second < leastCount; });
    std::stable_sort(mSorted.begin(), mSorted.end(), [=](const auto& a, const auto& b) {
        return descending ? a.second > b.second : a.second < b.second;
    });
    return mSorted;
}

void OVStatisticalIndicator::FindTwoPeaksInPixelValueDistribution(std::vector<int>& smoothed, int& firstPeak,
                                                                  int& secondPeak, int& firstCount, int& secondCount,
                                                                  int leastDistance, bool) const {
    smoothed = mSmoothed;
    firstPeak = secondPeak = -1;
    firstCount = secondCount = 0;
    // The highest peak becomes the second one, wherever it lies; the leftmost wins a tie. Without
    // any peak the positions stay -1.
    for (const auto& [position, count] : FindPeaks(-1, 0)) {
        if (count > secondCount) {
            secondPeak = position;
            secondCount = count;
        }
    }
    for (const auto& [position, count] : FindPeaks(-1, 0)) {
        // The first peak is the highest of those far enough from the one already found, so it can
        // lie to its right.
        if (count > firstCount && position != secondPeak && std::abs(position - secondPeak) >= leastDistance) {
            firstPeak = position;
            firstCount = count;
        }
    }
}

// The threshold with the largest variance between the two classes, in the middle of an empty gap.
int OVStatisticalIndicator::CalcSeparatingThreshold() const {
    double total = 0, weightedTotal = 0;
    for (std::size_t i = 0; i < mCounts.size(); ++i) {
        total += mCounts[i];
        weightedTotal += static_cast<double>(i) * mCounts[i];
    }
    double dark = 0, weightedDark = 0, largestVariance = 0;
    int first = 0, last = 0;
    for (std::size_t i = 0; i < mCounts.size(); ++i) {
        dark += mCounts[i];
        weightedDark += static_cast<double>(i) * mCounts[i];
        const double light = total - dark;
        // One class is still empty here, and its mean would divide by zero.
        if (dark <= 0 || light <= 0) continue;
        const double distance = weightedDark / dark - (weightedTotal - weightedDark) / light;
        const double variance = dark * light * distance * distance;
        if (variance > largestVariance) {
            largestVariance = variance;
            first = last = static_cast<int>(i);
        } else if (variance == largestVariance && last + 1 == static_cast<int>(i)) {
            last = static_cast<int>(i);
        }
    }
    return (first + last) / 2;
}

// Needs first <= last within the histogram. The stretch is not followed past last.
int OVStatisticalIndicator::MiddleOfHighestStretch(int first, int last) const {
    const auto highest = std::max_element(mSmoothed.begin() + first, mSmoothed.begin() + last + 1);
    const int start = static_cast<int>(highest - mSmoothed.begin());
    return (start + EndOfStretch(mSmoothed, start, last + 1) - 1) / 2;
}

void OVStatisticalIndicator::identifyCriticalGreyScale(int& lowThreshold, int& highThreshold, bool spreadLow,
                                                       bool spreadHigh, int* lightLevel, int* darkLevel,
                                                       bool* isInkThin, std::vector<int>* thresholds) const {
    constexpr int kLeastContrast = 8;
    constexpr double kThinInkShare = 0.3;
    const int last = static_cast<int>(mCounts.size()) - 1;
    const double total = std::accumulate(mCounts.begin(), mCounts.end(), 0.0);
    const int separating = CalcSeparatingThreshold();
    int dark = 0, light = 0;
    // Also keeps an empty histogram out, where last is -1.
    if (separating < last && total > 0) {
        dark = MiddleOfHighestStretch(0, separating);
        light = MiddleOfHighestStretch(separating + 1, last);
    }

    // Contrast alone is not enough. A single used level 100 leaves separating and dark at 0 and
    // light at 100, so the raw levels in use are counted as well.
    const bool hasTwoColours = light - dark >= kLeastContrast &&
                               std::count_if(mCounts.begin(), mCounts.end(), [](int count) { return count > 0; }) > 1;
    if (hasTwoColours) {
        // Spreading moves a threshold halfway to its peak: dark 40, separating 120 and light 220
        // give 80 and 170.
        lowThreshold = spreadLow ? (dark + separating) / 2 : separating;
        highThreshold = spreadHigh ? (separating + light) / 2 : separating;
    } else {
        // With one colour, both thresholds and both levels become the mean grey, or 0 when nothing
        // was counted.
        double weighted = 0;
        for (int i = 0; i <= last; ++i) weighted += static_cast<double>(i) * mCounts[i];
        lowThreshold = highThreshold = dark = light =
            total > 0 ? MathUtils::round(static_cast<float>(weighted / total)) : 0;
    }

    if (lightLevel) *lightLevel = light;
    if (darkLevel) *darkLevel = dark;
    if (isInkThin) {
        // Ink is what lies at or below the separating threshold. With one colour it equals the
        // total, so the ink does not count as thin.
        const double inkPixels =
            hasTwoColours ? std::accumulate(mCounts.begin(), mCounts.begin() + separating + 1, 0.0) : total;
        *isInkThin = inkPixels < kThinInkShare * total;
    }
    if (!thresholds) return;
    // Cleared before the return, so one colour yields an empty list rather than old values.
    thresholds->clear();
    if (!hasTwoColours) return;
    // The separating threshold comes first. Thresholds that were not spread equal it and are not
    // listed twice.
    for (int threshold : {separating, lowThreshold, highThreshold}) {
        if (std::find(thresholds->begin(), thresholds->end(), threshold) == thresholds->end()) {
            thresholds->push_back(threshold);
        }
    }
}

}  // namespace orvane
