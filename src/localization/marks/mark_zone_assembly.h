#pragma once

#include <vector>

#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

// Makes zones of a region full of marks of one class, `pitch` pixels apart, and takes the region out of the index.
void AssembleZonesFromBlock(MarkMatrixLocatorContext& context, MarkSizeClass& sizeClass,
                            const std::vector<int>& entries, const IndexRegion& region, int pitch,
                            CodeAreas& candidates);

void ClearRegion(MarkMatrixLocatorContext& context, const IndexRegion& region);

// The border belongs to the quad, whichever way it runs.
bool PointInZoneQuad(const OVPoint_<int>& point, const OVQuadPoints& vertices);

}  // namespace orvane::lvx
