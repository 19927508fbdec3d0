#pragma once

#include <string>

#include "platform/base/ovref.h"
#include "platform/imaging/regions/region_object.h"
#include "platform/imaging/steps/result_unit.h"
#include "platform/imaging/steps/step_templates.h"

namespace orvane::lvx {

// A step's data wrapper, which at the same time is the unit that receivers see: what all these units do alike. Step is
// the deriving class; its CopySettings(const Step&) tells what a clone takes over besides the data.
template <class Step, class Unit, class DP, class DW_prev>
class StepUnit : public Unit, public DW_BaseTemplate<DP, DW_prev> {
public:
    CIntermediateResultUnit* Clone() const override {
        auto* clone = new Step;
        clone->CopyIntermediateResultUnit(this);
        if (this->mProcessor) clone->mProcessor = MakeOVRefOfObject<DP>(*this->mProcessor);
        clone->CopySettings(static_cast<const Step&>(*this));
        return clone->RetainCache();
    }
    CIntermediateResultUnit* Retain() override { return this->RetainCache(); }
    void Release() override { this->ReleaseCache(); }
    int Replace(CIntermediateResultUnit* unit) override { return this->ReplaceDataInjectToNode(unit); }

protected:
    void SetProcessor(const OVRef<DP>& processor) {
        processor->SetTransformMatrix(this->GetTransforms());
        this->mProcessor = processor;
    }
};

template <class DW>
OVRef<DW> MakeStepUnit(const std::string& hashId, const OVRegionObject* region) {
    auto unit = MakeOVRefOfObject<DW>();
    unit->SetHashId(hashId);
    if (region) unit->CopySourceInfoFromImage(region->GetSourceImageObject().get());
    return unit;
}

}  // namespace orvane::lvx
