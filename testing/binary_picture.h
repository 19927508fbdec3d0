#pragma once

#include <opencv2/core.hpp>
#include <string>
#include <vector>

#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "testing/symbol_picture.h"

// Binary images for tests of what works on them: 255 = ink, 0 = paper.
namespace orvane::testing {

OVRef<OVMatrix> BinaryImage(const cv::Mat& ink);                       // every value but 0 is ink
OVRef<OVMatrix> BinaryImage(const std::vector<std::string>& drawing);  // '#' is ink
OVRef<OVMatrix> Binarize(const cv::Mat& grey);                         // ink lies below the mean of its surroundings

// The symbol with every module an exact square of pixels.
OVRef<OVMatrix> DrawExactly(const DrawnSymbol& symbol, int modulePixels, int margin);

}  // namespace orvane::testing
