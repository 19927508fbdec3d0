#include "settings/task_setting.h"

#include <json/json.h>

#include <algorithm>
#include <climits>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/lmr_parameter.h"
#include "platform/imaging/parameters/mode_list.h"
#include "settings/barcode_sections.h"
#include "settings/barcode_stages.h"
#include "settings/mode_values.h"
#include "settings/model_wrappers.h"
#include "settings/parameter_creation.h"

namespace orvane {
namespace {

const std::string kExpectedBarcodesCountKey = "ExpectedBarcodesCount";
const std::string kBarcodeFormatIdsKey = "BarcodeFormatIds";
const std::string& kFormatSpecificationNamesKey = OV_LMRParameter::FormatSpecificationNamesKey;
const std::string kDPMCodeReadingModesKey = "DPMCodeReadingModes";
const std::string kTextResultOrderModesKey = "TextResultOrderModes";

// Codes without a fixed direction: a mirrored one is as likely as a plain one.
constexpr uint64_t kMirroredFormats =
    BF_QR_CODE | BF_DATAMATRIX | BF_PDF417 | BF_AZTEC | BF_MICRO_QR | BF_MICRO_PDF417 | BF_DOTCODE;

// But the one that skips the step.
template <class Setting>
bool HasMode(const std::vector<Setting>& modes) {
    return std::any_of(modes.begin(), modes.end(), [](const Setting& setting) { return setting.GetMode() != 0; });
}

const std::vector<DPMCodeReadingModeSetting>& DefaultDPMCodeReadingModes() {
    static const std::vector<DPMCodeReadingModeSetting> modes{DPMCodeReadingModeSetting(DPMCRM_SKIP)};
    return modes;
}

const std::vector<TextResultOrderModeSetting>& DefaultTextResultOrderModes() {
    static const std::vector<TextResultOrderModeSetting> modes{TextResultOrderModeSetting(TROM_CONFIDENCE),
                                                               TextResultOrderModeSetting(TROM_POSITION),
                                                               TextResultOrderModeSetting(TROM_FORMAT)};
    return modes;
}

std::vector<LVX_BarcodeFormatSpecification> MakeDefaultFormatSpecifications() {
    std::vector<LVX_BarcodeFormatSpecification> specifications(2);
    specifications[0].SetName("bfs1_default");
    specifications[0].SetMirrorMode(MM_BOTH);
    specifications[0].SetBarcodeFormatIds(kMirroredFormats);
    specifications[1].SetName("bfs2_default");
    return specifications;
}

template <class Mode>
void BindModes(LVX_BarcodeReaderTaskSetting& task, const std::string& key, const Mode& prototype,
               int (LVX_BarcodeReaderTaskSetting::*setter)(const std::vector<Mode>&)) {
    task.UpdateFunctionMap(key, [&task, key, prototype, setter](const Json::Value& object) {
        return ReadModeList<Mode>(task, key, object, prototype, [&task, setter](const std::vector<Mode>& modes) {
            return IsSettingFailure(task.GetErrorCode()) ? task.GetErrorCode() : (task.*setter)(modes);
        });
    });
}

const LVX_BarcodeReaderTaskSetting* GetBaseTask(const LVX_BarcodeReaderTaskSetting& task) {
    return dynamic_cast<const LVX_BarcodeReaderTaskSetting*>(task.GetBaseObject());
}

}  // namespace

LVX_BarcodeReaderTaskSetting::LVX_BarcodeReaderTaskSetting()
    : dpmCodeReadingModes(DefaultDPMCodeReadingModes()),
      textResultOrderModes(DefaultTextResultOrderModes()),
      defaultFormatSpecifications(MakeDefaultFormatSpecifications()) {
    SetName(GetDefaultTaskSettingName());
}

LVX_BarcodeReaderTaskSetting::~LVX_BarcodeReaderTaskSetting() = default;

void LVX_BarcodeReaderTaskSetting::BindSetter() {
    OV_TaskSettingBase::BindSetter();
    using Names = const std::vector<std::string>&;
    BindIntSetter({{kExpectedBarcodesCountKey, [this](int count) { return SetExpectedBarcodesCount(count); }}});
    BindStringSetter(
        {{OV_LMRParameter::BaseTaskSettingNameKey, [this](const std::string& name) { return SetBaseName(name); }}});
    BindStringArraySetter(
        {{kFormatSpecificationNamesKey, [this](Names names) { return SetBarcodeFormatSpecificationNameArray(names); }},
         {kBarcodeFormatIdsKey, [this](Names names) { return SetBarcodeFormatIds(names); }}});
    BindModes(*this, kDPMCodeReadingModesKey, DPMCodeReadingModeSetting(DPMCRM_GENERAL),
              &LVX_BarcodeReaderTaskSetting::SetDPMCodeReadingModes);
    BindModes(*this, kTextResultOrderModesKey, TextResultOrderModeSetting(TROM_SKIP),
              &LVX_BarcodeReaderTaskSetting::SetTextResultOrderModes);
}

// The formats come first: the sections choose their models by them.
int LVX_BarcodeReaderTaskSetting::ReadAllMembers(const Json::Value& object, const std::vector<std::string>& handledKeys,
                                                 bool flag) {
    std::vector<std::string> handled = handledKeys;
    if (const Reader* reader = ReadFunc(kBarcodeFormatIdsKey); reader && object.isMember(kBarcodeFormatIdsKey)) {
        const int code = (*reader)(object);
        if (IsSettingFailure(code)) return code;
        handled.push_back(kBarcodeFormatIdsKey);
    }
    return OV_TaskSettingBase::ReadAllMembers(object, handled, flag);
}

int LVX_BarcodeReaderTaskSetting::SetExpectedBarcodesCount(int count) {
    const int code = CommonIntSetter(expectedBarcodesCount, count, {0, INT_MAX}, kExpectedBarcodesCountKey);
    const LVX_BarcodeReaderTaskSetting* base = GetBaseTask(*this);
    SetOutputFlag(kExpectedBarcodesCountKey, expectedBarcodesCount != (base ? base->expectedBarcodesCount : 0));
    return code;
}

int LVX_BarcodeReaderTaskSetting::SetBarcodeFormatIds(const std::vector<std::string>& names) {
    return MarkFormats(barcodeFormatIds.SetBarcodeFormats(names));
}

int LVX_BarcodeReaderTaskSetting::MarkFormats(int code) {
    if (code != EC_OK) return HandleError(kBarcodeFormatIdsKey, code, "");
    const LVX_BarcodeReaderTaskSetting* base = GetBaseTask(*this);
    SetOutputFlag(kBarcodeFormatIdsKey, GetBarcodeFormatIds() != (base ? base->GetBarcodeFormatIds() : BF_DEFAULT));
    return EC_OK;
}

int LVX_BarcodeReaderTaskSetting::SetBarcodeFormatSpecificationNameArray(const std::vector<std::string>& names) {
    if (names.empty()) return HandleError(kFormatSpecificationNamesKey, EC_VALUE_INVALID, "");
    formatSpecificationNames = names;
    formatSpecifications.clear();
    const LVX_BarcodeReaderTaskSetting* base = GetBaseTask(*this);
    SetOutputFlag(kFormatSpecificationNamesKey, !base || base->formatSpecificationNames != names);
    return EC_OK;
}

int LVX_BarcodeReaderTaskSetting::SetDPMCodeReadingModes(const std::vector<DPMCodeReadingModeSetting>& modes) {
    if (modes.empty()) return HandleError(kDPMCodeReadingModesKey, EC_VALUE_INVALID, "");
    dpmCodeReadingModes = modes;
    const LVX_BarcodeReaderTaskSetting* base = GetBaseTask(*this);
    SetOutputFlag(kDPMCodeReadingModesKey, modes != (base ? base->dpmCodeReadingModes : DefaultDPMCodeReadingModes()));
    return EC_OK;
}

int LVX_BarcodeReaderTaskSetting::SetTextResultOrderModes(const std::vector<TextResultOrderModeSetting>& modes) {
    if (modes.empty()) return HandleError(kTextResultOrderModesKey, EC_VALUE_INVALID, "");
    textResultOrderModes = modes;
    const LVX_BarcodeReaderTaskSetting* base = GetBaseTask(*this);
    SetOutputFlag(kTextResultOrderModesKey,
                  modes != (base ? base->textResultOrderModes : DefaultTextResultOrderModes()));
    return EC_OK;
}

void LVX_BarcodeReaderTaskSetting::UpdateJsonValue(bool writeAll) {
    OV_TaskSettingBase::UpdateJsonValue(writeAll);
    const auto isWanted = [this, writeAll](const std::string& key) { return writeAll || GetOutputFlag(key); };
    if (isWanted(kExpectedBarcodesCountKey)) UpdateJsonValueInner(kExpectedBarcodesCountKey, expectedBarcodesCount);
    if (isWanted(kBarcodeFormatIdsKey)) {
        UpdateJsonValueWithStringList(this, kBarcodeFormatIdsKey, barcodeFormatIds.GetFormatStrArray());
    }
    if (!GetBaseName().empty()) UpdateJsonValueInner(OV_LMRParameter::BaseTaskSettingNameKey, GetBaseName());
    if (!formatSpecificationNames.empty() && GetOutputFlag(kFormatSpecificationNamesKey)) {
        UpdateJsonValueWithStringList(this, kFormatSpecificationNamesKey, formatSpecificationNames);
    }
    if (isWanted(kDPMCodeReadingModesKey)) {
        UpdateJsonValueInner(kDPMCodeReadingModesKey, MakeModeListJson(dpmCodeReadingModes, writeAll));
    }
    if (isWanted(kTextResultOrderModesKey)) {
        UpdateJsonValueInner(kTextResultOrderModesKey, MakeModeListJson(textResultOrderModes, writeAll));
    }
}

const std::vector<std::string>& LVX_BarcodeReaderTaskSetting::GetFormatSpecificationNames() const {
    return formatSpecificationNames;
}

const std::vector<LVX_BarcodeFormatSpecification*>& LVX_BarcodeReaderTaskSetting::GetFormatSpecifications() const {
    if (!formatSpecifications.empty()) return formatSpecifications;
    if (const OV_LMRParameter* parameter = GetLMRParameter()) {
        for (const std::string& name : formatSpecificationNames) {
            const OVRef<LVX_BarcodeFormatSpecification> found = GetLVXFormatSpecification(*parameter, name);
            if (found) formatSpecifications.push_back(found.get());
        }
    }
    for (const LVX_BarcodeFormatSpecification& specification : defaultFormatSpecifications) {
        formatSpecifications.push_back(const_cast<LVX_BarcodeFormatSpecification*>(&specification));
    }
    return formatSpecifications;
}

LVX_BarcodeFormatSpecification* LVX_BarcodeReaderTaskSetting::FindFormatSpecification(uint64_t formats) const {
    for (LVX_BarcodeFormatSpecification* specification : GetFormatSpecifications()) {
        if (specification->GetBarcodeFormatIds() & formats) return specification;
    }
    return GetFormatSpecifications().back();
}

const std::vector<const char*>& LVX_BarcodeReaderTaskSetting::GetResourceNames() {
    const auto add = [this](const std::vector<std::string>& names) {
        for (const std::string& name : FilterModelNamesByFormat(names, GetBarcodeFormatIds())) {
            AddResourceName(name.c_str());
        }
    };
    const auto* localize = GetLocalizeCandidateBarcodesStage(GetSection(BarcodeLocalizationSection::kSectionType));
    if (localize) {
        for (const LocalizationModeSetting& mode : localize->GetLocalizationModes()) add(mode.GetModelNames());
    }
    const auto* decode = GetDecodeBarcodesStage(GetSection(BarcodeDecodingSection::kSectionType));
    if (decode && decode->isDefaultList) {
        add(GetDefaultDecoderModelNames());
    } else if (decode) {
        for (const DeblurModeSetting& mode : decode->GetDeblurModes()) {
            if (mode.GetMode() == DM_NEURAL_NETWORK) add(mode.GetModelNames());
        }
    }
    return OV_TaskSettingBase::GetResourceNames();
}

bool LVX_BarcodeReaderTaskSetting::ComplementsBarcodes() const {
    const auto* stage = GetComplementBarcodeStage(GetSection(BarcodeDecodingSection::kSectionType));
    return stage && HasMode(stage->GetBarcodeComplementModes());
}

bool LVX_BarcodeReaderTaskSetting::ResistsDeformation(uint64_t formats) const {
    const auto& specifications = GetFormatSpecifications();
    const auto* stage = GetResistDeformationStage(GetSection(BarcodeDecodingSection::kSectionType));
    return (stage && HasMode(stage->GetDeformationResistingModes())) ||
           std::any_of(specifications.begin(), specifications.end(), [formats](const auto* specification) {
               return (specification->GetBarcodeFormatIds() & formats) &&
                      HasMode(specification->deformationResistingModes);
           });
}

OVRef<OV_SectionBase> LVX_BarcodeReaderTaskSetting::CreateSection(int sectionType, int) {
    switch (sectionType) {
        case 1:
            return MakeOVRefOfObject<OV_RegionPredetectionSection>(GetLMRParameter());
        case BarcodeLocalizationSection::kSectionType:
            return MakeOVRefOfObject<BarcodeLocalizationSection>(GetLMRParameter(), GetBarcodeFormatIds());
        case BarcodeDecodingSection::kSectionType:
            return MakeOVRefOfObject<BarcodeDecodingSection>(GetLMRParameter(), GetBarcodeFormatIds());
        default:
            return {};
    }
}

}  // namespace orvane
