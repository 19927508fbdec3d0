#pragma once

#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

// Widens or narrows runs by a module where their grey levels ask for it. True: a run was found to change, even if it
// stayed as it was.
bool RefineRunWidths(EanUpcGrid& grid);

}  // namespace orvane::lvx
