#pragma once

#include <cstdint>

#include "deformation/engine/code_side.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// What the search for the curved sides of a code around a cylinder needs to know.
struct CylinderCode {
    const OVMatrix& binary;
    float moduleSize;
    bool isDataMatrix;
    std::array<bool, 4> isCurved;  // by side
};

// Lays a parabola along each curved side, by its edge points. The seed decides on the random draws. False when a side
// has too few points.
bool FitCylinderSides(const CylinderCode& code, uint32_t seed, CodeSides& sides);

}  // namespace orvane::lvx
