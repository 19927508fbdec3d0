/*
 * Spreads the grey levels of an 8-bit picture over a chosen range according to how many pixels lie
 * at or below each level. The levels are counted first, then turned into a table of 256 entries
 * that is applied to the whole picture.
 */
#include "platform/imaging/ov_histogram.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <opencv2/core.hpp>

#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

std::array<int64_t, 256> CountLevels(const OVMatrix& grey) {
    std::array<int64_t, 256> counts{};
    for (int row = 0; row < grey.GetRows(); ++row) {
        const uint8_t* pixels = grey.ptr(row);
        for (int x = 0; x < grey.GetCols(); ++x) ++counts[pixels[x]];
    }
    return counts;
}

}  // namespace

bool OVHistogram::EqualizeHist(const OVMatrix& grey, OVMatrix& out, int low, int high) {
    if (grey.empty() || grey.type() != OVMatrix::k8U) return false;
    const std::array<int64_t, 256> counts = CountLevels(grey);
    const int64_t total = int64_t{grey.GetRows()} * grey.GetCols();
    // The picture isn't empty, so some level has a count and the search can't run off the end.
    const int64_t darkest = *std::find_if(counts.begin(), counts.end(), [](int64_t count) { return count > 0; });
    // With one level only, the division by total - darkest below would be by zero.
    if (darkest == total) {
        out = grey.Clone();
        return true;
    }

    cv::Mat levels(1, 256, CV_8U);
    int64_t cumulated = 0;
    for (int level = 0; level < 256; ++level) {
        cumulated += counts[level];
        // Pixels 100, 100, 150, 200 give 150 a share of (3 - 2) / (4 - 2) = 0.5. Levels darker
        // than any pixel would come out negative, hence the limit at 0.
        const double share = std::max(0.0, static_cast<double>(cumulated - darkest) / (total - darkest));
        levels.data[level] = cv::saturate_cast<uint8_t>(std::floor(low + share * (high - low) + 0.5));
    }
    cv::Mat equalized;
    if (!GuardCv([&] { cv::LUT(AsMat(grey), levels, equalized); })) return false;
    out = FromMat(equalized);
    return true;
}

}  // namespace orvane
