#include "testing/png_files.h"

#include <png.h>

namespace orvane::testing {

cv::Mat DecodePng(const std::string& bytes) {
    png_image header{};
    header.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&header, bytes.data(), bytes.size())) return {};

    header.format = PNG_FORMAT_GRAY;
    cv::Mat image(static_cast<int>(header.height), static_cast<int>(header.width), CV_8U);
    const png_color white{255, 255, 255};
    if (!png_image_finish_read(&header, &white, image.data, static_cast<int>(image.step), nullptr)) return {};
    return image;
}

bool WritePng(const std::string& path, const cv::Mat& greyOrBgr) {
    png_image header{};
    header.version = PNG_IMAGE_VERSION;
    header.width = static_cast<png_uint_32>(greyOrBgr.cols);
    header.height = static_cast<png_uint_32>(greyOrBgr.rows);
    header.format = greyOrBgr.channels() == 3 ? PNG_FORMAT_BGR : PNG_FORMAT_GRAY;
    header.flags = PNG_IMAGE_FLAG_FAST;
    return png_image_write_to_file(&header, path.c_str(), 0, greyOrBgr.data, static_cast<int>(greyOrBgr.step),
                                   nullptr) != 0;
}

}  // namespace orvane::testing
