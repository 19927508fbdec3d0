#pragma once

#include "pipeline/code_area.h"

namespace orvane::lvx {

// The transform from the modules of a DataMatrix symbol to a binary image. The symbol's area has its outer borders,
// which move to the centres of the border modules where these can be followed.
OVRef<OVMatrix> FitGridToModuleCentres(const OVMatrix& binary, LVX_CodeArea& symbol, int columns, int rows);

}  // namespace orvane::lvx
