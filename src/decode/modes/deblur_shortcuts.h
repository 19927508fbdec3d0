#pragma once

#include "decode/modes/deblur_modes_step.h"
#include "platform/base/ovref.h"
#include "platform/imaging/contour_image.h"

namespace orvane::lvx {

// Reads zones that need no deblur mode: marks on parts, zones found by scanning the page, postal bar groups. False when
// the zone is none of these; true also when nothing was read.
bool TryDeblurShortcuts(DW_DeblurModes& wrapper, DP_DeblurModes& processor, const OVRef<OVContourImg>& contourImage);

}  // namespace orvane::lvx
