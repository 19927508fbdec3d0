#pragma once

#include "platform/base/exported.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace ORVANE_EXPORTED orvane {

// How far a stretch may be off the border, in modules: all of it, and its far end.
struct BorderDoubt {
    double offset = 0, turn = 0.9;
};

// Follows a straight border of a matrix code in a binary image to the code's next corner, `length` pixels from the
// stretch's start. The stretch is solid, as the side of a finder pattern, or about the whole side. The code lies on its
// side LSTD_RIGHT or LSTD_LEFT. Where the border gets lost, the line runs on straight.
OV_LineSegment TraceCodeBorder(const OVMatrix& binary, const OV_LineSegment& stretch, int codeSide, double modulePixels,
                               double length, const BorderDoubt& doubt = {});

}  // namespace orvane
