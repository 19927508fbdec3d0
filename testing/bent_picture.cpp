#include "testing/bent_picture.h"

#include <cmath>
#include <opencv2/imgproc.hpp>

namespace orvane::testing {

SymbolPicture BendPicture(const SymbolPicture& flat, const Bend& bend) {
    const double width = flat.image.cols, height = flat.image.rows;
    const auto flatPlace = [&](double x, double y) {
        return cv::Point2f(float(x + bend.alongX * std::sin(bend.wavesX * y / height)),
                           float(y + bend.alongY * std::sin(bend.wavesY * x / width)));
    };
    cv::Mat places(flat.image.size(), CV_32FC2);
    for (int y = 0; y < places.rows; ++y) {
        for (int x = 0; x < places.cols; ++x) places.at<cv::Point2f>(y, x) = flatPlace(x, y);
    }
    SymbolPicture bent = flat;
    cv::remap(flat.image, bent.image, places, {}, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    constexpr int kRounds = 50;  // each brings the corner closer, as the waves are flat
    for (cv::Point2f& corner : bent.corners) {
        const cv::Point2f target = corner;
        for (int i = 0; i < kRounds; ++i) corner += target - flatPlace(corner.x, corner.y);
    }
    return bent;
}

}  // namespace orvane::testing
