#pragma once

#include "main/lvx_main/entry/decode_section.h"
#include "pipeline/code_area_info.h"

namespace orvane::lvx {

// Reads a localized zone by the deblur steps of the decoding tree that fit it. The result stays as it was when the time
// ran out or no wanted format fits the zone.
void DecodeLocalizedZone(const BarcodeDecodeSectionProcesser& processor, const OVRef<OVRegionObject>& region,
                         OVRef<LVXDecodeResultAndTransformMat>& result, bool clearCache);

}  // namespace orvane::lvx
