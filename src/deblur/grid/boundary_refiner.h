#pragma once

#include "deblur/grid/deblur_types.h"
#include "platform/base/ovlinesegment.h"

namespace orvane::lvx {

enum BoundarySide : int { BS_NONE = -1, BS_TOP = 0, BS_RIGHT = 1, BS_BOTTOM = 2, BS_LEFT = 3 };
enum BoundaryShift : int { SHIFT_BOTH = 0, SHIFT_TO_SMALLER = 1, SHIFT_TO_LARGER = 2 };

// Among the lines up to `band` pixels beside the given one, shifted and tilted, finds the one with the strongest step
// from dark to light. `angle`: most degrees of tilt, -1 = as much as the band allows. `threshold` parts dark from
// light; with `summed` several pixels on either side count in place of it. A side index also measures the side's
// levels; when these contradict the polarity, it is turned round, the line stays and the answer is false.
bool RefineBoundaryLineOnBinaryImage(BoundaryRefineContext& context, bool& lightAtLargerCoordinate,
                                     const OV_LineSegmentEnhanced& line, int band, int angle, int threshold,
                                     OV_LineSegmentEnhanced& outLine, int shiftBits, bool summed, int side = BS_NONE);

}  // namespace orvane::lvx
