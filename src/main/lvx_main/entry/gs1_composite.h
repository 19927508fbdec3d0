#pragma once

#include "main/lvx_main/entry/decode_section.h"
#include "pipeline/code_area_info.h"

namespace orvane::lvx {

// Joins a linear code and the two-dimensional component printed above it. Empty when the zone holds no such symbol.
void CompleteGS1Composite(BarcodeDecodeSectionProcesser& processor, OVRef<DecodeBarcodeObject>& composite,
                          const OVRef<LVXDecodeResultAndTransformMat>& record, LocalizedBarcodeObject& zone);

}  // namespace orvane::lvx
