#pragma once

#include <mutex>

#include "decode/modes/deblur_modes_step.h"
#include "decode/units/decode_unit.h"
#include "platform/base/ovref.h"
#include "platform/base/spinlock.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/deblur_mode_setting.h"

namespace orvane::lvx {

// Guards a zone that several threads decode. There is no lock when one thread works alone.
inline std::unique_lock<SpinLock> LockZone(SpinLock* lock) {
    return lock ? std::unique_lock(*lock) : std::unique_lock<SpinLock>();
}

// Decodes one unit with the decoder that its kind and its zone's formats ask for.
void exe_HandleDecodeUnit(MultiThreadUnit& unit, OVRef<OVMatrix>& threadImage, const DeblurModeSetting& setting,
                          DW_DeblurModes& wrapper, SpinLock* lock);

}  // namespace orvane::lvx
