#pragma once

#include <map>
#include <vector>

#include "localization/locators/scans/fast_scan_image.h"
#include "localization/search/fast_scan_records.h"

namespace orvane::lvx {

// Lines across one code, by a number each.
using FastScanLineMap = std::map<int, FastScanSegmentGroup>;

// What a zone is grown from.
struct FastScanGrowth {
    int topRow = 0, bottomRow = 0;  // of the lines so far
    int rowOffset = 1;
    float moduleSize = 1;
    float slope = 0;  // x a row upwards
    RunList zoneRuns;
    OVQuadPoints corners;
    std::vector<float> scores;  // agreement of the lines, 0 to 100
};

// Follows the bars of a zone to one of its ends, as long as most lines agree about the next bar. Further lines are
// looked for above and below.
void WidenZone(const FastScanImage& image, bool atStart, FastScanLineMap lines, FastScanGrowth& growth,
               FastScanZoneRecord& record);

}  // namespace orvane::lvx
