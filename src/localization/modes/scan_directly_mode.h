#pragma once

#include <vector>

namespace orvane::lvx {

class DP_CandidateBarcodeZones;

// Scans single rows of the page, then single columns, for anything that looks like a part of a code.
void LocalizeByScanDirectly(DP_CandidateBarcodeZones& zones);

// The rows of an image to scan, from coarse to fine. Without a stride that fits, 31 rows are spread over the image.
struct ScanRowPlan {
    std::vector<int> rows;
    int step = 1;
};
ScanRowPlan PlanScanRows(int height, int stride);

}  // namespace orvane::lvx
