#pragma once

#include <memory>
#include <mutex>
#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>
#include <string>
#include <vector>

#include "platform/base/exported.h"
#include "platform/imaging/ov_model.h"

// For sources of this folder only: no header that the module sees includes OpenCV.
namespace ORVANE_EXPORTED orvane {

// What runs a network. It lies in a library of its own, which is loaded with the first model: most programs use
// none.
class NetworkEngine {
public:
    virtual ~NetworkEngine() = default;
    virtual bool Run(const cv::Mat& input, const std::vector<std::string>& outputs, const float* validRatio,
                     std::vector<cv::Mat>& results) = 0;
};
using MakeNetworkEngine = NetworkEngine* (*)(const char* path);  // null: unreadable
constexpr char kNetworkLibrary[] = "libOrvaneNetworks.so", kMakeNetworkEngine[] = "OrvaneMakeNetworkEngine";

struct OV_ModelObject::Network {
    static std::shared_ptr<Network> Read(const std::string& path);  // null: unreadable
    // Empty when the network refuses its input. Each output is a continuous float matrix.
    std::vector<cv::Mat> Run(const cv::Mat& input, const std::vector<std::string>& outputs, const float* validRatio);

    std::mutex mutex;
    std::unique_ptr<NetworkEngine> engine;
};

}  // namespace orvane
