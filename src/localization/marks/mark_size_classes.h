#pragma once

#include <vector>

#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

// Contours of the work image that may be marks, and their centres.
struct CollectedMarks {
    std::vector<int> contours;
    std::vector<OVPoint_<int>> centres;
    int leastWidth = 0x7fffffff;  // pixels; this without marks
};

// Fills the index with the marks and all other contours.
CollectedMarks CollectMarks(MarkMatrixLocatorContext& context);

// Adds the classes that the densest regions show.
void BuildMarkSizeClasses(MarkMatrixLocatorContext& context, const CollectedMarks& marks);

}  // namespace orvane::lvx
