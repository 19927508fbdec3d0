#pragma once

#include <opencv2/core.hpp>
#include <random>

namespace orvane::testing {

// What a phone's camera makes of a printed page: 4000 x 3000 colour pixels with codes of every kind and text, lit from
// one side, slightly blurred, with the sensor's noise. What speed is measured on.
cv::Mat DrawPhotoOfPage(std::mt19937& random);

}  // namespace orvane::testing
