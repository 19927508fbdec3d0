#pragma once

#include <algorithm>
#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/base/exported.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_matrix.h"

// What the binarisers of this folder share.
namespace ORVANE_EXPORTED orvane {
cv::Mat ToGrey(const OVMatrix& image);  // the same pixels when there is one channel; empty when it has no grey form
cv::Mat GetBlockMean(const cv::Mat& grey, int blockWidth, int blockHeight);  // sides as asked for, rounded means

// A pixel is darker when mean - grey > compensation; written without a branch, so that a row is done 16 at a time.
inline void MarkDarkerThanMean(const uint8_t* grey, const uint8_t* mean, int width, int compensation, uint8_t* ink) {
    if (compensation >= 0) {
        const uint8_t limit = static_cast<uint8_t>(std::min(compensation, 255));
        for (int x = 0; x < width; ++x) {
            const uint8_t darker = std::max(mean[x], grey[x]) - grey[x];
            ink[x] = darker > limit ? kInk : kPaper;
        }
    } else {
        const uint8_t limit = static_cast<uint8_t>(std::min(-compensation, 255));
        for (int x = 0; x < width; ++x) {
            const uint8_t lighter = std::max(mean[x], grey[x]) - mean[x];
            ink[x] = lighter < limit ? kInk : kPaper;
        }
    }
}

}  // namespace orvane
