#pragma once

#include <vector>

namespace orvane::lvx {

// Dark places along a line, in order, with their depths.
struct ValleyList {
    std::vector<int> positions;
    std::vector<float> depths;
};

struct ValleyModules {
    ValleyList all;   // up to the expected number
    ValleyList deep;  // the deepest half of that number
};

// Takes the deepest valleys that are as far apart as modules.
ValleyModules FindValleyModulePositions(const std::vector<double>& profile, float contrast, float moduleSize,
                                        int expectedCount);

}  // namespace orvane::lvx
