#pragma once

#include "platform/base/ovquad.h"

namespace orvane::lvx {

// Whether two results lie on one place.
bool DoQuadsOverlap(const OV_Quad& first, const OV_Quad& second);
OVPoint_<int> CalcMeanVertex(const OV_Quad& quad);

}  // namespace orvane::lvx
