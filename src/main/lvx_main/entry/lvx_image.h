#pragma once

#include <string>
#include <vector>

#include "platform/base/ovref.h"
#include "platform/imaging/sections/section_output.h"
#include "platform/imaging/tasks/task_object.h"
#include "settings/settings_forward.h"

namespace orvane::lvx {

// A barcode-reading task: finds and reads the barcodes of one region after another.
class LVXImage : public OV_CommonTaskObject {
public:
    LVXImage();

protected:
    int RunTask(OVTaskOutput* output, OVSemaphore* semaphore) override;
    OVRef<OVParameterTree> CreateSectionTree(OV_SectionBase* section, OV_TaskSettingBase* setting,
                                             const std::string& targetDefName, const std::string& taskName) override;

private:
    OVRef<OVParameterTree> CreateLocalizedBarcodeSectionTree(LVX_BarcodeReaderTaskSetting* task,
                                                             const std::string& targetDefName,
                                                             const std::string& taskName, OV_SectionBase* section);
    OVRef<OVParameterTree> CreateDecodeBarcodeSectionTree(LVX_BarcodeReaderTaskSetting* task,
                                                          const std::string& targetDefName, const std::string& taskName,
                                                          OV_SectionBase* section);
    void Publish(const SectionOutputStruct& sectionOutput) const;
    void ServeReceivers(const SectionOutputStruct& sectionOutput, const OVRef<OVRegionObject>& region) const;
    OVRef<OVIntermediateResult> CollectUnits(const SectionOutputStruct& sectionOutput,
                                             const OVRef<OVRegionObject>& region) const;
};

// Asked after each zone: true ends the task. Throws out the results that the task doesn't want. The task's own number
// of barcodes goes before the requested one.
bool StopWhenEnoughResults(SectionOutputStruct* output, OV_TaskSettingBase* setting, int requestedCount);

// Adds what one section found: a unit for each region image, all of the kind that the first element belongs to.
void CreateIntermediateResultUnits(OVIntermediateResult& result, const std::vector<OVRef<OVRegionObject>>& elements,
                                   const std::string& taskUnitHashId, OVSourceImageObject* sourceImage);

}  // namespace orvane::lvx
