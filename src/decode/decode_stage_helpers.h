#pragma once

#include "platform/base/ovpoint.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Maps a point and truncates it; a null transform leaves the target alone. 2 x 3 or 3 x 3.
void PerspectiveTransformPoint(const OVPoint_<int>& source, OVPoint_<int>& target, const OVMatrix* transform);

}  // namespace orvane::lvx
