#pragma once

#include <opencv2/core.hpp>
#include <string>
#include <vector>

#include "platform/host/reader_session.h"
#include "testing/symbol_picture.h"

namespace orvane::testing {

struct ReadCode {
    std::string format, text;
    Corners corners;
};

// Reads whole pictures with the reading program's own settings, without files and without a second process.
// Programs that use it link `host_objects` and the module.
class PageReader {
public:
    explicit PageReader(int threads);
    std::vector<ReadCode> Read(const cv::Mat& picture);

private:
    host::ReaderSession mSession;
};

}  // namespace orvane::testing
