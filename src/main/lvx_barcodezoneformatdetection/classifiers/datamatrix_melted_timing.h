#pragma once

#include <vector>

#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Blur melts modules of a timing pattern together. The module size is measured on those that are left; 0 where the runs
// are no timing pattern. They begin at the finder.
float MeasureMeltedTiming(const std::vector<SegmentInfo>& runs);

}  // namespace orvane::lvx
