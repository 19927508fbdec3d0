/*
 * Judges from the widths of bars and spaces whether runs along probe lines can be a linear code or
 * are too uniform for one. AccumulateRunWidths fills one histogram for each colour, and
 * EstimateNarrowWidth derives the narrow element from all runs of the lines. AnalyzeBarSequence
 * takes both results, lets UniformityTest compare the shares of the commonest widths with a
 * threshold in up to three passes, and writes the outcome to the record if there is one. The
 * histograms must be filled before the analysis, which reorders their lists of distinct widths.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/bar_sequence.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <tuple>
#include <type_traits>

#include "main/lvx_barcodezoneformatdetection/classifiers/bar_probes.h"
#include "main/lvx_barcodezoneformatdetection/classifiers/linear_scan.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kBins = std::extent_v<decltype(RunWidthHistogram::counts)>;

// A width outside the bins is dropped here, though AccumulateRunWidths has counted its run in the
// total, so such runs lower every share. A bin enters the distinct list when its count becomes
// one, which keeps the list free of duplicates.
void AddWidth(RunWidthHistogram& histogram, int width) {
    const int bin = width - histogram.base;
    if (bin < 0 || bin >= kBins) return;
    if (++histogram.counts[bin] == 1 && histogram.distinctCount < kBins) {
        histogram.distinct[histogram.distinctCount++] = bin;
    }
}

// Where the line passes between two bars that touch at a corner, the space ends and another begins.
void AddSpace(const OV_BinaryImageProbeLine& line, const SegmentInfo& run, RunWidthHistogram& spaces) {
    const std::vector<OVPoint_<int>>& pixels = line.GetPixels();
    // The first pixel is counted already, as the loop compares each pixel with the one before it.
    int width = 1;
    for (int i = run.startOffset + 1; i <= run.endOffset; ++i) {
        const OVPoint_<int>&point = pixels[i], &previous = pixels[i - 1];
        const bool isDiagonal = std::abs(point.x - previous.x) == 1 && std::abs(point.y - previous.y) == 1;
        if (isDiagonal && line.GetPixelColorSafe(point.x, previous.y) == kInk &&
            line.GetPixelColorSafe(previous.x, point.y) == kInk) {
            AddWidth(spaces, width);
            // The current pixel opens the next space and is counted below. A space of four pixels
            // with touching bars between its second and third gives two widths of 2.
            width = 0;
        }
        ++width;
    }
    AddWidth(spaces, width);
}

struct WidthBand {
    int low, high;
};

// A quarter to either side, rounded, but at least one pixel each way: 10 gives 8 to 13, and 3
// gives 2 to 4.
WidthBand BandAround(int width) {
    return {std::min(width - 1, static_cast<int>(0.75 * width + 0.5)),
            std::max(static_cast<int>(1.25 * width + 0.5), width + 1)};
}

// The share of the runs whose widths lie in the band, and their mean width.
struct BandShare {
    float share = 0, mean = 0;
};

BandShare MeasureBand(const RunWidthHistogram& histogram, WidthBand band) {
    int count = 0;
    int64_t widths = 0;
    for (int i = 0; i < histogram.distinctCount; ++i) {
        const int bin = histogram.distinct[i], width = histogram.base + bin;
        if (width < band.low || width > band.high) continue;
        count += histogram.counts[bin];
        widths += int64_t{histogram.counts[bin]} * width;
    }
    // An empty band or histogram yields zero for share and mean, which also avoids dividing by
    // zero.
    if (count == 0 || histogram.total <= 0) return {};
    return {static_cast<float>(count) / histogram.total, static_cast<float>(widths) / count};
}

// The commonest width comes first; of equally common ones the wider, whereas GetMode prefers the
// narrower. GetMode and MeasureBand go through the whole list, so the order doesn't matter to
// them.
void SortByFrequency(RunWidthHistogram& histogram) {
    std::sort(histogram.distinct, histogram.distinct + histogram.distinctCount, [&](int a, int b) {
        return std::make_pair(histogram.counts[a], a) > std::make_pair(histogram.counts[b], b);
    });
}

// Tests whether one width of bars and one of spaces make up too much of the runs.
class UniformityTest {
public:
    // With a record, the `threshold` argument is ignored and a limit is derived from the number of
    // runs. The histograms are held by reference and must outlive the test.
    UniformityTest(const RunWidthHistogram& bars, const RunWidthHistogram& spaces, int runCount, float narrowEstimate,
                   OneDScanRecord* record, float threshold)
        : mBarRuns(bars),
          mSpaceRuns(spaces),
          mRunCount(runCount),
          mNarrowEstimate(narrowEstimate),
          mRecord(record),
          mThreshold(record ? ThresholdFor(runCount) : threshold),
          mSmallWidth(record ? 2 : 3),
          mBarMode(bars.GetMode(-1)),
          mSpaceMode(spaces.GetMode(-1)) {}

    // GetMode returns -1 for a histogram without widths. Run relies on both modes, so this has to
    // be asked first.
    bool HasWidths() const { return mBarMode >= 0 && mSpaceMode >= 0; }
    float MeanMode() const { return (mBarMode + mSpaceMode) / 2.0f; }
    // Nearly all bars have one width, and all spaces. Codes of most formats have others at their ends at least.
    bool IsEven() const { return mIsEven; }

    // Evenness is taken from the bands around the modes, before later passes overwrite the shares,
    // and is measured even if `enable` is false. A borderline verdict doesn't end the run: a later
    // pass may still refuse.
    BarSequenceVerdict Run(bool skipFirstTest, bool enable) {
        constexpr float kEven = 0.95f;
        MeasureModes();
        mIsEven = std::min(mBars.share, mSpaces.share) >= kEven;
        if (!enable || HasTwoBarWidths()) return BSV_ACCEPTED;
        if (!skipFirstTest && Refuses(kModes)) return BSV_REFUSED;
        // For coarse pictures, where a pixel more or less matters: modes 3 and 10 get this pass, 1
        // and 1 or 5 and 6 don't. If multiples are found, the shares of the modes stay as they
        // are.
        if (std::max(mBarMode, mSpaceMode) >= 2 && (mBarMode < 4 || mSpaceMode < 4)) {
            if (!HasMultiples()) MeasureNeighbours();
            if (Refuses(kMultiples)) return BSV_REFUSED;
        }
        constexpr int kManyRuns = 400;
        // With this many runs both colours are measured once more, with a quarter's tolerance even
        // for modes of few pixels.
        if (mHasWideBarBand && mRunCount > kManyRuns) {
            mSpaces = MeasureBand(mSpaceRuns, BandAround(mSpaceMode));
            mBars = MeasureBand(mBarRuns, BandAround(mBarMode));
            if (Refuses(kWideBands)) return BSV_REFUSED;
        }
        return mVerdict;
    }

private:
    enum Pass { kModes, kMultiples, kWideBands };

    // Short sequences are uniform by chance.
    static float ThresholdFor(int runCount) {
        constexpr int kLines = 5, kUsualRunsOfLine = 20;
        // The limit is lowest, 0.6, at 100 runs and rises both ways up to 0.8. For 75 runs the
        // distance is 5, which gives 0.6 + 11.18 * 0.01, about 0.71; for 150 it is 10, which gives
        // about 0.76.
        const double distance = std::abs(runCount / kLines - kUsualRunsOfLine);
        const double weight = runCount < kLines * kUsualRunsOfLine ? 0.01 : 0.005;
        return static_cast<float>(std::min(0.8, std::pow(distance, 1.5) * weight + 0.6));
    }

    // Widths of few pixels stand for themselves.
    WidthBand BandOfMode(int mode) const { return mode > mSmallWidth ? BandAround(mode) : WidthBand{mode, mode}; }

    void MeasureModes() {
        mSpaces = MeasureBand(mSpaceRuns, BandOfMode(mSpaceMode));
        // Needs the share of the spaces, so they are measured first. Very thin bars between
        // regular wider spaces get the tolerant band at once, 1 to 3 for a mode of 2, and the pass
        // for wide bands is left out.
        const bool isThinPrint = mBarMode <= 2 && mSpaceMode > 2 && !IsBetweenTwoAndThree() && mSpaces.share >= 0.8f;
        mHasWideBarBand = !isThinPrint;
        mBars = MeasureBand(mBarRuns, isThinPrint ? BandAround(mBarMode) : BandOfMode(mBarMode));
    }

    // Spaces of two and a half pixels show as two and three.
    bool IsBetweenTwoAndThree() const {
        if (mSpaceMode != 2 && mSpaceMode != 3) return false;
        const int two = CountOf(mSpaceRuns, 2), three = CountOf(mSpaceRuns, 3);
        // The counts differ by about a tenth at most: 95 and 100 pass, 85 and 100 don't.
        return two > 0.9 * three && two < 1.1 * three;
    }

    static int CountOf(const RunWidthHistogram& histogram, int width) {
        const int bin = width - histogram.base;
        return bin >= 0 && bin < kBins ? histogram.counts[bin] : 0;
    }

    // Some codes carry their data in the bars alone.
    bool HasTwoBarWidths() const {
        if (mSpaces.share <= 0.9f) return false;
        // GetMode excludes by bin, not by width, so the base is taken off.
        const int second = mBarRuns.GetMode(mBarMode - mBarRuns.base);
        // With 100 bars of width 2 and 90 of width 4, 1.3 * 90 = 117 exceeds 100, so two widths
        // are in regular use.
        return second >= 0 && 1.3 * CountOf(mBarRuns, second) > CountOf(mBarRuns, mBarMode);
    }

    // Elements of two, three and four modules.
    bool HasMultiples() const {
        constexpr float kEnough = 0.2f;
        constexpr int kManyRunsOfColour = 450;
        // The colour with the wider mode is examined, and its mode is taken as one module.
        const bool takesBars = mBarMode >= mSpaceMode;
        const RunWidthHistogram& histogram = takesBars ? mBarRuns : mSpaceRuns;
        const int module = takesBars ? mBarMode : mSpaceMode;
        float share = 0;
        const auto addMultiples = [&](int first) {
            int previousHigh = 0;
            for (int modules = first; modules <= 4; ++modules) {
                const int width = modules * module;
                // Starting after the previous band keeps a width from falling into two. For a
                // module of 2 the bands are 3 to 5, 6 to 7 and 8 to 9.
                const WidthBand band{std::max(static_cast<int>(width - 0.25 * module), previousHigh + 1),
                                     static_cast<int>(std::ceil(width + 0.25 * module))};
                share += MeasureBand(histogram, band).share;
                previousHigh = band.high;
            }
        };
        // Three and four modules alone suffice for any number of runs. With a mode of 3, eight
        // runs of 9 and four of 12 among fifty make 0.24. If widths of two modules are needed as
        // well, the colour may have 450 runs at most.
        addMultiples(3);
        if (share > kEnough) return true;
        addMultiples(2);
        return share > kEnough && histogram.total <= kManyRunsOfColour;
    }

    // Without multiples, widths beside the mode are the same element.
    void MeasureNeighbours() {
        // Indexed by the mode, so a mode of 4 takes widths 2 to 6. Larger modes keep the share
        // they had.
        static constexpr WidthBand kBands[] = {{0, 0}, {1, 3}, {1, 3}, {2, 4}, {2, 6}};
        constexpr int kLargestMode = static_cast<int>(std::size(kBands)) - 1;
        if (mBarMode <= kLargestMode) mBars = MeasureBand(mBarRuns, kBands[mBarMode]);
        if (mSpaceMode <= kLargestMode) mSpaces = MeasureBand(mSpaceRuns, kBands[mSpaceMode]);
    }

    bool Refuses(Pass pass) {
        // The shares are added, so a very uniform colour can make up for a more varied one.
        if (mBars.share + mSpaces.share >= 2 * mThreshold) {
            // Once the record excludes matrix codes, uniform widths after the first pass are only
            // borderline. The comparison of bars and spaces below still applies.
            if (pass == kModes || !mRecord || mRecord->twoDState != LCS_EXCLUDES_MATRIX_CODES) return true;
            mVerdict = BSV_BORDERLINE;
        }
        // Spaces far wider than the bars: strokes, not bars. Some letters of Code 128 have two modules more, give or
        // take what the pixels leave open.
        constexpr float kPixelTolerance = 0.5f;
        // Bars of 3 with spaces of 10 are refused, as 7 exceeds 2 * 3 + 0.5. A narrow estimate of
        // -1 drops out of the maximum.
        return pass != kWideBands && mBars.share >= 0.5f &&
               mSpaces.mean - mBars.mean > 2 * std::max(mNarrowEstimate, mBars.mean) + kPixelTolerance;
    }

    const RunWidthHistogram& mBarRuns;
    const RunWidthHistogram& mSpaceRuns;
    int mRunCount;
    float mNarrowEstimate;
    const OneDScanRecord* mRecord;
    float mThreshold;
    // Modes up to mSmallWidth are measured without tolerance: a mode of 3 takes 2 to 4 with a
    // record, but 3 alone without one.
    int mSmallWidth, mBarMode, mSpaceMode;
    bool mHasWideBarBand = true;
    BandShare mBars, mSpaces;
    bool mIsEven = false;
    BarSequenceVerdict mVerdict = BSV_ACCEPTED;
};

}  // namespace

// `exclude` is a bin, while the result is a width with the base added. Ties go to the narrower
// width; -1 means that no bin is left.
int RunWidthHistogram::GetMode(int exclude) const {
    int best = -1;
    for (int i = 0; i < distinctCount; ++i) {
        const int bin = distinct[i];
        if (bin == exclude) continue;
        if (best < 0 || counts[bin] > counts[best] || (counts[bin] == counts[best] && bin < best)) best = bin;
    }
    return best < 0 ? -1 : base + best;
}

void AccumulateRunWidths(const OV_BinaryImageProbeLine& line, int first, int last, RunWidthHistogram& bars,
                         RunWidthHistogram& spaces) {
    const std::vector<SegmentInfo>& runs = line.GetSegmentInfoVector();
    // With a base of zero, bin and width are the same. Counts and totals aren't cleared, so calls
    // for several lines add up.
    bars.base = spaces.base = 0;
    first = std::max(first, 0);
    last = std::min(last, static_cast<int>(runs.size()) - 1);
    if (first > last) return;
    // Bars and spaces take turns, so the colour of the first run gets the odd one: five runs from
    // a bar on are three bars and two spaces.
    const int count = last - first + 1;
    const bool beginsWithBar = runs[first].colour == kInk;
    (beginsWithBar ? bars : spaces).total += (count + 1) / 2;
    (beginsWithBar ? spaces : bars).total += count / 2;
    for (int i = first; i <= last; ++i) {
        if (runs[i].colour == kInk) {
            AddWidth(bars, runs[i].length);
        } else {
            AddSpace(line, runs[i], spaces);
        }
    }
}

// Averages the widths of both colours within a band of percentiles in the lower part of the
// distribution. The band is widened until it holds more than ten runs; failing that, the last one
// is used.
float EstimateNarrowWidth(const std::vector<OV_BinaryImageProbeLine>& lines) {
    constexpr int kFewestRuns = 30, kEnoughRuns = 10;
    constexpr std::pair<int, int> kPercentiles[] = {{15, 35}, {10, 40}, {5, 45}};
    int runCount = 0;
    std::vector<int> runsOfWidth;
    for (const OV_BinaryImageProbeLine& line : lines) {
        for (const SegmentInfo& run : line.GetSegmentInfoVector()) {
            if (run.length < 0) continue;
            if (runsOfWidth.size() <= static_cast<size_t>(run.length)) runsOfWidth.resize(run.length + 1);
            ++runsOfWidth[run.length];
            ++runCount;
        }
    }
    if (runCount < kFewestRuns) return -1;

    // The bands grow, so a later one holds everything that an earlier one took.
    int taken = 0;
    int64_t widths = 0;
    for (const auto& [low, high] : kPercentiles) {
        taken = 0;
        widths = 0;
        int64_t runsSoFar = 0;
        int percentBefore = 0;
        for (size_t width = 0; width < runsOfWidth.size(); ++width) {
            runsSoFar += runsOfWidth[width];
            const int percent = static_cast<int>(100 * runsSoFar / runCount);
            // A width is taken whole if its runs overlap the band. If 20 of 35 runs have width 2,
            // they span 0 to 57 percent and count; width 4 begins at 57, above 35, and doesn't.
            if (percent >= low && percentBefore <= high) {
                taken += runsOfWidth[width];
                widths += int64_t{runsOfWidth[width]} * static_cast<int64_t>(width);
            }
            percentBefore = percent;
        }
        if (taken > kEnoughRuns) break;
    }
    return taken > 0 ? static_cast<float>(widths) / taken : -1;
}

BarSequenceVerdict AnalyzeBarSequence(RunWidthHistogram& bars, RunWidthHistogram& spaces, int runCount,
                                      float narrowEstimate, OneDScanRecord* record, float threshold, bool skipFirstTest,
                                      bool enable) {
    constexpr int kFewRuns = 20, kFewRunsOfMatrixCode = 40;
    const bool mayBeMatrixCode = record && record->twoDState != LCS_EXCLUDES_MATRIX_CODES;
    // Too few runs prove nothing, so they are accepted before the histograms are looked at. A
    // possible matrix code needs twice as many.
    if (runCount < (mayBeMatrixCode ? kFewRunsOfMatrixCode : kFewRuns)) {
        if (record) record->moduleSize = narrowEstimate > 0 ? narrowEstimate : 1.0f;
        return BSV_ACCEPTED;
    }
    UniformityTest test(bars, spaces, runCount, narrowEstimate, record, threshold);
    if (!test.HasWidths()) return BSV_REFUSED;

    const BarSequenceVerdict verdict = test.Run(skipFirstTest, enable);
    SortByFrequency(bars);
    SortByFrequency(spaces);
    if (record) {
        // The flag is only ever cleared here; an accepted sequence keeps what the caller had set.
        if (verdict == BSV_REFUSED) record->isOned = false;
        record->isEven = test.IsEven();
        record->moduleSize = narrowEstimate > 0 ? narrowEstimate : test.MeanMode();
    }
    return verdict;
}

}  // namespace orvane::lvx
