#include "platform/imaging/ov_threshold.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <opencv2/imgproc.hpp>

#include "platform/imaging/block_mean.h"
#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {

cv::Mat ToGrey(const OVMatrix& image) {
    const cv::Mat pixels = AsMat(image);
    if (pixels.depth() != CV_8U) return cv::Mat();
    if (pixels.channels() == 1) return pixels;
    cv::Mat grey;
    cv::cvtColor(pixels, grey, pixels.channels() == 4 ? cv::COLOR_BGRA2GRAY : cv::COLOR_BGR2GRAY);
    return grey;
}

cv::Mat GetBlockMean(const cv::Mat& grey, int blockWidth, int blockHeight) {
    const cv::Size block(OVThreshold::GetBlockSide(blockWidth, grey.cols),
                         OVThreshold::GetBlockSide(blockHeight, grey.rows));
    cv::Mat mean;
    cv::blur(grey, mean, block, cv::Point(-1, -1), cv::BORDER_REPLICATE);
    return mean;
}

int OVThreshold::GetBlockSide(int asked, int imageSide) {
    constexpr int kMaxBlockSide = 2895;  // the sum over a wider square of light pixels leaves 32 bits
    // A photograph shows codes no larger than a small picture does: beyond a dozen of their modules, a block tells of
    // the table that a label lies on.
    constexpr int kLeastReach = 10, kMostReach = 60;
    const int side = asked == 0 ? 2 * std::clamp(imageSide / 32, kLeastReach, kMostReach) : asked;
    return std::clamp(side, 3, kMaxBlockSide) | 1;
}

bool OVThreshold::AdaptiveThshold(const OVMatrix& grey, OVMatrix& out, int blockWidth, int blockHeight,
                                  double compensation) {
    if (grey.empty() || std::isnan(compensation)) return false;
    // Levels are whole: a difference above 9.5 is one above 9.
    const int wholeCompensation = static_cast<int>(std::floor(std::clamp(compensation, -256.0, 256.0)));
    cv::Mat ink;
    const bool done = GuardCv([&] {
        const cv::Mat levels = ToGrey(grey);
        const cv::Mat mean = GetBlockMean(levels, blockWidth, blockHeight);
        ink.create(levels.size(), CV_8U);
        for (int row = 0; row < levels.rows; ++row) {
            MarkDarkerThanMean(levels.ptr(row), mean.ptr(row), levels.cols, wholeCompensation, ink.ptr(row));
        }
    });
    if (!done) return false;
    out = FromMat(ink);
    return true;
}

}  // namespace orvane
