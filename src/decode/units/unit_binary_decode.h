#pragma once

#include "decode/modes/deblur_records.h"
#include "decode/units/decode_unit.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Gives a unit the binary image of its key, unless it has one or works without. In the first threshold mode the bin
// level is a grey threshold.
void BinarizeDecodeUnitImage(int deblurMode, bool levelIsThreshold, MultiThreadUnit& unit, UnitBuildingState& state);

// Reads a matrix or stacked code from its binary image. Empty when nothing was read.
OVRef<matrixcore::Result> DirectDecodeBinImg(const OVRef<OVMatrix>& binaryImage, const OVRef<OVMatrix>& grayImage,
                                             OVRef<OVMatrix>& threadImage, LVX_CodeArea& area, DecodeHints& hints);

}  // namespace orvane::lvx
