#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

// Whether each digit of the complete grid, blurred as the symbol is, looks like the profile, and no other digit in its
// place would do clearly better. A wrong digit that passes the check digit is worse than none.
bool ExplainsProfile(const EanUpcGrid& grid);

// The same for an EAN/UPC symbol that was found by its elements: module counts from left to right, and the places in
// the profile where each element begins and the last one ends. A mirrored symbol runs from right to left.
bool ExplainsProfile(std::span<const double> profile, const std::vector<int>& moduleCounts, uint64_t format,
                     bool isMirrored, const std::vector<double>& borders);

}  // namespace orvane::lvx
