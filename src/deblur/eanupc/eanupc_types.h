#pragma once

#include <vector>

#include "deblur/bars/debluring_records.h"
#include "deblur/eanupc/eanupc_layout.h"

namespace orvane::lvx {

// How a module came by its colour; bits of `EanUpcModule::flags`.
enum EanUpcModuleFlag : int {
    EUF_SEEDED = 0x1,           // from a peak or valley of the profile
    EUF_LEVEL_CONFIRMED = 0x2,  // its grey level is that of a bar or space of one module
    EUF_INFERRED = 0x4,         // from a confirmed neighbour
    EUF_PROVISIONAL = 0x8,      // last resort of the section re-reading, which undoes it before it runs again
    EUF_GAP_FILLED = 0x10,      // while a gap between two seeds was split
    EUF_EXTENDED = 0x20,        // from a neighbour, as its digit has room for a wider run
    EUF_PRESET = 0x40,          // from the layout, or by a rule that needs no seed
    EUF_LAYOUT_FILLED = 0x100,  // from the layout, inside a gap
    EUF_RUN_PLACED = 0x200,     // by the placement of a row of bars
    EUF_GROWN = 0x400,          // taken over by a neighbouring run
};

struct IndexedValue {
    int index;
    float value;
};

struct ModuleOverlap {
    int module;
    int overlap;  // pixels
};

// One value for bars and one for spaces.
struct ColourPair {
    float bar = 0, space = 0;
    float Of(int colour) const { return colour == 1 ? bar : space; }
};

// Grey levels of the symbol at hand, on the profile's scale: bars are high.
struct EanUpcLevels {
    float barMedian = 0, spaceMedian = 0;  // of runs of one module
    float spaceUpper = 0, barLower = 0;    // an undecided module beyond them may be a bar, or a space
    ColourPair ratio;                      // 1 = a single module is as strong as a wide run, 0 = blurred away
    float barOverflow = 0;                 // no space reaches it
    ColourPair wide;                       // between runs of one module and wider ones
    ColourPair mean{-1, -1};               // a bar lies above both, a space below both
};

// Modules to compare the width of a run with.
struct WidthReferences {
    std::vector<IndexedValue> shortRuns, longRuns;
    std::vector<float> contrasts;
};

// The module grid laid over one supposed symbol, with all that the steps of the deblurring know about it. Modules are
// reached by number; outside the grid there is nothing: no colour, no flag, no seed.
struct EanUpcGrid {
    EanUpcGrid(std::vector<EanUpcModule>& modules, const std::vector<OneDDeblurElement>& refinedElements,
               const std::vector<OneDDeblurElement>& extrema, const EanUpcLayout& layout)
        : modules(modules), refinedElements(refinedElements), extrema(extrema), layout(layout) {}

    std::vector<EanUpcModule>& modules;
    const std::vector<OneDDeblurElement>& refinedElements;
    const std::vector<OneDDeblurElement>& extrema;  // even: peaks, odd: valleys
    EanUpcLayout layout;
    std::vector<int> elementOfModule;  // refined element of a seed; -1 = none
    std::vector<int> extremumMark;     // 1 = grey level unusual for its kind, 2 = the weaker neighbour of such a one
    float moduleWidth = 0;             // pixels
    bool isOrdered = false;            // no module lies before its left neighbour
    EanUpcLevels levels;
    bool sharpGuards = false;

    const double* profile = nullptr;
    const double* derivative = nullptr;
    int profileCount = 0;

    WidthReferences references;  // kept to save allocations

    int Size() const { return int(modules.size()); }
    bool Has(int m) const { return m >= 0 && m < Size(); }
    int ColourAt(int m) const { return Has(m) ? modules[m].colour : -1; }
    bool IsUndecided(int m) const { return Has(m) && modules[m].colour == -1; }
    bool IsOfColour(int m, int colour) const { return Has(m) && modules[m].colour == colour; }
    bool HasFlag(int m, int flags) const { return Has(m) && (modules[m].flags & flags) != 0; }
    bool HasOnlyFlag(int m, int flag) const { return Has(m) && modules[m].flags == flag; }
    bool IsSeeded(int m) const { return Has(m) && modules[m].position > 0; }
    bool IsGuard(int m) const { return IsEanUpcGuardModule(m, layout); }
    int ForcedColour(int m) const { return ExpectedModuleColour(m, layout); }
    bool ForcesOwnColour(int m) const { return Has(m) && MatchesExpectedColour(m, modules[m].colour, layout) == 1; }

    int CentrePixel(int m) const { return (modules[m].startPixel + modules[m].endPixel) / 2; }
    bool IsInsideProfile(int pixel) const { return pixel >= 0 && pixel < profileCount; }
    // At a pixel outside the profile the value at its border counts.
    float ValueAt(int pixel) const;
    float CentreValue(int m) const { return ValueAt(CentrePixel(m)); }
    float SeedValue(int m) const { return ValueAt(modules[m].position); }
    // Whether the seed's extremum is of this colour: peaks are bars.
    bool IsSeededAs(int m, int colour) const {
        return Has(m) && modules[m].recordIndex >= 0 && 1 - modules[m].recordIndex % 2 == colour;
    }

    void Decide(int m, int colour, int flags) {
        modules[m].colour = colour;
        modules[m].flags = flags;
    }
    void Undecide(int m) { Decide(m, -1, 0); }
};

// Last decided module, walking from `module` in direction `step`, whose colour equals that of `module`.
int EndOfEqualRun(const EanUpcGrid& grid, int module, int step);

}  // namespace orvane::lvx
