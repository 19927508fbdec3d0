#pragma once

#include <optional>

#include "main/lvx_img_readbarcode/aztec_grid_fit.h"

// The rings of a bull's-eye are dark and light in turn, from the middle module on.
namespace orvane::lvx {

// Of the last ring, in modules from the middle.
constexpr int kCompactRadius = 4, kFullRadius = 6;

struct AztecRings {
    bool isCompact;
    float alike;  // share of the modules that have the colour of their ring
};

// Lays the grid over the bull's-eye whose middle lies up to a module from (0, 0).
std::optional<AztecRings> FitAztecRings(AztecGridFit& grid);

// Whether the innermost rings lie about a place on the grid. Tells quickly where fitting is worth while.
bool HasInnerRings(const AztecGridFit& grid, const OVPoint_<float>& middle);

}  // namespace orvane::lvx
