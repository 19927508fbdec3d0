#pragma once

#include <vector>

namespace orvane::lvx {

class LVXOnedDecoderBase;

// Puts a unit where it belongs in the decoder's unit sequence, in place of weaker ones that it covers. False when it
// has no place there. Units that lie `tolerance` apart still touch; -1 = as usual.
bool PlaceUnitInSequence(LVXOnedDecoderBase& decoder, int unitIndex, std::vector<int>& removedUnits, int tolerance);

// The same for a unit of a single row, as if others agreed on it.
bool PlaceUnconfirmedUnit(LVXOnedDecoderBase& decoder, int unitIndex);

// Sets the characters of a complete sequence by the values read.
void RefreshPatternCharacters(LVXOnedDecoderBase& decoder);

}  // namespace orvane::lvx
