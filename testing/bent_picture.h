#pragma once

#include "testing/symbol_picture.h"

namespace orvane::testing {

// How far waves push the paper, in pixels: points move along x by their row and along y by their column.
struct Bend {
    double alongX = 0, alongY = 0;
    // Of a wave across the whole picture; pi makes a single arc.
    double wavesX = 8.2, wavesY = 6.9;
};
// The picture on bent paper, with the corners where they then lie.
SymbolPicture BendPicture(const SymbolPicture& flat, const Bend& bend);

}  // namespace orvane::testing
