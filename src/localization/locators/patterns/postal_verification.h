#pragma once

#include "pipeline/code_area.h"
#include "platform/imaging/contour_image.h"

// Postal codes and two-track pharmacodes are known by the even rhythm of their bars. The first edge of their zones runs
// along the code, the second along the bars.
namespace orvane::lvx {

// Two-track pharmacodes may have no more than two bars in a track.
bool AllowsFewBars(const OVContourImg& contours);

// Whether scan lines across the zone meet even bars. The mean bar width is written, and the zone gets its confidence,
// when a place for the width is given.
bool VerifyPostalCodeArea(const OVMatrix& binaryImage, LVX_CodeArea& area, bool allowFewBars, float* meanBarWidth);

// Verifies, takes the module size, moves the ends out as far as the rhythm goes on, and verifies again.
bool VerifyAndRefinePostalCodeArea(const OVContourImg& contours, LVX_CodeArea& area);

}  // namespace orvane::lvx
