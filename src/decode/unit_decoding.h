#pragma once

#include "decode/deblur_modes_step.h"
#include "decode/decode_unit.h"
#include "platform/base/ovref.h"
#include "platform/base/spinlock.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/deblur_mode_setting.h"

namespace orvane::lvx {

// Decodes one unit with the decoder that its kind and its zone's formats ask for. The lock guards the shared zone; null
// when only one thread works on it.
void exe_HandleDecodeUnit(MultiThreadUnit& unit, OVRef<OVMatrix>& threadImage, const DeblurModeSetting& setting,
                          DW_DeblurModes& wrapper, SpinLock* lock);

}  // namespace orvane::lvx
