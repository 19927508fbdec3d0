#pragma once

#include "main/lvx_img_readbarcode/sampler_result.h"
#include "matrix/datamatrix/dm_sampler.h"

namespace orvane::lvx {

// A second look at a symbol that didn't decode: measures the place of each module along the timing sides, as the
// result's grid lines. May move the corners and correct the size; then `gridSizeChanged_` is set.
void RefineDataMatrixByEdgeTracing(DMSampler& sampler, LVXSamplerResult& result);

}  // namespace orvane::lvx
