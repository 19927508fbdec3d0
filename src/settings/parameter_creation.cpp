#include "settings/parameter_creation.h"

#include <json/json.h>

#include <algorithm>
#include <map>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/mode_list.h"
#include "settings/barcode_sections.h"
#include "settings/barcode_stages.h"
#include "settings/text_pattern.h"

namespace orvane {
namespace {

constexpr int kBarcodeTask = 1;
const std::string kEveryTarget = "*";

// Of several elements with one name the last counts.
std::map<std::string, int> IndexByName(const Json::Value& options, const std::vector<std::string>& names) {
    std::map<std::string, int> indexes;
    for (Json::ArrayIndex i = 0; i < options.size(); ++i) {
        if (!options[i].isObject()) continue;
        const Json::Value& name = options[i][OV_ParameterFieldBase::NameKey];
        if (!name.isString()) continue;
        if (std::find(names.begin(), names.end(), name.asString()) != names.end()) {
            indexes[name.asString()] = static_cast<int>(i);
        }
    }
    return indexes;
}

// A list of settings, and the member of others that names them.
struct NamedOptions {
    const std::string &optionsKey, &baseNameKey, &namingOptionsKey, &namesKey;
};
const NamedOptions kTasks{OV_LMRParameter::BarcodeReaderTaskSettingOptionsKey, OV_LMRParameter::BaseTaskSettingNameKey,
                          OV_LMRParameter::TargetROIDefOptionsKey, OV_TargetROIDef::TasksKey};
const NamedOptions kFormatSpecifications{
    OV_LMRParameter::BarcodeFormatSpecificationOptionsKey, OV_LMRParameter::BaseFormatSpecificationKey,
    OV_LMRParameter::BarcodeReaderTaskSettingOptionsKey, OV_LMRParameter::FormatSpecificationNamesKey};

int ReadObjectsByName(OV_LMRParameter& parameter, const std::vector<std::string>& names,
                      const ParameterFactoryBase& factory, const NamedOptions& named) {
    const Json::Value& options = parameter.GetJsonValue(named.optionsKey);
    if (!options.isArray() && !options.isNull()) {
        return parameter.HandleError(named.optionsKey, EC_JSON_KIND_INVALID, "");
    }
    if (options.isNull() || names.empty()) return parameter.GetErrorCode();

    const auto isRead = [&](const std::string& name) { return bool(parameter.GetParameter(named.optionsKey, name)); };
    const std::map<std::string, int> indexes = IndexByName(options, names);
    for (const std::string& name : names) {
        if (indexes.count(name) || isRead(name)) continue;
        const std::string place = parameter.FindPlaceOfName(named.namingOptionsKey, named.namesKey, name);
        return parameter.HandleError(place, EC_NAME_IN_ARRAY_INVALID, name + " is an invalid name.");
    }
    for (const auto& [name, index] : indexes) {
        if (isRead(name)) continue;
        const int code = parameter.AddParameter(&factory, options, index, named.optionsKey, named.baseNameKey);
        if (IsSettingFailure(code)) return code;
    }
    return parameter.GetErrorCode();
}

std::vector<std::string> CollectSpecificationNames(const OV_LMRParameter& parameter,
                                                   const std::vector<std::string>& taskNames) {
    std::vector<std::string> collected;
    for (const std::string& taskName : taskNames) {
        const OVRef<LVX_BarcodeReaderTaskSetting> task = GetLVXTaskSetting(parameter, taskName);
        if (!task) continue;
        for (const std::string& name : task->GetFormatSpecificationNames()) {
            if (std::find(collected.begin(), collected.end(), name) == collected.end()) collected.push_back(name);
        }
    }
    return collected;
}

std::string IndexedKey(const std::string& key, const OV_ParameterFieldBase& field) {
    return key + "[" + std::to_string(field.GetIndex()) + "]";
}

// The models of a list that the template set were found when it was read. The default list's are found here, by giving
// the stage its own list once more.
template <class Stage, class List>
bool FindDefaultModels(LVX_BarcodeReaderTaskSetting& task, OV_SectionBase* section, Stage* stage,
                       int (Stage::*setModes)(const List&), List Stage::*modes) {
    if (!stage || !stage->isDefaultList) return true;
    const int code = (stage->*setModes)(stage->*modes);
    stage->isDefaultList = true;
    if (!IsSettingFailure(code)) return true;
    section->MergeError(IndexedKey(OV_SectionBase::StageArrayKey, *stage), *stage, false);
    task.MergeError(IndexedKey(OV_TaskSettingBase::SectionArrayKey, *section), *section, false);
    return false;
}

// The first task setting whose models can't be found; null when all are.
LVX_BarcodeReaderTaskSetting* ValidateCreatedTaskSettings(const LVXTaskFactory& factory) {
    for (LVX_BarcodeReaderTaskSetting* task : factory.GetCreated()) {
        OV_SectionBase* localization = task->GetSection(BarcodeLocalizationSection::kSectionType);
        OV_SectionBase* decoding = task->GetSection(BarcodeDecodingSection::kSectionType);
        using Localize = LVX_LocalizeCandidateBarcodesStage;
        using Decode = LVX_DecodeBarcodesStage;
        if (!FindDefaultModels(*task, localization, GetLocalizeCandidateBarcodesStage(localization),
                               &Localize::SetLocalizationModes, &Localize::localizationModes) ||
            !FindDefaultModels(*task, decoding, GetDecodeBarcodesStage(decoding), &Decode::SetDeblurModes,
                               &Decode::deblurModes)) {
            return task;
        }
    }
    return nullptr;
}

// The lack is no fault, but nobody means it.
void NoteMissingKey(OV_LMRParameter& parameter, const std::string& specificationName) {
    const OVRef<LVX_BarcodeFormatSpecification> specification = GetLVXFormatSpecification(parameter, specificationName);
    const std::string key = specification ? specification->FindMissingKey() : "";
    if (key.empty()) return;
    parameter.HandleError(IndexedKey(OV_LMRParameter::BarcodeFormatSpecificationOptionsKey, *specification), EC_OK,
                          "It has no \"" + key + "\": no BF_NONSTANDARD_BARCODE is read.");
}

int CreateNamedSettings(OV_LMRParameter& parameter, const std::string& targetName, const LVXTaskFactory& factory) {
    const std::vector<std::string> taskNames = parameter.GetTaskNames(kBarcodeTask, targetName);
    int code = ReadObjectsByName(parameter, taskNames, factory, kTasks);
    if (IsSettingFailure(code)) return code;
    std::vector<std::string> names = CollectSpecificationNames(parameter, taskNames);
    std::erase_if(names, [&parameter](const std::string& name) { return GetLVXFormatSpecification(parameter, name); });
    code =
        ReadObjectsByName(parameter, names, ParameterFactory<LVX_BarcodeFormatSpecification>(), kFormatSpecifications);
    if (IsSettingFailure(code)) return code;
    for (const std::string& name : names) NoteMissingKey(parameter, name);
    return code;
}

// As with a specification's pattern: one that can't be used lets every text pass.
void CheckFilterPattern(OV_LMRParameter& parameter, const OV_TargetROIDef& target) {
    const OVRef<OV_ReferenceObjectFilter> filter = target.GetReferenceObjectFilter();
    const std::string pattern = filter ? filter->GetBarcodeFilteringCondition()->GetBarcodeTextRegExPattern() : "";
    std::string fault;
    if (pattern.empty() || TextPattern::Compile(pattern, &fault)) return;
    parameter.HandleError(IndexedKey(OV_LMRParameter::TargetROIDefOptionsKey, target) + ".BarcodeFilteringCondition",
                          EC_WARNING, fault);
}

}  // namespace

const std::string& GetDefaultTaskSettingName() {
    static const std::string name = "lvx_task_default";
    return name;
}

OVRef<LVX_BarcodeReaderTaskSetting> GetLVXTaskSetting(const OV_LMRParameter& parameter, const std::string& name) {
    return OVRefCast<LVX_BarcodeReaderTaskSetting>(
        parameter.GetParameter(OV_LMRParameter::BarcodeReaderTaskSettingOptionsKey, name));
}

OVRef<LVX_BarcodeFormatSpecification> GetLVXFormatSpecification(const OV_LMRParameter& parameter,
                                                                const std::string& name) {
    return OVRefCast<LVX_BarcodeFormatSpecification>(
        parameter.GetParameter(OV_LMRParameter::BarcodeFormatSpecificationOptionsKey, name));
}

void LVXTaskFactory::Create(OVRef<OV_ParameterFieldBase>& out) const {
    const auto task = MakeOVRefOfObject<LVX_BarcodeReaderTaskSetting>();
    task->SetLMRParameter(mParameter);
    std::vector<OVRef<OV_SectionBase>> sections;
    for (int type : {1, BarcodeLocalizationSection::kSectionType, BarcodeDecodingSection::kSectionType}) {
        sections.push_back(task->CreateSection(type, type - 1));
    }
    sections.front()->SetImageParameterName(OV_LMRParameter::GetDefaultImageParameterName(kBarcodeTask));
    task->SetSections(sections);
    mCreated.push_back(task.get());
    out = task;
}

int CreateLVXParameters(OV_LMRParameter* parameter, const std::string& targetName) {
    if (IsSettingFailure(parameter->GetErrorCode())) return parameter->GetErrorCode();
    const std::vector<OVRef<OV_TargetROIDef>> targets =
        targetName == kEveryTarget ? parameter->GetTargetROIDefArray() : parameter->GetRelatedTargetROIDefs(targetName);
    parameter->CreateDefaultImageParameter(kBarcodeTask);
    for (const OVRef<OV_TargetROIDef>& target : targets) CheckFilterPattern(*parameter, *target);
    const LVXTaskFactory factory(parameter);

    const bool hasDefault =
        std::any_of(targets.begin(), targets.end(), [](const auto& target) { return target->IsDefault(); });
    if (hasDefault && !GetLVXTaskSetting(*parameter, GetDefaultTaskSettingName())) {
        OVRef<OV_ParameterFieldBase> task;
        factory.Create(task);
        parameter->AddParameter(task, OV_LMRParameter::BarcodeReaderTaskSettingOptionsKey);
    }
    if (!hasDefault || targets.size() > 1) {
        const int code = CreateNamedSettings(*parameter, targetName, factory);
        if (IsSettingFailure(code)) return code;
    }
    if (const LVX_BarcodeReaderTaskSetting* failed = ValidateCreatedTaskSettings(factory)) {
        parameter->MergeError(IndexedKey(OV_LMRParameter::BarcodeReaderTaskSettingOptionsKey, *failed), *failed, false);
    }
    return parameter->GetErrorCode();
}

}  // namespace orvane
