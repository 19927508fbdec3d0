#pragma once

#include <vector>

#include "decode/modes/deblur_modes_step.h"
#include "pipeline/code_area_info.h"

namespace orvane::lvx {

// Hands back the best result of all deblur modes, an EAN/UPC code together with the add-on beside it.
void HandBackBestResult(DW_DeblurModes& wrapper, DP_DeblurModes& processor,
                        std::vector<DecodeResultImageRecord>& results);

}  // namespace orvane::lvx
