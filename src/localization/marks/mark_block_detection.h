#pragma once

#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

struct MarkBlockDetection {
    CodeAreas zones;
    // What the next pass makes its kernel from: least size of the marks, 0x7fffffff without any, -1 = no use to go on.
    int leastMarkSize = -1;
};

// One pass over the work image. The contour image is made anew unless it is still that of the work image.
MarkBlockDetection DetectMarkBlocks(MarkMatrixLocatorContext& context, bool hasContours);

}  // namespace orvane::lvx
