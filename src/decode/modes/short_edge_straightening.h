#pragma once

#include "pipeline/code_area.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Turns the two edges of a linear zone that run along the bars until the bars beside them are sharpest: a profile taken
// aslant is smeared. True when an edge was turned.
bool StraightenShortEdges(const OVMatrix& greyImage, LVX_CodeArea& area, float scale);

}  // namespace orvane::lvx
