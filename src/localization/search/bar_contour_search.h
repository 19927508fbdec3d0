#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "platform/imaging/contour_image.h"
#include "platform/imaging/spatial_index_of_polygons.h"

namespace orvane::lvx {

// Finds linear, PDF417 and postal codes among the bars of a classified contour image. The index holds the bars by their
// centres, the small ones behind the others.
void LocateLinearAndPostalByContours(OVContourImg& contours, std::vector<OVRef<LVX_CodeArea>>& areas,
                                     const OVRef<OVSpatialIndexOfPolygons>& index);

}  // namespace orvane::lvx
