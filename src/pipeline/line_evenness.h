#pragma once

#include <vector>

#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// Whether the runs along a line are even enough for a linear code. Mode 2 lets uneven spaces pass. The score (may be
// null) is that of bars and spaces in mode 0, else of the bars alone.
bool LocatorScoreLines(const std::vector<SegmentInfo>& runs, int* barCount, int* spaceCount, float* meanBar,
                       float* meanSpace, bool force, float* score, int mode);

}  // namespace orvane::lvx
