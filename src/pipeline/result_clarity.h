#pragma once

#include "main/lvx_img_readbarcode/records/result.h"
#include "platform/base/ovquad.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// How much of the contrast that a perfect print of the modules would have is in the picture, 0 to 100; -1 without a
// picture.
int CalcResultClarity(const matrixcore::Result& result, const OVRef<OVMatrix>& regionImage, const OV_Quad& quad);

}  // namespace orvane::lvx
