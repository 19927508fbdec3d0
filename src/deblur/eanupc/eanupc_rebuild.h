#pragma once

#include <vector>

#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

// One element for each run of equal colour. False: a module is undecided or against the layout, or a run can't be one
// element.
bool BuildElementsFromModules(const EanUpcGrid& grid, std::vector<OneDDeblurElement>& elements);

struct ReferenceLengths {
    int shortRun = 1, longRun = 2;
    bool orLonger = false;  // longer runs than `longRun` count as well
};
// Modules around `module` whose runs are known to be short or long; `seedsPerSide` limits how far it looks.
void CollectWidthReferences(const EanUpcGrid& grid, int module, const ReferenceLengths& lengths, int seedsPerSide,
                            WidthReferences& references);

struct WidthVerdict {
    bool isNarrow = false, isWide = false;  // like the short or the long references
    int leaning = 0;                        // 1 to the short ones, 2 to the long ones, 0 undecided
};
WidthVerdict ClassifyModuleWidthByExcess(EanUpcGrid& grid, int module, const ReferenceLengths& lengths);
WidthVerdict ClassifyModuleWidthByLevel(EanUpcGrid& grid, int module, const ReferenceLengths& lengths);
// Whether the module looks like a run of one module or like part of a wider one.
WidthVerdict TestModuleWidth(EanUpcGrid& grid, int module);

// Whether the widths of the rebuilt elements agree with the profile.
bool HavePlausibleWidths(EanUpcGrid& grid, const std::vector<OneDDeblurElement>& elements);

}  // namespace orvane::lvx
