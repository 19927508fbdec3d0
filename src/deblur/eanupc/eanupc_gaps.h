#pragma once

#include <vector>

#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

// Decides the undecided modules between seeds, by the edges found there, the layout and the grey levels.
void FillGapsBetweenSeeds(EanUpcGrid& grid);

// One side's view of a gap: the seed that bounds it and where that seed came from.
struct GapSide {
    int seed = -1;     // module
    int colour = -1;   // of the decided module nearest to the gap
    int element = -1;  // refined element of the seed
    int extremum = -1;
};

struct GapRecord {
    int spanStart = -1, spanEnd = -1;  // with the decided modules beside the gap that aren't seeds
    int gapStart = -1, gapEnd = -1;    // outermost undecided modules
    GapSide left, right;
    float score = 0;  // highest first
    int index = 0;    // in order of place
};

// Derivative at the end of a refined element; neighbours in a list alternate in sign.
using EdgeList = std::vector<IndexedValue>;

// What a look at an odd gap found. Modules from the seeds up to the boundaries take the seeds' colours.
struct GapBoundaries {
    struct Boundary {
        int module = -1;  // -1 = none
        int colour = -1;
    };
    Boundary left, right;
    bool needsGreyFill = false;  // the edges tell nothing
};

// Searches the colour changes of a gap between a seed from a peak and one from a valley.
GapBoundaries FindGapBoundaries(const EanUpcGrid& grid, const GapRecord& gap, const EdgeList& edges,
                                const std::vector<GapRecord>& allGaps);

}  // namespace orvane::lvx
