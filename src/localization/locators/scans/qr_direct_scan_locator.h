#pragma once

#include <vector>

#include "localization/locators/scans/direct_scan_locator_base.h"

namespace orvane::lvx {

// Finds QR and Micro QR codes by one finder pattern that a scanned row crosses, and looks for its partners.
class LVXQRDirectScanLocator : public LVXDirectScanLocatorBase {
public:
    using Regions = std::vector<std::vector<int>>;  // top, bottom, left, right

    using LVXDirectScanLocatorBase::LVXDirectScanLocatorBase;

    // The row shows a finder pattern from x0 to x1.
    bool CheckAt(int y, int x0, int x1);

    // Codes found before, behind which no partner is looked for. Borrowed, may be null.
    const Regions* foundRegions = nullptr;

private:
    class PartnerSearch;
    OV_LineSegmentEnhanced LineTowardsPartner(const QRPatternInfo& pattern, int side) const;
    void EndAtFoundRegion(OV_LineSegmentEnhanced& line) const;
};

}  // namespace orvane::lvx
