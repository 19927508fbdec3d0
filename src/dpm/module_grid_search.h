#pragma once

#include "dpm/dpm_records.h"

namespace orvane::lvx {

// Finds the columns and rows of modules of an upright code, and their pitches. `useDotGrid`: try the gaps between dots
// first; afterwards whether the strips come from there. An axis without strips couldn't be read.
void SearchModuleGrid(DPMDecodeContext& context, bool& useDotGrid);

}  // namespace orvane::lvx
