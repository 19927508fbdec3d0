#pragma once

#include <cstdint>

#include "oned/fragment_decoder.h"

namespace orvane::lvx {

// The instance that reads a GS1 DataBar format; null for every other one.
const LVXIFragmentDecoder* SelectDataBarFragmentDecoder(uint64_t format);

}  // namespace orvane::lvx
