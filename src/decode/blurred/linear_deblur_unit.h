#pragma once

#include "decode/modes/deblur_modes_step.h"
#include "decode/units/decode_unit.h"
#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "settings/deblur_mode_setting.h"

namespace orvane::lvx {

// Reads a linear or GS1 DataBar zone from the grey profile of its bars. The area is the unit's private copy.
OVRef<matrixcore::Result> DeblurDecode(MultiThreadUnit& unit, LVX_CodeArea& area, const DeblurModeSetting& setting,
                                       DW_DeblurModes& wrapper);

}  // namespace orvane::lvx
