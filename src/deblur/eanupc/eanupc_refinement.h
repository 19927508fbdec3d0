#pragma once

#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

// Corrects the module grid in up to three passes: what contradicts the layout, and runs whose width looks wrong.
void RefineModules(EanUpcGrid& grid);

}  // namespace orvane::lvx
