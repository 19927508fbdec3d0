/*
 * Reads the first PDF417 symbol that a scan of the binary picture finds. The scan may work on an
 * upside-down copy; a pointer to that copy is then passed along as the sign that coordinates must
 * be turned back, and it is null for an upright picture. A decoded symbol gives a result with
 * corners, size and structure. One that doesn't decode still gives a result, which holds what was
 * learnt of its place instead of text.
 */
#include "decode/readers/pdf417_reader.h"

#include <algorithm>
#include <cmath>

#include "decode/readers/pdf417_result.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "pdf417/codeword_candidates.h"
#include "pdf417/scanning_decode.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using namespace matrixcore;
using namespace matrixcore::pdf417;
using Corner = OVRef<ResultPoint>;

// Width of a PDF417 codeword in modules.
constexpr int kModules = 17;

// From the upside-down copy back to the picture, where (right, bottom) is what its first pixel becomes. The points get
// objects of their own.
PointSet TurnBack(const PointSet& points, int right, int bottom) {
    PointSet turned(points.size());
    for (size_t i = 0; i < points.size(); ++i) {
        // Points that weren't found stay null, so the indexes keep their meaning. With right = 99,
        // an x of 10 becomes 89.
        if (!points[i]) continue;
        turned[i] = MakeOVRefOfObject<ResultPoint>(static_cast<float>(right) - points[i]->getX(),
                                                   static_cast<float>(bottom) - points[i]->getY());
    }
    return turned;
}

// Size in pixels, with the sides that were seen. A side marked as missing is later worked out from
// the number of columns.
struct SymbolSize {
    int width = 0, height = 0;
    bool hasLeft = true, hasRight = true;  // sides that were located
};

// A missing point counts as distance 0, which lets the callers take the maximum of two edges
// without checking for null.
int DistanceOf(const PointSet& points, int a, int b) {
    return points[a] && points[b] ? static_cast<int>(ResultPoint::distance(*points[a], *points[b])) : 0;
}

// From the outermost edges that were found.
SymbolSize MeasureSymbol(const PointSet& points) {
    // The index after a top point must be the bottom point of the same edge, as left + 1 and right
    // + 1 depend on it. The longer of the two opposite edges wins, so one lost point does no harm.
    const auto between = [&points](int left, int right) {
        SymbolSize size;
        size.width = std::max(DistanceOf(points, left, right), DistanceOf(points, left + 1, right + 1));
        size.height = std::max(DistanceOf(points, left, left + 1), DistanceOf(points, right, right + 1));
        return size;
    };
    SymbolSize size;
    // The widest pair of edges is preferred: start to stop first, with an inner edge standing in
    // for a lost outer one. If just one pattern was seen, the width is that of the pattern alone
    // and the other side is marked as missing. With no usable pair the size stays 0 by 0 and both
    // sides keep their default of true.
    if (points[PV_START_OUTER_TOP]) {
        if (points[PV_STOP_OUTER_TOP]) return between(PV_START_OUTER_TOP, PV_STOP_OUTER_TOP);
        if (points[PV_STOP_INNER_TOP]) return between(PV_START_OUTER_TOP, PV_STOP_INNER_TOP);
        if (points[PV_START_INNER_TOP]) {
            size = between(PV_START_OUTER_TOP, PV_START_INNER_TOP);
            size.hasRight = false;
        }
    } else if (points[PV_STOP_OUTER_TOP]) {
        if (points[PV_START_INNER_TOP]) return between(PV_STOP_OUTER_TOP, PV_START_INNER_TOP);
        if (points[PV_STOP_INNER_TOP]) {
            size = between(PV_STOP_OUTER_TOP, PV_STOP_INNER_TOP);
            size.hasLeft = false;
        }
    }
    return size;
}

// Those of the start and the stop pattern, clockwise from the top left, when both were seen over the whole height.
std::vector<Corner> FindOuterCorners(const PointSet& points) {
    constexpr int kLeastPercentOfHeight = 85;
    const int startHeight = DistanceOf(points, PV_START_OUTER_TOP, PV_START_OUTER_BOTTOM),
              stopHeight = DistanceOf(points, PV_STOP_OUTER_TOP, PV_STOP_OUTER_BOTTOM);
    const auto [lower, higher] = std::minmax(startHeight, stopHeight);
    // The test for 0 is needed because two missing edges would otherwise pass as equal. For
    // heights of 84 and 100, 8400 is below 8500 and the corners are refused; 85 and 100 are
    // accepted.
    if (lower == 0 || 100 * lower < kLeastPercentOfHeight * higher) return {};
    return {points[PV_START_OUTER_TOP], points[PV_STOP_OUTER_TOP], points[PV_STOP_OUTER_BOTTOM],
            points[PV_START_OUTER_BOTTOM]};
}

// An upright rectangle around the symbol. A side that wasn't located follows from the number of columns.
std::vector<Corner> MakeRectangle(const DetectionResult& detection, const SymbolSize& size,
                                  const LVX_CodeArea& codeArea, const OVMatrix* turnedImage) {
    const BoundingBox& box = *detection.box;
    const int codewordWidth = (detection.minCodewordWidth + detection.maxCodewordWidth) / 2;
    const float moduleWidth =
        static_cast<float>(detection.minCodewordWidth + detection.maxCodewordWidth) / (2 * kModules);
    // For codeword widths of 50 and 52 the module width is 102 / 34 = 3, and four columns span (4
    // + 3) * 51 = 357 pixels.
    const int span = static_cast<int>(static_cast<float>(detection.columnCount + 3) * (moduleWidth * kModules));
    const OVQuadPoints& p = codeArea.GetVertices();
    int areaLeft = std::min(p[0].x, p[3].x), areaRight = std::max(p[1].x, p[2].x);
    // The box is measured in the turned copy but the code area in the picture, so the area's
    // limits are turned too. In 100 columns, limits of 10 and 30 become 69 and 89; left and right
    // change places, hence the temporary.
    if (turnedImage) {
        const int left = turnedImage->GetCols() - 1 - areaRight;
        areaRight = turnedImage->GetCols() - 1 - areaLeft;
        areaLeft = left;
    }
    // A located side lies one codeword outside the box, while a missing one is measured from the
    // opposite end of the box by the whole span. Neither may leave the code area.
    const int left = std::max(size.hasLeft ? box.minX - codewordWidth : box.maxX - span, areaLeft);
    const int right = std::min(size.hasRight ? box.maxX + codewordWidth : box.minX + span, areaRight);
    std::vector<Corner> corners;
    for (const auto& [x, y] : {std::pair{left, box.minY}, {right, box.minY}, {right, box.maxY}, {left, box.maxY}}) {
        corners.push_back(MakeOVRefOfObject<ResultPoint>(x, y));
    }
    return corners;
}

// The symbol's corners in the picture, clockwise from the top left of the printed symbol.
std::vector<Corner> MakeCorners(const ScannedSymbol& symbol, const SymbolSize& size, const LVX_CodeArea& codeArea,
                                const OVMatrix* turnedImage) {
    std::vector<Corner> corners = FindOuterCorners(symbol.points);
    if (corners.empty()) corners = MakeRectangle(*symbol.detection, size, codeArea, turnedImage);
    // Both ways of finding corners work in the coordinates of the scanned copy, so turning back
    // comes last and applies to either. The order of the list is kept, and it still starts at the
    // top left of the printed symbol.
    return turnedImage ? TurnBack(corners, turnedImage->GetCols() - 1, turnedImage->GetRows() - 1) : corners;
}

// What was learnt of a symbol that didn't decode, for later attempts.
OVRef<Result> MakeInformation(const OVRef<PDF417DecodeInfo>& info, const ScannedSymbol& symbol,
                              const OVMatrix* turnedImage) {
    constexpr int kReversedOrder[8] = {3, 2, 1, 0, 7, 6, 5, 4};
    const PointSet points =
        turnedImage ? TurnBack(symbol.points, turnedImage->GetCols(), turnedImage->GetRows()) : symbol.points;
    for (int i = 0; i < 8; ++i) {
        // For a turned copy the points are also taken in reversed order within each group of four:
        // slot 0 gets point 3 and slot 4 gets point 7. A point that wasn't found is written as
        // (-1, -1).
        const Corner& point = points[turnedImage ? kReversedOrder[i] : i];
        info->points[i] = point ? OVPoint_<int>(static_cast<int>(point->getX()), static_cast<int>(point->getY()))
                                : OVPoint_<int>(-1, -1);
    }
    const BoundingBox& box = *symbol.detection->box;
    // A negative first row is left out, as it would otherwise win the minimum. With rows 8 to 40
    // for the area and 10 to 38 for the box, the hint is 40 - 8 + 1 = 33 rows.
    const int top = box.areaMinRow >= 0 ? std::min(box.areaMinRow, box.minY) : box.minY;
    const int bottom = std::max(box.areaMaxRow, box.maxY);
    info->score = symbol.detection->widthConsistency;
    info->candidateHint = bottom - top + 1;
    // The result isn't null although nothing was decoded, so MultiFormatReader stops at it and
    // callers can't take its presence as proof of a text.
    return MakeOVRefOfObject<Result>(info);
}

OVRef<Result> MakeResult(const DecoderResult& decoded, const ScannedSymbol& symbol, const PDF417DecodeInfo& info,
                         const CodewordVector& codewords, const LVX_CodeArea& codeArea, const OVMatrix* turnedImage) {
    const DetectionResult& detection = *symbol.detection;
    const SymbolSize size = MeasureSymbol(symbol.points);
    const float moduleWidth =
        static_cast<float>(detection.minCodewordWidth + detection.maxCodewordWidth) / (2 * kModules);
    // The rounded module width is for the result alone; 102 / 34 gives 3, and 2.6 would be rounded
    // up to 3 as well.
    const OVRef<Result> result = MakeMatrixResult(decoded, MakeCorners(symbol, size, codeArea, turnedImage), BF_PDF417,
                                                  static_cast<int>(std::lround(moduleWidth)), size.width, size.height,
                                                  codeArea.GetAngle(), decoded.GetTextWithMacroPrefix());
    AddPDF417Structure(*result, decoded,
                       {detection.metadata->rowCount, detection.columnCount, detection.metadata->ecLevel, size.hasLeft,
                        size.hasRight, codewords, &detection, info.valueVotes.get()});
    return result;
}

}  // namespace

void PDF417Reader::decode(OVRef<Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix>, OVRef<OVMatrix>&) {
    out.Reset();
    if (!binaryImage || binaryImage->empty()) return;
    PDF417ScanningContext context;
    context.hints = hints;
    OVRef<PDF417DetectorResult> detector;
    OVRef<PDF417DecodeInfo> info;
    const std::vector<ScannedSymbol> symbols = PDF417ScanningDecode(context, binaryImage, *codeArea, detector, info);
    if (symbols.empty()) return;

    const ScannedSymbol& symbol = symbols.front();
    // The pointer belongs to the detector, which therefore has to stay alive until the result is
    // built.
    const OVMatrix* turnedImage = detector->rotated ? detector->image.get() : nullptr;
    // The composite flag comes from the code area and has to be set before the codewords are
    // decoded from this detection.
    symbol.detection->composite = codeArea->pdf417.compositeFlag;
    CodewordVector codewords;
    const OVRef<DecoderResult> decoded =
        DecodePDF417CodewordMatrix(detector->image, symbol.points, *symbol.detection, codewords, *info, hints);
    out = decoded ? MakeResult(*decoded, symbol, *info, codewords, *codeArea, turnedImage)
                  : MakeInformation(info, symbol, turnedImage);
}

}  // namespace orvane::lvx
