#pragma once

#include "pipeline/code_area.h"

namespace orvane::lvx {

// Whether a zone, whose rows run from left to right through its own picture, reaches the end of the photograph with one
// of its ends alone. Then it may be a part of a code. Who crops a whole code closely doesn't stop at one side.
bool RunsOutOfPicture(const LVX_CodeArea& area);

}  // namespace orvane::lvx
