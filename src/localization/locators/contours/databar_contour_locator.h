#pragma once

#include <cstdint>
#include <vector>

#include "localization/shapes/bar_block_group.h"
#include "localization/shapes/zone_locator_base.h"

namespace orvane::lvx {

// Makes zones of GS1 DataBar from the blocks that its finder patterns and bars leave in a contour image.
class LVXDataBarContourLocator : public LVXBarcodeZoneLocatorBase {
public:
    explicit LVXDataBarContourLocator(OVContourImg* contourImage);

    // Appends to the zones and puts the largest first, also among those that were there before. The index holds the
    // DataBar blocks by their centres.
    void Locate(std::vector<OVRef<LVX_CodeArea>>& areas, const OVSpatialIndexOfPolygons& index);

private:
    struct Walk;

    bool LocateFromSeed(std::vector<OVRef<LVX_CodeArea>>& areas, const OVSpatialIndexOfPolygons& index, int seed);
    void CollectMembers(Walk& walk, const OVSpatialIndexOfPolygons& index, int direction);
    bool Step(Walk& walk, const OVSpatialIndexOfPolygons& index, const OVQuadPoints& band, float length, int& current);
    OVRef<LVX_CodeArea> MakeZone(const Walk& walk) const;

    std::vector<uint8_t> mUsed;  // BarBlockUse by block
};

// The long side of a DataBar block that looks towards the angle, as long as the block; without an angle its first one.
void BuildDataBarSideLine(const CodeConnBlock& block, OV_LineSegmentEnhanced& out, int angle = kUnknownAngle);

}  // namespace orvane::lvx
