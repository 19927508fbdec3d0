#pragma once

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Share of ink on the line; with `isBand` the largest share on it and on its neighbours `step` pixels beside it. The
// halves of the line that counted are wanted or null. Lines that leave the image don't count.
float CalcLineBandRatio(const OVMatrix& image, const OV_LineSegmentEnhanced& line, bool isBand, int step,
                        float halves[2] = nullptr);

}  // namespace orvane::lvx
