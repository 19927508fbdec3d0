#pragma once

#include "deblur/grid/deblur_types.h"
#include "platform/base/ovlinesegment.h"

namespace orvane::lvx {

enum BoundarySide : int { BS_NONE = -1, BS_TOP = 0, BS_RIGHT = 1, BS_BOTTOM = 2, BS_LEFT = 3 };
enum BoundaryShift : int { SHIFT_BOTH = 0, SHIFT_TO_SMALLER = 1, SHIFT_TO_LARGER = 2 };

// Which lines beside a given one are tried, and how they are compared.
struct LineRefinement {
    int band;                    // pixels to either side
    int threshold;               // parts dark from light
    int angle = -1;              // most degrees of tilt, -1 = as much as the band allows
    int shiftBits = SHIFT_BOTH;  // of BoundaryShift
    bool summed = false;         // several pixels on either side count in place of the threshold
    int side = BS_NONE;          // whose levels are measured, too
};

// Finds the line with the strongest step from dark to light. When the levels of its side contradict the polarity, it is
// turned round, the line stays and the answer is false.
bool RefineBoundaryLineOnBinaryImage(BoundaryRefineContext& context, bool& lightAtLargerCoordinate,
                                     const OV_LineSegmentEnhanced& line, const LineRefinement& refinement,
                                     OV_LineSegmentEnhanced& outLine);

}  // namespace orvane::lvx
