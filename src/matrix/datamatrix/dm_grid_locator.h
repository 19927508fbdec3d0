#pragma once

#include "main/lvx_img_readbarcode/sampler_result.h"
#include "matrix/datamatrix/dm_sampler.h"
#include "pipeline/code_area.h"

namespace orvane::lvx {

// Finds the lines between the data regions of a larger symbol, so that each region can be sampled by itself. Empty for
// symbols of one region and when the lines can't be found. An earlier result gives the corners to start from, and comes
// back when the lines can't be found.
OVRef<LVXSamplerResult> LocateDataMatrixGrid(DMSampler& sampler, const LVX_CodeArea& codeArea,
                                             const OVRef<LVXSamplerResult>& prior = {});

}  // namespace orvane::lvx
