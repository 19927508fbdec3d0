/*
 * Runs an ONNX network through OpenCV's dnn module behind the NetworkEngine interface; the
 * exported function loads it, and OpenCV exceptions become null or false.
 */
#include <opencv2/dnn.hpp>

#include "platform/imaging/ov_model_network.h"

namespace orvane {
namespace {

class DnnEngine : public NetworkEngine {
public:
    explicit DnnEngine(const char* path) : mNet(cv::dnn::readNetFromONNX(path)) {}
    bool IsEmpty() const { return mNet.empty(); }

    bool Run(const cv::Mat& input, const std::vector<std::string>& outputs, const float* validRatio,
             std::vector<cv::Mat>& results) override {
        try {
            // With a ratio there are two inputs, told apart by name, and the second is a 1 x 1
            // float matrix.
            mNet.setInput(input, validRatio ? "image" : "");
            if (validRatio) mNet.setInput(cv::Mat(1, 1, CV_32F, cv::Scalar(*validRatio)), "valid_ratio");
            // No names given means all unconnected output layers.
            mNet.forward(results, outputs.empty() ? mNet.getUnconnectedOutLayersNames() : outputs);
            for (cv::Mat& result : results) result = result.clone();  // the next run writes over them
            return true;
        } catch (const cv::Exception&) {
            return false;
        }
    }

private:
    cv::dnn::Net mNet;
};

}  // namespace
}  // namespace orvane

extern "C" __attribute__((visibility("default"))) orvane::NetworkEngine* OrvaneMakeNetworkEngine(const char* path) {
    try {
        auto engine = std::make_unique<orvane::DnnEngine>(path);
        // The caller takes over ownership of the engine.
        return engine->IsEmpty() ? nullptr : engine.release();
    } catch (const cv::Exception&) {
        return nullptr;
    }
}
