/*
 * Shifts lines between modules, given as plain pixel positions, to where the picture speaks best
 * for them. One line alone is scored by its own evenness and lightness and by the contrast across
 * it. A set is judged by contrast only, over a depth taken from the dot size, and its weak lines
 * move only where they stay in step with their neighbours. Strips are not moved but replaced by
 * the spaces between their middles when those contrast more.
 */
#include "dpm/grid_line_refinement.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>

#include "dpm/mark_statistics.h"
#include "dpm/profile_measures.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Sets with steadier distances are left alone.
bool IsRegular(const std::vector<int>& positions) {
    constexpr size_t kFewestToJudge = 5;
    // One pixel of change in a pitch of 10 gives 0.1 and counts as irregular; in a pitch of 13 it
    // gives 0.077 and passes.
    constexpr float kMostChange = 0.08f;
    if (positions.size() < kFewestToJudge) return false;
    std::vector<int> gaps;
    int greatestChange = 0;
    for (size_t i = 1; i < positions.size(); ++i) {
        gaps.push_back(positions[i] - positions[i - 1]);
        if (i > 1) greatestChange = std::max(greatestChange, std::abs(gaps[i - 1] - gaps[i - 2]));
    }
    return greatestChange / CalcLeadingPartMean(gaps) < kMostChange;
}

}  // namespace

int RefineLinePosition(const OVMatrix& image, int position, int axis, const PointsExtent& code, int radius,
                       float sideWeight) {
    constexpr float kSideShare = 0.2f, kGreyWeight = 0.25f, kOutside = 1000;
    const int limit = axis == 1 ? image.GetRows() : image.GetCols();
    float least = 0, sides = 0;
    int best = -radius;
    for (int offset = -radius; offset <= radius; ++offset) {
        const int moved = position + offset;
        float value = kOutside;
        if (moved >= 0 && moved < limit) {
            const ScanLineContrast line =
                MeasureScanLineContrast(image, axis, moved, code.Low(1 - axis), code.High(1 - axis));
            sides = MeasureCrossLineContrast(image, LineAcross(axis, moved, code), radius, kSideShare);
            // The lowest value wins: an even line lowers it, a light one too, and below so does
            // contrast across the line, as far as sideWeight lets it.
            value = line.deviation - kGreyWeight * line.mean;
        }
        value -= sideWeight * sides;
        // The first offset is always taken, so least starts with a real score. Of equal scores the
        // lowest offset stays.
        if (offset > -radius && value >= least) continue;
        least = value;
        best = offset;
    }
    return position + best;
}

bool RefineLineSet(const OVMatrix& image, std::vector<int>& positions, int axis, const PointsExtent& code, int dotSize,
                   bool comparesMiddles) {
    constexpr float kSideShare = 0.1f, kWeakRatio = 1.6f, kWeakDifference = 30;
    constexpr float kMiddleRatio = 1.2f, kMiddleDifference = 20;
    const int count = static_cast<int>(positions.size());
    if (count < 2 || IsRegular(positions)) return false;
    // Whole pixels of the mean distance. The positions have to ascend; otherwise the pitch falls
    // below 1 and the set is left alone.
    const int pitch = (positions.back() - positions.front()) / (count - 1), half = pitch / 2;
    if (pitch < 1) return false;

    const int depth = MathUtils::truncate(0.6 * dotSize), radius = MathUtils::truncate(0.4 * dotSize);
    const auto measure = [&](int position) {
        return MeasureCrossLineContrast(image, LineAcross(axis, position, code), depth, kSideShare);
    };
    std::vector<float> contrasts, middleContrasts;
    for (int position : positions) contrasts.push_back(measure(position));
    bool movesAll = false;
    if (comparesMiddles) {
        for (int i = 1; i < count; ++i) middleContrasts.push_back(measure((positions[i - 1] + positions[i]) / 2));
        const float mean = CalcLeadingPartMean(contrasts), middleMean = CalcLeadingPartMean(middleContrasts);
        // Both limits must be passed: means of 50 and 75 move all lines, means of 10 and 25 don't,
        // since they differ by only 15.
        movesAll = middleMean / mean > kMiddleRatio && middleMean - mean > kMiddleDifference;
    }
    const float strongest = *std::max_element(contrasts.begin(), contrasts.end());

    bool wasExamined = false;
    for (int i = 0; i < count; ++i) {
        // With a strongest contrast of 100, a line of 60 is weak (100 > 96, 40 apart). With 60
        // against 35 the ratio is passed but not the difference.
        const bool isWeak = strongest > kWeakRatio * contrasts[i] && strongest - contrasts[i] > kWeakDifference;
        if (!movesAll && !isWeak) continue;
        wasExamined = true;
        std::vector<std::pair<float, int>> moves;
        for (int offset = -radius; offset <= radius; ++offset) {
            moves.emplace_back(offset == 0 ? contrasts[i] : measure(positions[i] + offset), offset);
        }
        // Strongest contrast first, so the first move that fits is the best one; of equal
        // contrasts the larger offset comes first.
        std::sort(moves.begin(), moves.end(), std::greater<>());
        // Lines before this one have already moved, so it is fitted to their new places. A line at
        // either end has itself as one neighbour.
        const int neighbours[2] = {positions[std::max(i - 1, 0)], positions[std::min(i + 1, count - 1)]};
        const auto fits = [&](const std::pair<float, int>& move) {
            return std::all_of(neighbours, neighbours + 2, [&](int neighbour) {
                // Distance to the nearest multiple of the pitch, so a missing line in between does
                // no harm. With a pitch of 10, a distance of 23 is 3 off and fits, 25 is 5 off and
                // doesn't.
                const int rest = std::abs(positions[i] + move.second - neighbour) % pitch;
                return std::min(rest, pitch - rest) < half;
            });
        };
        const auto best = std::find_if(moves.begin(), moves.end(), fits);
        if (best != moves.end()) positions[i] += best->second;
    }
    return wasExamined;
}

void RefineStripCandidateList(const OVMatrix& image, std::vector<StripCandidate>& strips, int axis,
                              const PointsExtent& code, int dotSize) {
    constexpr float kSideShare = 0.3f, kLeastDifference = 10;
    if (strips.empty() || !strips.front().isTwoEdged) return;
    const int depth = std::max(3, MathUtils::round(0.5f * dotSize));
    const auto measure = [&](int position) {
        return MeasureCrossLineContrast(image, LineAcross(axis, position, code), depth, kSideShare);
    };
    std::vector<float> atEdges, atMiddles;
    for (const StripCandidate& strip : strips) {
        atEdges.push_back(measure(strip.leading));
        atMiddles.push_back(measure(strip.Middle()));
    }
    // Strips that contrast enough at their edges stay as they are.
    if (!(CalcLeadingPartMean(atMiddles) - CalcLeadingPartMean(atEdges) > kLeastDifference)) return;
    std::vector<StripCandidate> between;
    // Strips 10-20, 20-30 and 30-40 become 15-25 and 25-35, one fewer. They are marked as not
    // two-edged, so another call leaves them alone.
    for (size_t i = 1; i < strips.size(); ++i) between.push_back({strips[i - 1].Middle(), strips[i].Middle(), false});
    strips.swap(between);
}

}  // namespace orvane::lvx
