#include "deblur/grid/profile_statistics.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <limits>
#include <numeric>

namespace orvane::lvx {
namespace {

// A deviation that changes by less than this share when a value is left out has settled.
constexpr float kSettledChange = 0.05f;

template <class T>
MeanAndDeviation SpreadOf(std::span<const T> values) {
    if (values.empty()) return {};
    const double count = double(values.size());
    const double mean = std::accumulate(values.begin(), values.end(), 0.0) / count;
    double squares = 0;
    for (const T value : values) squares += (value - mean) * (value - mean);
    return {float(mean), float(std::sqrt(squares / count))};
}

std::vector<int> SortedGaps(const ProfilePositions& positions) {
    std::vector<int> gaps;
    for (size_t i = 1; i < positions.size(); ++i) {
        gaps.push_back(positions[i].position - positions[i - 1].position);
    }
    std::sort(gaps.begin(), gaps.end());
    return gaps;
}

// Walks along a profile and keeps the place where it last turned.
class ExtremumScan {
public:
    ExtremumScan(std::span<const int> profile, int leastContrast, float leastWidth)
        : mProfile(profile), mLeastContrast(std::max(leastContrast, 1)), mLeastWidth(leastWidth) {}

    ProfileExtrema Run() {
        const int end = int(mProfile.size()) - 2;
        while (mAt < end) {
            const int sinceStart = mProfile[mCandidate] - mProfile[mStart];
            const int untilNext = mProfile[mCandidate] - mProfile[mAt + 1];
            const bool climbsOn = (sinceStart > 0 && untilNext < 0) || (sinceStart < 0 && untilNext > 0);
            if (std::abs(sinceStart) < mLeastContrast || climbsOn) {
                mCandidate = ++mAt;
            } else if (std::abs(untilNext) < mLeastContrast || IsNarrow()) {
                ++mAt;
            } else {
                AddExtremum(sinceStart, untilNext);
                mStart = mCandidate;
                mCandidate = ++mAt;
            }
        }
        return std::move(mFound);
    }

private:
    static constexpr float kLeastShareOfWidth = 0.7f;

    bool IsNarrow() const { return mLeastWidth > 0 && float(mAt + 1 - mStart) < kLeastShareOfWidth * mLeastWidth; }

    void AddExtremum(int sinceStart, int untilNext) {
        const auto first = mProfile.begin() + mStart, last = mProfile.begin() + mAt + 1;
        if (sinceStart > 0) {
            const auto highest = std::max_element(first, last);
            const int place = *highest > 0 ? int(highest - mProfile.begin()) : mCandidate;
            mFound.peaks.push_back({place, std::max(sinceStart, untilNext)});
        } else {
            const int place = int(std::min_element(first, last) - mProfile.begin());
            mFound.valleys.push_back({place, std::min(sinceStart, untilNext)});
        }
    }

    std::span<const int> mProfile;
    int mLeastContrast;
    float mLeastWidth;
    int mStart = 0, mCandidate = 1, mAt = 1;
    ProfileExtrema mFound;
};

class GapFiller {
public:
    GapFiller(ProfilePositions& lines, const ProfilePositions& references, float moduleSize, int endPosition)
        : mLines(lines), mReferences(references), mModuleSize(moduleSize), mEndPosition(endPosition) {}

    void FillWideGaps() {
        for (size_t i = 1; i < mLines.size(); ++i) {
            const int a = mLines[i - 1].position, b = mLines[i].position;
            const float modules = float(b - a) / mModuleSize;
            std::vector<int> added;
            if (modules > 1.8f && modules < 2.3f) {
                added = {(a + b) / 2};
            } else if (modules >= 2.3f && modules < 3.5f) {
                added = {(2 * a + b) / 3, (a + 2 * b) / 3};
            } else if (modules >= 3.5f && modules < 4.5f) {
                i += Insert(i, {(3 * a + b) / 4, (a + b) / 2, (a + 3 * b) / 4});
                continue;
            }
            if (std::none_of(added.begin(), added.end(), [this](int place) { return IsBlocked(place); })) {
                i += Insert(i, added);
            }
        }
    }

    // One line of three is missing where it would have shared a gap with a line that was found too far aside.
    void FillUnevenGaps() {
        for (size_t i = 1; i < mLines.size(); ++i) {
            const int a = mLines[i - 1].position, b = mLines[i].position;
            const float modules = float(b - a) / mModuleSize;
            if (modules <= 1.3f || modules > 1.8f) continue;
            constexpr int kNone = std::numeric_limits<int>::max();
            const int withGapBefore = i >= 2 ? b - mLines[i - 2].position : kNone;
            const int withGapAfter = i + 1 < mLines.size() ? mLines[i + 1].position - a : kNone;
            const int least = std::min(withGapBefore, withGapAfter);
            if (least == kNone || float(least) <= 2.3f * mModuleSize || IsBlocked((a + b) / 2)) continue;
            i += Insert(i, {(a + b) / 2});
        }
    }

    void FillEnds() {
        if (mLines.empty()) return;
        const int first = mLines.front().position, last = mLines.back().position;
        if (IsOneLineShort(first)) Insert(0, {first / 3});
        if (IsOneLineShort(mEndPosition - last)) Insert(mLines.size(), {(last + 2 * mEndPosition) / 3});
    }

private:
    bool IsOneLineShort(int distance) const {
        return float(distance) > mModuleSize && float(distance) < 1.7f * mModuleSize;
    }

    bool IsBlocked(int place) const {
        return std::any_of(mReferences.begin(), mReferences.end(), [&](const ProfilePosition& reference) {
            return reference.contrast != 0 && float(std::abs(reference.position - place)) <= 0.25f * mModuleSize;
        });
    }

    size_t Insert(size_t before, const std::vector<int>& places) {
        std::vector<ProfilePosition> added;
        for (const int place : places) added.push_back({place});
        mLines.insert(mLines.begin() + std::ptrdiff_t(before), added.begin(), added.end());
        return places.size();
    }

    ProfilePositions& mLines;
    const ProfilePositions& mReferences;
    float mModuleSize;
    int mEndPosition;
};

}  // namespace

MeanAndDeviation MeasureSpread(std::span<const int> values) { return SpreadOf(values); }
MeanAndDeviation MeasureSpread(std::span<const float> values) { return SpreadOf(values); }

ProfileExtrema FindProfileExtrema(std::span<const int> profile, int leastContrast, float leastWidth) {
    return ExtremumScan(profile, leastContrast, leastWidth).Run();
}

float EstimateEdgeTransitionWidth(std::span<const int> profile, const ProfilePositions& valleys, float mostWidth) {
    constexpr float kClimbed = 0.2f;  // share of the valley's contrast
    const int length = int(profile.size());
    int widthSum = 0, count = 0;
    for (const ProfilePosition& valley : valleys) {
        const int at = valley.position;
        if (at < 0 || at >= length) continue;
        const float climb = -float(valley.contrast) * kClimbed;
        int left = 1, right = 1;
        while (left <= at && float(profile[at - left] - profile[at]) < climb) ++left;
        while (right < length - at && float(profile[at + right] - profile[at]) < climb) ++right;
        if (float(left) >= mostWidth || float(right) >= mostWidth) continue;
        widthSum += left + right;
        ++count;
    }
    return count ? float(widthSum) / float(count) : 0.0f;
}

float RobustMeanSpacing(const ProfilePositions& positions) {
    if (positions.empty()) return -1;
    const std::vector<int> gaps = SortedGaps(positions);
    std::span<const int> window(gaps);
    while (window.size() >= 2) {
        const MeanAndDeviation all = MeasureSpread(window);
        const float without = MeasureSpread(window.first(window.size() - 1)).deviation;
        const bool isSettled =
            std::abs(without - all.deviation) <= kSettledChange * all.deviation && all.deviation <= 0.05f * all.mean;
        if (without >= all.deviation || isSettled) break;
        window = window.first(window.size() - 1);
    }
    return MeasureSpread(window).mean;
}

float RobustMeanSpacingTwoSided(const ProfilePositions& positions) {
    if (positions.empty()) return -1;
    const std::vector<int> gaps = SortedGaps(positions);
    std::span<const int> window(gaps);
    while (window.size() >= 2) {
        const MeanAndDeviation all = MeasureSpread(window);
        const float withoutFirst = MeasureSpread(window.subspan(1)).deviation;
        const float withoutLast = MeasureSpread(window.first(window.size() - 1)).deviation;
        const float firstChange = std::abs(withoutFirst - all.deviation);
        const float lastChange = std::abs(withoutLast - all.deviation);
        const auto isWorthIt = [&](float change) {
            return change > kSettledChange * all.deviation || all.deviation > 0.05f * all.mean;
        };
        if (withoutFirst < all.deviation && firstChange > lastChange && isWorthIt(firstChange)) {
            window = window.subspan(1);
        } else if (withoutLast < all.deviation && lastChange > firstChange && isWorthIt(lastChange)) {
            window = window.first(window.size() - 1);
        } else {
            break;
        }
    }
    return MeasureSpread(window).mean;
}

float RobustMeanOfInts(std::span<const int> values) {
    if (values.size() < 2) return -1;
    std::vector<float> sorted(values.begin(), values.end());
    std::sort(sorted.begin(), sorted.end());

    std::span<const float> window(sorted);
    float mean = 0;
    while (window.size() >= 2) {
        const MeanAndDeviation all = MeasureSpread(window);
        const MeanAndDeviation withoutLast = MeasureSpread(window.first(window.size() - 1));
        const float withoutFirst = MeasureSpread(window.subspan(1)).deviation;
        const float change = std::abs(withoutLast.deviation - all.deviation);
        mean = all.mean;
        if (withoutLast.deviation >= all.deviation || change <= std::abs(withoutFirst - all.deviation)) break;
        if (change <= 0.1f * all.deviation && std::abs(withoutLast.mean - all.mean) <= 0.15f * all.deviation &&
            all.deviation <= 3.0f) {
            break;
        }
        window = window.first(window.size() - 1);
    }
    const auto end = std::upper_bound(sorted.begin(), sorted.end(), 1.2f * mean);
    return MeasureSpread(std::span<const float>(sorted.begin(), end)).mean;
}

float RobustMeanOfPositive(std::span<const float> estimates) {
    std::vector<float> sorted;
    std::copy_if(estimates.begin(), estimates.end(), std::back_inserter(sorted), [](float value) { return value > 0; });
    if (sorted.empty()) return -1;
    std::sort(sorted.begin(), sorted.end());

    std::span<const float> window(sorted);
    float mean = sorted[0];
    while (window.size() >= 2) {
        const MeanAndDeviation all = MeasureSpread(window);
        const MeanAndDeviation withoutLast = MeasureSpread(window.first(window.size() - 1));
        const float withoutFirst = MeasureSpread(window.subspan(1)).deviation;
        const float firstChange = std::abs(withoutFirst - all.deviation);
        const float lastChange = std::abs(withoutLast.deviation - all.deviation);
        const bool isSpread = all.deviation > 0.1f * all.mean;
        const bool cutsFirst =
            isSpread || (withoutFirst < all.deviation && firstChange > lastChange &&
                         firstChange > kSettledChange * all.deviation && withoutFirst > 0.05f * all.mean);
        const bool cutsLast = isSpread || (withoutLast.deviation < all.deviation && lastChange > firstChange &&
                                           lastChange > kSettledChange * all.deviation &&
                                           std::abs(withoutLast.mean - all.mean) > 0.05f * all.mean);
        mean = all.mean;
        if (!cutsFirst && !cutsLast) break;
        window = window.subspan(cutsFirst, window.size() - cutsFirst - cutsLast);
    }
    return mean;
}

std::vector<int> SmoothProfile3(std::span<const int> profile) {
    const size_t count = profile.size();
    std::vector<int> sums(count);
    for (size_t i = 0; i < count; ++i) {
        const bool isEnd = i == 0 || i + 1 == count;
        const long long sum = isEnd ? 3LL * profile[i] : 0LL + profile[i - 1] + profile[i] + profile[i + 1];
        sums[i] = int(std::min<long long>(sum, std::numeric_limits<int>::max()));
    }
    return sums;
}

void InsertMissingGridLines(ProfilePositions& lines, const ProfilePositions& references, float moduleSize,
                            int endPosition) {
    if (!(moduleSize > 0)) return;
    GapFiller filler(lines, references, moduleSize, endPosition);
    filler.FillWideGaps();
    filler.FillUnevenGaps();
    filler.FillEnds();
}

}  // namespace orvane::lvx
