#pragma once

#include "deblur/eanupc/eanupc_seeding.h"
#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

// Confirms the seeds that are runs of one module, fills the gaps between such runs, and completes digits that have few
// seeds from the finer elements.
void CheckSeedLevels(EanUpcGrid& grid, EanUpcSamples& samples);

}  // namespace orvane::lvx
