/*
 * Detects the symbols in one code area and reads the codewords of each. The guard patterns give
 * the range of codeword widths and the module width, and the code area gives the rows where a
 * guard is missing. BuildDetectionResult gets these together with the detector's image, and what
 * it builds is summed up in the decode information and stored with its guard points. The context
 * and the decode information are shared by the symbols of one call, so each symbol writes over or
 * adds to what the one before left there.
 */
#include "pdf417/scanning_decode.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "pdf417/detection_result.h"
#include "pdf417/guard_detector.h"
#include "platform/base/point_bounds.h"

namespace matrixcore::pdf417 {
namespace {

constexpr int kModules = 17, kStopModules = 18;

// Widths of the guard patterns, as wide as a codeword; `missing` where one wasn't found.
std::array<int, 4> MeasureGuards(const PointSet& points, int missing) {
    // The stop pattern is 18 modules wide, so its width is scaled down to 17: 36 pixels count as
    // 36 * 17 / 18 = 34. The fraction of a pixel is cut off before scaling.
    const auto width = [&](PDF417Vertex a, PDF417Vertex b, int modules) {
        if (!points[a] || !points[b]) return missing;
        return static_cast<int>(std::abs(points[a]->getX() - points[b]->getX())) * kModules / modules;
    };
    return {width(PV_START_OUTER_TOP, PV_START_INNER_TOP, kModules),
            width(PV_STOP_INNER_TOP, PV_STOP_OUTER_TOP, kStopModules),
            width(PV_START_OUTER_BOTTOM, PV_START_INNER_BOTTOM, kModules),
            width(PV_STOP_INNER_BOTTOM, PV_STOP_OUTER_BOTTOM, kStopModules)};
}

// A missing guard counts as INT_MAX here and as 0 for the maximum, so it can't win against a
// measured one. With no guard measured the maximum stays 0, and the caller passes over the symbol.
int EstimateMinCodewordWidth(const PointSet& points) {
    const auto widths = MeasureGuards(points, INT_MAX);
    return *std::min_element(widths.begin(), widths.end());
}

int EstimateMaxCodewordWidth(const PointSet& points) {
    const auto widths = MeasureGuards(points, 0);
    return *std::max_element(widths.begin(), widths.end());
}

struct AreaRows {
    int first = -1, last = -1;
};

// With one guard pattern only, the code area tells how far the rows reach.
AreaRows CalcAreaRows(const PointSet& points, const orvane::OV_Quad& codeArea, bool isTurned, int imageRows) {
    if (points[PV_START_INNER_TOP] && points[PV_STOP_INNER_TOP]) return {};
    const orvane::PointBounds<int> box(codeArea.GetVertices());
    int top = box.top, bottom = box.bottom;
    // Turning by 180 degrees moves row r to imageRows - 1 - r, so top and bottom trade places: of
    // 100 rows, 20 to 30 become 69 to 79.
    if (isTurned) {
        const int turnedTop = imageRows - 1 - bottom;
        bottom = imageRows - 1 - top;
        top = turnedTop;
    }
    return {std::max(top, 0), std::min(bottom, imageRows - 1)};
}

void Describe(const DetectionResult& detection, const PointSet& points, PDF417DecodeInfo& info) {
    constexpr uint8_t kHasStart = 2, kHasStop = 1;
    if (points[PV_START_INNER_TOP]) info.sides |= kHasStart;
    if (points[PV_STOP_INNER_TOP]) info.sides |= kHasStop;
    info.rowCount = detection.metadata->rowCount;
    info.columnCount = detection.columnCount;
    info.ecLevel = detection.metadata->ecLevel;
}

}  // namespace

std::vector<ScannedSymbol> PDF417ScanningDecode(PDF417ScanningContext& context, const OVRef<OVMatrix>& image,
                                                const orvane::lvx::LVX_CodeArea& codeArea,
                                                OVRef<PDF417DetectorResult>& detectorResult,
                                                OVRef<PDF417DecodeInfo>& decodeInfo) {
    std::vector<ScannedSymbol> symbols;
    detectorResult = DetectPDF417Symbol(image, codeArea, context.hints);
    if (!detectorResult) return symbols;
    for (PointSet points : detectorResult->pointSets) {
        // Asked before each symbol, so those already read are still returned.
        if (context.hints && context.hints->skip) break;
        const int minWidth = EstimateMinCodewordWidth(points), maxWidth = EstimateMaxCodewordWidth(points);
        if (maxWidth < 1 || minWidth > maxWidth) continue;
        // Mean of both widths over 17 modules: 32 and 36 give 68 / 34 = 2 pixels. The check above
        // keeps INT_MAX out of this sum.
        context.moduleWidth = static_cast<float>(minWidth + maxWidth) / (2 * kModules);
        const AreaRows rows = CalcAreaRows(points, codeArea, detectorResult->rotated, image->GetRows());
        const OVRef<DetectionResult> detection = BuildDetectionResult(
            context, detectorResult->image, points, decodeInfo, minWidth, maxWidth, rows.first, rows.last);
        // Describe reads the metadata and writes through decodeInfo, so it may only run once there
        // is a result.
        if (!detection) continue;
        Describe(*detection, points, *decodeInfo);
        symbols.push_back({detection, points});
    }
    return symbols;
}

}  // namespace matrixcore::pdf417
