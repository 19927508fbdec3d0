#pragma once

#include <cstdint>

#include "main/lvx_barcodezoneformatdetection/edges/bound_probe_line.h"

namespace orvane::lvx {

// Which halves of the lines outside of a probe show ink.
struct OuterInk {
    bool firstHalf = false, secondHalf = false;
    bool IsOnBothHalves() const { return firstHalf && secondHalf; }
};

// Whether the code goes on outside of the line. The halves are wanted or null.
bool IsInsideCode(BdProbeLineWithNeighbour& probe, uint32_t groups, OuterInk* halves);

// Whether colours change much more often outside of the line than inside: print that doesn't belong to the code.
bool IsOuterBusier(BdProbeLineWithNeighbour& probe);

}  // namespace orvane::lvx
