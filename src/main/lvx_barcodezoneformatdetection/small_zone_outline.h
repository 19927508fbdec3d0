#pragma once

#include <optional>

#include "platform/base/ovquad.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// The rectangle round all ink of a zone and of `margin` pixels around it, its corners in the zone's order. None when
// something else lies there too, or when the zone holds the ink more tightly, as a code in perspective does.
std::optional<OVQuadPoints> FindSmallZoneOutline(const OVMatrix& image, const OV_Quad& zone, int margin);

}  // namespace orvane::lvx
