/*
 * Turns module counts into the element records that measured lines use, filling lengths and
 * positions in whole modules and in tenths.
 */
#include "oned/characters/module_count_runs.h"

#include "platform/imaging/ink.h"

namespace orvane::lvx {

void ModuleCountsToScanSegments(const std::vector<int>& counts, std::vector<SegmentInfo>& runs, int& total,
                                int direction) {
    constexpr int kModuleTenths = 10;
    if (runs.size() != counts.size()) runs.assign(counts.size(), {});
    total = 0;
    for (size_t step = 0; step < counts.size(); ++step) {
        // Backwards, counts 1, 2, 3 get the starts 5, 3, 0. Colour follows the index instead, so
        // record 0 is ink either way.
        const size_t i = direction == 1 ? step : counts.size() - 1 - step;
        SegmentInfo& run = runs[i];
        run.length = counts[i];
        run.finerLength = kModuleTenths * counts[i];
        run.startOffset = total;
        run.finerStart = kModuleTenths * total;
        run.colour = i % 2 == 0 ? kInk : kPaper;
        total += counts[i];
    }
}

}  // namespace orvane::lvx
