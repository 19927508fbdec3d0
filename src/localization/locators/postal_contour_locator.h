#pragma once

#include <cstdint>
#include <vector>

#include "localization/bar_block_group.h"
#include "localization/zone_locator_base.h"

namespace orvane::lvx {

// Whether the bars stand as evenly as those of a postal code.
bool EvaluatePostalBarGroup(const OVContourImg& contourImage, const std::vector<int>& blockIndices);

// Makes zones of postal codes from bars of a contour image.
class LVXPostalCodeContourLocator : public LVXBarcodeZoneLocatorBase {
public:
    explicit LVXPostalCodeContourLocator(OVContourImg* contourImage)
        : LVXBarcodeZoneLocatorBase(contourImage, nullptr) {}
    bool Locate(std::vector<OVRef<LVX_CodeArea>>& areas, BarBlockGroup& group, OVSpatialIndexOfPolygons* index,
                bool isFromStatistics, std::vector<uint8_t>& used, bool keepOnFailure) const;
};

}  // namespace orvane::lvx
