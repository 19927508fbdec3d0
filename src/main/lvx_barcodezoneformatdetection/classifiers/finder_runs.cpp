/*
 * Takes a seventh of the sum of five runs as the module size and checks the four outer runs
 * against it, first singly, then in pairs with a lower top score.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/finder_runs.h"

#include <algorithm>
#include <cmath>

#include "platform/base/mathutils.h"

namespace orvane::lvx {

// Both limits use the tolerance, so it has to stay declared before them. The lower limit allows no
// module under one pixel.
RunWidthBand::RunWidthBand(float moduleSize, int modules, float leastTolerance)
    : tolerance(std::max(leastTolerance, 0.2f * moduleSize)),
      low(std::max(modules, MathUtils::round(modules * moduleSize - tolerance))),
      high(MathUtils::round(modules * moduleSize + tolerance)) {}

FinderRunMatch MatchFinderRuns(const int widths[5], float leastTolerance) {
    const int outer[4] = {widths[0], widths[1], widths[3], widths[4]};
    const float moduleSize = (outer[0] + outer[1] + widths[2] + outer[2] + outer[3]) / 7.0f;
    const RunWidthBand single(moduleSize, 1, leastTolerance), pair(moduleSize, 2, leastTolerance);
    if (widths[0] >= widths[2]) return {};

    if (std::all_of(outer, outer + 4, [&](int width) { return single.Holds(width); })) {
        float error = 0;
        for (int width : outer) error += std::abs(width - moduleSize);
        return {true, MathUtils::truncate((1 - error / (4 * single.tolerance)) * 100), false};
    }
    // Widths 6, 2, 12, 2, 6 give modules of 4: with a tolerance of 1, 6 misses the band of 3 to 5,
    // but both pairs add up to 8 and score 80.
    const int before = outer[0] + outer[1], behind = outer[2] + outer[3];
    if (!pair.Holds(before) || !pair.Holds(behind)) return {};
    const float error = std::abs(before - 2 * moduleSize) + std::abs(behind - 2 * moduleSize);
    return {true, MathUtils::truncate((1 - error / (4 * single.tolerance)) * 80), true};
}

}  // namespace orvane::lvx
