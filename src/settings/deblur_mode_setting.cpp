/*
 * Reads, checks and writes the setting of one deblur mode: its level, its model names and its
 * methods. The two lists are shared pointers, so that a list never given differs from one given
 * empty: the first falls back on a standard or is left out, the second is an error for the mode
 * that needs it. GetHashText sums up the mode, its model names and its level as text.
 */
#include "settings/deblur_mode_setting.h"

#include <json/json.h>

#include <algorithm>

#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_model.h"
#include "settings/mode_values.h"

namespace orvane {
namespace {

const std::string kLevelKey = "Level", kMethodsKey = "Methods", kOlderModelNamesKey = "DeblurModelNameArray";
constexpr int kStandardLevel = 4;

}  // namespace

DeblurModeSetting::DeblurModeSetting(int mode) : mode(mode) {}

void DeblurModeSetting::UpdateJsonValue(bool writeAll) {
    UpdateJsonValueInner(ModeKey, ModeValueToName(mode, DeblurModeNames()));
    if (writeAll || modelNames) {
        // Names never given are written as null, an empty list as an empty array, which keeps the
        // two apart.
        Json::Value names(modelNames ? Json::arrayValue : Json::nullValue);
        if (modelNames) {
            for (const std::string& name : *modelNames) names.append(name);
        }
        UpdateJsonValueInner(OV_ModelSetting::ModelNameArrayKey, names);
    }
    // The standard level goes without saying unless everything is written.
    if (writeAll || level != kStandardLevel) UpdateJsonValueInner(kLevelKey, level);
    if (writeAll || methods) {
        WriteNamedValues(*this, kMethodsKey, DeblurMethodNames(), methods ? *methods : std::vector<int>());
    }
}

// Both keys may stand there; the newer one holds.
int DeblurModeSetting::ReadAllMembers(const Json::Value& object, const std::vector<std::string>& handledKeys,
                                      bool flag) {
    std::vector<std::string> handled = handledKeys;
    // Both keys share one setter, so the one read last would win; the older is marked as handled
    // before the base class reads the members.
    if (object.isMember(OV_ModelSetting::ModelNameArrayKey)) handled.push_back(kOlderModelNamesKey);
    return OV_ParameterFieldBase::ReadAllMembers(object, handled, flag);
}

void DeblurModeSetting::BindSetter() {
    const StringArraySetter setModelNames = [this](const std::vector<std::string>& names) -> int {
        // A new list is made and the old one is not changed, so other settings that share the old
        // one keep their names.
        modelNames = std::make_shared<std::vector<std::string>>(names);
        return EC_OK;
    };
    BindNamedMember(*this, ModeKey, DeblurModeNames(), mode);
    BindStringArraySetter({{kOlderModelNamesKey, setModelNames},
                           {OV_ModelSetting::ModelNameArrayKey, setModelNames},
                           {kMethodsKey, [this](const std::vector<std::string>& names) {
                                // Collected apart first, so a name that cannot be read leaves the
                                // present methods in place.
                                std::vector<int> values;
                                const int code =
                                    ReadNamedValues(*this, kMethodsKey, DeblurMethodNames(), names, values);
                                if (code == EC_OK) methods = std::make_shared<std::vector<int>>(values);
                                return code;
                            }}});
    BindIntSetter({{kLevelKey, [this](int value) { return SetIntMember(value); }}});
}

int DeblurModeSetting::SetIntMember(int value) { return CommonIntSetter(level, value, {1, 9}, kLevelKey); }

int DeblurModeSetting::CheckMembers() {
    // Only an explicitly empty list fails: without one, GetModelNames() supplies the standard
    // names.
    if (mode == DM_NEURAL_NETWORK && modelNames && modelNames->empty()) {
        return HandleError(OV_ModelSetting::ModelNameArrayKey, EC_LIST_EXPLICITLY_EMPTY, "");
    }
    if (mode == DM_DEEP_ANALYSIS && methods && methods->empty()) {
        return HandleError(kMethodsKey, EC_LIST_EXPLICITLY_EMPTY, "");
    }
    return OV_ParameterFieldBase::CheckMembers();
}

const std::string& DeblurModeSetting::GetHashText() {
    std::string text = std::string("[") + ModeValueToName(mode, DeblurModeNames()) + "]";
    if (mode == DM_NEURAL_NETWORK && modelNames) {
        // Sorted in a copy, so the order of the names does not alter the text while the setting
        // keeps its own order. Names B and A at level 4 give the mode's name in brackets, then
        // "[A][B][4]".
        std::vector<std::string> names = *modelNames;
        std::sort(names.begin(), names.end());
        for (const std::string& name : names) text += "[" + name + "]";
    }
    return SetString(text + "[" + std::to_string(level) + "]");
}

const std::vector<std::string>& DeblurModeSetting::GetModelNames() const {
    static const std::vector<std::string> standard{
        "OneDDeblur", "EAN13Decoder", "Code128Decoder", "DataMatrixQRCodeDeblur", "PDF417Deblur", "Code39ITFDecoder"};
    // The standard steps in just for names never given; an empty list is returned as it is. A
    // reference to the setting's own names may end when new ones are set.
    return modelNames ? *modelNames : standard;
}

}  // namespace orvane
