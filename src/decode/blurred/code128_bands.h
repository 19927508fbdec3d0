#pragma once

#include <vector>

#include "deblur/bars/oned_debluring.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

// Reads a Code 128 symbol from several bands of its zone at once, the middle one first, and from the band of `engine`.
// The direction is 1 or -1.
OVRef<matrixcore::Result> DeblurOnedAcrossRows(const std::vector<OVRef<OneD_Debluring>>& bands, OneD_Debluring& engine,
                                               EstimateMode estimateMode, DecodeHints& hints, int direction);

}  // namespace orvane::lvx
