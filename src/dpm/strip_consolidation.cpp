/*
 * Repairs the strips of both axes in place, in three separate ways. An axis whose strips cover too
 * little is searched again on other binary pictures, where a clearly better result replaces the
 * strips at once and a merely usable one is held back until all pictures were tried. Too many
 * borders are reduced to the strongest ones plus those that fit the pitch, and the strips are
 * rebuilt from these. Long runs found together get single displaced borders moved to the middle of
 * their neighbours. The strips must be in ascending order, since neighbours in the list are taken
 * as neighbours in the picture.
 */
#include "dpm/strip_consolidation.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>

#include "dpm/mark_statistics.h"
#include "dpm/strip_search.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_blur.h"

namespace orvane::lvx {
namespace {

using Strips = std::vector<ModuleStrip>;

// Share of the code between the outer lines of the first and last strip; gaps between strips count
// as covered. Strips from 10 to 60 in a code from 0 to 99 give 50 / 100 = 0.5.
float CalcCoverage(const Strips& strips, int axis, const PointsExtent& code) {
    if (strips.empty()) return 0;
    const int reach = PositionOf(strips.back().trailingLine, axis) - PositionOf(strips.front().leadingLine, axis);
    return static_cast<float>(reach) / (code.High(axis) - code.Low(axis) + 1);
}

// Both limits must be exceeded, so that small strips are not called uneven over a few pixels:
// widths 6 and 12 are uneven, 4 and 9 are not, as they differ by just 5. Strips must not be empty,
// because the extremes are dereferenced.
bool HasUnevenWidths(const Strips& strips, int axis) {
    constexpr double kMostRatio = 1.5;
    constexpr int kMostPixels = 5;
    const auto isNarrower = [axis](const ModuleStrip& a, const ModuleStrip& b) {
        return WidthOf(a, axis) < WidthOf(b, axis);
    };
    const auto [narrowest, widest] = std::minmax_element(strips.begin(), strips.end(), isNarrower);
    const int least = WidthOf(*narrowest, axis), most = WidthOf(*widest, axis);
    return most > kMostRatio * least && most - least > kMostPixels;
}

// Searches one axis again, and settles for the best answer when none is good at once.
class AxisRetry {
public:
    AxisRetry(DPMDecodeContext& context, int axis)
        : mContext(context),
          mAxis(axis),
          mCoverage(CalcCoverage(context.strips[axis], axis, context.code.boundingBox)) {
        constexpr float kTooLittle = 0.35f, kEnough = 0.5f;
        // Without strips the coverage is 0 and the first condition already holds, which keeps
        // HasUnevenWidths from seeing an empty list.
        mIsNeeded = mCoverage <= kTooLittle || (mCoverage < kEnough && HasUnevenWidths(context.strips[axis], axis));
    }

    bool IsNeeded() const { return mIsNeeded; }

    // True when the strips were replaced.
    bool Search(const OVMatrix& binary) {
        constexpr float kSure = 0.8f, kLikely = 0.5f, kBetterThanNothing = 0.3f, kLeastGain = 0.2f;
        const PointsExtent& code = mContext.code.boundingBox;
        Strips found =
            SearchModuleStripCandidates(mContext, ProjectGrey(binary, code, mAxis, true), mAxis, binary, true);
        const float coverage = CalcCoverage(found, mAxis, code);
        // The gain is measured against the coverage at construction, not against the best found so
        // far. From 0.3, a find of 0.85 replaces the strips at once, while 0.55 is only
        // remembered.
        const bool isGain = coverage - mCoverage > kLeastGain;
        if (coverage > kSure && isGain) {
            mContext.strips[mAxis] = std::move(found);
            mIsNeeded = false;
            return true;
        }
        // An axis that had nothing accepts less: 0.35 will do where the old coverage was 0. On a
        // tie the find of the earlier picture stays.
        const bool isUsable = (coverage > kLikely && isGain) || (coverage > kBetterThanNothing && mCoverage == 0);
        if (isUsable && coverage > mBestCoverage) {
            mBestCoverage = coverage;
            mBest = std::move(found);
        }
        return false;
    }

    // To be called after the last Search. A sure find has cleared mIsNeeded, so a weaker one
    // remembered earlier cannot overwrite it.
    void Settle() {
        if (mIsNeeded && mBestCoverage > 0) mContext.strips[mAxis] = std::move(mBest);
    }

private:
    DPMDecodeContext& mContext;
    const int mAxis;
    const float mCoverage;
    bool mIsNeeded = false;
    Strips mBest;
    float mBestCoverage = 0;
};

// Indices of the lines to keep, in order.
std::vector<int> ChooseLines(const std::vector<int>& positions, std::vector<std::pair<float, int>> byContrast,
                             int pitch) {
    std::stable_sort(byContrast.begin(), byContrast.end(),
                     [](const auto& a, const auto& b) { return a.first > b.first; });
    // At most 9 lines count as strong: 10 lines give 4, 30 give 9. Fewer than 3 give none, and
    // then nothing is kept.
    const int strongCount = MathUtils::truncate(std::min(9.0, 0.4 * positions.size()));
    const int tolerance = MathUtils::round(pitch / 5.0f);
    std::vector<int> kept;
    for (int i = 0; i < strongCount; ++i) kept.push_back(byContrast[i].second);
    const std::vector<int> strong = kept;
    if (strong.empty()) return {};
    for (int line = 0; line < static_cast<int>(positions.size()); ++line) {
        if (std::find(strong.begin(), strong.end(), line) != strong.end()) continue;
        const int nearest = *std::min_element(strong.begin(), strong.end(),
                                              [line](int a, int b) { return std::abs(a - line) < std::abs(b - line); });
        // With pitch 10 the tolerance is 2. Beside a strong line at 100, a line at 119 is kept, as
        // 19 leaves 9, one short of a whole pitch. One at 125 is dropped for lying halfway, and
        // one at 101 for doubling the strong line. The pitch must not be 0 here.
        const int distance = std::abs(positions[line] - positions[nearest]), rest = distance % pitch;
        if (distance > tolerance && std::min(rest, pitch - rest) <= tolerance) kept.push_back(line);
    }
    std::sort(kept.begin(), kept.end());
    return kept;
}

}  // namespace

void RetryModuleStripSearch(DPMDecodeContext& context) {
    constexpr int kThinningSize = 4, kLeastMark = 3;
    AxisRetry retries[2] = {{context, 0}, {context, 1}};
    const CodeAreaRefinedBounds& bounds = context.standardizer.codeArea->refinedBounds;
    // Erosion with a square of 4 pixels would wipe out marks of 3 pixels or less, so the thinned
    // picture is tried only when the marks are larger in both directions.
    const bool hasLargeMarks = std::min(bounds.peakMarkWidth, bounds.peakMarkHeight) > kLeastMark;
    for (int size : {1, kThinningSize}) {
        if ((!retries[0].IsNeeded() && !retries[1].IsNeeded()) || (size > 1 && !hasLargeMarks)) break;
        const OVRef<OVMatrix> binary =
            size == 1 ? context.standardizer.primaryImage
                      : OVBlur::Morphology(context.Binary(), OVMORPH_ERODE, OVMORPH_RECT, size, size);
        if (!binary) break;
        for (AxisRetry& retry : retries) {
            // A sure find ends the round, and the other axis is then searched only on the next
            // picture, if there is one.
            if (retry.IsNeeded() && retry.Search(*binary)) break;
        }
    }
    for (AxisRetry& retry : retries) retry.Settle();
}

void ThinModuleStripsToPitch(DPMDecodeContext& context, int axis, int pitch) {
    constexpr float kSideShare = 0.1f, kMostPitches = 1.7f;
    Strips& strips = context.strips[axis];
    if (strips.empty() || pitch < 1) return;
    std::vector<OV_LineSegmentEnhanced> lines;
    std::vector<int> positions;
    std::vector<std::pair<float, int>> byContrast;
    // Starts at 1 because only inner borders compete; the outer line of the first strip is left
    // out. Lines are copied, as the strips they come from are cleared below.
    for (size_t i = 1; i < strips.size(); ++i) {
        const OV_LineSegmentEnhanced& line = strips[i].leadingLine;
        byContrast.emplace_back(
            MeasureCrossLineContrast(context.Grey(), line, MathUtils::round(pitch * 0.5f), kSideShare),
            static_cast<int>(lines.size()));
        lines.push_back(line);
        positions.push_back(PositionOf(line, axis));
    }
    const std::vector<int> kept = ChooseLines(positions, std::move(byContrast), pitch);
    strips.clear();
    for (size_t i = 1; i < kept.size(); ++i) {
        ModuleStrip strip;
        strip.leadingLine = lines[kept[i - 1]];
        strip.trailingLine = lines[kept[i]];
        // Where a border is missing, the space between two kept lines is no single module and
        // stays empty: at pitch 10 a width of 20 is dropped.
        if (WidthOf(strip, axis) <= kMostPitches * pitch) strips.push_back(strip);
    }
}

namespace {

// Strips from first to last were found together.
void EqualiseRun(Strips& strips, size_t first, size_t last, int axis, float widestGap) {
    constexpr double kLeastRegularShare = 0.6, kLeastJump = 0.4;
    std::vector<int> gaps, smallGaps;
    for (size_t i = first + 1; i <= last; ++i) {
        gaps.push_back(PositionOf(strips[i].leadingLine, axis) - PositionOf(strips[i - 1].leadingLine, axis));
        if (gaps.back() < widestGap) smallGaps.push_back(gaps.back());
    }
    if (smallGaps.empty()) return;
    const float mean = CalcLeadingPartMean(smallGaps);
    const int tolerance = std::max(2, MathUtils::round(0.25f * mean));
    int alike = 0;
    for (size_t i = 1; i < smallGaps.size(); ++i) alike += std::abs(smallGaps[i] - smallGaps[i - 1]) <= tolerance;
    // Only regular runs are touched. Ten small gaps make nine pairs, of which at least seven must
    // be alike.
    if (!(alike > kLeastRegularShare * smallGaps.size())) return;

    for (size_t i = first + 1; i < last; ++i) {
        // Twice the distance of the border from the middle of its neighbours. Borders at 100, 113
        // and 120 give |226 - 220| = 6, which at a mean gap of 10 exceeds 4, so the middle one
        // moves to 110 if its strip ends at 120. A jump as large as widestGap is left alone.
        const int jump =
            std::abs(2 * PositionOf(strips[i].leadingLine, axis) - PositionOf(strips[i - 1].leadingLine, axis) -
                     PositionOf(strips[i + 1].leadingLine, axis));
        if (jump + 0.1 < kLeastJump * mean || jump >= widestGap) continue;
        const int middle = (PositionOf(strips[i].trailingLine, axis) + PositionOf(strips[i - 1].leadingLine, axis)) / 2;
        // Both lines of the border move together, and both their ends land on the middle, which
        // removes any slant. The next border is then judged by the corrected position.
        for (OV_LineSegmentEnhanced* line : {&strips[i].leadingLine, &strips[i - 1].trailingLine}) {
            ShiftLine(*line, axis, middle - line->GetStartPoint()[axis], middle - line->GetEndPoint()[axis]);
        }
    }
}

}  // namespace

void EqualiseStripBoundaries(DPMDecodeContext& context) {
    constexpr size_t kFewestStrips = 10;
    constexpr float kMostPitches = 1.7f;
    for (int axis = 0; axis < 2; ++axis) {
        Strips& strips = context.strips[axis];
        for (size_t first = 0, end = 0; first < strips.size(); first = end) {
            while (end < strips.size() && strips[end].candidateIndex == strips[first].candidateIndex) ++end;
            if (end - first < kFewestStrips) continue;
            EqualiseRun(strips, first, end - 1, axis, kMostPitches * context.pitches[axis][0]);
        }
    }
}

}  // namespace orvane::lvx
