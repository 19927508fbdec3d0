#pragma once

#include "pipeline/code_area.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Share of ink on the line; with `isBand` the largest share on it and on its neighbours `step` pixels beside it. The
// halves of the line that counted are wanted or null. Lines that leave the image don't count.
float CalcLineBandRatio(const OVMatrix& image, const OV_LineSegmentEnhanced& line, bool isBand, int step,
                        float halves[2] = nullptr);

// Puts right edges that stopped short of the last modules, because these are light or blurred into the paper: the
// bull's-eye of an Aztec code lies in its middle, so that the opposite edge tells where such an edge belongs.
void CentreOnBullseye(LVX_CodeArea& area);

}  // namespace orvane::lvx
