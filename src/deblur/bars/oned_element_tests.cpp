/*
 * Small measurements on a row already cut into elements: mean levels, weak or split elements, the
 * nearest module count for a width, and the formats that fit a number of elements. They read the
 * profile, its derivative and the edge statistics, which must be computed first, and change no
 * member.
 */
#include <algorithm>
#include <cmath>

#include "deblur/bars/character_layout.h"
#include "deblur/bars/oned_debluring.h"
#include "pipeline/turning_points.h"

namespace orvane::lvx {

double OneD_Debluring::MeanProfile(int first, int last) const {
    // A range that leaves the profile gives 0 as a whole; it isn't shortened to fit.
    if (first < 0 || first > last || last >= m_profileCount) return 0;
    float sum = 0;
    for (int i = first; i <= last; ++i) sum = static_cast<float>(sum + m_profile[i]);
    return sum / (last - first + 1);
}

bool OneD_Debluring::IsWeakElement(int index) const {
    const OneDDeblurElement& element = m_elements[index];
    return std::abs(m_derivative[element.start] - m_derivative[element.end]) < 0.3 * m_meanEdgeStrength;
}

bool OneD_Debluring::IsElementSplit(const OneDDeblurElement& element) const {
    const int before = element.extremumIndex - element.start;
    const int behind = std::abs(element.end - element.extremumIndex);
    // An extremum far off centre is enough: from 10 to 20 with the peak at 18 the sides are 8 and
    // 2, and their difference of 6 exceeds 0.4 * 10.
    if (std::abs(before - behind) > 0.4 * element.chosenWidth) return true;
    int first, second;
    FindInnerEdges(element, 4, first, second, 4);
    return first != -1 && second != -1;
}

void OneD_Debluring::FindInnerEdges(const OneDDeblurElement& element, float minStep, int& first, int& second,
                                    float maxLevel) const {
    // Both stay -1 unless a usable pair is found; callers test for that.
    first = second = -1;
    if (element.start < 0 || element.end >= m_derivativeCount) return;
    // Between steep edges small bends are noise.
    const float minSwing = std::max(minStep, m_edgeSteepness * 0.5f - 30);
    std::vector<int> turns;
    WalkTurningPoints(m_derivative, element.start, element.end, {minSwing, 2, 0}, turns,
                      [&turns](int position, int, bool) {
                          turns.push_back(position);
                          return position;
                      });
    if (turns.size() < 2) return;

    const auto a = static_cast<float>(m_derivative[turns[0]]), b = static_cast<float>(m_derivative[turns[1]]);
    const bool isSteadyRise = a > 0 && b > 0 && std::min(a, b) > maxLevel;
    const bool isSteadyFall = a < 0 && b < 0 && -std::max(a, b) > maxLevel;
    // Two turns of the same sign beyond the limit belong to one continuous slope: with a limit of
    // 4, slopes of 12 and 6 are no inner edges.
    if (isSteadyRise || isSteadyFall) return;
    first = turns[0];
    second = turns[1];
}

int OneD_Debluring::EvaluateModuleCandidates(float width, float moduleWidth, bool narrowWide, int maxModules) {
    // Two classes only: from two modules on a width counts as wide and gets 3.
    if (narrowWide) return width / moduleWidth >= 2 ? 3 : 1;
    int best = 0;
    float leastError = 0;
    for (int count = 1; count <= std::min(maxModules, 9); ++count) {
        const float error = std::abs(width - count * moduleWidth);
        // A tie keeps the smaller count: width 10 at module width 4 is 2 away from both 2 and 3
        // modules and gives 2. A maximum below 1 gives 0.
        if (best != 0 && error >= leastError) continue;
        best = count;
        leastError = error;
    }
    return best;
}

std::vector<uint64_t> OneD_Debluring::GetPossibleFormatsByElementCount(int count) {
    std::vector<uint64_t> formats;
    for (uint64_t format : {uint64_t(BF_CODE_128), uint64_t(BF_CODE_93), kEan13Formats, uint64_t(BF_CODE_39),
                            uint64_t(BF_UPC_E), uint64_t(BF_ITF)}) {
        if (FitsElementCount(format, count)) formats.push_back(format);
    }
    return formats;
}

// The values must be in ascending order, since the quantiles are taken by position.
float OneD_Debluring::QuantileMean(const std::vector<float>& sorted, float low, float high) {
    if (sorted.empty()) return 0;
    const int count = static_cast<int>(sorted.size());
    // A high of 1 would point one past the end.
    const int last = std::min(static_cast<int>(count * high), count - 1);
    const int first = std::clamp(static_cast<int>(count * low), 0, last);
    float sum = 0;
    for (int i = first; i <= last; ++i) sum += sorted[i];
    return sum / (last - first + 1);
}

}  // namespace orvane::lvx
