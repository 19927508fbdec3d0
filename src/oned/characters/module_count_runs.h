#pragma once

#include <vector>

#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

// The elements of a row that is given as module counts, a bar first: lengths are modules, finer lengths tenths of them.
// `total` receives all modules. With a direction other than 1 positions count from the last element; the order of the
// records stays.
void ModuleCountsToScanSegments(const std::vector<int>& counts, std::vector<SegmentInfo>& runs, int& total,
                                int direction = 1);

}  // namespace orvane::lvx
