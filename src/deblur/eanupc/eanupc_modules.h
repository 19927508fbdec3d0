#pragma once

#include <vector>

#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

// The modules under a window of the profile, the one with most pixels in it first.
std::vector<ModuleOverlap> FindOverlappingModules(const EanUpcGrid& grid, int firstPixel, int lastPixel);
std::vector<ModuleOverlap> FindModulesNear(const EanUpcGrid& grid, int centre, float width);
// The module beside `module` into which its extremum reaches; -1 = none.
int FindAlternativeModule(const EanUpcGrid& grid, int module);

void ClearSeed(EanUpcGrid& grid, int module);
// Hands the decision of one module to another one and leaves the first undecided.
void MoveSeed(EanUpcGrid& grid, int from, int to);
// The same, and settles what follows for the modules around.
void MoveModuleAssignment(EanUpcGrid& grid, int from, int to);
// The same; `to` < 0 = the alternative module. Returns where the decision went, -1 = it stayed.
int RelocateModule(EanUpcGrid& grid, int from, int to = -1);
// Makes room for the run first..last to grow by one module. Returns the side, 0 left or 1 right; -1 = no room.
int SlideSeedsOutward(EanUpcGrid& grid, int first, int last);

// The modules of another colour beside a run.
struct NeighbourStretch {
    int first = 0, last = -1;
    int seed = -1;  // its seeded module furthest from the run
    int Count() const { return last - first + 1; }
};
struct NeighbourStretches {
    NeighbourStretch left, right;
    const NeighbourStretch& On(int side) const { return side == 0 ? left : right; }
};
NeighbourStretches DescribeNeighbourRuns(const EanUpcGrid& grid, int first, int last);

// Profile positions in the runs beside the module's own; -1 = unknown.
struct BoundaryPositions {
    int left = -1, right = -1;
};
BoundaryPositions FindRunBoundaryPositions(const EanUpcGrid& grid, int module);

// By how much the profile around the module's extremum passes the level, summed up; -1 = can't be told.
float ProfileExcessAroundModule(const EanUpcGrid& grid, int module, float level);
// Colour of a seeded neighbour whose element covers more than half of the module; -1 = none.
int ColourFromOverlappingNeighbour(const EanUpcGrid& grid, int module);

float MedianOfPairValues(std::vector<IndexedValue>& pairs);  // sorts them; 0 for none
// The level between runs of one module and wider ones.
float ColourLevelFromMedians(std::vector<IndexedValue>& singles, std::vector<IndexedValue>& wides, int colour,
                             const ColourPair& ratio);
int ClassifyGreyLevel(float value, const ColourPair& levels);  // 1 above both, 0 below both, else -1

}  // namespace orvane::lvx
