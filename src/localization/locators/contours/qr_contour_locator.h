#pragma once

#include <vector>

#include "localization/locators/patterns/qr_pattern_analysis.h"

namespace orvane::lvx {

// Finds QR and Micro QR codes by the finder patterns among a contour image's blocks.
class LVXQRContourLocator : public LVXQRLocatorBase {
public:
    explicit LVXQRContourLocator(OVContourImg* contourImage)
        : LVXBarcodeZoneLocatorBase(contourImage, nullptr), LVXQRLocatorBase(contourImage) {}
    // Appends the zones. The index serves as working space: image size, exponent 4.
    void GetAssembledQRCodeArea(std::vector<OVRef<LVX_CodeArea>>& areas, OVSpatialIndexOfPolygons& index) const;
};

}  // namespace orvane::lvx
