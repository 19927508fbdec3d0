#pragma once

#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// A copy of the information whose places and widths are those of another picture of the symbol.
OVRef<matrixcore::PDF417DecodeInfo> MapDecodeInfo(const matrixcore::PDF417DecodeInfo& info, const OVMatrix& transform);

}  // namespace orvane::lvx
