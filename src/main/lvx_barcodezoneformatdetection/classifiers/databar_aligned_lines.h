#pragma once

#include <array>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_search.h"

namespace orvane::lvx {

// Cuts the entries' lines over their start or end, all from one common place to the end of a run: they show a finder
// that the scan's edge cuts. True when half of them could be cut.
bool BuildEdgeAlignedLines(const DataBarScanRecord& scan, DataBarLineKind kind,
                           std::vector<DataBarProbeEntry>& entries);

// Both append what they find; true when that is anything.
bool FindFinderItemsOnAlignedLines(DataBarScanRecord& scan, DataBarLineKind kind,
                                   std::vector<DataBarFinderItem>& items);
// The scan's quad with other edges 0 and 2. Ends with the first kind of lines that shows a finder.
using DataBarSearchOrder = std::array<DataBarLineKind, 3>;
bool FindFinderItemsBetweenEdges(const DataBarScanRecord& scan, const OV_LineSegmentEnhanced& first,
                                 const OV_LineSegmentEnhanced& last, const DataBarSearchOrder& order,
                                 std::vector<DataBarFinderItem>& items);

}  // namespace orvane::lvx
