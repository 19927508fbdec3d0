#pragma once

#include <vector>

#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

struct EanUpcSamples {
    std::vector<IndexedValue> barSingles, spaceSingles;  // runs of one module
    std::vector<IndexedValue> barWides, spaceWides;
    std::vector<IndexedValue>& SinglesOf(int colour) { return colour == 1 ? barSingles : spaceSingles; }
    std::vector<IndexedValue>& WidesOf(int colour) { return colour == 1 ? barWides : spaceWides; }
};

// Gives each strong extremum the module it lies in, `ranking` being the numbers of the extrema by contrast, and derives
// the symbol's grey levels from these seeds. False: the seeds contradict the hypothesis.
bool SeedModules(EanUpcGrid& grid, const EanUpcHypothesis& hypothesis, const std::vector<int>& ranking,
                 EanUpcSamples& samples);

}  // namespace orvane::lvx
