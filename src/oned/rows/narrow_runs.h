#pragma once

#include <vector>

#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Folds runs below the limits (pixels) into their neighbours and returns how many. Run numbers stay as they were.
int CountNarrowSegmentRuns(std::vector<SegmentInfo>& runs, int spaceLimit, int barLimit);

}  // namespace orvane::lvx
