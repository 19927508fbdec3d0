#pragma once

#include "decode/modes/deblur_modes_step.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Makes a result the step's decoded barcode. The transform maps the region to the image that it was read from.
OVRef<DecodeBarcodeObject> HandBackResult(const DW_DeblurModes& wrapper, DP_DeblurModes& processor,
                                          OVRef<matrixcore::Result> result, const OVRef<OVMatrix>& image,
                                          const OVRef<OVMatrix>& transform);

}  // namespace orvane::lvx
