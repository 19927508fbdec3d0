#pragma once

#include "deblur/eanupc/eanupc_types.h"

namespace orvane::lvx {

// Decides the modules that are still open: from the gaps' edges, then by the rule that a digit has four elements, then
// by grey level and neighbours.
void RefineSectionsPass(EanUpcGrid& grid);

// 1 the layout wants this colour, 0 the digit can't have four elements with it, -1 it can.
int DigitRunCountAllows(const EanUpcGrid& grid, int module, int colour);

// Widens the module's run to an undecided neighbour if its digit allows it. Without `againstGrey` the run is only
// widened on the side that the grey levels leave open.
bool ExtendModuleToUndecidedNeighbour(EanUpcGrid& grid, int module, bool againstGrey);

}  // namespace orvane::lvx
