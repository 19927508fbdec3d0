#pragma once

#include <vector>

#include "decode/units/decode_unit.h"

namespace orvane::lvx {

// Whether a is to run before b.
bool CompareDecodeUnits(const MultiThreadUnit& a, const MultiThreadUnit& b);

// Spreads runs of EAN/UPC units among the units behind them and moves pharmacode units towards the end.
void ReorderDecodeUnits(std::vector<MultiThreadUnit>& units);

}  // namespace orvane::lvx
