/*
 * Holds a quadrilateral together with the image it lies on, its source image and the region it
 * refers to. A region's hash id is calculated on first request from its own hash and the image
 * info's id, then kept until it is set again or the region is assigned from another. The public
 * face is a separate pointer that derived classes set, and RetainCache returns it with one more
 * reference.
 */
#include "platform/imaging/regions/region_object.h"

#include <algorithm>
#include <utility>

#include "platform/base/errorcodes.h"
#include "platform/base/hash.h"
#include "platform/imaging/ov_transform.h"
#include "platform/imaging/regions/source_image_object.h"
#include "platform/imaging/regions/unique_id.h"

namespace orvane {

OVRegionImageInfo::OVRegionImageInfo(const OVRef<OVMatrix>& image, const double sourceToRegion[9])
    : mImage(image), mHashId(MakeUniqueId("region")) {
    std::copy_n(sourceToRegion, 9, mSourceToRegion.begin());
}

std::string AddOVRegionImageInfoToHashId(const std::string& hashId, const OVRegionImageInfo* info) {
    // Equal quadrilaterals on different image infos get different ids; without an info only the
    // region's own hash counts.
    return OVHashAlgorithm::GenerateHash(info ? hashId + info->GetHashID() : hashId);
}

OVRegionObject::OVRegionObject() = default;
OVRegionObject::~OVRegionObject() = default;

OVRegionObject::OVRegionObject(const OVRegionObject& other) : OV_Quad(other) { *this = other; }

// The public face is not copied, as it would point to the other object; a derived class sets its
// own afterwards.
OVRegionObject& OVRegionObject::operator=(const OVRegionObject& other) {
    if (this == &other) return *this;
    OV_Quad::operator=(other);
    mImageInfo = other.mImageInfo;
    mSource = other.mSource;
    mReference = other.mReference;
    mTargetDefName = other.mTargetDefName;
    mType = other.mType;
    mConfidence = other.mConfidence;
    mHashId.clear();  // the copy is changed next and needs data of its own
    return *this;
}

OVRef<OVMatrix> OVRegionObject::GetCropROITransMat() const {
    int left = mVertices[0].x, top = mVertices[0].y;
    // The smallest x and y are taken separately, so the shift need not be a corner: (12, 30), (90,
    // 28), (91, 60) and (10, 62) give (10, 28).
    for (const OVPoint_<int>& vertex : mVertices) {
        left = std::min(left, vertex.x);
        top = std::min(top, vertex.y);
    }
    OVRef<OVMatrix> regionToCut = OVTransform::GetIdentityMatrix();
    OVTransform::AddShiftToOperateMat(*regionToCut, left, top);
    return regionToCut;
}

int OVRegionObject::CheckDuplicateStatusWithRegionObject(const OVRegionObject&, void*) { return 0; }

void OVRegionObject::CalcRegionHashId() {
    SetRegionHashId(AddOVRegionImageInfoToHashId(CalcHashID(), mImageInfo.get()));
}

void OVRegionObject::InitOVRegionObject(const OVRef<OVRegionImageInfo>& info, const OV_Quad& quad) {
    mImageInfo = info;
    SetVertices(quad.GetVertices());
    SetEdges();
}

int OVRegionObject::SetLocationWithQuadrilateral(const CQuadrilateral& location) {
    OVQuadPoints points;
    // Returns before anything is changed, so a location that can't be converted leaves the old one
    // in place.
    if (!ConvertQuadrilateralWithDiffCoordinates(location, nullptr, nullptr, points)) return EC_QUADRILATERAL_INVALID;
    SetVertices(points);
    SetEdges();
    return EC_OK;
}

void OVRegionObject::SetSourceImageObject(const OVRef<OVSourceImageObject>& source) { mSource = source; }

OVRef<OVSourceImageObject> OVRegionObject::GetSourceImageObject() const { return mSource; }

const std::string& OVRegionObject::GetRegionHashId() {
    // Still held while CalcRegionHashId calls SetRegionHashId, which locks the same mutex again;
    // it therefore has to be recursive.
    std::lock_guard lock(mHashLock);
    if (mHashId.empty()) CalcRegionHashId();
    return mHashId;
}

void OVRegionObject::SetRegionHashId(std::string id) {
    std::lock_guard lock(mHashLock);
    mHashId = std::move(id);
}

// Fills all nine values, with the identity when the region has no image info.
void OVRegionObject::GetTransMatFromOriginalToLocal(double sourceToRegion[9]) const {
    static constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
    std::copy_n(mImageInfo ? mImageInfo->GetTransformMatrix() : kIdentity, 9, sourceToRegion);
}

void OVRegionObject::SetReferenceRegion(const OVRef<OVRegionObject>& region) { mReference = region; }

const CRegionObjectElement* OVRegionObject::ConvertReferenceRegionToElement() const {
    return mReference ? mReference->GetCRegionObjectElementPtr() : nullptr;
}

CRegionObjectElement* OVRegionObject::RetainCache() {
    // Each call needs a matching ReleaseCache.
    retain();
    return mFace;
}

void OVRegionObject::ReleaseCache() { release(); }

}  // namespace orvane
