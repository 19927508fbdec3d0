/*
 * Copies a decoded barcode element into an item for the application and moves its place from the
 * region's image into the source image on the way. The constructor fills the payload first, then
 * lets SetPlace work out corners, angle and module size, and SetDetails take over the details that
 * fit the format. Clone goes through the copy constructor, and SetLocation can later replace the
 * corners by another convex shape.
 */
#include "main/lvx_main/entry/barcode_result_item.h"

#include <algorithm>
#include <cmath>

#include "pipeline/geometry_helpers.h"
#include "platform/base/errorcodes.h"
#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Details of another class than the format's are none.
template <class Details>
bool TakeDetails(const CBarcodeDetails* source, Details& details) {
    // The cast gives null for a null source as well as for another class, so both leave the target
    // untouched and return false.
    const auto* own = dynamic_cast<const Details*>(source);
    if (own) details = *own;
    return own;
}

}  // namespace

BarcodeResultItemImp::BarcodeResultItemImp(const intermediate_results::CDecodedBarcodeElement& element) {
    payload.confidence = element.GetConfidence();
    payload.text = element.GetText();
    payload.format = element.GetFormat();
    payload.formatString = element.GetFormatString();
    SetPlace(element);
    // Without bytes the array stays unset, and the getters answer with null and 0.
    if (const int length = element.GetBytesLength(); length > 0) {
        payload.bytes = MakeOVRefOfObject<OVArray<unsigned char>>(length);
        std::copy_n(element.GetBytes(), length, payload.bytes->data());
    }
    payload.isDPM = element.IsDPM();
    payload.isMirrored = element.IsMirrored();
    // SelectDetails gets no argument and goes by the payload, so the format has to be stored
    // before this call.
    SetDetails(element.GetDetails());
    for (int i = 0; i < element.GetECISegmentsCount(); ++i) payload.eciSegments.push_back(*element.GetECISegment(i));
    SetPublicFace(this);
}

BarcodeResultItemImp::BarcodeResultItemImp(const BarcodeResultItemImp& other)
    : CBarcodeResultItem(other),
      LMRItemBase(other),
      location(other.location),
      angle(other.angle),
      payload(other.payload) {
    // The public face has to be this object's own interface, not that of the item it was copied
    // from.
    SetPublicFace(this);
}

// From the region's image back to the source image.
void BarcodeResultItemImp::SetPlace(const intermediate_results::CDecodedBarcodeElement& element) {
    OVRef<OVMatrix> regionToSource = OVTransform::GetIdentityMatrix();
    if (const auto* region = dynamic_cast<const OVRegionObject*>(&element)) {
        double sourceToRegion[9];
        region->GetTransMatFromOriginalToLocal(sourceToRegion);
        const OVRef<OVMatrix> inverse = OVTransform::CreateOperateMatFromValue(sourceToRegion);
        // A matrix without an inverse leaves the identity in use, and the corners then stay in
        // region coordinates.
        if (inverse->Invert()) regionToSource = inverse;
    }
    location.points = OVTransform::CalOperatePts(element.GetLocation().points, regionToSource.get());
    angle = OV_LineSegmentEnhanced(location.points[0], location.points[1]).GetAngle(360);
    // A region at double size has a scale of 0.5 on the way back: a module of 3 pixels gives 1.5,
    // which is stored as 2.
    const float moduleSize = float(element.GetModuleSize()) * GetTransformScale(regionToSource.get());
    payload.moduleSize = static_cast<int>(std::round(moduleSize));
}

void BarcodeResultItemImp::SetDetails(const CBarcodeDetails* details) {
    const CBarcodeDetails* own = payload.SelectDetails();
    const bool isTaken = (own == &payload.oneD && TakeDetails(details, payload.oneD)) ||
                         (own == &payload.qr && TakeDetails(details, payload.qr)) ||
                         (own == &payload.pdf417 && TakeDetails(details, payload.pdf417)) ||
                         (own == &payload.dataMatrix && TakeDetails(details, payload.dataMatrix)) ||
                         (own == &payload.aztec && TakeDetails(details, payload.aztec));
    if (!isTaken) payload.details = nullptr;
}

const basic_structures::CCapturedResultItem* BarcodeResultItemImp::GetReferenceItem() const {
    const LMRItemBase* item = GetReferenceItemBase();
    return item ? item->GetPublicFace() : nullptr;
}

CBarcodeResultItem* BarcodeResultItemImp::Clone() const {
    auto* copy = new BarcodeResultItemImp(*this);
    // The caller owns the reference taken here and has to release it.
    copy->RetainCache();
    return copy;
}

int BarcodeResultItemImp::SetLocation(const CQuadrilateral& newLocation) {
    const OV_Quad quad(ConvertQuadrilateralToClockWisePoints(newLocation));
    if (!quad.IsConvex()) return EC_QUADRILATERAL_INVALID;
    location = quad.ConvertToQuadrilateral();
    return EC_OK;
}

const CECISegment* BarcodeResultItemImp::GetECISegment(int index) const {
    return index >= 0 && index < GetECISegmentsCount() ? &payload.eciSegments[index] : nullptr;
}

}  // namespace orvane::lvx
