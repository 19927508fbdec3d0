/*
 * Converts between grey and colour and inverts pictures. Colour pixels are taken as stored blue,
 * green, red. Failure shows as null or false.
 */
#include "platform/imaging/ov_color.h"

#include <opencv2/imgproc.hpp>

#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {

OVRef<OVMatrix> OVColor::Gray(const OVRef<OVMatrix>& image) {
    // Null and grey pictures are passed through, so the result may be the caller's own object and
    // not a copy.
    if (!image || image->channels() == 1) return image;
    cv::Mat grey;
    const int code = image->channels() == 4 ? cv::COLOR_BGRA2GRAY : cv::COLOR_BGR2GRAY;
    if (!GuardCv([&] { cv::cvtColor(AsMat(*image), grey, code); })) return nullptr;
    return MakeOVRefOfObject<OVMatrix>(FromMat(grey));
}

OVRef<OVMatrix> OVColor::InvertColor(const OVMatrix& image) {
    cv::Mat inverted;
    if (image.empty() || !GuardCv([&] { cv::bitwise_not(AsMat(image), inverted); })) return nullptr;
    return MakeOVRefOfObject<OVMatrix>(FromMat(inverted));
}

bool OVColor::ConvertColor(const OVMatrix& source, OVMatrix& destination, int code) {
    if (code != kGreyToColour || source.empty()) return false;
    // Three channels count as colour already and are just copied. On failure further down,
    // `destination` keeps its old content.
    if (source.channels() == 3) {
        source.CopyTo(destination);
        return true;
    }
    cv::Mat coloured;
    if (!GuardCv([&] { cv::cvtColor(AsMat(source), coloured, cv::COLOR_GRAY2BGR); })) return false;
    destination = FromMat(coloured);
    return true;
}

}  // namespace orvane
