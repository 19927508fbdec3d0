#pragma once

#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

// Good enough to go without a further search.
bool IsGoodZone(const CodeAreaRefinedBounds& zone, int mostLeftover = 34);

// Keeps the good zones, or the best one without any, and of those that overlap on the same grid the better one.
void FilterAndGroupZones(MarkMatrixLocatorContext& context, CodeAreas& areas);

// Lays the zones' edges along their marks and moves corners outside of the image onto its border.
void ClipZonesToImage(CodeAreas& areas, int width, int height);

}  // namespace orvane::lvx
