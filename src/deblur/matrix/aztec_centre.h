#pragma once

#include <array>

#include "deblur/grid/deblur_types.h"
#include "deblur/grid/image_module_info.h"

namespace orvane::lvx {

// What the ring around an Aztec bull's-eye tells.
struct AztecCentre {
    int orientation = 0;  // quarter turns clockwise from the upright symbol
    bool isMirrored = false;
    int layers = 0, dataCodewords = 0;
};

// Sizes of both kinds of symbols, in modules.
struct AztecKind {
    explicit AztecKind(bool isFullRange) : isFullRange(isFullRange) {}
    int GetBullsEyeSide() const { return isFullRange ? 13 : 9; }     // its dark outermost ring included
    int GetLightSquareSide() const { return isFullRange ? 11 : 7; }  // within that ring
    int GetModeRing() const { return isFullRange ? 7 : 5; }          // distance from the centre
    int GetHalfSide(int layers) const { return isFullRange ? 2 * layers + 7 + (2 * layers + 6) / 15 : 2 * layers + 5; }

    bool isFullRange;
};

// The colours of the twelve orientation marks in a grid around the centre module.
struct AztecOrientationMarks {
    AztecOrientationMarks(const AztecKind& kind, int centre, const AztecCentre& symbol);
    ModulePositions dark, light;
};

// Reads the mode message from the modules around the bull's-eye. False when it has too many errors.
bool ReadAztecCentre(ImageModuleInfo& modules, const AztecKind& kind, AztecCentre& symbol);

}  // namespace orvane::lvx
