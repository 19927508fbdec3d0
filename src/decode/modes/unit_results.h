#pragma once

#include <vector>

#include "decode/units/decode_unit.h"
#include "pipeline/code_area_info.h"
#include "platform/imaging/steps/step_templates.h"

namespace orvane::lvx {

// Appends the results of the units that decoded, with geometry and EAN-13 or UPC-A settled.
void CollectUnitResults(DP_CommonBase* processor, int deblurMode, std::vector<MultiThreadUnit>& units,
                        std::vector<DecodeResultImageRecord>& out, bool reportEan13AsUpcA);

}  // namespace orvane::lvx
