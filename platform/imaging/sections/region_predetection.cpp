#include "platform/imaging/sections/region_predetection.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "platform/imaging/ov_matrix_cv.h"

namespace orvane {
namespace {

// The image in square cells; a cell counts when enough of it is ink. Paper and thin print stay below.
constexpr int kCellsAcross = 32, kSmallestCell = 8, kLargestCell = 24;
constexpr double kLeastInkShare = 0.12;
constexpr int kLeastCells = 6;

cv::Mat MarkInkCells(const cv::Mat& binary, int side) {
    cv::Mat share;
    cv::resize(binary, share, {(binary.cols + side - 1) / side, (binary.rows + side - 1) / side}, 0, 0, cv::INTER_AREA);
    cv::Mat marked = share >= kLeastInkShare * 255;
    cv::morphologyEx(marked, marked, cv::MORPH_CLOSE, cv::Mat::ones(3, 3, CV_8U));
    return marked;
}

OVRef<OV_RegionOfInterest> BoxOf(const int* statistics, cv::Size cells, cv::Size image) {
    const auto toPixel = [](int cell, int count, int pixels) {
        return static_cast<int>(int64_t(cell) * pixels / count);
    };
    const int left = toPixel(statistics[cv::CC_STAT_LEFT], cells.width, image.width);
    const int top = toPixel(statistics[cv::CC_STAT_TOP], cells.height, image.height);
    const int right =
        toPixel(statistics[cv::CC_STAT_LEFT] + statistics[cv::CC_STAT_WIDTH], cells.width, image.width) - 1;
    const int bottom =
        toPixel(statistics[cv::CC_STAT_TOP] + statistics[cv::CC_STAT_HEIGHT], cells.height, image.height) - 1;
    auto region = MakeOVRefOfObject<OV_RegionOfInterest>();
    (*region)[0] = {left, top};
    (*region)[1] = {right, top};
    (*region)[2] = {right, bottom};
    (*region)[3] = {left, bottom};
    return region;
}

}  // namespace

std::vector<std::vector<OVRef<OV_RegionOfInterest>>> PredetectRegionsOfInterest::GetPredetectRegionsOfInterest(
    const OVRef<OVMatrix>& binary, RegionOutParameterStruct& out, const OV_RegionPredetectionModeSetting&) {
    if (!binary || binary->empty()) return {};
    out.image = binary;

    const cv::Mat ink = AsMat(*binary);
    const int side = std::clamp(std::min(ink.rows, ink.cols) / kCellsAcross, kSmallestCell, kLargestCell);
    const cv::Mat marked = MarkInkCells(ink, side);
    cv::Mat labels, statistics, centres;
    const int count = cv::connectedComponentsWithStats(marked, labels, statistics, centres, 8, CV_32S);

    std::vector<const int*> blocks;
    for (int label = 1; label < count; ++label) {
        if (statistics.at<int>(label, cv::CC_STAT_AREA) >= kLeastCells) blocks.push_back(statistics.ptr<int>(label));
    }
    std::stable_sort(blocks.begin(), blocks.end(),
                     [](const int* a, const int* b) { return a[cv::CC_STAT_AREA] > b[cv::CC_STAT_AREA]; });
    if (blocks.empty()) return {};

    std::vector<OVRef<OV_RegionOfInterest>> regions;
    for (const int* block : blocks) regions.push_back(BoxOf(block, marked.size(), ink.size()));
    return {regions};
}

}  // namespace orvane
