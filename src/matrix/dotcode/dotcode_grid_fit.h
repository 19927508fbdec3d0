#pragma once

#include "main/lvx_img_readbarcode/sampler_result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"

namespace orvane::lvx {

// Finds the grid of a DotCode symbol from the dots that were located in its zone (the marks of its refined bounds):
// image positions of all places on the grid, the located dots on it, and sizes that the symbol may have. Empty when the
// dots make no grid or the time is up.
OVRef<LVXSamplerResult> FitDotGridFromMarks(const OVMatrix& grey, const LVX_CodeArea& codeArea,
                                            const DecodeHints* hints);

}  // namespace orvane::lvx
