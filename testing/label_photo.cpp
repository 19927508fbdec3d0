#include "testing/label_photo.h"

#include <cmath>
#include <numbers>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "testing/image_file_samples.h"
#include "testing/picture_matrix.h"

namespace orvane::testing {
namespace {

constexpr int kPaperGrey = 235, kInkGrey = 30, kModuleOnLabel = 8;

double Pick(std::mt19937& random, double least, double most) {
    return std::uniform_real_distribution(least, most)(random);
}

// The code in the middle of its label, with lines of print below.
cv::Mat DrawLabel(const cv::Mat& modules, cv::Rect& code) {
    constexpr int kMargin = 8 * kModuleOnLabel, kLine = 5 * kModuleOnLabel;
    cv::Mat drawn;
    cv::resize(modules, drawn, {}, kModuleOnLabel, kModuleOnLabel, cv::INTER_NEAREST);
    code = {{kMargin, kMargin}, drawn.size()};
    cv::Mat label(drawn.rows + 2 * kMargin + 3 * kLine, drawn.cols + 2 * kMargin, CV_8U, cv::Scalar(kPaperGrey));
    drawn.convertTo(label(code), CV_8U, (kPaperGrey - kInkGrey) / 255.0, kInkGrey);
    for (int line = 1; line <= 3; ++line) {
        cv::putText(label, "Batch 0815 - keep dry and cool", {kMargin, code.br().y + kMargin / 2 + line * kLine},
                    cv::FONT_HERSHEY_SIMPLEX, kLine / 50.0, kInkGrey, 2, cv::LINE_AA);
    }
    return label;
}

// From the label to the picture of a camera right above the code.
cv::Mat MakeView(const cv::Rect& code, const Shot& shot, std::mt19937& random) {
    const double tilt = shot.tiltDegrees * std::numbers::pi / 180, axis = Pick(random, 0, 2 * std::numbers::pi);
    const double roll = Pick(random, 0, 2 * std::numbers::pi),
                 focal = 1.1 * std::max(shot.size.width, shot.size.height);
    const double scale = shot.modulePixels / kModuleOnLabel;
    const auto project = [&](cv::Point2d p) {
        p = (p - cv::Point2d(code.tl() + code.br()) / 2) * scale;
        const double x = p.x * std::cos(roll) - p.y * std::sin(roll), y = p.x * std::sin(roll) + p.y * std::cos(roll);
        const double along = x * std::cos(axis) + y * std::sin(axis), across = y * std::cos(axis) - x * std::sin(axis);
        const double depth = focal / (focal + across * std::sin(tilt)), tilted = across * std::cos(tilt);
        return cv::Point2f(float(shot.size.width / 2.0 + depth * (along * std::cos(axis) - tilted * std::sin(axis))),
                           float(shot.size.height / 2.0 + depth * (along * std::sin(axis) + tilted * std::cos(axis))));
    };
    const std::vector<cv::Point2f> label = {cv::Point2f(code.tl()),
                                            {float(code.br().x), float(code.y)},
                                            cv::Point2f(code.br()),
                                            {float(code.x), float(code.br().y)}};
    std::vector<cv::Point2f> picture;
    for (const cv::Point2f& p : label) picture.push_back(project(p));
    return cv::getPerspectiveTransform(label, picture);
}

cv::Mat DrawTable(cv::Size size, std::mt19937& random) {
    cv::Mat grain(size / 16, CV_8U), table;
    cv::RNG(random()).fill(grain, cv::RNG::NORMAL, 110, 25);
    cv::resize(grain, table, size, 0, 0, cv::INTER_CUBIC);
    return table;
}

// Takes up to half of the light on one side of a slanted line.
void CastShadow(cv::Mat& picture, std::mt19937& random) {
    constexpr int kCoarse = 16;
    const double angle = Pick(random, 0, 2 * std::numbers::pi), strength = Pick(random, 0.2, 0.5), softness = 8;
    cv::Mat light(picture.size() / kCoarse, CV_32F);
    for (int y = 0; y < light.rows; ++y) {
        for (int x = 0; x < light.cols; ++x) {
            const double side = (x - light.cols / 2.0) * std::cos(angle) + (y - light.rows / 2.0) * std::sin(angle);
            light.at<float>(y, x) = float(1 - strength / (1 + std::exp(-side / softness)));
        }
    }
    cv::resize(light, light, picture.size(), 0, 0, cv::INTER_LINEAR);
    cv::multiply(picture, light, picture, 1, CV_8U);
}

}  // namespace

LabelPhoto PhotographLabel(const DrawnSymbol& symbol, const Shot& shot, std::mt19937& random) {
    cv::Rect code;
    const cv::Mat label = DrawLabel(symbol.modules, code), view = MakeView(code, shot, random);
    cv::Mat picture = DrawTable(shot.size, random), smooth = label;
    if (shot.modulePixels < kModuleOnLabel) {  // each pixel sees the mean of what it covers
        const double sigma = 0.4 * kModuleOnLabel / shot.modulePixels;
        cv::GaussianBlur(label, smooth, {}, sigma);
    }
    cv::warpPerspective(smooth, picture, view, shot.size, cv::INTER_LINEAR, cv::BORDER_TRANSPARENT);
    cv::GaussianBlur(picture, picture, {}, shot.blurPixels);
    CastShadow(picture, random);
    cv::Mat noise(picture.size(), CV_16S);
    cv::RNG(random()).fill(noise, cv::RNG::NORMAL, 0, shot.noiseSigma);
    cv::add(picture, noise, picture, cv::noArray(), CV_8U);

    LabelPhoto photo{MakeJpeg(*ToMatrix(picture), 0, shot.jpegQuality), {}};
    const std::vector<cv::Point2f> corners = {cv::Point2f(code.tl()),
                                              {float(code.br().x), float(code.y)},
                                              cv::Point2f(code.br()),
                                              {float(code.x), float(code.br().y)}};
    std::vector<cv::Point2f> seen;
    cv::perspectiveTransform(corners, seen, view);
    std::copy_n(seen.begin(), 4, photo.corners.begin());
    return photo;
}

}  // namespace orvane::testing
