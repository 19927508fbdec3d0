/*
 * Gives a unit class its lifetime handling and the checked copying of elements. The derived class
 * passes itself as Unit, so that Clone can build the full type, and names the Object class whose
 * elements it takes. TakeCopy brings a foreign element into the unit's region, and GetFace hands a
 * stored one out again. The region info given at construction sets the source-to-data matrix, and
 * TakeCopy later takes its target matrix from the unit's region info.
 */
#pragma once

#include <string>

#include "platform/base/errorcodes.h"
#include "platform/base/ovref.h"
#include "platform/imaging/sections/section_result_unit.h"

namespace orvane::lvx {

// What the units of both barcode sections share: a public face, and the regions that the section made.
template <class Unit, class Face, class Object>
class SectionUnit : public Face, public SectionResultUnitBase {
public:
    SectionUnit(const std::string& hashId, OVSourceImageObject* sourceImage, OVRegionImageInfo* regionInfo)
        : SectionResultUnitBase(sourceImage, regionInfo) {
        static constexpr double kIdentity[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
        this->SetHashId(hashId);
        CopySourceInfoFromImage(sourceImage);
        // Without region info the identity stands in, so (10, 20) stays (10, 20).
        this->SetTransformMatrix(UTT_SOURCE_TO_DATA, regionInfo ? regionInfo->GetTransformMatrix() : kIdentity);
    }
    CIntermediateResultUnit* Clone() const override {
        // The cast is unchecked: Unit must be the class that derives from this template.
        auto* copy = new Unit(static_cast<const Unit&>(*this));
        copy->CopyIntermediateResultUnit(this);
        return copy->Retain();
    }
    CIntermediateResultUnit* Retain() override { return RetainCache(); }
    void Release() override { ReleaseCache(); }
    int Replace(CIntermediateResultUnit*) override { return EC_REPLACE_NOT_SUPPORTED; }
    int GetCount() const override { return static_cast<int>(GetElementsVec().size()); }

protected:
    const CRegionObjectElement* GetFace(int index) const {
        return index >= 0 && index < GetCount() ? GetElementsVec()[index]->GetCRegionObjectElementPtr() : nullptr;
    }
    // A copy of the element, carried from the coordinates of the caller's matrix into the unit's region. Elements of
    // other classes are refused.
    int TakeCopy(const CRegionObjectElement* element, const double matrix[9], OVRef<OVRegionObject>& copy) const {
        // A null element fails the cast too, so both cases end in the same code.
        const auto* source = dynamic_cast<const Object*>(element);
        if (!source) return EC_NULL_ARGUMENT;
        const OVRef<OVRegionImageInfo> info = GetRegionImageInfo();
        OVQuadPoints points;
        if (!ConvertQuadrilateralWithDiffCoordinates(element->GetLocation(), matrix,
                                                     info ? info->GetTransformMatrix() : nullptr, points)) {
            return EC_QUADRILATERAL_INVALID;
        }
        // The object is made only once the location has converted, so a refused element leaves the
        // caller's reference as it was.
        copy = MakeOVRefOfObject<Object>(*source);
        copy->SetSourceImageObject(GetSourceImageObject());
        copy->InitOVRegionObject(info, OV_Quad(points));
        return EC_OK;
    }
};

}  // namespace orvane::lvx
