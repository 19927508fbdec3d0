#include "platform/imaging/ov_blur.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

void ErodeOrDilate(bool dilate, const cv::Mat& image, cv::Mat& out, const cv::Mat& kernel, cv::Point anchor) {
    if (dilate) {
        cv::dilate(image, out, kernel, anchor);
    } else {
        cv::erode(image, out, kernel, anchor);
    }
}

// The second pass looks the other way, or an even kernel would shift the picture by a pixel.
void OpenOrClose(bool close, const cv::Mat& image, cv::Mat& out, const cv::Mat& kernel) {
    const cv::Point anchor(kernel.cols / 2, kernel.rows / 2);
    const cv::Point mirroredAnchor(kernel.cols - 1 - anchor.x, kernel.rows - 1 - anchor.y);
    cv::Mat mirrored, between;
    cv::flip(kernel, mirrored, -1);
    ErodeOrDilate(close, image, between, kernel, anchor);
    ErodeOrDilate(!close, between, out, mirrored, mirroredAnchor);
}

}  // namespace

OVRef<OVMatrix> OVBlur::Morphology(const OVMatrix& image, int operation, int shape, int kernelWidth, int kernelHeight) {
    if (image.empty()) return nullptr;
    const cv::Size size(std::clamp(kernelWidth, 1, image.GetCols() * 2),
                        std::clamp(kernelHeight, 1, image.GetRows() * 2));
    if (size.area() == 1 || operation < OVMORPH_ERODE || operation > OVMORPH_CLOSE) {
        return MakeOVRefOfObject<OVMatrix>(image);
    }
    cv::Mat changed;
    const bool done = GuardCv([&] {
        const int cvShape = shape == OVMORPH_CROSS     ? cv::MORPH_CROSS
                            : shape == OVMORPH_ELLIPSE ? cv::MORPH_ELLIPSE
                                                       : cv::MORPH_RECT;
        const cv::Mat kernel = cv::getStructuringElement(cvShape, size);
        if (operation == OVMORPH_OPEN || operation == OVMORPH_CLOSE) {
            OpenOrClose(operation == OVMORPH_CLOSE, AsMat(image), changed, kernel);
        } else {
            ErodeOrDilate(operation == OVMORPH_DILATE, AsMat(image), changed, kernel, cv::Point(-1, -1));
        }
    });
    return done ? MakeOVRefOfObject<OVMatrix>(FromMat(changed)) : nullptr;
}

OVRef<OVMatrix> OVBlur::blur(const OVMatrix& image, int kernelWidth, int kernelHeight) {
    const cv::Size size(std::max(kernelWidth, 1) | 1, std::max(kernelHeight, 1) | 1);
    cv::Mat blurred;
    if (image.empty() || !GuardCv([&] { cv::GaussianBlur(AsMat(image), blurred, size, 0); })) return nullptr;
    return MakeOVRefOfObject<OVMatrix>(FromMat(blurred));
}

OVRef<OVMatrix> OVBlur::Sharpen(const OVMatrix& image, int kernelWidth, int kernelHeight) {
    const cv::Size size(std::max(kernelWidth, 3) | 1, std::max(kernelHeight, 3) | 1);
    cv::Mat sharpened;
    const bool done = !image.empty() && GuardCv([&] {
        cv::Mat mean;
        cv::blur(AsMat(image), mean, size, cv::Point(-1, -1), cv::BORDER_REPLICATE);
        cv::addWeighted(AsMat(image), 2, mean, -1, 0, sharpened);
    });
    return done ? MakeOVRefOfObject<OVMatrix>(FromMat(sharpened)) : nullptr;
}

}  // namespace orvane
