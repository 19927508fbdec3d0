#include "testing/bent_picture.h"

#include <cmath>
#include <opencv2/imgproc.hpp>

namespace orvane::testing {

namespace {

cv::Point2f FlatPlaceOf(cv::Point2f place, cv::Size picture, const Bend& bend) {
    return {float(place.x + bend.alongX * std::sin(bend.wavesX * place.y / picture.height)),
            float(place.y + bend.alongY * std::sin(bend.wavesY * place.x / picture.width))};
}

}  // namespace

cv::Point2f BentPlaceOf(cv::Point2f flat, cv::Size picture, const Bend& bend) {
    constexpr int kRounds = 50;  // each brings the point closer, as the waves are flat
    cv::Point2f place = flat;
    for (int i = 0; i < kRounds; ++i) place += flat - FlatPlaceOf(place, picture, bend);
    return place;
}

SymbolPicture BendPicture(const SymbolPicture& flat, const Bend& bend) {
    const cv::Size size = flat.image.size();
    cv::Mat places(size, CV_32FC2);
    for (int y = 0; y < places.rows; ++y) {
        for (int x = 0; x < places.cols; ++x) {
            places.at<cv::Point2f>(y, x) = FlatPlaceOf({float(x), float(y)}, size, bend);
        }
    }
    SymbolPicture bent = flat;
    bent.image.release();  // else both would share their pixels
    cv::remap(flat.image, bent.image, places, {}, cv::INTER_LINEAR, cv::BORDER_REPLICATE);
    for (cv::Point2f& corner : bent.corners) corner = BentPlaceOf(corner, size, bend);
    return bent;
}

void PutTextAround(SymbolPicture& flat, double quietModules, std::mt19937& random) {
    constexpr double kLineModules = 3;
    const cv::Size size = flat.image.size();
    PageDrawer page(size.width, size.height);
    page.AddTextBlock({0, 0, size.width, size.height}, int(kLineModules * flat.modulePixels), random);
    const float quiet = float(quietModules * flat.modulePixels);
    const cv::Rect code(cv::Point(flat.corners[0] - cv::Point2f(quiet, quiet)),
                        cv::Point(flat.corners[2] + cv::Point2f(quiet, quiet)));
    cv::Mat text = page.Finish(0, 0, 0, random);
    flat.image(code).copyTo(text(code));
    flat.image = text;
}

}  // namespace orvane::testing
