#pragma once

#include <cstdint>
#include <optional>

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// GS1 DataBar symbols in one row have a fixed number of elements and modules. Finds the one that a line across some of
// its bars belongs to, from the first bar to the last in the line's direction, at most `reach` pixels beyond the line.
std::optional<OV_LineSegmentEnhanced> FindWholeDataBar(const OVMatrix& image, const OV_LineSegmentEnhanced& part,
                                                       double reach, uint64_t formats);

}  // namespace orvane::lvx
