#pragma once

#include "deblur/grid/deblur_types.h"
#include "deblur/grid/region_of_interest.h"

namespace orvane::lvx {

// Walks each axis of an upright code from border to border in steps of a module and lets each step snap to what the
// profile shows: to the middle between module centres, or with `edgeMode`, for blurred codes, to module borders.
// With `integerStepping` a snapped line doesn't move the ones after it. Expected counts, when given, keep the steps
// even. False, and no lines, for an empty rectangle or without module sizes.
bool LocateModuleGridLines(const PixelRect& codeRect, const ModuleSizes& moduleSizes, const EdgeRegions& regions,
                           GridLines& lines, bool edgeMode, bool integerStepping,
                           const ModuleCounts* expectedCounts = nullptr);

// Spaces the lines of an axis evenly when their number doesn't fit. `keptAtEnds`: that many stay at either end.
void CompleteGridLines(const PixelRect& codeRect, const ModuleCounts& counts, GridLines& lines, int keptAtEnds);

// False for an empty rectangle or count.
bool BuildUniformGridLines(const PixelRect& rect, const ModuleCounts& counts, GridLines& lines);

}  // namespace orvane::lvx
