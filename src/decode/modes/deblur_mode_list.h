#pragma once

#include <vector>

#include "decode/modes/deblur_modes_step.h"
#include "settings/deblur_mode_setting.h"

namespace orvane::lvx {

// The deblur modes for one zone, in order of trying: the task's own or the standard ones, as far as what localization
// learnt about the zone makes them worth while.
std::vector<DeblurModeSetting> BuildDeblurModeList(const DW_DeblurModes& wrapper);

}  // namespace orvane::lvx
