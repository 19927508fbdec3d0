#pragma once

#include <vector>

#include "localization/locators/scans/fast_scan_image.h"
#include "localization/locators/scans/fast_scan_labels.h"
#include "localization/search/fast_scan_records.h"

namespace orvane::lvx {

// Grows a piece of a linear code into the whole of it and fills the record. The quad holds some of its bars on a few
// rows. False when it isn't a code, or one that was found before.
bool BuildFastScanZone(const FastScanImage& image, const FastScanLabels& labels,
                       const std::vector<FastScanZoneRecord>& records, const OVQuadPoints& quad,
                       FastScanZoneRecord& record);

}  // namespace orvane::lvx
