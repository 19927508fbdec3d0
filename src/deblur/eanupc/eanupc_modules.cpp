/*
 * Finds which modules a stretch of the profile covers, and moves seeds between modules when an
 * extremum reaches into the one beside it. A move hands over the decision with its position and
 * element, then updates the modules around it, so the functions that slide or relocate seeds go
 * through MoveModuleAssignment. The remaining functions read runs, boundaries and grey levels from
 * the grid for use in later decisions. Most of them return -1 when there is no answer.
 */
#include "deblur/eanupc/eanupc_modules.h"

#include <algorithm>
#include <cmath>

#include "platform/base/mathutils.h"

namespace orvane::lvx {

float EanUpcGrid::ValueAt(int pixel) const {
    if (profileCount <= 0) return 0;
    return float(profile[std::clamp(pixel, 0, profileCount - 1)]);
}

int EndOfEqualRun(const EanUpcGrid& grid, int module, int step) {
    const int colour = grid.ColourAt(module);
    while (grid.IsOfColour(module + step, colour)) module += step;
    return module;
}

// Both ranges include their ends: a module of pixels 10 to 14 and a window from 13 to 18 overlap
// by 14 - 13 + 1 = 2. In an ordered grid a binary search finds the start and the loop stops behind
// the window; otherwise the whole grid is scanned. Equal overlaps stay in module order.
std::vector<ModuleOverlap> FindOverlappingModules(const EanUpcGrid& grid, int firstPixel, int lastPixel) {
    std::vector<ModuleOverlap> found;
    const auto begin = grid.modules.begin(), end = grid.modules.end();
    const auto isBefore = [&](const EanUpcModule& module) { return module.endPixel < firstPixel; };
    const auto first = grid.isOrdered ? std::partition_point(begin, end, isBefore) : begin;
    for (int m = static_cast<int>(first - begin); m < grid.Size(); ++m) {
        const EanUpcModule& module = grid.modules[m];
        if (grid.isOrdered && module.startPixel > lastPixel) break;
        if (module.endPixel < firstPixel || module.startPixel > lastPixel) continue;
        found.push_back({m, std::min(module.endPixel, lastPixel) - std::max(module.startPixel, firstPixel) + 1});
    }
    std::stable_sort(found.begin(), found.end(),
                     [](const ModuleOverlap& a, const ModuleOverlap& b) { return a.overlap > b.overlap; });
    return found;
}

std::vector<ModuleOverlap> FindModulesNear(const EanUpcGrid& grid, int centre, float width) {
    return FindOverlappingModules(grid, MathUtils::round(centre - width / 2), MathUtils::round(centre + width / 2));
}

int FindAlternativeModule(const EanUpcGrid& grid, int module) {
    const auto near = FindModulesNear(grid, grid.modules[module].position, grid.moduleWidth);
    // Only the two best overlaps count. If another module holds more of the window than this one,
    // it is the answer.
    for (size_t i = 0; i < near.size() && i < 2; ++i) {
        if (near[i].module != module) return near[i].module;
    }
    return -1;
}

namespace {

// Modules between two seeds that aren't neighbouring elements lose their standing when one of the seeds moves.
void ReleaseUpToNextSeed(EanUpcGrid& grid, int module, int step) {
    int seed = module + step;
    while (grid.Has(seed) && !grid.HasFlag(seed, EUF_SEEDED)) seed += step;
    if (!grid.Has(seed) || seed == module + step) return;
    // Seeds from elements 7 and 8 are neighbours and leave the modules between them alone; with 7
    // and 9 an element lies between, so those modules are released.
    if (std::abs(grid.elementOfModule[seed] - grid.elementOfModule[module]) < 2) return;
    for (int m = module + step; m != seed; m += step) grid.modules[m].keep = false;
}

// Walks outward over seeds that could each move one module further, to an unseeded module; -1 = there is none.
int FindFreeModuleOutward(const EanUpcGrid& grid, int start, int step) {
    for (int j = start; grid.Has(j); j += step) {
        if (grid.ForcesOwnColour(j) || !grid.HasFlag(j, EUF_SEEDED)) return -1;
        const auto near = FindModulesNear(grid, grid.modules[j].position, grid.moduleWidth);
        if (near.size() < 2) return -1;
        if (near[0].module != j && near[1].module != j) continue;

        const ModuleOverlap& own = near[0].module == j ? near[0] : near[1];
        const ModuleOverlap& other = near[0].module == j ? near[1] : near[0];
        // The outward module needs more than 0.3 of the seed's own overlap: with 10 pixels in its
        // own module, more than 3 in the next. If that one is seeded too, the walk goes on and
        // asks the same of it.
        if (other.overlap <= 0.3f * own.overlap || other.module != j + step) return -1;
        if (!grid.HasFlag(other.module, EUF_SEEDED)) return other.module;
    }
    return -1;
}

NeighbourStretch DescribeStretch(const EanUpcGrid& grid, int beside, int step, int colour) {
    NeighbourStretch stretch;
    int end = beside - step;
    // Undecided modules differ from the run's colour as well, so they belong to the stretch.
    for (int m = beside; grid.Has(m) && grid.modules[m].colour != colour; m += step) {
        end = m;
        if (grid.IsSeeded(m)) stretch.seed = m;
    }
    if (end == beside - step) return stretch;
    stretch.first = std::min(beside, end);
    stretch.last = std::max(beside, end);
    return stretch;
}

int FindBoundaryPosition(const EanUpcGrid& grid, int beside, int step, int colour) {
    int position = -1;
    for (int m = beside; grid.IsOfColour(m, colour); m += step) {
        if (grid.IsSeeded(m)) return grid.modules[m].position;
        // Without a seed, the centre of the last module reached is returned; a module with a
        // forced colour ends the walk.
        position = grid.CentrePixel(m);
        if (grid.ForcesOwnColour(m)) break;
    }
    return position;
}

}  // namespace

void ClearSeed(EanUpcGrid& grid, int module) {
    grid.Undecide(module);
    grid.modules[module].position = 0;
    grid.modules[module].recordIndex = -1;
    grid.elementOfModule[module] = -1;
}

// `from` and `to` must differ, or the final ClearSeed would wipe the decision. It comes last
// because `source` refers to the module being cleared.
void MoveSeed(EanUpcGrid& grid, int from, int to) {
    const EanUpcModule& source = grid.modules[from];
    EanUpcModule& target = grid.modules[to];
    grid.Decide(to, source.colour, source.flags);
    target.position = source.position;
    target.recordIndex = source.recordIndex;
    grid.elementOfModule[to] = grid.elementOfModule[from];
    ClearSeed(grid, from);
}

void MoveModuleAssignment(EanUpcGrid& grid, int from, int to) {
    MoveSeed(grid, from, to);
    EanUpcModule& target = grid.modules[to];
    target.keep = true;
    if (target.flags & EUF_LEVEL_CONFIRMED) {
        // A confirmed seed is one module wide, so its neighbours have the other colour. The old
        // marks go first: a module beside both places would otherwise lose its new one. When a bar
        // moves from 20 to 21, modules 20 and 22 become spaces unless seeded.
        for (int m : {from - 1, from + 1}) {
            if (grid.Has(m)) grid.modules[m].flags &= ~EUF_INFERRED;
        }
        for (int m : {to - 1, to + 1}) {
            if (grid.Has(m) && !grid.HasFlag(m, EUF_SEEDED)) grid.Decide(m, 1 - target.colour, EUF_INFERRED);
        }
    }
    ReleaseUpToNextSeed(grid, to, -1);
    ReleaseUpToNextSeed(grid, to, 1);
}

int RelocateModule(EanUpcGrid& grid, int from, int to) {
    if (to < 0) to = FindAlternativeModule(grid, from);
    if (to < 0) return -1;
    MoveModuleAssignment(grid, from, to);
    return to;
}

int SlideSeedsOutward(EanUpcGrid& grid, int first, int last) {
    const int colour = grid.ColourAt(first);
    const int freeLeft = FindFreeModuleOutward(grid, first - 1, -1);
    const int freeRight = FindFreeModuleOutward(grid, last + 1, 1);
    // Exactly one side must have room. With two free sides nothing tells which way the run should
    // grow.
    if ((freeLeft < 0) == (freeRight < 0)) return -1;

    const int side = freeLeft >= 0 ? 0 : 1;
    const int step = side == 0 ? -1 : 1;
    const int beside = side == 0 ? first - 1 : last + 1;
    const int freeModule = side == 0 ? freeLeft : freeRight;
    // The outermost seed moves first, so that each target has been vacated. For a run 10 to 11
    // with 14 free: 13 goes to 14, 12 to 13, and then 12 joins the run.
    for (int to = freeModule; to != beside; to -= step) MoveModuleAssignment(grid, to - step, to);
    grid.Decide(beside, colour, EUF_GROWN);
    return side;
}

NeighbourStretches DescribeNeighbourRuns(const EanUpcGrid& grid, int first, int last) {
    const int colour = grid.ColourAt(first);
    return {DescribeStretch(grid, first - 1, -1, colour), DescribeStretch(grid, last + 1, 1, colour)};
}

BoundaryPositions FindRunBoundaryPositions(const EanUpcGrid& grid, int module) {
    const int colour = grid.ColourAt(module);
    if (colour == -1) return {};
    const int first = EndOfEqualRun(grid, module, -1), last = EndOfEqualRun(grid, module, 1);
    // One undecided end leaves the extent of the run open, so both positions are unknown.
    if (grid.IsUndecided(first - 1) || grid.IsUndecided(last + 1)) return {};
    return {FindBoundaryPosition(grid, first - 1, -1, 1 - colour), FindBoundaryPosition(grid, last + 1, 1, 1 - colour)};
}

float ProfileExcessAroundModule(const EanUpcGrid& grid, int module, float level) {
    if (!grid.IsSeeded(module) || grid.IsUndecided(module)) return -1;
    const bool isBar = grid.modules[module].colour == 1;
    const BoundaryPositions boundaries = FindRunBoundaryPositions(grid, module);
    for (int position : {boundaries.left, boundaries.right}) {
        if (position < 0) continue;
        const float value = grid.ValueAt(position);
        // The profile in a neighbouring run is still beyond the level, so the level doesn't
        // separate this run.
        if (isBar ? value > level : value < level) return -1;
    }

    // The extremum's own pixel isn't counted. For a bar with level 100 and values 90, 110, 130,
    // 120, 80 around the peak of 130, the sum is 10 + 20 = 30.
    double sum = 0;
    for (int step : {-1, 1}) {
        for (int i = grid.modules[module].position + step; grid.IsInsideProfile(i); i += step) {
            const double beyond = isBar ? grid.profile[i] - level : level - grid.profile[i];
            if (beyond < 0) break;
            sum += beyond;
        }
    }
    return float(sum);
}

int ColourFromOverlappingNeighbour(const EanUpcGrid& grid, int module) {
    const EanUpcModule& own = grid.modules[module];
    const int half = (own.endPixel - own.startPixel + 1) / 2;
    int colour = -1;

    int before = module - 1;
    while (grid.Has(before) && !grid.IsSeeded(before)) --before;
    // For pixels 20 to 25 half is 3; an element ending at 23 covers 4 of them and passes its
    // colour on. The right side is checked second and wins if both qualify.
    if (grid.Has(before) && grid.modules[before].elemEnd - own.startPixel + 1 > half) colour = grid.ColourAt(before);

    int after = module + 1;
    while (grid.Has(after) && !grid.IsSeeded(after)) ++after;
    if (grid.Has(after) && own.endPixel - grid.modules[after].elemStart + 1 > half) colour = grid.ColourAt(after);
    return colour;
}

float MedianOfPairValues(std::vector<IndexedValue>& pairs) {
    if (pairs.empty()) return 0;
    std::sort(pairs.begin(), pairs.end(),
              [](const IndexedValue& a, const IndexedValue& b) { return a.value < b.value; });
    const size_t middle = pairs.size() / 2;
    if (pairs.size() % 2 == 1) return pairs[middle].value;
    return (pairs[middle - 1].value + pairs[middle].value) / 2;
}

// Lies beyond the single median, towards the wide one, by a quarter of their distance or by the
// ratio's term if that is larger. Bars with medians 140 and 200 and ratio 0.8: max(10, 15) = 15,
// so 155. For spaces the sign turns the direction round.
float ColourLevelFromMedians(std::vector<IndexedValue>& singles, std::vector<IndexedValue>& wides, int colour,
                             const ColourPair& ratio) {
    const float single = MedianOfPairValues(singles);
    const float wide = MedianOfPairValues(wides);
    const float sign = colour == 1 ? 1.0f : -1.0f;
    const float quarterStep = 0.25f * sign * (wide - single);
    return single + sign * std::max(ratio.Of(colour) * 50 - 30, quarterStep);
}

// With levels of 120 and 90, 130 is a bar, 80 a space and 100 undecided, whichever level belongs
// to which colour. A value equal to a level is undecided too.
int ClassifyGreyLevel(float value, const ColourPair& levels) {
    if (value > levels.bar && value > levels.space) return 1;
    if (value < levels.bar && value < levels.space) return 0;
    return -1;
}

}  // namespace orvane::lvx
