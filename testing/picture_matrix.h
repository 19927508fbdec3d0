#pragma once

#include <algorithm>
#include <opencv2/core.hpp>

#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::testing {

// A drawn picture as the system's own image; one channel.
inline OVRef<OVMatrix> ToMatrix(const cv::Mat& picture) {
    auto image = MakeOVRefOfObject<OVMatrix>(picture.rows, picture.cols, OVMatrix::k8U);
    for (int y = 0; y < picture.rows; ++y) std::copy_n(picture.ptr(y), picture.cols, image->ptr(y));
    return image;
}

}  // namespace orvane::testing
