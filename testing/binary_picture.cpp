#include "testing/binary_picture.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

namespace orvane::testing {

OVRef<OVMatrix> BinaryImage(const cv::Mat& ink) {
    auto image = MakeOVRefOfObject<OVMatrix>(ink.rows, ink.cols, static_cast<int>(OVMatrix::k8U));
    for (int y = 0; y < ink.rows; ++y) {
        std::transform(ink.ptr(y), ink.ptr(y) + ink.cols, image->ptr(y), [](uchar v) { return v ? 255 : 0; });
    }
    return image;
}

OVRef<OVMatrix> BinaryImage(const std::vector<std::string>& drawing) {
    cv::Mat ink(static_cast<int>(drawing.size()), static_cast<int>(drawing.at(0).size()), CV_8U);
    for (int y = 0; y < ink.rows; ++y) {
        for (int x = 0; x < ink.cols; ++x) ink.at<uchar>(y, x) = drawing[y].at(x) == '#';
    }
    return BinaryImage(ink);
}

OVRef<OVMatrix> Binarize(const cv::Mat& grey) {
    constexpr int kBlock = 41;
    constexpr double kOffset = 12;
    cv::Mat ink;
    cv::adaptiveThreshold(grey, ink, 255, cv::ADAPTIVE_THRESH_MEAN_C, cv::THRESH_BINARY_INV, kBlock, kOffset);
    return BinaryImage(ink);
}

OVRef<OVMatrix> DrawExactly(const DrawnSymbol& symbol, int modulePixels, int margin) {
    cv::Mat ink;
    cv::resize(symbol.modules < 128, ink, {}, modulePixels, modulePixels, cv::INTER_NEAREST);
    cv::copyMakeBorder(ink, ink, margin, margin, margin, margin, cv::BORDER_CONSTANT, 0);
    return BinaryImage(ink);
}

}  // namespace orvane::testing
