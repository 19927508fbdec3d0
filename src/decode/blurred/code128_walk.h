#pragma once

#include <vector>

#include "decode/blurred/code128_checks.h"

namespace orvane::lvx {

// A character in one band; -1 = the band lost its place there.
struct BandCharacterSpan {
    int first = -1, last = -1;
    int width = 0;  // samples

    bool IsLost() const { return first < 0; }
};

// One character position in all bands, and in the engine that is tried last of them.
struct CharacterColumn {
    std::vector<BandCharacterSpan> spans;
    int chosenBand = -1;
};

// Cuts the elements of every band into characters, and mends elements that blur has merged or split. The columns are
// in reading order; none = the code can't be followed.
std::vector<CharacterColumn> WalkCode128Characters(const DeblurBands& bands, OneD_Debluring& engine,
                                                   Code128Width& width, int direction);

}  // namespace orvane::lvx
