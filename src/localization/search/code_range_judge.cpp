#include "localization/search/code_range_judge.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <utility>
#include <vector>

#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kColumnStep = 4;

struct RowStatistics {
    int transitions = 0;
    int coveredWidth = 0;  // of the runs that end inside the columns
    int longestRun = 0;
    int score = 0;
    std::vector<int> runs;
};

// How often each value occurs; values start at 1.
std::vector<int> Histogram(const std::vector<int>& values) {
    std::vector<int> counts(values.empty() ? 0 : *std::max_element(values.begin(), values.end()));
    for (int value : values) ++counts[value - 1];
    return counts;
}
int FirstPeak(const std::vector<int>& histogram) {
    return static_cast<int>(std::max_element(histogram.begin(), histogram.end()) - histogram.begin());
}
int CountAround(const std::vector<int>& histogram, int centre, int reach) {
    const int first = std::max(centre - reach, 0);
    const int last = std::min(centre + reach, static_cast<int>(histogram.size()) - 1);
    return std::accumulate(histogram.begin() + first, histogram.begin() + last + 1, 0);
}

// Votes for five kinds of texture; the first three are codes.
class Votes {
public:
    void Add(int a, int b, int c, int d, int e) {
        const int votes[] = {a, b, c, d, e};
        for (int i = 0; i < 5; ++i) mScores[i] += votes[i];
    }
    bool ElectCode() const {
        constexpr int kLeastScore = 121, kCodeKinds = 3;
        const auto best = std::max_element(mScores.begin(), mScores.end());
        return *best >= kLeastScore && best - mScores.begin() < kCodeKinds;
    }

private:
    std::array<int, 5> mScores{};
};

class RangeJudge {
public:
    RangeJudge(const OVMatrix& binary, const OVRect_<int>& rect)
        : mBinary(binary),
          mRect(rect),
          mLeft(rect.x),
          mRight(std::min(binary.GetCols(), rect.x + rect.width) - 1),
          mTop(std::min(binary.GetRows() - 1, std::max(rect.y, 0))),
          mBottom(std::max(std::min(binary.GetRows(), rect.y + rect.height) - 1, 0)) {}

    CodeRange Judge(bool wideRowSelection) {
        CodeRange range;
        range.rect = mRect;
        TrimColumns();
        MeasureRows();
        if (!SelectRows(wideRowSelection)) return range;
        range.isCode = Vote();
        if (range.isCode) {
            range.rect = CalcCodeRect();
            range.moreScaleLevel = EstimateScaleLevel(range.rect);
        } else {
            DescribeTexture(range);
        }
        return range;
    }

private:
    bool IsInk(int x, int y) const { return x >= 0 && mBinary.ptr(y)[x] == kInk; }
    int Width() const { return mRight - mLeft + 1; }

    // Leaves out columns with hardly any ink at both sides.
    void TrimColumns() {
        constexpr int kBinRows = 16;
        constexpr double kLeastShare = 0.1;
        const int bins = (mBottom - mTop + kBinRows + 1) / kBinRows;
        if (bins <= 0 || mRight < mLeft) return;
        std::vector<int> inkOfColumns, histogram(bins);
        for (int x = mLeft; x <= mRight; x += kColumnStep) {
            int ink = 0;
            for (int y = mTop; y <= mBottom; ++y) ink += IsInk(x, y);
            inkOfColumns.push_back(ink);
            if (ink > 0) ++histogram[ink / kBinRows];
        }
        const int peak = FirstPeak(histogram);
        int sum = 0;
        for (int ink : inkOfColumns) sum += ink > 0 && ink / kBinRows == peak ? ink : 0;
        const int typical = histogram[peak] > 0 ? sum / histogram[peak] : 0;
        const int threshold = std::max(static_cast<int>(kLeastShare * typical), 1);
        const auto reaches = [threshold](int ink) { return ink >= threshold; };

        const int last = static_cast<int>(inkOfColumns.size()) - 1;
        const auto first = std::find_if(inkOfColumns.begin(), inkOfColumns.end(), reaches);
        const auto end = std::find_if(inkOfColumns.rbegin(), inkOfColumns.rend(), reaches);
        int left = last, right = 0;
        if (first != inkOfColumns.end()) {
            left = std::max(static_cast<int>(first - inkOfColumns.begin()) - 1, 0);
            right = std::min(static_cast<int>(inkOfColumns.rend() - end), last);
        }
        const int origin = mLeft;
        mLeft = origin + kColumnStep * left;
        mRight = origin + kColumnStep * right;
    }

    void MeasureRows() {
        const int height = mBottom - mTop + 1;
        mStep = height < 50 ? 1 : height < 100 ? 2 : 4;
        for (int y = mTop; y < mBottom; y += mStep) mRows.push_back(MeasureRow(y));
    }

    RowStatistics MeasureRow(int y) const {
        constexpr double kFullScore = 60.0, kCoveredShare = 0.3;
        RowStatistics row;
        int run = 0, previous = -1;
        for (int x = std::max(mLeft, 0); x < mRight; ++x) {
            const int value = mBinary.ptr(y)[x];
            row.transitions += value != previous;
            previous = value;
            if (value == kInk) {
                ++run;
            } else if (run > 0) {
                row.runs.push_back(run);
                row.coveredWidth += run;
                row.longestRun = std::max(row.longestRun, run);
                run = 0;
            }
        }
        if (Width() > 0) row.score = static_cast<int>(row.coveredWidth * kFullScore / (Width() * kCoveredShare));
        return row;
    }

    // The rows around four busy ones in a row; false without such.
    bool SelectRows(bool wide) {
        constexpr int kSeedScore = 60, kSeedRows = 4, kLeastScore = 30, kStrides = 4;
        const int count = static_cast<int>(mRows.size());
        const auto isSeed = [](const RowStatistics& row) { return row.score > kSeedScore; };
        int seed = 0;
        while (seed + kSeedRows <= count &&
               !std::all_of(mRows.begin() + seed, mRows.begin() + seed + kSeedRows, isSeed)) {
            ++seed;
        }
        if (seed + kSeedRows > count) return false;

        const auto isBusy = [this](int i) { return mRows[i].score > kLeastScore; };
        if (wide) {
            mFirst = 0;
            mLast = count - 1;
            while (!isBusy(mFirst)) ++mFirst;
            while (!isBusy(mLast)) --mLast;
            return true;
        }
        const int stride = std::max((mBottom - mTop) / 20 / mStep, 1);
        const auto leadsOn = [&](int i, int direction) {
            for (int k = 0; k < kStrides; ++k) {
                const int ahead = i + direction * k * stride;
                if (ahead >= 0 && ahead < count && isBusy(ahead)) return true;
            }
            return false;
        };
        mFirst = mLast = seed;
        while (mFirst > 0 && leadsOn(mFirst - 1, -1)) --mFirst;
        while (mLast + 1 < count && leadsOn(mLast + 1, 1)) ++mLast;
        return true;
    }

    int SelectedRows() const { return mLast - mFirst + 1; }
    template <class Condition>
    int CountRows(const Condition& condition) const {
        return static_cast<int>(std::count_if(mRows.begin() + mFirst, mRows.begin() + mLast + 1, condition));
    }

    bool Vote() {
        Votes votes;
        VoteCoveredWidth(votes);
        VoteTransitionCount(votes);
        VoteRunLength(votes);
        VoteLongRuns(votes);
        return votes.ElectCode();
    }

    void VoteCoveredWidth(Votes& votes) const {
        constexpr float kLeastShare = 0.3f;
        const int covered = CountRows(
            [this](const RowStatistics& row) { return static_cast<float>(row.coveredWidth) / Width() > kLeastShare; });
        const float percent = static_cast<float>(covered * 100.0 / SelectedRows());
        const int vote = static_cast<int>(percent);
        votes.Add(vote, vote, vote, vote, static_cast<int>(100 - percent));
    }

    // Codes change colour about as often in every row.
    void VoteTransitionCount(Votes& votes) const {
        constexpr int kReach = 5, kLeastMean = 5;
        std::vector<int> changes;
        for (int i = mFirst; i <= mLast; ++i) {
            if (mRows[i].transitions > 1) changes.push_back(mRows[i].transitions);
        }
        const double mean = changes.empty() ? 0
                                            : std::accumulate(changes.begin(), changes.end(), 0.0) /
                                                  static_cast<double>(changes.size());
        if (mean <= kLeastMean) return votes.Add(0, 0, 0, 100, 100);
        const std::vector<int> histogram = Histogram(changes);
        const int percent = CountAround(histogram, FirstPeak(histogram), kReach) * 100 / SelectedRows();
        const auto share = [percent](double factor) { return static_cast<int>(factor * percent); };
        votes.Add(percent, share(0.9), share(0.8), share(0.7), share(0.6));
    }

    // Their runs are one or a few modules long.
    void VoteRunLength(Votes& votes) {
        constexpr int kReach = 2, kFewRuns = 5;
        std::vector<int> runs;
        for (int i = mFirst; i <= mLast; ++i) runs.insert(runs.end(), mRows[i].runs.begin(), mRows[i].runs.end());
        mRunHistogram = Histogram(runs);
        if (runs.empty()) return;
        const int peak = FirstPeak(mRunHistogram);
        const float percent = static_cast<float>(CountAround(mRunHistogram, peak, kReach) * 100.0 / runs.size());
        const auto share = [percent](double factor) { return static_cast<int>(percent * factor); };
        votes.Add(share(1), share(0.95), share(0.9), share(0.8), mRunHistogram[peak] < kFewRuns ? share(1.2) : 0);
    }

    void VoteLongRuns(Votes& votes) const {
        constexpr double kLongShare = 0.3;
        const int longRun = static_cast<int>(Width() * kLongShare);
        const int percent =
            CountRows([longRun](const RowStatistics& row) { return row.longestRun > longRun; }) * 100 / SelectedRows();
        votes.Add(100 - percent, 100 - percent, 100 - percent, percent, 100 - percent);
    }

    OVRect_<int> CalcCodeRect() const {
        constexpr double kRowMargin = 0.25, kColumnMargin = 0.1;
        const int rowMargin = static_cast<int>((mLast - mFirst) * mStep * kRowMargin);
        const int columnMargin = static_cast<int>(Width() * kColumnMargin);
        const int top = std::max(mFirst * mStep - rowMargin + mTop, mRect.y);
        const int bottom = std::min(mRect.y + mRect.height - 1, mLast * mStep + mTop + rowMargin);
        const int left = std::max(mLeft - columnMargin, mRect.x);
        const int right = std::min(mRect.x + mRect.width - 1, mRight + columnMargin);
        return {left, top, right - left + 1, bottom - top + 1};
    }

    // Ten pixels a module are plenty.
    int EstimateScaleLevel(const OVRect_<int>& rect) const {
        constexpr int kLargeSide = 500, kMostAspect = 4, kLongestRun = 100, kSmallRun = 10;
        const auto [shorter, longer] = std::minmax({rect.width, rect.height});
        if (shorter <= kLargeSide || kMostAspect * int64_t{shorter} <= longer) return 1;
        std::vector<std::pair<int, int>> peaks;  // frequency, index
        for (int i = 0; i < std::min(static_cast<int>(mRunHistogram.size()), kLongestRun); ++i) {
            if (IsPeak(i)) peaks.emplace_back(mRunHistogram[i], i);
        }
        std::stable_sort(peaks.begin(), peaks.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
        const auto peak =
            std::find_if(peaks.begin(), peaks.end(), [](const auto& entry) { return entry.second > kSmallRun; });
        const int runs = std::accumulate(mRunHistogram.begin(), mRunHistogram.end(), 0);
        const int smallRuns = std::accumulate(
            mRunHistogram.begin(), mRunHistogram.begin() + std::min<size_t>(kSmallRun, mRunHistogram.size()), 0);
        if (peak == peaks.end() || 2 * smallRuns >= runs) return 1;
        return static_cast<int>(peak->second / 10.0 + 0.5);
    }

    bool IsPeak(int index) const {
        constexpr int kReach = 5;
        const int first = std::max(index - kReach, 0);
        const int last = std::min(index + kReach, static_cast<int>(mRunHistogram.size()) - 1);
        return mRunHistogram[index] ==
               *std::max_element(mRunHistogram.begin() + first, mRunHistogram.begin() + last + 1);
    }

    void DescribeTexture(CodeRange& range) const {
        constexpr int kBusyTransitions = 20;
        int sum = 0;
        for (int i = mFirst; i <= mLast; ++i) sum += mRows[i].longestRun;
        range.meanLongestRun = sum / SelectedRows();
        range.busyRowPercent = CountRows([](const RowStatistics& row) { return row.transitions > kBusyTransitions; }) *
                               100 / SelectedRows();
    }

    const OVMatrix& mBinary;
    const OVRect_<int> mRect;
    int mLeft, mRight, mTop, mBottom;  // last ones inclusive
    int mStep = 1, mFirst = 0, mLast = 0;
    std::vector<RowStatistics> mRows;
    std::vector<int> mRunHistogram;  // by length - 1
};

}  // namespace

CodeRange JudgeCodeRangeOfBlock(const OVMatrix& binary, const OVRect_<int>& rect, bool wideRowSelection) {
    if (binary.empty()) {
        CodeRange nothing;
        nothing.rect = rect;
        return nothing;
    }
    return RangeJudge(binary, rect).Judge(wideRowSelection);
}

}  // namespace orvane::lvx
