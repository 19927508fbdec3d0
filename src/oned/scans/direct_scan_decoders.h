#pragma once

#include <cstdint>

#include "main/lvx_img_readbarcode/records/result.h"

namespace orvane::lvx {

// A UPC-A code reads as an EAN-13 code whose text begins with 0. Makes it one where `formats` has UPC-A. False when the
// result is an EAN-13 code that wasn't asked for.
bool NameEanAsWanted(matrixcore::Result& result, uint64_t formats);

}  // namespace orvane::lvx
