#pragma once

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "platform/base/ovpoint.h"

namespace orvane::lvx {

// Where a DotCode symbol was sampled: in `corners`, clockwise from the top left of the image.
struct DotCodePlace {
    OVQuadPoints corners;
    int moduleSize = 0;
    int width = 0, height = 0;  // pixels
    int samplingConfidence = 0;
};

// `rotation` as the decoder found it: the result's corners begin at the symbol's own top left one.
OVRef<matrixcore::Result> MakeDotCodeResult(const matrixcore::DecoderResult& decoded, const DotCodePlace& place,
                                            int rotation, const OVRef<matrixcore::BitMatrix>& modules);

}  // namespace orvane::lvx
