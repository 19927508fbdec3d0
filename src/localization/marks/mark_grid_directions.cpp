#include "localization/marks/mark_grid_directions.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "platform/base/ovlinesegment.h"

namespace orvane::lvx {
namespace {

constexpr int kHalfTurn = 180, kLeastPeak = 10;
using AngleCounts = std::array<int, kHalfTurn>;

struct Peak {
    int angle, value;
};

// Highest first.
std::vector<Peak> FindPeaks(const AngleCounts& counts) {
    constexpr int kDistance = 4;
    const auto at = [](const AngleCounts& values, int angle) { return values[(angle + kHalfTurn) % kHalfTurn]; };
    AngleCounts smooth;
    for (int i = 0; i < kHalfTurn; ++i) {
        int sum = 0;
        for (int d = -2; d <= 2; ++d) sum += at(counts, i + d);
        smooth[i] = sum / 2 + counts[i] / 2;
    }
    std::vector<Peak> peaks;
    for (int i = 0; i < kHalfTurn; ++i) {
        bool isPeak = true;
        for (int d = 1; d <= kDistance && isPeak; ++d) {
            isPeak = smooth[i] > at(smooth, i - d) && smooth[i] >= at(smooth, i + d);
        }
        if (isPeak) peaks.push_back({i, smooth[i]});
    }
    std::stable_sort(peaks.begin(), peaks.end(), [](const Peak& a, const Peak& b) { return a.value > b.value; });
    return peaks;
}

class DirectionFinder {
public:
    DirectionFinder(const MarkMatrixLocatorContext& context, const MarkSizeClass& sizeClass,
                    const std::vector<int>& entries, int pitch)
        : mContext(context),
          mClass(sizeClass),
          mEntries(entries),
          mPitch(pitch),
          mIsDotCode(context.IsDotCode()),
          mTolerance(mIsDotCode ? 18 : 14) {}

    std::vector<GridDirectionPair> Find() {
        CountAngles(mIsDotCode ? 1.6f * mPitch : 4.0f * mPitch, mIsDotCode);
        const bool isPoor = !PairPeaks();
        // The dots of a checkerboard may show its diagonals instead: they are looked at farther away.
        if (mIsDotCode && !isPoor && (!mIsStrongestPaired || mPairs.empty())) {
            mPairs.clear();
            if (HasDiagonals()) {
                CountAngles(2.0f * mPitch, false);
                PairPeaks();
            }
        }
        return std::move(mPairs);
    }

private:
    void CountAngles(float longest, bool countsNear) {
        const float shortest = mIsDotCode ? 1.1f * mPitch : 0, shortestNear = 0.8f * mPitch;
        mPairCount = 0;
        for (size_t i = 0; i + 1 < mEntries.size(); ++i) {
            const OVPoint_<int>& p = mClass.marks[mEntries[i]];
            VisitNeighbours(mContext, mClass, p, static_cast<int>(longest), [&](const OVPoint_<int>& q) {
                const int length = static_cast<int>(p.DistanceTo(q));
                if (length > longest || (countsNear && length < shortestNear)) return;
                const int angle = OV_LineSegmentEnhanced(p, q).GetAngle(kHalfTurn) % kHalfTurn;
                if (countsNear) ++mNearCounts[angle];
                if (length < shortest) return;
                ++mCounts[angle];
                ++mPairCount;
            });
        }
    }

    bool IsRightAngle(int a, int b) const { return std::abs(std::abs(a - b) - 90) <= mTolerance; }

    // False when it came to a pair of little worth, which ends the search.
    bool PairPeaks() {
        constexpr float kLeastShareInSecondTry = 0.25f;
        mIsStrongestPaired = true;
        const std::vector<Peak> peaks = FindPeaks(mCounts);
        if (peaks.empty() || peaks[0].value < kLeastPeak) return true;
        const float firstShare = mIsDotCode ? 0.4f : 0.9f, partnerShare = mIsDotCode ? 0.25f : 0.4f;
        if (!PairPeaks(peaks, firstShare, partnerShare)) return false;
        return mIsDotCode || !mPairs.empty() || PairPeaks(peaks, kLeastShareInSecondTry, kLeastShareInSecondTry);
    }

    bool PairPeaks(const std::vector<Peak>& peaks, float firstShare, float partnerShare) {
        constexpr int kPoorScore = 60;
        const int factor = mIsDotCode ? 150 : 25, entries = static_cast<int>(mEntries.size());
        const int confidence = static_cast<int>(std::min<int64_t>(100, int64_t{mPairCount} * factor / entries));
        const int threshold = static_cast<int>(peaks[0].value * firstShare);
        for (size_t a = 0; a + 1 < peaks.size(); ++a) {
            if (a > 0 && mPairs.empty()) mIsStrongestPaired = false;
            if (peaks[a].value < threshold) break;
            for (size_t b = a + 1; b < peaks.size() && peaks[b].value >= peaks[a].value * partnerShare; ++b) {
                if (!IsRightAngle(peaks[a].angle, peaks[b].angle)) continue;
                const int value = peaks[a].value + peaks[b].value, rest = std::max(mPairCount - value, 1);
                const int quality = static_cast<int>(std::min<int64_t>(100, int64_t{value} * 650 / rest));
                const auto [smaller, larger] = std::minmax(peaks[a].angle, peaks[b].angle);
                mPairs.push_back({smaller, larger, quality * confidence / 100});
                if (mPairs.back().score < kPoorScore) return false;
            }
        }
        return true;
    }

    // One direction at right angles to the bisector of two others.
    bool HasDiagonals() const {
        const std::vector<Peak> peaks = FindPeaks(mNearCounts);
        if (peaks.size() < 3 || peaks[0].value < kLeastPeak) return false;
        const auto isDiagonal = [this](int x, int y, int z) {
            const int mean = (x + y) / 2;
            return IsRightAngle(z, std::abs(x - y) <= 90 ? mean : (mean + 90) % kHalfTurn);
        };
        const int threshold = static_cast<int>(peaks[0].value * 0.4f);
        for (size_t a = 0; a + 2 < peaks.size() && peaks[a].value >= threshold; ++a) {
            for (size_t b = a + 1; b + 1 < peaks.size() && peaks[b].value >= peaks[a].value * 0.25f; ++b) {
                for (size_t c = b + 1; c < peaks.size() && peaks[c].value >= peaks[b].value * 0.25f; ++c) {
                    const int x = peaks[a].angle, y = peaks[b].angle, z = peaks[c].angle;
                    if (isDiagonal(x, y, z) || isDiagonal(y, z, x) || isDiagonal(z, x, y)) return true;
                }
            }
        }
        return false;
    }

    const MarkMatrixLocatorContext& mContext;
    const MarkSizeClass& mClass;
    const std::vector<int>& mEntries;
    const int mPitch;
    const bool mIsDotCode;
    const int mTolerance;  // degrees
    AngleCounts mCounts{}, mNearCounts{};
    int mPairCount = 0;
    bool mIsStrongestPaired = true;
    std::vector<GridDirectionPair> mPairs;
};

}  // namespace

std::vector<GridDirectionPair> FindGridDirections(const MarkMatrixLocatorContext& context,
                                                  const MarkSizeClass& sizeClass, const std::vector<int>& entries,
                                                  int pitch) {
    if (entries.empty()) return {};
    return DirectionFinder(context, sizeClass, entries, pitch).Find();
}

}  // namespace orvane::lvx
