#pragma once

#include "dpm/dpm_records.h"
#include "dpm/uncertain_modules.h"

namespace orvane::lvx {

// Samples the modules of the grid and decodes them, by ever more tolerant ways of telling dark from light.
DecodedModules SampleAndDecodeModuleGrid(const DPMDecodeContext& context);

}  // namespace orvane::lvx
