#pragma once

#include "settings/format_specification.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

// PM_ values, or-ed; all of them without a specification or a list in it.
inline int PartitionMaskOf(const LVX_BarcodeFormatSpecification* specification) {
    constexpr int kAllModes = PM_WHOLE_BARCODE | PM_ALIGNMENT_PARTITION;
    int mask = 0;
    if (specification) {
        for (int mode : specification->partitionModes) mask |= mode;
    }
    return mask != 0 ? mask : kAllModes;
}

}  // namespace orvane::lvx
