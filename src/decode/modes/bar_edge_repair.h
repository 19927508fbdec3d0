#pragma once

#include "decode/modes/deblur_records.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Repaints doubtful bars of a linear code's binary image from the edges that two threshold images show. The image
// becomes empty when too much of it would be guesswork.
void RepairBarEdges(const OVMatrix& grey, OVRef<OVMatrix>& blockImage, const OVMatrix& lowThresholdImage,
                    const OVMatrix& highThresholdImage, const LVX_CodeArea& area,
                    const ThresholdStatistics& statistics);

}  // namespace orvane::lvx
