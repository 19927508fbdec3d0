#pragma once

#include <cstdint>

#include "platform/base/barcode_format_names.h"
#include "settings/barcode_format.h"

namespace orvane {

// Codes that are one row of bars. What finds such codes, or decides how to read them, serves all of them.
constexpr uint64_t kLinearFormatMask = [] {
    uint64_t formats = 0;
    for (const BarcodeFormatNames& row : kBarcodeFormatNames) {
        if (row.isLinear) formats |= row.formats;
    }
    return formats;
}();
constexpr uint64_t kPlainLinearFormats = kLinearFormatMask & ~(BF_TELEPEN | BF_TELEPEN_NUMERIC);

}  // namespace orvane
