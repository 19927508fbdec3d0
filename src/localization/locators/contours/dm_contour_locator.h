#pragma once

#include <vector>

#include "localization/shapes/zone_locator_base.h"

namespace orvane::lvx {

// Finds the solid corners of DataMatrix codes among the contours of an image.
class LVXDMContourLocator : public LVXBarcodeZoneLocatorBase {
public:
    explicit LVXDMContourLocator(OVContourImg* contourImage) : LVXBarcodeZoneLocatorBase(contourImage, nullptr) {}
    // Best first. The list lives as long as the locator.
    const std::vector<CodeConnBlock>* Locate();

private:
    bool IsLargeEnough(const ContourInfo& info) const;

    std::vector<CodeConnBlock> mBlocks;
};

}  // namespace orvane::lvx
