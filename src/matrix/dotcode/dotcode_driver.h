#pragma once

#include "matrix/dotcode/dotcode_decode_request.h"

namespace orvane::lvx {

// True when the request's result holds a symbol.
bool DecodeDotCodeArea(DotCodeDecodeRequest* request);

}  // namespace orvane::lvx
