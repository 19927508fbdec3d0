#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/pdf417_types.h"
#include "pipeline/code_area.h"

namespace matrixcore::pdf417 {

// A symbol whose codewords were read, and where its guard patterns lie in the detector's image.
struct ScannedSymbol {
    OVRef<DetectionResult> detection;
    PointSet points;
};

// Finds the symbol of a code area in its binary image and reads all its codewords; the decode information is replaced
// with that of the last symbol. The detector's image may be a turned copy.
std::vector<ScannedSymbol> PDF417ScanningDecode(PDF417ScanningContext& context, const OVRef<OVMatrix>& image,
                                                const orvane::lvx::LVX_CodeArea& codeArea,
                                                OVRef<PDF417DetectorResult>& detectorResult,
                                                OVRef<PDF417DecodeInfo>& decodeInfo);

}  // namespace matrixcore::pdf417
