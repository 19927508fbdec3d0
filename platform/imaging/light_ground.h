#pragma once

#include "platform/base/exported.h"
#include "platform/imaging/ov_matrix.h"

namespace ORVANE_EXPORTED orvane {

// Whether a dark code may stand anywhere in this grey picture. Pages of text and tables have no such place once they
// are inverted: between the letters there is nothing but dark paper.
bool HasLightGround(const OVMatrix& grey);

}  // namespace orvane
