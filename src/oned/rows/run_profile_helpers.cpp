/*
 * Scores lists of run widths and looks for ink along lines. ProbeGrayProfile picks the runs, and
 * EstimateWidth sorts them into a histogram, takes the mean around its peak as the regular width
 * and rates how far the runs stray from it; ProbeEdgeProfile is the short way in for plain widths.
 * For DataBar finders, DataBarEdgeHelper tries the widths forward, then turned round. Each try
 * goes through MatchDataBarFinderWidths, which compares rebuilt or measured widths with every row
 * of a table and leaves the result in the caller's pattern. EdgeProfileHelper and
 * SampleAlongLineBand stand alone.
 */
#include "oned/rows/run_profile_helpers.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>
#include <utility>

#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kExpandedFinderRows = 6;  // their finders are numbered twice, forward and reversed

// With neither list the count is 0, on which ProbeGrayProfile returns before it reads one.
int RunCount(const RunWidthSource& source) {
    if (source.runs) return static_cast<int>(source.runs->size());
    return source.widths ? static_cast<int>(source.widths->size()) : 0;
}

// The width that occurs most often; among several, the one with the most neighbours. Loops that only compare and never
// end early: so the compiler looks at many widths at once, which is faster than one search for width and neighbours.
int FindPeakWidth(const int* histogram, int size) {
    int highest = 0, holders = 0;
    for (int width = 0; width < size; ++width) highest = std::max(highest, histogram[width]);
    for (int width = 0; width < size; ++width) holders += histogram[width] == highest;
    if (holders > 1) {
        // Reads a bin on either side, so it holds for 1 to last - 1; the two ends are summed on
        // their own.
        const auto withNeighbours = [histogram](int width) {
            return histogram[width - 1] + histogram[width] + histogram[width + 1];
        };
        const int last = size - 1;  // of several widths there are at least two
        const int atFirst = histogram[0] + histogram[1], atLast = histogram[last - 1] + histogram[last];
        int most = std::max(atFirst, atLast);
        for (int width = 1; width < last; ++width) most = std::max(most, withNeighbours(width));
        // The sums are compared at every width, not just at those with the highest count. With 3
        // runs of width 4, 2 of width 5 and 3 of width 6, width 5 wins with a sum of 8. If no sum
        // exceeds the highest count, the narrowest width that has it is taken below.
        if (most > highest) {
            if (atFirst == most) return 0;
            for (int width = 1; width < last; ++width) {
                if (withNeighbours(width) == most) return width;
            }
            return last;
        }
    }
    return static_cast<int>(std::find(histogram, histogram + size, highest) - histogram);
}

float MeanWidthAround(const int* histogram, int size, int peak) {
    // A peak of 4 takes in widths 2 to 6, one of 20 takes in 10 to 30. A peak of 0 stays alone and
    // gives a mean of 0, which EstimateWidth treats as no width.
    const int reach = peak == 0 ? 0 : peak <= 3 ? 2 : MathUtils::round(peak * 0.5f);
    int64_t sum = 0, count = 0;
    for (int width = std::max(0, peak - reach); width <= std::min(size - 1, peak + reach); ++width) {
        sum += int64_t(width) * histogram[width];
        count += histogram[width];
    }
    return count > 0 ? static_cast<float>(double(sum) / count) : 0.0f;
}

struct RunsToProfile {
    int first, last;
    float toleranceFactor;
    bool fewCountLess;
};

// widthOf has to return 0 or more, since its result is an index into the histogram; the callers
// clamp it.
template <class WidthOf>
void EstimateWidth(const RunsToProfile& runs, const WidthOf& widthOf, std::vector<int>& ownHistogram,
                   std::vector<int>* externalHistogram, RunWidthEstimate& estimate) {
    const auto [first, last, toleranceFactor, fewCountLess] = runs;
    const int count = last - first + 1;
    int widest = 0;
    int64_t totalWidth = 0;
    for (int i = first; i <= last; ++i) {
        widest = std::max(widest, widthOf(i));
        totalWidth += widthOf(i);
    }
    if (widest == 0) return;

    const int bins = widest + 1;
    const bool externalFits = externalHistogram && externalHistogram->size() >= static_cast<size_t>(bins);
    std::vector<int>& histogram = externalFits ? *externalHistogram : ownHistogram;
    // The histogram never shrinks, and bins beyond the widest run may keep counts of an earlier
    // call. So the steps below are given bins as the size, not histogram.size().
    if (histogram.size() < static_cast<size_t>(bins)) histogram.resize(bins);
    std::fill_n(histogram.begin(), bins, 0);
    for (int i = first; i <= last; ++i) ++histogram[widthOf(i)];

    const float regularWidth = MeanWidthAround(histogram.data(), bins, FindPeakWidth(histogram.data(), bins));
    estimate.regularWidth = regularWidth;
    if (regularWidth < 0.1f) return;

    // Nine runs of 4 and one of 6 have a regular width of 4.2 and so a tolerance of 1.76. The 6 is
    // 1.8 off and counts as irregular.
    const float tolerance = toleranceFactor > 0 ? regularWidth * toleranceFactor : regularWidth * 0.3f + 0.5f;
    double totalDeviation = 0;
    int64_t irregularWidth = 0;
    int stretchStart = first;
    for (int i = first; i <= last; ++i) {
        const float deviation = std::abs(widthOf(i) - regularWidth);
        totalDeviation += deviation;
        if (deviation > tolerance) {
            irregularWidth += widthOf(i);
            // An irregular run ends the stretch; the next can begin only behind it.
            stretchStart = i + 1;
        } else if (estimate.first < 0 || i - stretchStart >= estimate.last - estimate.first) {
            estimate.first = stretchStart;
            estimate.last = i;
        }
    }

    constexpr double kMaxIrregularShare = 0.3;
    // The score stays 0, but the regular width and the stretch found so far remain in the
    // estimate.
    if (irregularWidth > kMaxIrregularShare * totalWidth) return;
    estimate.score = MathUtils::truncate((1 - totalDeviation / count / regularWidth) * 100 + 0.5);
    // Five runs keep a quarter of their score, since 5 * 5 / 100 is 0.25.
    if (fewCountLess && count < 10) estimate.score = MathUtils::truncate(estimate.score * (count * count / 100.0));
}

// The lengths of a finder's second to fourth element decide whether it was read forward.
int DataBarWidthRatioScore(int inner, int outer) {
    if (outer <= 0) return 0;
    const float ratio = static_cast<float>(inner) / outer;
    // Full marks between 5 and 6, falling evenly to 0 at ratios of 0 and 12. Widths of 54 + 36
    // against 9 + 9 give 5 and so 100; beyond 12 the score turns negative, which callers see as
    // the wrong direction.
    const float fit = ratio < 5 ? ratio / 5 : ratio > 6 ? (12 - ratio) / 6 : 1;
    return MathUtils::truncate(fit * 100);
}

int RoundedModules(int width, int moduleWidth) { return MathUtils::round(static_cast<float>(width) / moduleWidth); }

// A finder's widths as its two edge-to-edge distances give them: ink spread moves single edges, not these.
void RebuildDataBarWidths(int moduleWidth, const int widths[5], int ideal[5]) {
    // Divides by the module width, which MatchDataBarFinderWidths has checked to be above 0.
    const int e = std::clamp(RoundedModules(widths[2] + widths[3], moduleWidth), 2, 12);
    const int f = std::clamp(RoundedModules(widths[1] + widths[2], moduleWidth), 2, 12);
    // Listed from the fourth element back to the first. They add up to 14 modules, and the fixed
    // last element makes 15; the shift below keeps that sum.
    int modules[4] = {8, e - 8, f - e + 8, 6 - f};
    // Widths of 30, 51, 39, 6, 12 at 9 pixels a module give e = 5 and f = 10, hence 8, -3, 13, -4.
    // The shift of 7 turns them into 1, 4, 6, 3, which read backwards, with the last element
    // added, are 3, 6, 4, 1, 1.
    const int shift = std::min(f - e + 8, 8) - 1;
    if (shift > 0) {
        modules[0] -= shift;
        modules[1] += shift;
        modules[2] -= shift;
        modules[3] += shift;
    }
    for (int i = 0; i < 4; ++i) ideal[i] = modules[3 - i] * moduleWidth;
    ideal[4] = moduleWidth;
}

}  // namespace

int DataBarWidthHelper(int moduleWidth, const int widths[5], const int modules[5]) {
    if (moduleWidth <= 0) return 0;
    // Declared outside the loop on purpose: for a module count without a weight of its own,
    // GetFormatModuleThreshold leaves the weight of the element before.
    int tolerance = 0, weight = 0;
    int totalError = 0, totalQuality = 0, lowestQuality = 100;
    for (int i = 0; i < 5; ++i) {
        const int expected = modules[i] * moduleWidth;
        const int error = std::abs(widths[i] - expected);
        GetFormatModuleThreshold(modules[i], moduleWidth, &tolerance, &weight);
        if (error > tolerance) return 0;
        // Even an exact element adds 1. Five of them at 9 pixels a module make 5 of the 90
        // allowed, so a perfect match scores 97, not 100.
        totalError += 1 + error;
        if (expected <= 0) continue;
        const double fit = static_cast<double>(expected - ((error * weight) >> 3)) / expected;
        const int quality = MathUtils::truncate(fit * fit * 100);
        if (quality > 0) {
            totalQuality += quality;
            lowestQuality = std::min(lowestQuality, quality);
        }
    }
    const int score = ((totalQuality / 5) >> 1) + (lowestQuality >> 1);
    const double allowedError = double(modules[0] < 10 ? 10 : 50) * moduleWidth;
    // Takes off half the score at most, however large the errors are.
    const double penalty = std::min(totalError / allowedError, 1.0) * score * 0.5;
    return MathUtils::truncate(score - penalty);
}

int MatchDataBarFinderPattern(DataBarFinderTable table, int rows, int moduleWidth, const int widths[5],
                              OnedPattern& pattern) {
    constexpr int kLowestScore = 40;
    // One below the limit, so that a score of exactly 40 still passes. Of equal scores the earlier
    // row wins, and without a match the pattern isn't touched.
    int bestRow = -1, bestScore = kLowestScore - 1;
    for (int row = 0; row < rows; ++row) {
        const int score = DataBarWidthHelper(moduleWidth, widths, table[row]);
        if (score > bestScore) {
            bestScore = score;
            bestRow = row;
        }
    }
    if (bestRow >= 0) {
        pattern.mScore = bestScore;
        std::copy_n(table[bestRow], 5, pattern.mValues);
    }
    return bestRow;
}

bool MatchDataBarFinderWidths(DataBarFinderTable table, int rows, int moduleWidth, const int widths[5],
                              int widthRatioScore, OnedPattern& pattern, bool noRescore) {
    if (moduleWidth <= 0) return false;
    int ideal[5];
    RebuildDataBarWidths(moduleWidth, widths, ideal);
    int row = MatchDataBarFinderPattern(table, rows, moduleWidth, ideal, pattern);
    if (row < 0) row = MatchDataBarFinderPattern(table, rows, moduleWidth, widths, pattern);
    if (row >= 0 && !noRescore) {
        // The row may have been found with rebuilt widths, so the score is taken again from the
        // measured ones. If they don't fit that row at all, they choose a row themselves, or none.
        pattern.mScore = DataBarWidthHelper(moduleWidth, widths, table[row]);
        if (pattern.mScore == 0) row = MatchDataBarFinderPattern(table, rows, moduleWidth, widths, pattern);
    }
    // Written before the check, so a failed match leaves -1 here.
    pattern.mAuxValue = row;
    pattern.mAuxFlags = moduleWidth;
    if (row < 0) return false;

    // Leaves the lowest bit free, which DataBarEdgeHelper fills in.
    if (rows == kExpandedFinderRows) pattern.mAuxValue = 2 * row;
    pattern.mMatchScore = pattern.mScore;
    // A match of 97 with a ratio score of 100 gives 98. The match alone stays readable in
    // mMatchScore.
    pattern.mScore = MathUtils::truncate(0.6 * pattern.mMatchScore + 0.4 * widthRatioScore);
    return true;
}

bool DataBarEdgeHelper(DataBarFinderTable table, int rows, int moduleWidth, const int widths[5], OnedPattern& pattern,
                       bool evenIndex, bool& reversed, bool noRescore) {
    constexpr int kWrongDirection = 50;
    const int forwardScore = DataBarWidthRatioScore(widths[1] + widths[2], widths[3] + widths[4]);
    if (forwardScore > kWrongDirection &&
        MatchDataBarFinderWidths(table, rows, moduleWidth, widths, forwardScore, pattern, noRescore)) {
        reversed = false;
    } else {
        const int reverseScore = DataBarWidthRatioScore(widths[3] + widths[2], widths[1] + widths[0]);
        const int turned[5] = {widths[4], widths[3], widths[2], widths[1], widths[0]};
        if (reverseScore <= kWrongDirection ||
            !MatchDataBarFinderWidths(table, rows, moduleWidth, turned, reverseScore, pattern, noRescore)) {
            return false;
        }
        reversed = true;
        if (rows == kExpandedFinderRows) {
            // The table row was matched against the turned widths; swapping puts the module counts
            // back into the order of the scan.
            std::swap(pattern.mValues[0], pattern.mValues[4]);
            std::swap(pattern.mValues[1], pattern.mValues[3]);
            ++pattern.mAuxValue;
        }
    }
    // evenIndex has the last word on the lowest bit, whichever direction was found: row 1 becomes
    // 2 or 3. The direction itself is in reversed.
    if (rows == kExpandedFinderRows) pattern.mAuxValue = evenIndex ? pattern.mAuxValue & ~1 : pattern.mAuxValue | 1;
    return true;
}

void ProbeGrayProfile(RunWidthSource& source, RunWidthEstimate& estimate, int first, int last, float toleranceFactor,
                      int minCount, bool smallCountFlag, std::vector<int>* externalHistogram) {
    estimate = RunWidthEstimate();
    // One negative index is enough to take all runs.
    if (first < 0 || last < 0) {
        first = 0;
        last = RunCount(source) - 1;
    }
    last = std::min(last, RunCount(source) - 1);
    const int count = last - first + 1;
    if (count < std::max(1, minCount)) return;
    const RunsToProfile runs{first, last, toleranceFactor, smallCountFlag};
    std::vector<int>& histogram = source.histogram;
    if (!source.runs) {
        const int* const widths = source.widths->data();
        EstimateWidth(
            runs, [=](int i) { return std::max(0, widths[i]); }, histogram, externalHistogram, estimate);
        return;
    }
    const SegmentInfo* const segments = source.runs->data();
    EstimateWidth(
        runs, [=](int i) { return std::max(0, segments[i].length); }, histogram, externalHistogram, estimate);
    // No run was regular, or there was no width, so there are no indices to take the end points
    // from.
    if (estimate.first < 0) return;
    estimate.start = {segments[estimate.first].startX, segments[estimate.first].startY};
    estimate.end = {segments[estimate.last].endX, segments[estimate.last].endY};
}

int ProbeEdgeProfile(const std::vector<int>& widths, int first, int last, float toleranceFactor, int minCount,
                     float* regularWidth, bool smallCountFlag, std::vector<int>* externalHistogram) {
    RunWidthSource source;
    source.widths = &widths;
    RunWidthEstimate estimate;
    ProbeGrayProfile(source, estimate, first, last, toleranceFactor, minCount, smallCountFlag, externalHistogram);
    if (regularWidth) *regularWidth = estimate.regularWidth;
    return estimate.score;
}

int EdgeProfileHelper(const std::vector<int>& widths, bool firstIsInk) {
    const int64_t total = std::accumulate(widths.begin(), widths.end(), int64_t(0));
    if (total <= 0) return 0;
    int64_t ink = 0;
    bool hasLongRun = false;
    for (size_t i = firstIsInk ? 0 : 1; i < widths.size(); i += 2) {
        ink += widths[i];
        // In widths 3, 5, 2 with ink in the middle, the 5 is exactly half of 10 and counts, giving
        // 50.
        hasLongRun = hasLongRun || int64_t(widths[i]) * 2 >= total;
    }
    const double share = static_cast<double>(ink) / total;
    return hasLongRun || share > 0.9 ? MathUtils::truncate(share * 100 + 0.5) : 0;
}

float SampleAlongLineBand(const OVMatrix& image, const OV_LineSegmentEnhanced& line, int value, int halfBand, int step,
                          OV_LineSegmentEnhanced* best) {
    const unsigned char wanted = static_cast<unsigned char>(value == -1 ? kInk : value);
    OV_LineSegmentEnhanced probe(line);
    // Starts at the outermost line on the right; the loop then moves left and reaches the given
    // line at i == halfBand.
    if (halfBand > 0) probe.TranslateBasedOnDirection(LSTD_RIGHT, halfBand * step);

    float largestShare = 0;
    std::vector<OVPoint_<int>> pixels;
    for (int i = 0; i <= 2 * halfBand; ++i) {
        // Moves before the bounds check, so a line that is skipped still brings the next one to
        // its place.
        if (i > 0) probe.TranslateBasedOnDirection(LSTD_LEFT, step);
        if (probe.IsOutOfBounds(image.GetCols(), image.GetRows())) continue;
        probe.Pixelate(pixels);
        if (pixels.empty()) continue;
        const auto hits = std::count_if(pixels.begin(), pixels.end(), [&image, wanted](const OVPoint_<int>& pixel) {
            return image.ptr(pixel.y)[pixel.x] == wanted;
        });
        const float share = static_cast<float>(hits) / pixels.size();
        // Of equal shares the first line, furthest to the right, stays. A share of 0 never reaches
        // best.
        if (share <= largestShare) continue;
        largestShare = share;
        if (best) *best = probe;
    }
    return largestShare;
}

}  // namespace orvane::lvx
