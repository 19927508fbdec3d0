#pragma once

#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"
#include "platform/imaging/regions/image_region.h"
#include "platform/imaging/regions/source_image_object.h"

namespace orvane::testing {

// The region of a whole page, as tasks get it.
inline OVRef<OVImageRegion> MakePageRegion(const OVRef<OVMatrix>& image, int timeLimitMs = 0) {
    constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    auto page = MakeOVRefOfObject<OVImageRegion>(MakeOVRefOfObject<OVRegionImageInfo>(image, kIdentity));
    page->SetSourceImageObject(MakeOVRefOfObject<OVSourceImageObject>(image, timeLimitMs));
    return page;
}

// A part of the page that keeps the page's image.
inline OVRef<OVRegionObject> MakeZone(const OVRegionObject& page, const OVRect_<int>& area) {
    const int right = area.x + area.width - 1, bottom = area.y + area.height - 1;
    auto zone = MakeOVRefOfObject<OVRegionObject>(page);
    zone->InitOVRegionObject(page.GetRegionImageInfo(),
                             OV_Quad({area.x, area.y}, {right, area.y}, {right, bottom}, {area.x, bottom}));
    return zone;
}

}  // namespace orvane::testing
