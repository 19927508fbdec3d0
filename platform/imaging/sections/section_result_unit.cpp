/*
 * Holds the regions that a section found as a unit for the receivers of intermediate results. An
 * index out of range is ignored when setting an element, gives an error code when removing one and
 * null when reading one.
 */
#include "platform/imaging/sections/section_result_unit.h"

#include "platform/base/errorcodes.h"

namespace orvane {

void SectionResultUnitBase::SetElement(int index, const OVRef<OVRegionObject>& element) {
    if (index >= 0 && index < static_cast<int>(mElements.size())) mElements[index] = element;
}

int SectionResultUnitBase::RemoveElement(int index) {
    if (index < 0 || index >= static_cast<int>(mElements.size())) return EC_INDEX_INVALID;
    // Later elements move down by one, so indices kept from before no longer fit them.
    mElements.erase(mElements.begin() + index);
    return EC_OK;
}

RoiPredetectionResultUnit::RoiPredetectionResultUnit(const std::string& hashId, OVSourceImageObject* source,
                                                     OVRegionImageInfo* info)
    : SectionResultUnitBase(source, info) {
    SetHashId(hashId);
    CopySourceInfoFromImage(source);
    if (info) SetTransformMatrix(UTT_SOURCE_TO_DATA, info->GetTransformMatrix());
}

CIntermediateResultUnit* RoiPredetectionResultUnit::Clone() const {
    // Retain takes a reference on the new copy for the caller, who has to release it.
    return (new RoiPredetectionResultUnit(*this))->Retain();
}

// The results of a section are final.
int RoiPredetectionResultUnit::Replace(CIntermediateResultUnit*) { return EC_REPLACE_NOT_SUPPORTED; }

const CRegionObjectElement* RoiPredetectionResultUnit::operator[](int index) const {
    if (index < 0 || index >= GetCount()) return nullptr;
    return GetElementsVec()[index]->GetCRegionObjectElementPtr();
}

}  // namespace orvane
