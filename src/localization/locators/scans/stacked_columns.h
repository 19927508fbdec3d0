#pragma once

#include <vector>

#include "localization/shapes/zone_locator_base.h"

namespace orvane::lvx {

// Long, clean bar edges at equal, wide distances: the codeword columns of a stacked code.
struct StackedColumns {
    bool isFound = false;
    bool isReversed = false;  // most column edges aren't of the seed's kind
    bool areMany = false;
    float widest = 0, narrowest = 0;
    int first = -1, last = -1;  // members of the group
};

// Members of the group hold the gap to the next one; `span` is the distance from the first to the last.
StackedColumns AnalyzeStackedColumns(const LVXBarcodeZoneLocatorBase& locator, const std::vector<GroupMember>& group,
                                     float span, const OV_LineSegmentEnhanced& seed);

}  // namespace orvane::lvx
