#pragma once

#include "dpm/code_area_standardizer.h"
#include "main/lvx_img_readbarcode/records/result.h"

namespace orvane::lvx {

// Reads a DataMatrix or QR code of separate dots. The result, null without one, has its points in the pixels of the
// standardizer's pictures, which stay as they are.
void DecodeDPMCode(CodeAreaStandardizer& standardizer, OVRef<matrixcore::Result>& result);

}  // namespace orvane::lvx
