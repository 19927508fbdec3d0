#pragma once

#include "dpm/dpm_records.h"

namespace orvane::lvx {

// Moves the lines of the strips to where the modules begin and end in the grey picture.
void FitStripEdgesToImage(DPMDecodeContext& context);

// Adds strips up to the borders of the code and in gaps; then drops blank ones at the borders.
void ExtendModuleStrips(DPMDecodeContext& context);

}  // namespace orvane::lvx
