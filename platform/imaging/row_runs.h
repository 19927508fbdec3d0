#pragma once

#include <vector>

#include "platform/base/exported.h"
#include "platform/imaging/probe_line.h"

namespace ORVANE_EXPORTED orvane {
// The runs of ink and paper on a row of a binary image, in the order from one column to another, as far as they lie
// inside. Finer values are left open.
std::vector<SegmentInfo> CutRow(const OVMatrix& image, int y, int fromX, int toX);

}  // namespace orvane
