#pragma once

#include <vector>

#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

// Two directions at right angles along which the marks of a block lie, degrees 0 to 179.
struct GridDirectionPair {
    int smallerAngle, largerAngle;
    int score;  // 0 to 100
};

std::vector<GridDirectionPair> FindGridDirections(const MarkMatrixLocatorContext& context,
                                                  const MarkSizeClass& sizeClass, const std::vector<int>& entries,
                                                  int pitch);

}  // namespace orvane::lvx
