#pragma once

#include <cstdint>

#include "pipeline/format_groups.h"

namespace orvane::lvx {

// Public formats of the container's first group, as the network models name them; 0 when there is none.
uint64_t MapDeblurFormatFlagsToBarcodeFormat(const BarcodeFormatContainer& container);

}  // namespace orvane::lvx
