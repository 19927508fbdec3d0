/*
 * Cleans a list of runs of alternating colours by joining each run that is too short with both of
 * its neighbours, so that the colours still alternate afterwards. A short run at the very start
 * goes into the one after it.
 */
#include "oned/rows/narrow_runs.h"

#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

void AddLengths(SegmentInfo& run, const SegmentInfo& other) {
    run.length += other.length;
    run.finerLength += other.finerLength;
}

}  // namespace

int CountNarrowSegmentRuns(std::vector<SegmentInfo>& runs, int spaceLimit, int barLimit) {
    int merged = 0;
    for (size_t i = 0; i < runs.size();) {
        // The index only moves past runs that are long enough; after a merge the next run has
        // moved to it. With limits of 2, lengths 9, 1, 5, 8 become 15, 8.
        if (runs[i].length >= (runs[i].colour == kPaper ? spaceLimit : barLimit)) {
            ++i;
            continue;
        }
        ++merged;
        const auto narrow = runs.begin() + static_cast<std::ptrdiff_t>(i);
        if (i == 0) {
            if (runs.size() > 1) AddLengths(runs[1], runs[0]);
            runs.erase(narrow);
            continue;
        }
        // The runs on both sides have one colour: they and the narrow one become one run.
        AddLengths(runs[i - 1], runs[i]);
        const bool hasNext = i + 1 < runs.size();
        if (hasNext) AddLengths(runs[i - 1], runs[i + 1]);
        runs.erase(narrow, narrow + (hasNext ? 2 : 1));
    }
    return merged;
}

}  // namespace orvane::lvx
