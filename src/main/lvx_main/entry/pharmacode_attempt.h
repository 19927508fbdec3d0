#pragma once

#include "main/lvx_main/entry/decode_section.h"
#include "pipeline/code_area_info.h"

namespace orvane::lvx {

// Looks for the second track above and below a zone that reads as nothing else.
void TryTwoTrackPharmacode(BarcodeDecodeSectionProcesser& processor, OVRef<DecodeBarcodeObject>& result,
                           LocalizedBarcodeObject& zone);

}  // namespace orvane::lvx
