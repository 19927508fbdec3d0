/*
 * Estimates the module size of a two-dimensional code along both axes and moves the sides of its
 * rectangle to the outermost dark modules. EstimateModuleGrid2D sums one strip per axis into a
 * root region, splits it, agrees on a size and scores the extrema by how well the regions confirm
 * each other. The spacing of well-scored peaks gives the final size, which SideSnapper then uses.
 * Agreeing on a size searches the extrema anew and clears their scores, so it has to come before
 * the cross check. A separate estimate counts run lengths in a binary image.
 */
#include "deblur/grid/region_of_interest_2d.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <numeric>

#include "deblur/grid/line_shade.h"
#include "pipeline/decode_hints.h"
#include "pipeline/format_groups.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

struct ExtremumMatch {
    int first, second;  // indexes into the two lists
    int distance;
};

// The nearest extremum of the other region for each one, as far as it lies within half a module.
std::vector<ExtremumMatch> MatchExtrema(const ProfilePositions& a, const ProfilePositions& b, float moduleSize) {
    std::vector<ExtremumMatch> matches;
    if (b.empty()) return matches;
    // Moves only forwards, which needs both lists in ascending order; several entries of `a` can
    // share one of `b`. For 20 among 8, 17 and 31 the distances 12, 3 and 11 lead to index 1.
    size_t nearest = 0;
    for (size_t i = 0; i < a.size(); ++i) {
        const auto distanceTo = [&](size_t j) { return std::abs(a[i].position - b[j].position); };
        while (nearest + 1 < b.size() && distanceTo(nearest + 1) < distanceTo(nearest)) ++nearest;
        if (float(distanceTo(nearest)) <= 0.5f * moduleSize) {
            matches.push_back({int(i), int(nearest), distanceTo(nearest)});
        }
    }
    return matches;
}

// Neighbours that match neighbours confirm each other; a single match counts only when it is close.
void ScoreMatches(ProfilePositions& a, ProfilePositions& b, float moduleSize) {
    const std::vector<ExtremumMatch> matches = MatchExtrema(a, b, moduleSize);
    const float closeDistance = 0.3f * moduleSize;
    // Kept apart from the extrema, so that the test for 0 below sees only this pair of regions and
    // not the scores of earlier pairs.
    std::vector<int> scoresA(a.size()), scoresB(b.size());
    const auto score = [&](const ExtremumMatch& match) {
        const double contrast =
            std::abs(double(a[size_t(match.first)].contrast)) + std::abs(double(b[size_t(match.second)].contrast));
        // Contrasts of 200 and 100, modules of 10 pixels and a distance of 2 give 300 * 10 / 3 =
        // 1000. The added 1 keeps an exact match from dividing by zero.
        const int value = MathUtils::truncate(contrast * moduleSize / (match.distance + 1));
        scoresA[size_t(match.first)] = scoresB[size_t(match.second)] = value;
    };

    // A run is a stretch of matches whose indexes keep the same offset, so no extremum is skipped
    // on one side only. Its inner matches score at any distance, its two ends only when close, as
    // they have a confirming neighbour on just one side.
    for (size_t first = 0; first < matches.size();) {
        size_t end = first + 1;
        const int offset = matches[first].first - matches[first].second;
        while (end < matches.size() && matches[end].first - matches[end].second == offset) ++end;
        for (size_t k = first; end - first >= 2 && k < end; ++k) {
            const bool isAtEnd = k == first || k + 1 == end;
            if (!isAtEnd || float(matches[k].distance) < closeDistance) score(matches[k]);
        }
        first = end;
    }
    for (const ExtremumMatch& match : matches) {
        if (scoresA[size_t(match.first)] == 0 && float(match.distance) <= closeDistance) score(match);
    }
    const auto add = [](ProfilePositions& extrema, const std::vector<int>& scores) {
        for (size_t i = 0; i < extrema.size(); ++i) {
            // Scores pile up over many pairs of regions, so the sum is formed in 64 bits and held
            // at the greatest int.
            extrema[i].score =
                int(std::min(int64_t{extrema[i].score} + scores[i], int64_t{std::numeric_limits<int>::max()}));
        }
    };
    add(a, scoresA);
    add(b, scoresB);
}

void CrossCheckExtrema(RegionOfInterest1D& a, RegionOfInterest1D& b, float moduleSize) {
    ScoreMatches(a.GetExtrema().peaks, b.GetExtrema().peaks, moduleSize);
    ScoreMatches(a.GetExtrema().valleys, b.GetExtrema().valleys, moduleSize);
}

// Has to wait until the pairs were compared: a score of 0 then means that no comparison confirmed
// the extremum, and its own contrast takes that place.
void ScoreUnmatchedByContrast(ProfilePositions& extrema) {
    for (ProfilePosition& extremum : extrema) {
        if (extremum.score == 0) extremum.score = std::abs(extremum.contrast);
    }
}

// Of the sorted sizes the most that agree, from the smallest on: runs of modules only ever make a size too large.
float ConsensusOf(const std::vector<float>& sorted) {
    // Needs ascending order, as the largest are dropped from the end. For 5, 5, 5 and 10 the mean
    // is 6.25 and the deviation 2.17, more than a tenth of it, so 10 goes; the rest has no
    // deviation and gives 5. Two sizes are averaged however far apart they are.
    if (sorted.size() < 2) return sorted.empty() ? 0 : sorted[0];
    for (size_t count = sorted.size();; --count) {
        const MeanAndDeviation all = MeasureSpread(std::span(sorted).first(count));
        if (count == 2) return all.mean;
        const MeanAndDeviation fewer = MeasureSpread(std::span(sorted).first(count - 1));
        // Settled means that dropping one more changes little: the deviation doesn't shrink, or it
        // or the mean moves by 5 percent at most.
        const bool isSettled = fewer.deviation >= all.deviation ||
                               std::abs(fewer.deviation - all.deviation) <= 0.05f * all.deviation ||
                               std::abs(fewer.mean - all.mean) <= 0.05f * all.mean;
        if (all.deviation <= 0.1f * all.mean && isSettled) return all.mean;
    }
}

// Divides the scores before they are compared with the threshold: 300 counts as 150 in a root or
// half, and as 200 in a quarter.
float ScoreWeight(int depth) { return depth <= 1 ? 2.0f : 1.5f; }

// Deeper regions see fewer borders; short ones say nothing about the spacing.
void AddSpacingsOfScoredPeaks(const RegionOfInterest1D& region, int threshold, std::vector<int>& spacings) {
    constexpr size_t kLeastPeaksOfPart = 9;
    const ProfilePositions& peaks = region.GetPeaks();
    if (region.GetDepth() > 0 && peaks.size() < kLeastPeaksOfPart) return;
    const float weight = ScoreWeight(region.GetDepth());
    for (size_t i = 1; i < peaks.size(); ++i) {
        // The weaker of two neighbours decides, since one doubtful border is enough to spoil the
        // distance.
        if (float(std::min(peaks[i - 1].score, peaks[i].score)) / weight > float(threshold)) {
            spacings.push_back(peaks[i].position - peaks[i - 1].position);
        }
    }
}

// The axis-parallel part of the valid area around a code rectangle; ends exclusive.
struct AllowedArea {
    // Each side of the quadrilateral is read at both edges of the rectangle, and the inner value
    // counts. A left side from (10, 0) to (20, 100) and rows 20 to 79 give 12 at y = 20 and 18 at
    // y = 80, so `left` is 18. Without corners the whole image is allowed.
    AllowedArea(const OVMatrix& image, const PixelRect& rect, const OVQuadPoints* corners)
        : bottom(float(image.GetRows())), right(float(image.GetCols())) {
        if (!corners) return;
        const auto& [topLeft, topRight, bottomRight, bottomLeft] = *corners;
        const float lowY = float(rect.top), highY = float(rect.bottom + 1);
        const float lowX = float(rect.left), highX = float(rect.right + 1);
        left = std::max(XAt(topLeft, bottomLeft, lowY), XAt(topLeft, bottomLeft, highY));
        right = std::min(XAt(topRight, bottomRight, lowY), XAt(topRight, bottomRight, highY)) - 1;
        top = std::max(YAt(topLeft, topRight, lowX), YAt(topLeft, topRight, highX));
        bottom = std::min(YAt(bottomLeft, bottomRight, lowX), YAt(bottomLeft, bottomRight, highX)) - 1;
    }

    float top = 0, bottom, left = 0, right;

private:
    // Carries the line on beyond its ends, as `at` may lie outside them, and rounds to a whole
    // value. Equal ends would divide by zero.
    static float Interpolate(int from, int to, int valueFrom, int valueTo, float at) {
        if (from == to) return float(valueFrom);
        const double share = (double(at) - from) / (double(to) - from);
        return float(std::floor(valueFrom + share * (double(valueTo) - valueFrom) + 0.5));
    }
    static float XAt(const OVPoint_<int>& a, const OVPoint_<int>& b, float y) {
        return Interpolate(a.y, b.y, a.x, b.x, y);
    }
    static float YAt(const OVPoint_<int>& a, const OVPoint_<int>& b, float x) {
        return Interpolate(a.x, b.x, a.y, b.y, x);
    }
};

// Moves the sides of a code rectangle to half a module outside its outermost dark modules.
class SideSnapper {
public:
    SideSnapper(const OVMatrix& image, const RegionOfInterest2D& regions, const ModuleGridEstimate& estimate,
                const AllowedArea& allowed, const PixelRect& codeRect)
        : mImage(image), mRegions(regions), mEstimate(estimate), mAllowed(allowed), mRect(codeRect) {}

    // The sides change in a copy, so the searches still measure the unmoved rectangle. A blurred
    // axis keeps its sides. With modules of 8 a dark line at row 40 puts the top at 36.
    PixelRect Run() const {
        PixelRect snapped = mRect;
        if (IsSharp(0)) {
            Snap(FirstDarkValley(0, mRect.top, LineDirection::kRow), -HalfModule(0), snapped.top);
            Snap(DarkestLineNear(0, mRect.bottom, mAllowed.top, mAllowed.bottom), HalfModule(0), snapped.bottom);
        }
        if (IsSharp(1)) {
            Snap(FirstDarkValley(1, mRect.right, LineDirection::kColumn), HalfModule(1), snapped.right);
            Snap(DarkestLineNear(1, mRect.left, mAllowed.left, mAllowed.right), -HalfModule(1), snapped.left);
        }
        return snapped;
    }

private:
    static constexpr int kNone = -1;

    bool IsSharp(size_t axis) const { return mEstimate.transitionRatios[axis] < 0.28f; }
    int HalfModule(size_t axis) const { return MathUtils::round(mEstimate.moduleSizes[axis] * 0.5f); }
    static void Snap(int line, int shift, int& side) {
        if (line != kNone) side = line + shift;
    }

    // Picks the valley nearest to `side` that isn't a light line; of two at the same distance the
    // outer one stays. The distance is compared first, so only a valley that would win is checked
    // for being light.
    int FirstDarkValley(size_t axis, int side, LineDirection direction) const {
        const RegionOfInterest1D& root = mRegions.GetRoot(axis);
        const ProfilePositions& valleys = root.GetValleys();
        int nearest = kNone;
        for (size_t i = 0; i < valleys.size(); ++i) {  // from outside
            const size_t index = axis == 0 ? i : valleys.size() - 1 - i;
            const int line = valleys[index].position + root.GetFirstCoordinate();
            if (nearest != kNone && std::abs(line - side) >= std::abs(nearest - side)) continue;
            if (IsLightLineAt(mImage, line, direction, root.GetCrossStart(), root.GetCrossEnd(),
                              int(mEstimate.moduleSizes[axis]))) {
                continue;
            }
            nearest = line;
        }
        return nearest;
    }

    int DarkestLineNear(size_t axis, int side, float allowedFrom, float allowedTo) const {
        const float reach = mEstimate.moduleSizes[axis];
        const float extent = float(axis == 0 ? mImage.GetRows() : mImage.GetCols());
        const int from = int(std::max(float(side) - reach, std::clamp(allowedFrom, 0.0f, extent)));
        const int to = int(std::min(float(side) + reach, std::clamp(allowedTo, 0.0f, extent)));
        int darkest = kNone;
        int64_t leastSum = std::numeric_limits<int64_t>::max();
        for (int line = from; line < to; ++line) {
            const int64_t sum = SumOfLine(axis, line);
            if (sum < leastSum) {
                leastSum = sum;
                darkest = line;
            }
        }
        return darkest;
    }

    int64_t SumOfLine(size_t axis, int line) const {
        const int from = std::max(axis == 0 ? mRect.left : mRect.top, 0);
        const int to = axis == 0 ? std::min(mRect.right, mImage.GetCols()) : std::min(mRect.bottom, mImage.GetRows());
        int64_t sum = 0;
        for (int along = from; along < to; ++along)
            sum += axis == 0 ? mImage.ptr(line)[along] : mImage.ptr(along)[line];
        return sum;
    }

    const OVMatrix& mImage;
    const RegionOfInterest2D& mRegions;
    const ModuleGridEstimate& mEstimate;
    const AllowedArea& mAllowed;
    const PixelRect& mRect;
};

// Lengths of the runs along one axis, counted on a lattice that is coarse for large images.
class RunLengthCount {
public:
    RunLengthCount(const OVMatrix& binaryImage, bool alongRows)
        : mImage(binaryImage),
          mAlongRows(alongRows),
          mLength(alongRows ? binaryImage.GetCols() : binaryImage.GetRows()),
          mLineCount(alongRows ? binaryImage.GetRows() : binaryImage.GetCols()),
          mCounts(size_t(mLength) + 1) {
        for (int line = 0; line < mLineCount; line += StepFor(mLineCount)) CountRunsOf(line);
    }

    // The lengths that stand out are one, two, three ... modules.
    float GetPitch() const {
        // Divides the summed lengths of the peaks by 1 + 2 + 3 and so on: peaks at 4, 8 and 12
        // give 24 / 6 = 4 samples, which the step turns into pixels. The second empty length after
        // the first peak ends the search; without a peak the result is -1.
        int sum = 0, multiples = 0, peakCount = 0, emptyCount = 0;
        bool isRising = false;
        for (int length = 2; length < mLength - 1 && emptyCount < 2; ++length) {
            const int before = mCounts[size_t(length - 1)], count = mCounts[size_t(length)];
            if (count == 0 && peakCount > 0) ++emptyCount;
            // A level stretch keeps the direction before it, so a plateau counts once, at its last
            // length.
            isRising = count > before || (count == before && isRising);
            if (!isRising || count <= mCounts[size_t(length + 1)]) continue;
            sum += length;
            multiples += ++peakCount;
        }
        return peakCount ? float(sum) / float(multiples) * float(StepFor(mLength)) : -1.0f;
    }

private:
    static int StepFor(int extent) { return (extent - 1) / 256 + 1; }

    // A run is counted when the colour changes, so the one that reaches the end of the line is
    // left out. Lengths are in samples, not in pixels.
    void CountRunsOf(int line) {
        const int step = StepFor(mLength);
        uint8_t colour = PixelAt(line, 0);
        int length = 1;
        for (int along = 1; along < mLength; along += step) {
            const uint8_t pixel = PixelAt(line, along);
            if (pixel == colour) {
                ++length;
                continue;
            }
            ++mCounts[size_t(length)];
            colour = pixel;
            length = 1;
        }
    }
    uint8_t PixelAt(int line, int along) const {
        return mAlongRows ? mImage.ptr(line)[along] : mImage.ptr(along)[line];
    }

    const OVMatrix& mImage;
    bool mAlongRows;
    int mLength, mLineCount;
    std::vector<int> mCounts;
};

}  // namespace

// Each tree starts with a root that spans the whole code and a margin along its own axis. The size
// of -1 makes the root estimate one itself.
RegionOfInterest2D::RegionOfInterest2D(const OVMatrix& greyImage, const PixelRect& codeRect,
                                       const ModuleCounts& margins)
    : mGreyImage(greyImage) {
    const auto [top, bottom, left, right] = codeRect;
    mTrees[0].emplace_back(greyImage, PixelRect{top - margins[0], bottom + margins[0], left, right},
                           ProfileAxis::kDownRows, ProfileKind::kGradient, -1.0f);
    mTrees[1].emplace_back(greyImage, PixelRect{top, bottom, left - margins[1], right + margins[1]},
                           ProfileAxis::kAcrossColumns, ProfileKind::kGradient, -1.0f);
}

// A tree lies level by level in one list, so its last level is the second half: of 1, 3 or 7
// regions the last 1, 2 or 4 are split. `end` is fixed beforehand because the list grows
// meanwhile.
void RegionOfInterest2D::SplitLevel() {
    for (size_t axis = 0; axis < 2; ++axis) {
        std::vector<RegionOfInterest1D>& tree = mTrees[axis];
        const size_t end = tree.size();
        for (size_t i = end / 2; i < end; ++i) {
            std::array<RegionOfInterest1D, 2> halves = tree[i].Split(mGreyImage, mModuleSizes[axis]);
            for (RegionOfInterest1D& half : halves) tree.push_back(std::move(half));
        }
    }
    ++mLevelCount;
}

void RegionOfInterest2D::AgreeOnModuleSizes() {
    for (size_t axis = 0; axis < 2; ++axis) {
        std::vector<float> sizes;
        for (const RegionOfInterest1D& region : mTrees[axis]) sizes.push_back(region.GetModuleSize());
        std::sort(sizes.begin(), sizes.end());
        mModuleSizes[axis] = ConsensusOf(sizes);
        for (RegionOfInterest1D& region : mTrees[axis]) region.FindExtrema(mModuleSizes[axis]);
    }
}

// Compares the root with its two halves, then the regions of each level among themselves: entries
// 1 and 2 on level 1, entries 3 to 6 on level 2, which makes six pairs.
void RegionOfInterest2D::CrossCheck() {
    for (size_t axis = 0; axis < 2; ++axis) {
        std::vector<RegionOfInterest1D>& tree = mTrees[axis];
        for (size_t half = 1; half < std::min<size_t>(tree.size(), 3); ++half) {
            CrossCheckExtrema(tree[0], tree[half], mModuleSizes[axis]);
        }
        for (int level = 1; level <= mLevelCount; ++level) {
            const size_t first = (size_t{1} << level) - 1, end = 2 * first + 1;
            for (size_t i = first; i < end; ++i) {
                for (size_t j = i + 1; j < end; ++j) CrossCheckExtrema(tree[i], tree[j], mModuleSizes[axis]);
            }
        }
        for (RegionOfInterest1D& region : tree) {
            ScoreUnmatchedByContrast(region.GetExtrema().peaks);
            ScoreUnmatchedByContrast(region.GetExtrema().valleys);
        }
    }
}

float RegionOfInterest2D::EstimateModuleSizeFromScores(size_t axis) const {
    const std::vector<RegionOfInterest1D>& tree = mTrees[axis];
    std::vector<int> scores;
    for (const RegionOfInterest1D& region : tree) {
        const ProfilePositions& peaks = region.GetPeaks();
        for (size_t i = 0; i + 1 < peaks.size(); ++i) {
            scores.push_back(int(float(peaks[i].score) / ScoreWeight(region.GetDepth())));
        }
    }
    if (scores.empty()) return -1;
    std::sort(scores.begin(), scores.end());
    // The lower of the median and a fifth of the highest: 100, 300 and 1000 give 200, not 300.
    const int threshold = std::min(scores[scores.size() / 2], int(float(scores.back()) * 0.2f));

    std::vector<int> spacings;
    for (const RegionOfInterest1D& region : tree) AddSpacingsOfScoredPeaks(region, threshold, spacings);
    const float fromSpacings = RobustMeanOfInts(spacings);

    std::vector<float> sizes;
    for (const RegionOfInterest1D& region : tree) sizes.push_back(region.GetModuleSize());
    const auto [smallest, largest] = std::minmax_element(sizes.begin(), sizes.end());
    // The regions' own sizes serve as a check only when they agree. With a mean and largest size
    // of 8, spacings of 9 are taken, while 16 gives way to 8.
    if (*largest - *smallest >= 0.25f * *smallest) return fromSpacings;
    const float ownMean = MeasureSpread(sizes).mean;
    return ownMean == 0 || fromSpacings - ownMean < 0.2f * *largest ? fromSpacings : ownMean;
}

// Early returns leave `codeRect` as it came: for an empty rectangle, when the time is up, when
// both roots have too few extrema, or when no size is found.
ModuleGridEstimate EstimateModuleGrid2D(const OVMatrix& greyImage, PixelRect& codeRect, const ModuleSizes& moduleSizes,
                                        const OVContourImg* contourImage, const OVQuadPoints* validArea,
                                        int formatGroup) {
    constexpr int kLeastExtrema = 14;         // of a root; the smallest codes have 10 modules
    constexpr int kExtremaOfLargeCode = 127;  // of both roots; such a code is looked at in quarters too
    constexpr float kSmallModule = 6;         // pixels; below, two modules are easily taken for one

    ModuleGridEstimate estimate;
    if (codeRect.top >= codeRect.bottom || codeRect.left >= codeRect.right) return estimate;
    const AllowedArea allowed(greyImage, codeRect, validArea);
    RegionOfInterest2D regions(greyImage, codeRect, {int(3 * moduleSizes[0]), int(3 * moduleSizes[1])});
    if (IsTimeUp(contourImage)) return estimate;
    const int rowExtrema = regions.GetRoot(0).GetExtremumCount(), columnExtrema = regions.GetRoot(1).GetExtremumCount();
    if (rowExtrema < kLeastExtrema && columnExtrema < kLeastExtrema) return estimate;

    regions.SplitLevel();
    if (rowExtrema + columnExtrema > kExtremaOfLargeCode) regions.SplitLevel();
    regions.AgreeOnModuleSizes();
    regions.CrossCheck();
    for (size_t axis = 0; axis < 2; ++axis) {
        float& size = estimate.moduleSizes[axis];
        size = regions.EstimateModuleSizeFromScores(axis);
        const float agreed = regions.GetModuleSize(axis);
        // An agreed size of 4 against 8 from the scores suggests that two modules were taken for
        // one, so 8 becomes 4.
        if (agreed * 1.4f < size && agreed < kSmallModule) size *= 0.5f;
    }
    if (!estimate.IsFound()) return estimate;

    for (size_t axis = 0; axis < 2; ++axis) {
        estimate.transitionRatios[axis] = regions.GetRoot(axis).GetTransitionWidth() / estimate.moduleSizes[axis];
    }
    if (formatGroup != BFG_DATAMATRIX) codeRect = SideSnapper(greyImage, regions, estimate, allowed, codeRect).Run();
    // Snapping moves a side by half a module beyond a dark line and can push it out of the image,
    // so the sides are cut back to the last row and column.
    if (codeRect.top < codeRect.bottom && codeRect.left < codeRect.right) {
        codeRect.top = std::max(codeRect.top, 0);
        codeRect.left = std::max(codeRect.left, 0);
        codeRect.bottom = std::min(codeRect.bottom, greyImage.GetRows() - 1);
        codeRect.right = std::min(codeRect.right, greyImage.GetCols() - 1);
    }
    return estimate;
}

// Runs down the columns come first, as index 0 stands for the size down the rows. Either axis can
// be -1 on its own.
ModuleSizes EstimateModulePitchFromRunLengths(const OVMatrix& binaryImage) {
    if (binaryImage.empty()) return {-1, -1};
    return {RunLengthCount(binaryImage, false).GetPitch(), RunLengthCount(binaryImage, true).GetPitch()};
}

}  // namespace orvane::lvx
