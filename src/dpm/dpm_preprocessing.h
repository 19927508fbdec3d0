#pragma once

#include "dpm/dpm_records.h"

namespace orvane::lvx {

// Puts the edges onto the border of the code and decides which two are solid. False when it can't be read.
bool PrepareDPMCodeArea(DPMDecodeContext& context);

// Cuts the code out and draws it upright as the new grey image, with its quad, edges and dots. The steps are added to
// `transform`. False when the code has no sound shape.
bool PrepareUprightCodeImage(DPMDecodeContext& context, OVMatrix& transform);

}  // namespace orvane::lvx
