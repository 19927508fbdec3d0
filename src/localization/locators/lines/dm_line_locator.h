#pragma once

#include <utility>
#include <vector>

#include "localization/locators/lines/line_segs_locator_base.h"

namespace orvane::lvx {

// The neighbours chosen at the two ends of a seed. Where a neighbour is broken, the line behind the gap continues it:
// that one then stands first.
struct SeedNeighbours {
    EndNeighbourRecord ends[2];
    int continuation = -1;
    bool isFirstVertexNearer = false;  // of the continuation to the gap
};

// Makes a zone of the L that the solid sides of a DataMatrix code form.
class LVXDMLineLocator : public LVXLineSegsLocatorBase {
public:
    LVXDMLineLocator(OVContourImg* contourImage, OVImgLineSet* lineSet, std::vector<uint8_t>& status, uint64_t formats)
        : LVXBarcodeZoneLocatorBase(contourImage, lineSet),
          LVXLineSegsLocatorBase(contourImage, lineSet, status, formats) {}

    bool Locate(std::vector<OVRef<LVX_CodeArea>>& areas, const SeedNeighbours& neighbours, int seed) const;

private:
    bool ShowsModules(const OV_LineSegmentEnhanced& arm, const OV_LineSegmentEnhanced& other, bool& hasEmptyLine) const;
    bool HoldsLongLines(const OVQuadPoints& quad, const std::vector<int>& arms, float armLength,
                        float seedLength) const;
    std::vector<std::pair<int, float>> CollectLinesInQuad(const OVQuadPoints& quad) const;  // index, length
};

}  // namespace orvane::lvx
