/*
 * Condenses the pixel statistics of each module into a row of features, then judges for each
 * feature how well it tells dark modules from light ones. Border values supply the references:
 * solid borders show what dark looks like, and the light modules of the alternating borders show
 * the opposite. A histogram over the whole grid then shows whether the values gather around two
 * separate modes. EvaluateCellFeatures joins the two for one feature at a time, and the references
 * have to come first because the judging falls back on them.
 */
#include "dpm/cell_features.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "dpm/mark_statistics.h"
#include "dpm/standardizer_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using Values = std::vector<float>;

// Compares magnitudes only, so -100 and 110 are alike at a ratio of 1.2, while 100 and 125 are
// not. A zero is like nothing, not even another zero.
bool IsAlike(float a, float b, float mostRatio) {
    const auto [smaller, larger] = std::minmax({std::abs(a), std::abs(b)});
    return smaller > 0 && larger < mostRatio * smaller;
}

float ScoreAlikeNeighbours(const std::array<float, 9>& blocks) {
    constexpr float kMostDifference = 10;
    float score = 0;
    for (int i = 0; i < 9; ++i) {
        // Odd indices are the blocks beside the middle and count fully; the corners count half.
        // Blocks darker than the middle count as alike too. If all eight pass, the score is 30 * 6
        // = 180.
        if (i != 4 && blocks[i] - blocks[4] < kMostDifference) score += i % 2 == 0 ? 0.5f : 1;
    }
    return 30 * score;
}

float MeasureInkRoundness(const ModuleCellSample& cell) {
    // With so few pixels the ratio would say little about the shape.
    if (cell.darkPixelCount <= 5) return 0;
    // The circumference of a circle with the same area. For 100 pixels it is about 35.4, so 36
    // edge pixels give about 102; ragged or hollow ink gives more.
    const double circumference = 2 * std::sqrt(std::numbers::pi * cell.darkPixelCount);
    return static_cast<float>(100 * cell.darkEdgePixelCount / circumference);
}

float MeasureInkOffset(const ModuleCellSample& cell) {
    // -1 marks a cell without ink, since a real distance can't be negative. CollectValues relies
    // on that to leave such cells out.
    if (!cell.darkCentroid) return -1;
    const OVQuadPoints& p = cell.corners;
    const double x = 0.25 * (p[0].x + p[1].x + p[2].x + p[3].x), y = 0.25 * (p[0].y + p[1].y + p[2].y + p[3].y);
    // In hundredths of a pixel: a centroid 3 to the right and 4 down gives 500.
    return static_cast<float>(100 * std::hypot(cell.darkCentroid->x - x, cell.darkCentroid->y - y));
}

float CalcVariation(const Values& values) {
    float sum = 0;
    for (size_t i = 1; i < values.size(); ++i) sum += std::abs(values[i] - values[i - 1]);
    return sum;
}

}  // namespace

CellFeatures ComputeCellFeatures(const ModuleCellSample& cell) {
    std::array<float, 4> quadrants;
    // An empty quadrant gets -1 in place of a mean of nothing.
    std::ranges::transform(cell.quadrants, quadrants.begin(),
                           [](const GreySum& levels) { return levels.count == 0 ? -1 : levels.Mean(); });
    std::vector<float> outerBlocks;
    for (int i = 0; i < 9; ++i) {
        if (i != 4) outerBlocks.push_back(cell.blockMeans[i]);
    }
    // The values are matched by position, so moving one shifts those after it to other features.
    return {cell.all.Mean(),
            cell.brightTailMean - cell.darkTailMean,
            cell.inner.Mean() - cell.ring.Mean(),
            cell.top.Mean() - cell.bottom.Mean(),
            cell.left.Mean() - cell.right.Mean(),
            cell.darkDotContrast,
            ScoreAlikeNeighbours(cell.blockMeans),
            2 * CalcMeanAndStdDev(outerBlocks).deviation,
            quadrants[0] - quadrants[2],
            quadrants[1] - quadrants[3],
            cell.lightDotContrast,
            cell.darkTailMean,
            static_cast<float>(cell.darkPixelCount),
            MeasureInkRoundness(cell),
            MeasureInkOffset(cell)};
}

FeatureGrid::FeatureGrid(const ModuleCells& cells) {
    for (const std::vector<ModuleCellSample>& row : cells) {
        std::vector<Module>& modules = mRows.emplace_back();
        for (const ModuleCellSample& cell : row) modules.push_back({ComputeCellFeatures(cell), cell.all.count});
    }
}

// Copies the modules, so the part doesn't depend on the larger grid afterwards. The ranges aren't
// checked: the caller must keep them within the source grid.
FeatureGrid::FeatureGrid(const FeatureGrid& grid, int firstRow, int rows, int firstColumn, int columns) {
    for (int row = firstRow; row < firstRow + rows; ++row) {
        const auto first = grid.mRows[row].begin() + firstColumn;
        mRows.emplace_back(first, first + columns);
    }
}

float FeatureGrid::GetInkShare(int row, int column) const {
    const int pixels = GetPixelCount(row, column);
    // A module without pixels counts as full of ink. The division by zero is avoided that way, and
    // the share can't exceed 1.
    return pixels == 0 ? 1 : std::min(Get(row, column, CellFeature::kInkPixels) / pixels, 1.0f);
}

// Borders go clockwise from the top: 0 top, 1 right, 2 bottom, 3 left. Horizontal ones always hold
// their corners; `withCorners` affects only the vertical ones, so that corners needn't count twice
// when borders are pooled. Without corners, a grid of two rows or fewer gives an empty vertical
// border.
std::vector<float> FeatureGrid::GetBorder(int border, CellFeature feature, bool withCorners) const {
    const int lastRow = GetRows() - 1, lastColumn = GetColumns() - 1;
    std::vector<float> values;
    if (border % 2 == 0) {
        for (int column = 0; column <= lastColumn; ++column) {
            values.push_back(Get(border == 0 ? 0 : lastRow, column, feature));
        }
    } else {
        for (int row = withCorners ? 0 : 1; row <= (withCorners ? lastRow : lastRow - 1); ++row) {
            values.push_back(Get(row, border == 1 ? lastColumn : 0, feature));
        }
    }
    return values;
}

BorderRoles DetectDataMatrixBorderRoles(const FeatureGrid& grid) {
    constexpr float kClearDifference = 10;
    // Of two opposite borders the one that varies less is solid.
    const auto isFirstSolid = [&](int first, int second) {
        const Values a = grid.GetBorder(first, CellFeature::kMeanGrey, true),
                     b = grid.GetBorder(second, CellFeature::kMeanGrey, true);
        // Greys of 50, 52, 51, 50 vary by 4, but 50, 200, 50, 200 vary by 450. If the two sums lie
        // within 10 of each other, the smaller deviation decides, and a full tie goes to the
        // second border.
        const float variationA = CalcVariation(a), variationB = CalcVariation(b);
        if (std::abs(variationA - variationB) > kClearDifference) return variationB > variationA;
        return CalcMeanAndStdDev(b).deviation > CalcMeanAndStdDev(a).deviation;
    };
    const int row = isFirstSolid(0, 2) ? 0 : 2, column = isFirstSolid(1, 3) ? 1 : 3;
    // The timing borders are the opposite ones: 2 - row swaps 0 and 2, and 4 - column swaps 1 and
    // 3.
    return {{row, column}, {2 - row, 4 - column}};
}

namespace {

// What a feature gives on the solid borders, and on the light modules of the others.
struct BorderReferences {
    float dark = 0, light = 0;
    bool areSolidAlike = false;
    ValueRange darkRange, lightRange;
};

ValueRange RangeOf(const Values& values) {
    if (values.empty()) return {};
    const auto [low, high] = std::minmax_element(values.begin(), values.end());
    return {*low, *high};
}

ValueRange Widened(const ValueRange& range) {
    // Both ends move outward by a tenth of their size, whatever the sign: -10 to 50 becomes -11 to
    // 55, and 20 to 50 becomes 18 to 55.
    return {range.low * (range.low >= 0 ? 0.9f : 1.1f), range.high * (range.high >= 0 ? 1.1f : 0.9f)};
}

// Finds the references of one feature. The steps build on each other through mFound: the dark
// value first, then the light one, then the light range, which needs both. The grid and the roles
// are held by reference and must outlive the search.
class ReferenceSearch {
public:
    ReferenceSearch(const FeatureGrid& grid, const BorderRoles& roles, CellFeature feature)
        : mGrid(grid), mRoles(roles), mFeature(feature) {}

    BorderReferences Find() {
        // Without two borders of each kind all references stay at zero and the ranges at their
        // defaults.
        if (mRoles.solid.size() < 2 || mRoles.timing.size() < 2) return mFound;
        Values timing = BorderOf(mRoles.timing[0]);
        const Values second = BorderOf(mRoles.timing[1]);
        timing.insert(timing.end(), second.begin(), second.end());
        ExtremeMeans extremes;
        CalcExtremePartMeans(timing, 0.3f, extremes);
        FindDark(extremes);
        // True when the low end is at least as near to dark as the high end, so light becomes the
        // end farther from dark. Dark 65 with ends of 60 and 190 gives light 190.
        const bool isHighNearer = std::abs(extremes.low - mFound.dark) <= std::abs(extremes.high - mFound.dark);
        mFound.light = isHighNearer ? extremes.high : extremes.low;
        FindLightRange();
        return mFound;
    }

private:
    Values BorderOf(int border) const { return mGrid.GetBorder(border, mFeature, false); }

    void FindDark(const ExtremeMeans& timing) {
        Values first = BorderOf(mRoles.solid[0]);
        const Values second = BorderOf(mRoles.solid[1]);
        const MeanAndDeviation a = CalcMeanAndStdDev(first), b = CalcMeanAndStdDev(second);
        // Both means and spreads must agree. A deviation of exactly zero rules it out, while small
        // deviations less than 5 apart pass even if their ratio is large.
        mFound.areSolidAlike = IsAlike(a.mean, b.mean, 1.2f) && a.deviation > 0 && b.deviation > 0 &&
                               (IsAlike(a.deviation, b.deviation, 1.2f) || std::abs(a.deviation - b.deviation) < 5);
        if (mFound.areSolidAlike) {
            mFound.dark = (a.mean + b.mean) / 2;
            first.insert(first.end(), second.begin(), second.end());
            mFound.darkRange = RangeOf(first);
            return;
        }
        // The border that agrees with the dark modules of the others.
        const float middle = (a.mean + b.mean) / 2;
        // Solid means of 60 and 140 have their middle at 100. With timing ends of 55 and 200 the
        // nearer end is 55, so the border at 60 is taken as the dark one and the other is ignored.
        const float dark = std::abs(timing.low - middle) < std::abs(timing.high - middle) ? timing.low : timing.high;
        const bool isFirst = std::abs(a.mean - dark) < std::abs(b.mean - dark);
        mFound.dark = isFirst ? a.mean : b.mean;
        mFound.darkRange = RangeOf(isFirst ? first : second);
    }

    void FindLightRange() {
        const ValueRange darkRange = Widened(mFound.darkRange);
        Values light[2];
        bool isValid[2] = {true, true};
        for (int i = 0; i < 2; ++i) {
            const Values values = BorderOf(mRoles.timing[i]);
            Values phases[2];
            // Each border finds its own light phase, because horizontal borders start at a corner
            // and vertical ones a module after it.
            for (size_t j = 0; j < values.size(); ++j) phases[j % 2].push_back(values[j]);
            const float even = CalcLeadingPartMean(phases[0]), odd = CalcLeadingPartMean(phases[1]);
            // With all values this low neither phase stands out. The border then adds nothing to
            // the light range.
            if (mFeature == CellFeature::kAlikeNeighbours &&
                std::max({mFound.darkRange.low, mFound.darkRange.high, even, odd}) < 10) {
                continue;
            }
            // Light is the phase on the far side from dark: the higher one if dark is the lower
            // reference, else the lower one.
            const bool isOddLight = mFound.dark <= mFound.light ? even <= odd : odd < even;
            light[i] = phases[isOddLight];
            const float mean = isOddLight ? odd : even;
            // A light phase that falls within the widened dark range is doubtful, unless the solid
            // borders confirmed each other.
            isValid[i] = mFound.areSolidAlike || !(mean > darkRange.low && mean < darkRange.high);
        }
        Values all;
        for (int i = 0; i < 2; ++i) {
            // If both borders are doubtful, both are used after all, so that the range isn't left
            // empty.
            if (isValid[i] || (!isValid[0] && !isValid[1])) all.insert(all.end(), light[i].begin(), light[i].end());
        }
        mFound.lightRange = RangeOf(all);
        if (mFeature == CellFeature::kAlikeNeighbours && !all.empty() && mFound.lightRange.low == 0) {
            SkipFewZeros(std::move(all));
        }
    }

    void SkipFewZeros(Values values) {
        std::sort(values.begin(), values.end());
        // Looks at the lowest 15 percent, and the last positive value there wins. Of 20 values the
        // first three count: 0, 0, 4 raise the low end to 4, but three zeros leave it at 0.
        for (size_t i = 0; i < 0.15 * values.size(); ++i) {
            if (values[i] > 0) mFound.lightRange.low = values[i];
        }
    }

    const FeatureGrid& mGrid;
    const BorderRoles& mRoles;
    const CellFeature mFeature;
    BorderReferences mFound;
};

// Distribution of a feature's values.
struct ValueModes {
    std::vector<double> counts;
    int binWidth = 0;
    int origin = 0;
    std::vector<int> peaks;

    int Size() const { return static_cast<int>(counts.size()); }
    // The middle of a bin in feature units: bin 3 with width 10 and origin 20 gives 55.
    float CentreOf(int bin) const { return bin * binWidth + origin + 0.5f * binWidth; }
    int CountAround(int bin, int reach) const {
        int sum = 0;
        // The window is cut off at the ends of the histogram, so peaks near them need no special
        // care.
        for (int i = std::max(0, bin - reach); i <= std::min(Size() - 1, bin + reach); ++i) sum += int(counts[i]);
        return sum;
    }
};

ValueModes FindValueModes(Values values, float prominenceShare) {
    constexpr float kSinglePeakShare = 0.43f, kFinerShare = 0.03f;
    ValueModes modes;
    if (values.size() < 3) return modes;
    const float count = static_cast<float>(values.size());
    const auto [low, high] = std::minmax_element(values.begin(), values.end());
    // About ten values a bin, within 2 to 20 bins. For 200 values from 10 to 210 the width is 10
    // and the origin 10, and the resize below gives 21 bins, the last of which holds the 210.
    const int bins = std::clamp(static_cast<int>(values.size()) / 10, 2, 20);
    modes.binWidth = MathUtils::round((*high - *low) / bins);
    modes.origin = MathUtils::truncate(*low);
    // Values that lie too close together round to a width of 0. Returning without peaks also
    // avoids the division below.
    if (modes.binWidth == 0) return modes;
    modes.counts.resize((MathUtils::truncate(*high + 1.0) - modes.origin) / modes.binWidth + 1);
    for (float value : values) {
        const int bin = MathUtils::truncate((value - modes.origin) / modes.binWidth);
        ++modes.counts[std::clamp(bin, 0, modes.Size() - 1)];
    }

    // A zero at each end lets the first and last bins rise above a neighbour and count as peaks.
    // The indices are moved back by one after the search.
    std::vector<double> framed = {0};
    framed.insert(framed.end(), modes.counts.begin(), modes.counts.end());
    framed.push_back(0);
    const auto find = [&](float share) {
        // The prominence grows with the number of values but never drops below 2: for 400 values a
        // share of 0.05555 asks for about 22.
        modes.peaks = FindProfilePeaksAndValleys(framed, std::max(2.0f, count * share), 1).peaks;
        for (int& peak : modes.peaks) --peak;
    };
    find(prominenceShare);
    // A single peak with more than 43 percent of the values around it may hide a smaller one, so
    // the search is repeated with a finer share.
    if (modes.peaks.size() == 1 &&
        modes.CountAround(modes.peaks[0], MathUtils::round(0.1f * modes.Size())) > kSinglePeakShare * count) {
        find(kFinerShare);
    }
    return modes;
}

void CentrePeaks(ValueModes& modes, int tolerance) {
    for (int& peak : modes.peaks) {
        const int height = static_cast<int>(modes.counts[peak]);
        // Compared with the height of the original peak, not of the previous bin, so a slow slope
        // can't carry the plateau away. Counts of 3, 20, 19, 20, 4 with tolerance 1 move a peak
        // from bin 1 to bin 2.
        const auto isAsHigh = [&](int bin) { return std::abs(modes.counts[bin] - height) <= tolerance; };
        int first = peak, last = peak;
        while (first > 0 && isAsHigh(first - 1)) --first;
        while (last + 1 < modes.Size() && isAsHigh(last + 1)) ++last;
        peak = (first + last) / 2;
    }
}

void KeepTwoHighest(ValueModes& modes) {
    if (modes.peaks.size() <= 2) return;
    std::stable_sort(modes.peaks.begin(), modes.peaks.end(),
                     [&](int a, int b) { return int(modes.counts[a]) > int(modes.counts[b]); });
    modes.peaks.resize(2);
    // Back in order of value, since JudgeFeature takes the first peak as the lower mode.
    std::sort(modes.peaks.begin(), modes.peaks.end());
}

Values CollectValues(const FeatureGrid& grid, CellFeature feature) {
    Values values;
    for (int row = 0; row < grid.GetRows(); ++row) {
        for (int column = 0; column < grid.GetColumns(); ++column) {
            const float value = grid.Get(row, column, feature);
            // Only kInkOffset uses a negative value as a marker; differences can be negative in
            // earnest and must stay.
            if (feature != CellFeature::kInkOffset || value >= 0) values.push_back(value);
        }
    }
    return values;
}

constexpr float kProminenceShare = 0.05555f;

// Which of the two modes is the dark one where no border tells it: a dark dot on lighter ground is darker than its
// cell, than the rim and than the blocks around it.
bool IsLowerOnDots(CellFeature feature) {
    return feature == CellFeature::kMeanGrey || feature == CellFeature::kInnerDifference ||
           feature == CellFeature::kAlikeNeighbours || feature == CellFeature::kDarkTail;
}

// Two clear modes make a feature usable.
void JudgeFeature(const FeatureGrid& grid, const BorderReferences& references, bool isQR, bool noMarks,
                  FeatureVerdict& verdict) {
    constexpr float kLeastSeparation = 0.2f, kLeastMass = 0.55f, kOneModeScore = 0.8f;
    const Values values = CollectValues(grid, verdict.feature);
    const float count = static_cast<float>(values.size());
    const float finerShare = values.size() < 250 ? 0.05f : 0.04f;
    ValueModes modes =
        FindValueModes(values, verdict.feature == CellFeature::kLightDot ? finerShare : kProminenceShare);
    CentrePeaks(modes, MathUtils::truncate(0.015 * count));
    KeepTwoHighest(modes);
    // One mode can't separate the colours by itself. Just two cases are accepted, with the border
    // references as thresholds and a fixed score.
    if (modes.peaks.size() == 1) {
        verdict.usable = (verdict.feature == CellFeature::kBlockSpread && references.areSolidAlike) ||
                         (verdict.feature == CellFeature::kMeanGrey && noMarks);
        if (!verdict.usable) return;
        verdict.darkThreshold = references.dark;
        verdict.lightThreshold = references.light;
        verdict.score = kOneModeScore;
        return;
    }
    if (modes.peaks.size() != 2) return;
    const int first = modes.peaks[0], second = modes.peaks[1], reach = MathUtils::round(modes.Size() / 10.0f);
    // Peaks in bins 4 and 14 of 21 are 0.48 apart. If 160 of 200 values lie within two bins of
    // them, the mass is 0.8 and the score about 1.28.
    const float separation = static_cast<float>(second - first) / modes.Size();
    const float mass = (modes.CountAround(first, reach) + modes.CountAround(second, reach)) / count;
    // Also turns down two peaks that CentrePeaks moved into the same bin of a shared plateau.
    if (separation < kLeastSeparation || second - first < 3 || mass < kLeastMass) return;
    const bool isDarkLower = isQR ? IsLowerOnDots(verdict.feature) : references.dark <= references.light;
    verdict.usable = true;
    verdict.score = mass + separation;
    verdict.darkThreshold = modes.CentreOf(isDarkLower ? first : second);
    verdict.lightThreshold = modes.CentreOf(isDarkLower ? second : first);
}

// Sets only the dark threshold; `usable`, the score and the light threshold keep their defaults.
// Without a peak, or with more than two, the dark threshold does so too.
void JudgeCountFeature(const FeatureGrid& grid, const BorderReferences& references, FeatureVerdict& verdict) {
    const ValueModes modes = FindValueModes(CollectValues(grid, verdict.feature), kProminenceShare);
    if (modes.peaks.empty() || modes.peaks.size() > 2) return;
    const float first = modes.CentreOf(modes.peaks.front()), second = modes.CentreOf(modes.peaks.back());
    verdict.darkThreshold = first;
    if (modes.peaks.size() == 1) {
        const bool isLight = std::abs(references.light - first) < std::abs(references.dark - first);
        // A lone mode of ink counts nearer to the light reference describes the light modules, so
        // the border's dark value is used in its place.
        if (verdict.feature == CellFeature::kInkPixels && isLight) verdict.darkThreshold = references.dark;
        return;
    }
    if (verdict.feature == CellFeature::kInkPixels) {
        const int reach = modes.Size() / 10;
        // The second mode wins if at least as many values surround it, or if the first lies below
        // 10 pixels of ink.
        const bool isSecond =
            modes.CountAround(modes.peaks[0], reach) <= modes.CountAround(modes.peaks[1], reach) || first < 10;
        if (isSecond) verdict.darkThreshold = second;
    } else if (verdict.feature == CellFeature::kInkRoundness) {
        // The lower mode is kept only if it is strictly higher in count and its centre reaches 50.
        // Features other than these two keep the lower mode in either case.
        const bool isFirst = modes.counts[modes.peaks[0]] > modes.counts[modes.peaks[1]] && first >= 50;
        if (!isFirst) verdict.darkThreshold = second;
    }
}

}  // namespace

std::vector<FeatureVerdict> EvaluateCellFeatures(const FeatureGrid& grid, const BorderRoles& roles, bool isQR,
                                                 bool noMarks) {
    std::vector<FeatureVerdict> verdicts(kCellFeatureCount);
    for (int i = 0; i < kCellFeatureCount; ++i) {
        FeatureVerdict& verdict = verdicts[i];
        verdict.feature = static_cast<CellFeature>(i);
        // A fresh search for each feature, as the found values add up in the object.
        const BorderReferences references = ReferenceSearch(grid, roles, verdict.feature).Find();
        verdict.darkRange = references.darkRange;
        verdict.lightRange = references.lightRange;
        if (IsCountFeature(verdict.feature)) {
            JudgeCountFeature(grid, references, verdict);
        } else {
            JudgeFeature(grid, references, isQR, noMarks, verdict);
        }
    }
    return verdicts;
}

}  // namespace orvane::lvx
