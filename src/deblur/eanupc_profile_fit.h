#pragma once

#include "deblur/eanupc_types.h"

namespace orvane::lvx {

// Whether each digit of the complete grid, blurred as the symbol is, looks like the profile, and no other digit in its
// place would do clearly better. A wrong digit that passes the check digit is worse than none.
bool ExplainsProfile(const EanUpcGrid& grid);

}  // namespace orvane::lvx
