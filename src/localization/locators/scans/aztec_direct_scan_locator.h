#pragma once

#include "localization/locators/scans/direct_scan_locator_base.h"
#include "localization/locators/scans/module_train.h"

namespace orvane::lvx {

// Confirms the bull's-eye of an Aztec code around what a scanned row shows.
class LVXAztecDirectScanLocator : public LVXDirectScanLocatorBase {
public:
    explicit LVXAztecDirectScanLocator(const OVRef<OVContourImg>& image) : LVXDirectScanLocatorBase(image) {
        mSeeksRings = true;
    }

    // Looks for rings along a vertical segment.
    bool CheckBullsEye(const OV_LineSegmentEnhanced& vertical, float moduleSize);
    // Tries the middle of every seven runs of the train.
    bool CheckModuleTrain(const ModuleTrain& train);

private:
    bool BuildZone(OV_LineSegmentEnhanced horizontal, OV_LineSegmentEnhanced vertical);
};

}  // namespace orvane::lvx
