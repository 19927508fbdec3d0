#pragma once

#include <string>
#include <vector>

#include "platform/base/ovref.h"
#include "platform/imaging/parameters/lmr_parameter.h"
#include "platform/imaging/parameters/parameter_factory.h"
#include "settings/task_setting.h"

// Reads the barcode settings of a template once the framework has read all else.
namespace orvane {

// Creates the task settings and format specifications that the target's tasks name ("*": those of every target).
int CreateLVXParameters(OV_LMRParameter* parameter, const std::string& targetName);

const std::string& GetDefaultTaskSettingName();
OVRef<LVX_BarcodeReaderTaskSetting> GetLVXTaskSetting(const OV_LMRParameter& parameter, const std::string& name);
OVRef<LVX_BarcodeFormatSpecification> GetLVXFormatSpecification(const OV_LMRParameter& parameter,
                                                                const std::string& name);

// Makes task settings with their three sections, and remembers them; their owner is the parameter.
class LVXTaskFactory : public ParameterFactory<LVX_BarcodeReaderTaskSetting> {
public:
    explicit LVXTaskFactory(OV_LMRParameter* parameter) : mParameter(parameter) {}
    void Create(OVRef<OV_ParameterFieldBase>& out) const override;
    const std::vector<LVX_BarcodeReaderTaskSetting*>& GetCreated() const { return mCreated; }

private:
    OV_LMRParameter* mParameter;
    mutable std::vector<LVX_BarcodeReaderTaskSetting*> mCreated;
};

}  // namespace orvane
