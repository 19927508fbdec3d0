#pragma once

#include "pdf417/pdf417_types.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovquad.h"

namespace matrixcore::pdf417 {

// Finds the start and stop patterns of one symbol within the code area of a binary image, upright or upside down.
// Null when neither is there.
OVRef<PDF417DetectorResult> DetectPDF417Symbol(const OVRef<OVMatrix>& image, const orvane::OV_Quad& codeArea,
                                               const orvane::lvx::DecodeHints* hints);

}  // namespace matrixcore::pdf417
