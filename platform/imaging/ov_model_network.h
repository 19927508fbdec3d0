#pragma once

#include <memory>
#include <mutex>
#include <opencv2/dnn.hpp>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

#include "platform/imaging/ov_model.h"

// For sources of this folder only: no header that the module sees includes OpenCV.
namespace orvane __attribute__((visibility("default"))) {

struct OV_ModelObject::Network {
    static std::shared_ptr<Network> Read(const std::string& path);  // null: unreadable
    // Empty when the network refuses its input. Each output is a continuous float matrix.
    std::vector<cv::Mat> Run(const cv::Mat& input, const std::vector<std::string>& outputs, const float* validRatio);

    std::mutex mutex;
    cv::dnn::Net net;
};

}  // namespace orvane
