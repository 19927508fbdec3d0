#pragma once

#include <vector>

#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

// Lays the zone's corners around the rows and columns that the marks make along the zone's grid directions. Without
// such rows the corners stay.
void FitZoneQuadByProjection(const MarkMatrixLocatorContext& context, const MarkSizeClass& sizeClass,
                             std::vector<int> entries, const IndexRegion& region, CodeAreaRefinedBounds& zone);

}  // namespace orvane::lvx
