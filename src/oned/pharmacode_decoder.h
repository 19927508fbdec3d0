#pragma once

#include <cstdint>

#include "main/lvx_img_readbarcode/result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Reads a one-track pharmacode; empty when there is none.
OVRef<matrixcore::Result> DecodeOneTrackPharmacode(LVX_CodeArea* codeArea, const OVRef<OVMatrix>& binaryImage,
                                                   uint64_t formats);

}  // namespace orvane::lvx
