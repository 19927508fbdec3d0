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

// The reading program's own settings, but with every format and any text of theirs.
std::string MakeUsualSettings(int threads, int timeLimitMs = 10000);

// The same for these formats alone.
std::string MakeSettingsFor(const std::vector<const char*>& formats);

// The same with one localization mode, and one deblur mode or the built-in ones.
std::string MakeSettingsOfOneMode(const char* localizationMode, const char* deblurMode = nullptr);

// The same settings, which look at pictures only as they are.
std::string WithoutInvertedPicture(const std::string& settings);

// Reads whole pictures without files and without a second process. Programs that use it link `host_objects` and the
// module.
class PageReader {
public:
    explicit PageReader(int threads) : PageReader(MakeUsualSettings(threads)) {}
    explicit PageReader(const std::string& settings, const std::string& templateName = "");
    std::vector<ReadCode> Read(const cv::Mat& picture);  // until the time limit
    std::vector<ReadCode> ReadFile(const std::string& path);

private:
    host::ReaderSession mSession;
};

}  // namespace orvane::testing
