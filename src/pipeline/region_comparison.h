#pragma once

#include "platform/imaging/regions/region_object.h"

namespace orvane::lvx {

// 0 when the regions lie on different places; else which one to keep: 1 the first, 2 the second.
int CompareRegionsOfOnePlace(const OVRegionObject& first, const OVRegionObject& second);

// Whether the region's coordinates are those of the region image, or of the page (null).
bool HasCoordinatesOf(const OVRegionImageInfo* image, const OVRegionObject& region);
// From the region's coordinates to those of a region image. Empty when both are the same.
OVRef<OVMatrix> CalcTransformTo(const OVRegionImageInfo* image, const OVRegionObject& region);
OV_Quad GetQuadIn(const OVRegionImageInfo* image, const OVRegionObject& region);

}  // namespace orvane::lvx
