#pragma once

#include <cstdint>

#include "decode/modes/deblur_records.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

struct BinarizationKey {
    int value;
    bool isThreshold;            // DM_THRESHOLD_BINARIZATION only: a grey level, else the power of a block's side
    uint8_t morphologyKind = 0;  // after a threshold
};

// The binary image of a zone for a key, made once for all units. Empty when the mode binarises nothing, or when the
// bars are those of another key's image.
OVRef<OVMatrix> BinarizeUnitImage(const BinarizationKey& key, int deblurMode, const OVRef<OVMatrix>& grey,
                                  LVX_CodeArea& area, DecodeHints* hints, UnitBuildingState& state);

bool SameBarCountProfiles(const BarCountProfile& a, const BarCountProfile& b, const LVX_CodeArea& area);

}  // namespace orvane::lvx
