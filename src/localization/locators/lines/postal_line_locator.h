#pragma once

#include <vector>

#include "localization/locators/lines/line_segs_locator_base.h"

namespace orvane::lvx {

// Makes zones of postal codes from the lines along the edges of their bars.
class LVXPostalCodeLineLocator : public LVXLineSegsLocatorBase {
public:
    LVXPostalCodeLineLocator(OVContourImg* contourImage, OVImgLineSet* lineSet, std::vector<uint8_t>& status,
                             uint64_t formats)
        : LVXBarcodeZoneLocatorBase(contourImage, lineSet),
          LVXLineSegsLocatorBase(contourImage, lineSet, status, formats) {}

    // Grows a group of paired edges along the code, from its ends or from the seed alone, and appends a zone when it is
    // a code. The level is that of the spatial index on which the seed was found.
    bool Locate(std::vector<OVRef<LVX_CodeArea>>& areas, std::vector<GroupMember>& group, int seed, int level,
                bool isFromGroup);

private:
    struct Band;
    class Growth;
    bool BuildPostalAreaFromLines(LVX_CodeArea& area, const std::vector<GroupMember>& group) const;
};

}  // namespace orvane::lvx
