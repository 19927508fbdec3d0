#pragma once

#include <cstdint>

#include "settings/barcode_format.h"

// Linear formats that are read alike.
namespace orvane::lvx {

constexpr uint64_t kTelepenFormats = BF_TELEPEN | BF_TELEPEN_NUMERIC;
constexpr uint64_t kDataBarRowFormats = BF_GS1_DATABAR_OMNIDIRECTIONAL | BF_GS1_DATABAR_TRUNCATED;
constexpr uint64_t kExpandedFormats = BF_GS1_DATABAR_EXPANDED | BF_GS1_DATABAR_EXPANDED_STACKED;

}  // namespace orvane::lvx
