#pragma once

#include "decode/modes/deblur_modes_step.h"
#include "decode/units/decode_unit.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/deblur_mode_setting.h"

namespace orvane::lvx {

// Decodes one unit with the decoder that its kind and its zone's formats ask for. The zone stays as it is.
void exe_HandleDecodeUnit(MultiThreadUnit& unit, OVRef<OVMatrix>& threadImage, const DeblurModeSetting& setting,
                          DW_DeblurModes& wrapper);

}  // namespace orvane::lvx
