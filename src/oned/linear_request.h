#pragma once

#include <cstdint>
#include <vector>

#include "pipeline/decode_hints.h"
#include "settings/barcode_format.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// What a linear decoder is asked for.
struct LinearRequest {
    DecodeHints* hints = nullptr;
    const std::vector<LVX_BarcodeFormatSpecification*>* specifications = nullptr;  // without them those of the hints
    uint64_t format = BF_DEFAULT;
};

}  // namespace orvane::lvx
