#pragma once

#include "dpm/cell_decisions.h"

namespace orvane::lvx {

// Whether the outlines of the marks on and around a module speak for a dark one; where they don't tell, its grey level
// does. False for modules outside the picture.
bool IsDarkByContours(const DPMDecodeContext& context, const CellPlace& place, float meanGrey, float greyThreshold);

}  // namespace orvane::lvx
