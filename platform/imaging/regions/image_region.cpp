/*
 * Builds a region that spans a whole image or copies another region, and registers itself as the
 * public face of that region.
 */
#include "platform/imaging/regions/image_region.h"

namespace orvane {
namespace {

OV_Quad WholeImage(const OVRegionImageInfo& info) {
    const OVRef<OVMatrix> image = info.GetImage();
    if (!image) return {};
    // Corners are inclusive: 100 by 50 pixels end at (99, 49).
    const int right = image->GetCols() - 1, bottom = image->GetRows() - 1;
    return {{0, 0}, {right, 0}, {right, bottom}, {0, bottom}};
}

}  // namespace

OVImageRegion::OVImageRegion(const OVRef<OVRegionImageInfo>& info) {
    InitOVRegionObject(info, WholeImage(*info));
    SetCRegionObjectElementPtr(this);
}

OVImageRegion::OVImageRegion(const OVRegionObject& other, const OVRef<OVRegionImageInfo>& info)
    : OVRegionObject(other) {
    // The copied corners survive only with the same image info; another one resets them to its
    // whole image.
    if (info != other.GetRegionImageInfo()) InitOVRegionObject(info, WholeImage(*info));
    SetCRegionObjectElementPtr(this);
}

CRegionObjectElement* OVImageRegion::Clone() const {
    // The caller owns one reference and gives it back through ReleaseCache.
    return (new OVImageRegion(*this, GetRegionImageInfo()))->RetainCache();
}

const CImageData* OVImageRegion::GetImageData() const {
    const OVRef<OVRegionImageInfo> info = GetRegionImageInfo();
    return info ? info->GetImage().get() : nullptr;
}

}  // namespace orvane
