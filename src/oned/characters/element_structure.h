#pragma once

#include <cstdint>

#include "oned/rows/oned_row_decoder.h"

namespace orvane::lvx {

// Codes whose characters, or whole symbols, have a fixed number of elements.
bool HasFixedStructure(uint64_t format);

// The row's start and stop unit are as many elements apart as whole characters take.
bool HoldsWholeCharacters(const LVXOnedRowDecoder& row);

// Elements of a character, with the gap behind it; -1 where they vary.
int CountCharacterElements(uint64_t format);

// Characters between the row's start and stop. 0 when no whole number of them fits in: thin elements have run together,
// and the characters lie beside their places.
int CountCharacters(const LVXOnedRowDecoder& row);

}  // namespace orvane::lvx
