#pragma once

#include <opencv2/core.hpp>
#include <string>

namespace orvane::testing {

cv::Mat DecodePng(const std::string& bytes);  // grey; empty when the bytes are no PNG
bool WritePng(const std::string& path, const cv::Mat& greyOrBgr);

}  // namespace orvane::testing
