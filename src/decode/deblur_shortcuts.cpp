/*
 * Answers false for every zone and leaves its arguments as they are.
 */
#include "decode/deblur_shortcuts.h"

namespace orvane::lvx {

bool TryDeblurShortcuts(DW_DeblurModes&, DP_DeblurModes&, const OVRef<OVContourImg>&) { return false; }

}  // namespace orvane::lvx
