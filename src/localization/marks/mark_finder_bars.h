#pragma once

#include <vector>

#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

// Where a DataMatrix border was printed as one bar instead of dots, puts marks along it: into the class, the index and
// `entries`. A few of them raise the zone's score.
void SplitFinderBarsIntoMarks(MarkMatrixLocatorContext& context, MarkSizeClass& sizeClass, const IndexRegion& region,
                              std::vector<int>& entries, CodeAreaRefinedBounds& zone);

}  // namespace orvane::lvx
