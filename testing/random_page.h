#pragma once

#include <opencv2/core.hpp>
#include <random>

namespace orvane::testing {

// Anything that may be handed to a reader, grey or in colour, from one pixel up to a few megapixels: codes of every
// kind, whole, damaged, cut off at the border or unreadable, between text, stripes and noise.
cv::Mat DrawRandomPage(std::mt19937& random);

}  // namespace orvane::testing
