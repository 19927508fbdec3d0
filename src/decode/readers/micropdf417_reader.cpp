/*
 * Reads MicroPDF417 symbols from the binary picture and answers with the first that decodes. A
 * detector from the function table delivers detections and, under the same index, their corner
 * points. Each detection is decoded on its own, its corners are turned back if the detector worked
 * on a rotated picture, and a result with size, confidence and module matrix is built.
 */
#include "decode/readers/micropdf417_reader.h"

#include <algorithm>
#include <cmath>

#include "decode/module_function_table.h"
#include "main/lvx_img_readbarcode/matrix_result.h"
#include "pdf417/micro_decoding.h"
#include "pdf417/micro_structure.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

using namespace matrixcore;
using namespace matrixcore::pdf417;

// From a turned copy of the picture back to the picture.
void TurnBack(const PointSet& corners, const OVMatrix& image) {
    // The points are changed in place, so this must run once for a set of corners; a second run
    // would undo the first. In a picture 100 pixels wide, x = 10 becomes 99 - 10 = 89.
    for (const OVRef<ResultPoint>& corner : corners) {
        *corner = ResultPoint(static_cast<float>(image.GetCols() - 1) - corner->getX(),
                              static_cast<float>(image.GetRows() - 1) - corner->getY());
    }
}

// Symbols with a larger share of check words, and those with few errors, are surer.
int CalcConfidence(const DecoderResult& decoded, float widthConsistency) {
    constexpr float kLeastCheckShare = 0.28f, kCheckShareSpan = 0.36f, kSpanScore = 20;
    constexpr float kUsualLevelScore = 70, kLevelWeight = 0.4f;
    const auto total = static_cast<float>(decoded.getErrorCapacity());
    // Written as a negated comparison so that a capacity of zero ends here, before the divisions
    // by it.
    if (!(total > 0)) return 0;
    const float checkShare = (total - static_cast<float>(decoded.getDataCodewords())) / total;
    const float levelScore = 100 - (checkShare - kLeastCheckShare) / kCheckShareSpan * kSpanScore;
    const float codewordScore = (total - static_cast<float>(decoded.getErrorsCorrected())) * widthConsistency / total;
    const float share = levelScore / kUsualLevelScore;
    // A level score of 70 or less weighs 0.4. Above that the weight grows in proportion: 84 gives
    // a share of 1.2 and a weight of 0.48, leaving 0.52 for the codeword score.
    const float weight = share <= 1 ? kLevelWeight : std::min(kLevelWeight * share, 1.0f);
    const int confidence =
        static_cast<int>(weight * levelScore + 0.5f) + static_cast<int>(std::fabs(1 - weight) * codewordScore + 0.5f);
    // The two parts are rounded separately and the level score itself can exceed 100, so the sum
    // needs a limit.
    return std::min(confidence, 100);
}

OVRef<Result> MakeResult(const DecoderResult& decoded, const DetectionResult& detection, const PointSet& corners,
                         const PDF417DecodeInfo& info, const CodewordVector& codewords) {
    // Takes the longer of two opposite sides. The corners run around the symbol, so 0-1 and 3-2
    // give the width, 0-3 and 1-2 the height.
    const auto longer = [&corners](int a, int b, int c, int d) {
        return std::max(static_cast<int>(ResultPoint::distance(*corners[a], *corners[b])),
                        static_cast<int>(ResultPoint::distance(*corners[c], *corners[d])));
    };
    // The sum of the smallest and the largest codeword width covers twice 17 modules. Widths of 50
    // and 52 pixels give 102 / 34 = 3 pixels for a module.
    constexpr float kModulesOfBothWidths = 34;
    const float moduleWidth =
        static_cast<float>(detection.minCodewordWidth + detection.maxCodewordWidth) / kModulesOfBothWidths;
    const OVRef<Result> result =
        MakeMatrixResult(decoded, corners, BF_MICRO_PDF417, static_cast<int>(std::lround(moduleWidth)),
                         longer(0, 1, 3, 2), longer(0, 3, 1, 2), 0, decoded.GetTextWithMacroPrefix());
    const std::string level = decoded.getECLevel();
    // The level arrives as a digit, so '3' becomes 3; without one the result keeps its own
    // default.
    if (!level.empty()) result->setErrorCorrectionLevel(level[0] - '0');
    result->setConfidence(CalcConfidence(decoded, detection.widthConsistency));
    result->setModuleMatrix(BuildMicroPDF417ModuleMatrix(&detection, info.valueVotes.get(), codewords,
                                                         detection.columnCount, detection.metadata->rowCount, 0));
    result->decoderFlag = decoded.decoderFlag;
    return result;
}

}  // namespace

void MicroPDF417Reader::decode(OVRef<Result>& out, OVRef<OVMatrix> binaryImage, OVRef<OVMatrix>, OVRef<OVMatrix>&) {
    const std::vector<OVRef<Result>> results = DecodeAll(binaryImage);
    out = results.empty() ? OVRef<Result>() : results.front();
}

std::vector<OVRef<Result>> MicroPDF417Reader::DecodeAll(const OVRef<OVMatrix>& binaryImage) const {
    std::vector<OVRef<Result>> results;
    const auto decodeSymbols = LVXModuleLoader::Instance().Table().DecodeMicroPDF417;
    if (!decodeSymbols) return results;
    std::vector<OVRef<DetectionResult>> detections;
    OVRef<PDF417DetectorResult> detector;
    OVRef<PDF417DecodeInfo> info;
    decodeSymbols(detections, detector, binaryImage, hints, codeArea, info, codeArea->pdf417.compositeFlag);
    for (size_t i = 0; i < detections.size(); ++i) {
        CodewordVector codewords;
        const OVRef<DecoderResult> decoded = DecodeMicroPDF417Codewords(*detections[i], codewords, *info, hints);
        if (!decoded) continue;
        // Points and detections share their index, so i has to count the detections that failed to
        // decode as well.
        const PointSet& corners = detector->pointSets[i];
        if (detector->rotated) TurnBack(corners, *binaryImage);
        results.push_back(MakeResult(*decoded, *detections[i], corners, *info, codewords));
    }
    return results;
}

}  // namespace orvane::lvx
