#pragma once

#include <vector>

#include "pdf417/micro_codeword.h"
#include "pipeline/code_area.h"

namespace matrixcore::pdf417 {

// Finds the MicroPDF417 symbol of a code area in its binary image and reads all its codewords. The detector's image may
// be a turned copy. Empty when there is none.
void DecodeMicroPDF417(std::vector<OVRef<DetectionResult>>& out, OVRef<PDF417DetectorResult>& detectorResult,
                       const OVRef<OVMatrix>& binaryImage, orvane::lvx::DecodeHints* hints,
                       orvane::lvx::LVX_CodeArea* codeArea, OVRef<PDF417DecodeInfo>& decodeInfo, bool composite);

}  // namespace matrixcore::pdf417
