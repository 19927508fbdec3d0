#pragma once

#include <cstdint>

#include "platform/base/barcode_format_names.h"
#include "settings/barcode_format.h"

// Formats that several places treat alike. A set that one place alone wants stands there, named after its use.
namespace orvane {

// Codes that are one row of bars. What finds such codes, or decides how to read them, serves all of them.
constexpr uint64_t kLinearFormatMask = [] {
    uint64_t formats = 0;
    for (const BarcodeFormatNames& row : kBarcodeFormatNames) {
        if (row.isLinear) formats |= row.formats;
    }
    return formats;
}();

constexpr uint64_t kCode39Formats = BF_CODE_39 | BF_CODE_39_EXTENDED;
constexpr uint64_t kTelepenFormats = BF_TELEPEN | BF_TELEPEN_NUMERIC;
constexpr uint64_t kPlainLinearFormats = kLinearFormatMask & ~kTelepenFormats;

constexpr uint64_t kEanUpcFormats = BF_EAN_13 | BF_EAN_8 | BF_UPC_A | BF_UPC_E;
constexpr uint64_t kEanUpcAFormats = BF_EAN_13 | BF_EAN_8 | BF_UPC_A;
constexpr uint64_t kEan13Formats = BF_EAN_13 | BF_UPC_A;  // the same bars
constexpr uint64_t kAddOnFormats = BF_TWO_DIGIT_ADD_ON | BF_FIVE_DIGIT_ADD_ON;
constexpr uint64_t kShortCharacterFormats = kEanUpcFormats | kAddOnFormats;

constexpr uint64_t kDataBarRowFormats = BF_GS1_DATABAR_OMNIDIRECTIONAL | BF_GS1_DATABAR_TRUNCATED;
constexpr uint64_t kExpandedFormats = BF_GS1_DATABAR_EXPANDED | BF_GS1_DATABAR_EXPANDED_STACKED;
constexpr uint64_t kStackedDataBarFormats =
    BF_GS1_DATABAR_STACKED | BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL | BF_GS1_DATABAR_EXPANDED_STACKED;

// GS1 composites: a linear code, and its component above it.
constexpr uint64_t kFormatsWithComponent = BF_CODE_128 | BF_GS1_DATABAR | kEanUpcFormats;
constexpr uint64_t kComponentFormats = BF_PDF417 | BF_MICRO_PDF417;

// Rows of short bars, told by their heights.
constexpr uint64_t kPostalFormats = BF_POSTALCODE | BF_PHARMACODE_TWO_TRACK;

}  // namespace orvane
