#pragma once

#include <cstdint>
#include <vector>

#include "localization/shapes/bar_block_group.h"
#include "localization/shapes/zone_locator_base.h"

namespace orvane::lvx {

// Makes zones of postal codes from bars of a contour image.
class LVXPostalCodeContourLocator : public LVXBarcodeZoneLocatorBase {
public:
    explicit LVXPostalCodeContourLocator(OVContourImg* contourImage)
        : LVXBarcodeZoneLocatorBase(contourImage, nullptr) {}

    // Grows the group and appends a zone when it is a code. There is a byte of BarBlockUse for each block; a group that
    // is none consumes its blocks, with `keepOnFailure` those it has grown by too. The index holds the blocks' centres.
    bool Locate(std::vector<OVRef<LVX_CodeArea>>& areas, BarBlockGroup& group,
                const OVRef<OVSpatialIndexOfPolygons>& index, bool isFromStatistics, std::vector<uint8_t>& used,
                bool keepOnFailure);

private:
    void BuildEndIndexes();
    bool BuildPostalAreaFromGroup(LVX_CodeArea& area, const std::vector<int>& blockIndices) const;
    void CollectBlocksInsideArea(const LVX_CodeArea& area, const OVSpatialIndexOfPolygons& index,
                                 std::vector<uint8_t>& used) const;

    OVRef<OVSpatialIndexOfPolygons> mEndIndex;  // blocks by the middles of both short sides
};

}  // namespace orvane::lvx
