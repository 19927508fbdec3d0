#pragma once

#include "platform/imaging/regions/region_object.h"

namespace orvane::lvx {

// 0 when the regions lie on different places; else which one to keep: 1 the first, 2 the second.
int CompareRegionsOfOnePlace(const OVRegionObject& first, const OVRegionObject& second);

}  // namespace orvane::lvx
