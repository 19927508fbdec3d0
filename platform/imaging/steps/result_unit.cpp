#include "platform/imaging/steps/result_unit.h"

#include <algorithm>

#include "platform/imaging/regions/source_image_object.h"

namespace orvane {
namespace intermediate_results {

CIntermediateResultUnit::CIntermediateResultUnit() : mTransforms(std::make_shared<UnitTransforms>()) {}

CIntermediateResultUnit::CIntermediateResultUnit(const CIntermediateResultUnit& other)
    : mHashId(other.mHashId),
      mSourceImageHashId(other.mSourceImageHashId),
      mSourceWidth(other.mSourceWidth),
      mSourceHeight(other.mSourceHeight),
      mTransforms(std::make_shared<UnitTransforms>(*other.mTransforms)) {}

CIntermediateResultUnit& CIntermediateResultUnit::operator=(const CIntermediateResultUnit& other) {
    mHashId = other.mHashId;
    mSourceImageHashId = other.mSourceImageHashId;
    mSourceWidth = other.mSourceWidth;
    mSourceHeight = other.mSourceHeight;
    *mTransforms = *other.mTransforms;
    return *this;
}

CIntermediateResultUnit::~CIntermediateResultUnit() = default;

void CIntermediateResultUnit::SetTransformMatrix(int type, const double matrix[9]) {
    std::copy_n(matrix, 9, type == UTT_REGION_TO_DATA ? mTransforms->regionToData : mTransforms->sourceToData);
}

void CIntermediateResultUnit::GetTransformMatrix(int type, double matrix[9]) const {
    std::copy_n(type == UTT_REGION_TO_DATA ? mTransforms->regionToData : mTransforms->sourceToData, 9, matrix);
}

}  // namespace intermediate_results

CIntermediateResultUnit* OVUnitBase::GetUnitFace() { return dynamic_cast<CIntermediateResultUnit*>(this); }

CIntermediateResultUnit* OVUnitBase::RetainCache() {
    retain();
    return GetUnitFace();
}

void OVUnitBase::ReleaseCache() { release(); }

void OVUnitBase::CopySourceInfoFromImage(const OVSourceImageObject* source) {
    CIntermediateResultUnit* face = GetUnitFace();
    if (!face || !source) return;
    face->mSourceImageHashId = source->GetHashID();
    if (const OVRef<OVMatrix> image = source->GetImageData()) {
        face->mSourceWidth = image->GetCols();
        face->mSourceHeight = image->GetRows();
    }
}

void OVUnitBase::CopyIntermediateResultUnit(const CIntermediateResultUnit* source) {
    CIntermediateResultUnit* face = GetUnitFace();
    if (face && source) *face = *source;
}

}  // namespace orvane
