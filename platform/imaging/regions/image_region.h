#pragma once

#include "platform/base/exported.h"
#include "platform/imaging/regions/region_object.h"

namespace ORVANE_EXPORTED orvane {

// A part of the page to search: the page itself, a target region or a predetected block. It is its own public face.
class OVImageRegion : public CRegionObjectElement, public OVRegionObject {
public:
    explicit OVImageRegion(const OVRef<OVRegionImageInfo>& info);  // the whole image
    // The same region with another image.
    OVImageRegion(const OVRegionObject& other, const OVRef<OVRegionImageInfo>& info);

    CQuadrilateral GetLocation() const override { return ConvertToQuadrilateral(); }
    const CRegionObjectElement* GetReferencedElement() const override { return ConvertReferenceRegionToElement(); }
    int GetType() const override { return GetRegionType(); }
    CRegionObjectElement* Clone() const override;
    CRegionObjectElement* RetainCache() override { return OVRegionObject::RetainCache(); }
    void ReleaseCache() override { OVRegionObject::ReleaseCache(); }
    const CImageData* GetImageData() const override;
};

}  // namespace orvane
