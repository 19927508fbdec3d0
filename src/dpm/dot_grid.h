#pragma once

#include "dpm/dpm_records.h"

namespace orvane::lvx {

// Finds the strips of a code made of separate dots from the gaps around them. Without a full grid there are none.
void FitDotGrid(DPMDecodeContext& context);

}  // namespace orvane::lvx
