#pragma once

#include <cstdint>

#include "oned/oned_row_decoder.h"

namespace orvane::lvx {

// Codes whose characters, or whole symbols, have a fixed number of elements.
bool HasFixedStructure(uint64_t format);

// The row's start and stop unit are as many elements apart as whole characters take.
bool HoldsWholeCharacters(const LVXOnedRowDecoder& row);

}  // namespace orvane::lvx
