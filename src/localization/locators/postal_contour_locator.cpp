/*
 * Answers false to any bars or zone request and leaves the zones, group, index and flags passed in
 * untouched.
 */
#include "localization/locators/postal_contour_locator.h"

namespace orvane::lvx {

bool EvaluatePostalBarGroup(const OVContourImg&, const std::vector<int>&) { return false; }

bool LVXPostalCodeContourLocator::Locate(std::vector<OVRef<LVX_CodeArea>>&, BarBlockGroup&, OVSpatialIndexOfPolygons*,
                                         bool, std::vector<uint8_t>&, bool) const {
    return false;
}

}  // namespace orvane::lvx
