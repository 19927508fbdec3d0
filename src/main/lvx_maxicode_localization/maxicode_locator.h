#pragma once

#include <vector>

#include "localization/shapes/zone_locator_base.h"

namespace orvane::lvx {

// Makes zones of the bull's-eyes that the contours of an image show.
class LVXMaxiCodeLocator : public LVXBarcodeZoneLocatorBase {
public:
    explicit LVXMaxiCodeLocator(OVContourImg* contourImage);

    using Areas = std::vector<OVRef<LVX_CodeArea>>;
    const Areas& Locate(const Areas& found);  // bull's-eyes inside these are known already

private:
    OVRef<LVX_CodeArea> MakeArea(const CodeConnBlock& block) const;

    const OVMatrix& mBinary;
    Areas mAreas;
};

void LocateMaxiCodes(LVXMaxiCodeLocator::Areas& out, OVContourImg* contourImage,
                     const LVXMaxiCodeLocator::Areas& found);

}  // namespace orvane::lvx
