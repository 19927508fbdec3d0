/*
 * Draws lines, polygons and text into 8-bit colour pictures for viewing, and writes pictures to
 * PNG files through libpng. Drawing on another kind of matrix does nothing, without a report;
 * writing converts other depths to 8 bits first and returns whether the file was written.
 */
#include "platform/imaging/ov_draw.h"

#include <png.h>

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "platform/base/ovlog.h"
#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

bool IsCanvas(const OVMatrix& matrix) { return !matrix.empty() && matrix.type() == OVMatrix::k8UC3; }

cv::Scalar ToScalar(const int colour[3]) { return cv::Scalar(colour[0], colour[1], colour[2]); }

cv::Point ToDrawable(const OVPoint_<int>& p) {
    constexpr int kFarOutside = 1000000;
    // Each axis is limited on its own, so a line to a point beyond a million changes its slope:
    // (5000000, 10) becomes (1000000, 10).
    return {std::clamp(p.x, -kFarOutside, kFarOutside), std::clamp(p.y, -kFarOutside, kFarOutside)};
}

}  // namespace

OVDraw::OVDraw(OVMatrix& canvas, const int colour[3], int width)
    : mCanvas(canvas), mColour{colour[0], colour[1], colour[2]}, mWidth(std::clamp(width, 1, 255)) {}

void OVDraw::DrawLine(const OVPoint_<int>& a, const OVPoint_<int>& b) {
    if (!IsCanvas(mCanvas)) return;
    cv::Mat canvas = AsMat(mCanvas);
    GuardCv([&] { cv::line(canvas, ToDrawable(a), ToDrawable(b), ToScalar(mColour.data()), mWidth); });
}

void OVDraw::DrawPolygon(OVMatrix& canvas, const std::vector<OVPoint_<int>>& points, const int colour[3], bool closed) {
    OVDraw pen(canvas, colour);
    for (size_t i = 1; i < points.size(); ++i) pen.DrawLine(points[i - 1], points[i]);
    // A single point, when closed, is joined to itself and leaves a dot.
    if (closed && !points.empty()) pen.DrawLine(points.back(), points.front());
}

void OVDraw::DrawTextStr(OVMatrix& canvas, const std::string& text, const OVPoint_<int>& at, double scale,
                         const int colour[3]) {
    if (!IsCanvas(canvas)) return;
    cv::Mat mat = AsMat(canvas);
    GuardCv([&] { cv::putText(mat, text, ToDrawable(at), cv::FONT_HERSHEY_SIMPLEX, scale, ToScalar(colour)); });
}

bool OVMatrixWrite::operator()(const OVMatrix& image, const std::string& path) const {
    if (image.empty() || (image.channels() != 1 && image.channels() != 3)) return false;
    if (image.type() != OVMatrix::k8U && image.type() != OVMatrix::k8UC3) {
        OVMatrix converted;
        // Full 16-bit white has to become full 8-bit white: 65535 / 257 = 255. The call below then
        // relies on the converted picture having 8 bits, or it would convert again.
        image.ConvertToNormalize(converted, OVMatrix::k8U, image.type() == OVMatrix::k16U ? 1.0 / 257 : 0);
        return (*this)(converted, path);
    }
    // The structure must start zeroed, as libpng requires its `opaque` pointer to be null before
    // the first call.
    png_image png{};
    png.version = PNG_IMAGE_VERSION;
    png.width = image.GetCols();
    png.height = image.GetRows();
    png.format = image.channels() == 3 ? PNG_FORMAT_BGR : PNG_FORMAT_GRAY;
    // libpng counts the row stride in components, not pixels. With 8 bits a component is one byte,
    // so the step in bytes fits both formats.
    return png_image_write_to_file(&png, path.c_str(), 0, image.ptr(0), static_cast<int>(image.GetStep()), nullptr);
}

void PrintOpencvBuildInfo() { OVLog::m_instance.WriteTextLog(9, "OpenCV %s", cv::getVersionString().c_str()); }

}  // namespace orvane
