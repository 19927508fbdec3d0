/*
 * Decides which of two regions on one place to keep, and converts regions between images.
 * Conversion goes by way of the page: region to page, then page to the wanted image.
 */
#include "pipeline/region_comparison.h"

#include <algorithm>

#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

const double* GetPageToImage(const OVRegionImageInfo* image) {
    static constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    // A null image stands for the page itself, hence the identity.
    return image ? image->GetTransformMatrix() : kIdentity;
}

}  // namespace

int CompareRegionsOfOnePlace(const OVRegionObject& first, const OVRegionObject& second) {
    const bool isFirstSmaller = first.GetArea() <= second.GetArea();
    const OVRegionObject& smaller = isFirstSmaller ? first : second;
    const OVRegionObject& larger = isFirstSmaller ? second : first;
    // Tests the centre of the smaller region against the larger one. Nothing is converted here, so
    // both must have the same coordinates.
    if (larger.CalcPointPositionRelation(smaller.GetCentralPoint(), 1) != QPR_INSIDE) return 0;
    // On equal confidence the second is kept.
    return first.GetRegionConfidence() > second.GetRegionConfidence() ? 1 : 2;
}

bool HasCoordinatesOf(const OVRegionImageInfo* image, const OVRegionObject& region) {
    double pageToRegion[9];
    region.GetTransMatFromOriginalToLocal(pageToRegion);
    // An exact comparison: matrices that differ by rounding count as different.
    return std::equal(pageToRegion, pageToRegion + 9, GetPageToImage(image));
}

OVRef<OVMatrix> CalcTransformTo(const OVRegionImageInfo* image, const OVRegionObject& region) {
    if (HasCoordinatesOf(image, region)) return {};
    double pageToRegion[9];
    region.GetTransMatFromOriginalToLocal(pageToRegion);
    const OVRef<OVMatrix> transform = OVTransform::CreateOperateMatFromValue(pageToRegion);
    if (!transform->Invert()) return {};
    // Appended after the inversion, as points must reach the page before they can go on to the
    // image.
    OVTransform::AddPrespectiveMatToOperateMat(*transform,
                                               *OVTransform::CreateOperateMatFromValue(GetPageToImage(image)));
    return transform;
}

OV_Quad GetQuadIn(const OVRegionImageInfo* image, const OVRegionObject& region) {
    const OVRef<OVMatrix> transform = CalcTransformTo(image, region);
    return transform ? OV_Quad(OVTransform::CalOperatePts(region.GetVertices(), transform.get())) : OV_Quad(region);
}

}  // namespace orvane::lvx
