#pragma once

#include "matrix/dotcode/dotcode_decode_request.h"

namespace orvane::lvx {

// Draws the unit's image so that the symbol lies straight and has modules as high as wide: fills the request's
// rectified image, the corners in it and the module size. `binary` is the unit's image made binary.
void RectifyDotCodeArea(DotCodeDecodeRequest& request, const OVRef<OVMatrix>& binary);

}  // namespace orvane::lvx
