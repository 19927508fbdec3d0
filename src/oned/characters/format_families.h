#pragma once

#include <cstdint>

#include "settings/barcode_format.h"

// Linear formats that share a way of printing.
namespace orvane::lvx {

constexpr uint64_t kTelepenFormats = BF_TELEPEN | BF_TELEPEN_NUMERIC;
constexpr uint64_t kDataBarRowFormats = BF_GS1_DATABAR_OMNIDIRECTIONAL | BF_GS1_DATABAR_TRUNCATED;
constexpr uint64_t kExpandedFormats = BF_GS1_DATABAR_EXPANDED | BF_GS1_DATABAR_EXPANDED_STACKED;

// Elements are narrow or wide, nothing between.
constexpr uint64_t kTwoWidthFormats =
    BF_CODE_39 | BF_CODABAR | BF_ITF | BF_INDUSTRIAL_25 | BF_CODE_11 | BF_MATRIX_25 | kTelepenFormats;
// The same with the formats that are read as one of them.
constexpr uint64_t kTwoWidthFormatsAndVariants = kTwoWidthFormats | BF_CODE_39_EXTENDED | BF_CODE_32;

// A gap that carries no data separates the characters.
constexpr uint64_t kGapFormats = BF_CODE_39 | BF_CODABAR | BF_CODE_11 | BF_MATRIX_25;

}  // namespace orvane::lvx
