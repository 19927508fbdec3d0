/*
 * Finds blocks that are dense with ink in a binary image and returns their corners, the blocks
 * with the most cells first. The image is divided into square cells, cells with enough ink are
 * marked, and connected groups of marked cells become blocks. FindRegionPredetectionMode picks the
 * setting that such a search is run with.
 */
#include "platform/imaging/sections/region_predetection.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>

#include "platform/imaging/ov_matrix_cv.h"
#include "platform/imaging/parameters/image_stages.h"

namespace orvane {
namespace {

// The image in square cells; a cell counts when enough of it is ink. Paper and thin print stay below.
constexpr int kCellsAcross = 32, kSmallestCell = 8, kLargestCell = 24;
constexpr double kLeastInkShare = 0.12;
constexpr int kLeastCells = 6;

// Cells at the right and bottom may reach past the image, so the intersection trims them: with a
// side of 24, a width of 100 has 5 columns, and the last covers only 96 to 99.
cv::Rect PixelsOf(const cv::Rect& cells, int side, cv::Size image) {
    return cv::Rect(cells.x * side, cells.y * side, cells.width * side, cells.height * side) & cv::Rect({}, image);
}

cv::Mat MarkInkCells(const cv::Mat& binary, int side) {
    cv::Mat marked((binary.rows + side - 1) / side, (binary.cols + side - 1) / side, CV_8U);
    for (int row = 0; row < marked.rows; ++row) {
        for (int column = 0; column < marked.cols; ++column) {
            const cv::Rect cell = PixelsOf({column, row, 1, 1}, side, binary.size());
            // The share is taken of the trimmed area, so narrow cells at the edge are held to the
            // same density. A full cell of 8 by 8 needs 8 pixels of ink, since 0.12 * 64 is 7.68.
            const bool isDense = cv::countNonZero(binary(cell)) >= kLeastInkShare * cell.area();
            marked.at<uint8_t>(row, column) = isDense ? 255 : 0;
        }
    }
    // Closes narrow gaps between marked cells, so that a block with sparse spots stays one
    // component.
    cv::morphologyEx(marked, marked, cv::MORPH_CLOSE, cv::Mat::ones(3, 3, CV_8U));
    return marked;
}

OVRef<OV_RegionOfInterest> CornersOf(const cv::Rect& pixels) {
    // br() lies one past the rectangle, while the corners are its last pixels: 10 pixels from x 5
    // end at 14.
    const int right = pixels.br().x - 1, bottom = pixels.br().y - 1;
    auto region = MakeOVRefOfObject<OV_RegionOfInterest>();
    (*region)[0] = {pixels.x, pixels.y};
    (*region)[1] = {right, pixels.y};
    (*region)[2] = {right, bottom};
    (*region)[3] = {pixels.x, bottom};
    return region;
}

}  // namespace

const OV_RegionPredetectionModeSetting* FindRegionPredetectionMode(const OV_SectionBase& section) {
    const auto* stage = GetStageAs<OV_PredetectRegionsStage>(&section);
    if (!stage) return nullptr;
    for (const OV_RegionPredetectionModeSetting& mode : stage->GetRegionPredetectionModes()) {
        if (mode.GetMode() != RPM_SKIP) return &mode;
    }
    return nullptr;
}

std::vector<std::vector<OVRef<OV_RegionOfInterest>>> PredetectRegionsOfInterest::GetPredetectRegionsOfInterest(
    const OVRef<OVMatrix>& binary, RegionOutParameterStruct& out, const OV_RegionPredetectionModeSetting&) {
    if (!binary || binary->empty()) return {};
    out.image = binary;

    const cv::Mat ink = AsMat(*binary);
    // An image of 1280 by 960 gives 960 / 32 = 30, which is held to 24; 480 pixels give 15.
    const int side = std::clamp(std::min(ink.rows, ink.cols) / kCellsAcross, kSmallestCell, kLargestCell);
    const cv::Mat marked = MarkInkCells(ink, side);
    cv::Mat labels, statistics, centres;
    const int count = cv::connectedComponentsWithStats(marked, labels, statistics, centres, 8, CV_32S);

    std::vector<const int*> blocks;
    // Label 0 is the background. The pointers kept here lead into the rows of statistics, which
    // must stay unchanged while they are used.
    for (int label = 1; label < count; ++label) {
        if (statistics.at<int>(label, cv::CC_STAT_AREA) >= kLeastCells) blocks.push_back(statistics.ptr<int>(label));
    }
    std::stable_sort(blocks.begin(), blocks.end(),
                     [](const int* a, const int* b) { return a[cv::CC_STAT_AREA] > b[cv::CC_STAT_AREA]; });
    if (blocks.empty()) return {};

    std::vector<OVRef<OV_RegionOfInterest>> regions;
    for (const int* block : blocks) {
        const cv::Rect cells(block[cv::CC_STAT_LEFT], block[cv::CC_STAT_TOP], block[cv::CC_STAT_WIDTH],
                             block[cv::CC_STAT_HEIGHT]);
        regions.push_back(CornersOf(PixelsOf(cells, side, ink.size())));
    }
    return {regions};
}

}  // namespace orvane
