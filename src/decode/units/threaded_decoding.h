#pragma once

#include <vector>

#include "decode/modes/deblur_modes_step.h"
#include "decode/units/decode_unit.h"
#include "pipeline/shared_value.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "settings/deblur_mode_setting.h"

namespace orvane::lvx {

// Some successive units of one deblur mode of one zone, and what the threads that decode them share.
struct DecodeBatch {
    DW_DeblurModes& wrapper;
    const DeblurModeSetting& setting;
    std::vector<MultiThreadUnit>& units;
    std::vector<MultiThreadUnit>& allUnits;  // of the mode
    int firstUnit;                           // place there of the batch's first one
    int threadCount;
    std::vector<OVRef<OVMatrix>>& threadImages;  // one buffer a thread
    int stopCount;                               // above 0: a result doesn't set the stop flag
    SharedValue<bool>& stopFlag;
};

class LVXBarcodeDecoder {
public:
    // Decodes the units up to the first one that finds something, and returns how many that are. Those behind it were
    // decoded in vain, if at all: it may spare them their work or change it. So any number of threads answers the same.
    static int TryDecode(const DecodeBatch& batch);
};

}  // namespace orvane::lvx
