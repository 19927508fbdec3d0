#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/base/hash.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_model.h"
#include "platform/imaging/parameters/parameter_field.h"
#include "settings/model_wrappers.h"

namespace orvane {

// One way of preparing a zone's image for decoding, with its arguments.
class DeblurModeSetting : public OV_ParameterFieldBase, public IExtendLib, public ICalcHash {
public:
    explicit DeblurModeSetting(int mode);
    void UpdateJsonValue(bool writeAll) override;
    int ReadAllMembers(const Json::Value& object, const std::vector<std::string>& handledKeys, bool flag) override;
    void BindSetter() override;
    int CheckMembers() override;
    const std::string& GetHashText() override;

    int GetMode() const { return mode; }
    int SetIntMember(int level);
    const std::vector<std::string>& GetModelNames() const;
    std::vector<OVRef<LVX_DeblurModelWrapper>>& CreateDeblurModelWrapper();
    std::vector<OVRef<LVX_CTCModelWrapper>>& CreateCTCModelWrapper();

    int mode;                                              // DM_ value
    std::shared_ptr<std::vector<std::string>> modelNames;  // null = not set
    std::vector<OVRef<OV_ModelWrapper>> modelWrappers;
    std::vector<OVRef<LVX_DeblurModelWrapper>> deblurModelWrappers;
    std::vector<OVRef<LVX_CTCModelWrapper>> ctcModelWrappers;
    int level = 4;
    std::shared_ptr<std::vector<int>> methods;  // null = not set
};

}  // namespace orvane
