#pragma once

#include "localization/locators/direct_scan_locator_base.h"

namespace orvane::lvx {

// Finds postal codes by a scanned row across their bars.
class LVXPostCodeDirectScanLocator : public LVXDirectScanLocatorBase {
public:
    using LVXDirectScanLocatorBase::LVXDirectScanLocatorBase;

    // The row shows even bars from one column to another. True when a zone was made of them.
    bool Locate(int row, int firstX, int lastX);
};

}  // namespace orvane::lvx
