#include "settings/format_specification.h"

#include <json/json.h>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/lmr_parameter.h"
#include "settings/specification_keys.h"

namespace orvane {

LVX_BarcodeFormatSpecification::LVX_BarcodeFormatSpecification() = default;

// A key is written when its value differs from that of the specification it was derived from, or from the defaults.
const LVX_BarcodeFormatSpecification& LVX_BarcodeFormatSpecification::GetReference() const {
    static const LVX_BarcodeFormatSpecification standard;
    const auto* base = dynamic_cast<const LVX_BarcodeFormatSpecification*>(GetBaseObject());
    return base ? *base : standard;
}

template <class T>
void LVX_BarcodeFormatSpecification::MarkForOutput(const std::string& key, T LVX_BarcodeFormatSpecification::*member) {
    SetOutputFlag(key, !(this->*member == GetReference().*member));
}

int LVX_BarcodeFormatSpecification::SetMinResultConfidence(int value) {
    const int code = CommonIntSetter(minResultConfidence, value, {0, 100}, kMinResultConfidenceKey);
    MarkForOutput(kMinResultConfidenceKey, &LVX_BarcodeFormatSpecification::minResultConfidence);
    return code;
}

int LVX_BarcodeFormatSpecification::SetBarcodeTextRegExPattern(const std::string& pattern) {
    barcodeTextRegExPattern = pattern;
    MarkForOutput(kBarcodeTextRegExPatternKey, &LVX_BarcodeFormatSpecification::barcodeTextRegExPattern);
    return EC_OK;
}

int LVX_BarcodeFormatSpecification::SetMirrorMode(int value) {
    mirrorMode = value;
    MarkForOutput(kMirrorModeKey, &LVX_BarcodeFormatSpecification::mirrorMode);
    return EC_OK;
}

int LVX_BarcodeFormatSpecification::SetBarcodeFormatIds(uint64_t formats) {
    if (const int code = barcodeFormatIds.SetBarcodeFormats(formats))
        return HandleError(kBarcodeFormatIdsKey, code, "");
    SetOutputFlag(kBarcodeFormatIdsKey, GetBarcodeFormatIds() != GetReference().GetBarcodeFormatIds());
    return EC_OK;
}

int LVX_BarcodeFormatSpecification::SetBarcodeTextLengthRangeArray(const std::vector<OV_RangeSetting>& ranges) {
    barcodeTextLengthRangeArray = ranges;
    MarkForOutput(kBarcodeTextLengthRangeArrayKey, &LVX_BarcodeFormatSpecification::barcodeTextLengthRangeArray);
    return EC_OK;
}

void LVX_BarcodeFormatSpecification::BindSetter() {
    OV_ParameterFieldBase::BindSetter();
    BindNumbers();
    BindTexts();
    BindNames();
    BindObjects();
}

// A pattern that can't be used lets every text pass.
int LVX_BarcodeFormatSpecification::CheckMembers() {
    std::string fault;
    if (!barcodeTextRegExPattern.empty() && !TextPattern::Compile(barcodeTextRegExPattern, &fault)) {
        HandleError(kBarcodeTextRegExPatternKey, EC_WARNING, fault);
    }
    return OV_ParaWithBaseName::CheckMembers();
}

std::string LVX_BarcodeFormatSpecification::FindMissingKey() const {
    if (!(GetBarcodeFormatIds() & BF_NONSTANDARD_BARCODE)) return "";
    if (standardFormat.empty()) return kStandardFormatKey;
    if (headModuleRatio.empty()) return kHeadModuleRatioKey;
    OV_BarcodeFormatSetting standard(0);
    standard.SetBarcodeFormats(std::vector<std::string>{standardFormat});
    const bool needsSubset = standard.GetBarcodeFormatIds() == BF_CODE_128 && allModuleDeviation == 0;
    return needsSubset && code128Subset.empty() ? kCode128SubsetKey : "";
}

void LVX_BarcodeFormatSpecification::BindNumbers() {
    for (const SpecificationNumber& number : kSpecificationNumbers) {
        BindIntSetter({{number.key, [this, &number](int value) {
                            const int code = CommonIntSetter(this->*number.member, value, number.range, number.key);
                            MarkForOutput(number.key, number.member);
                            return code;
                        }}});
    }
}

void LVX_BarcodeFormatSpecification::BindTexts() {
    for (const SpecificationText& text : kSpecificationTexts) {
        BindStringSetter({{text.key, [this, &text](const std::string& value) -> int {
                               this->*text.member = value;
                               MarkForOutput(text.key, text.member);
                               return EC_OK;
                           }}});
    }
    BindStringSetter(
        {{OV_LMRParameter::BaseFormatSpecificationKey, [this](const std::string& name) { return SetBaseName(name); }}});
}

void LVX_BarcodeFormatSpecification::BindNames() {
    for (const SpecificationName& name : kSpecificationNames) {
        BindStringSetter({{name.key, [this, &name](const std::string& text) -> int {
                               const NamedValue* value = FindNamedValue(name.names(), text);
                               if (value) this->*name.member = value->value;
                               MarkForOutput(name.key, name.member);
                               return value ? EC_OK : HandleError(name.key, EC_VALUE_INVALID, "");
                           }}});
    }
    for (const SpecificationNameList& list : kSpecificationNameLists) {
        BindStringArraySetter({{list.key, [this, &list](const std::vector<std::string>& texts) {
                                    const int code =
                                        ReadNamedValues(*this, list.key, list.names(), texts, this->*list.member);
                                    if (code == EC_OK) MarkForOutput(list.key, list.member);
                                    return code;
                                }}});
    }
    BindStringArraySetter({{kBarcodeFormatIdsKey, [this](const std::vector<std::string>& names) {
                                OV_BarcodeFormatSetting formats(0);
                                const int code = formats.SetBarcodeFormats(names);
                                return code ? HandleError(kBarcodeFormatIdsKey, code, "")
                                            : SetBarcodeFormatIds(formats.GetBarcodeFormatIds());
                            }}});
}

template <class T>
void LVX_BarcodeFormatSpecification::BindObjectList(const std::string& key,
                                                    std::vector<T> LVX_BarcodeFormatSpecification::*member,
                                                    const T& prototype) {
    UpdateFunctionMap(key, [this, key, member, prototype](const Json::Value& object) {
        return ReadModeList<T>(*this, key, object, prototype, [this, &key, member](const std::vector<T>& list) -> int {
            this->*member = list;
            MarkForOutput(key, member);
            UpdateRatioBounds();
            return EC_OK;
        });
    });
}

void LVX_BarcodeFormatSpecification::BindObjects() {
    ForEachObjectList(
        [this](const std::string& key, auto member, const auto& prototype) { BindObjectList(key, member, prototype); });
    UpdateFunctionMap(kPatchCodeSearchingMarginsKey, [this](const Json::Value& object) { return ReadMargins(object); });
}

int LVX_BarcodeFormatSpecification::ReadMargins(const Json::Value& object) {
    const int code = patchCodeSearchingMargins.ReadJson(object[kPatchCodeSearchingMarginsKey]);
    if (code != EC_OK) {
        const int merged = MergeError(kPatchCodeSearchingMarginsKey, patchCodeSearchingMargins, false);
        if (IsSettingFailure(merged)) return merged;
    }
    MarkForOutput(kPatchCodeSearchingMarginsKey, &LVX_BarcodeFormatSpecification::patchCodeSearchingMargins);
    return code;
}

// The ranges hold hundredths.
void LVX_BarcodeFormatSpecification::UpdateRatioBounds() {
    const auto toRatio = [](int hundredths) { return static_cast<float>(static_cast<float>(hundredths) / 100.0); };
    widthToHeightRatioBounds.clear();
    for (const BarcodeZoneWidthToHeightRatioRange& range : barcodeZoneWidthToHeightRatioRangeArray) {
        widthToHeightRatioBounds.emplace_back(toRatio(range.GetMinValue()), toRatio(range.GetMaxValue()));
    }
}

void LVX_BarcodeFormatSpecification::UpdateJsonValue(bool writeAll) {
    OV_ParameterFieldBase::UpdateJsonValue(writeAll);
    const auto isWanted = [this, writeAll](const std::string& key) { return writeAll || GetOutputFlag(key); };
    if (isWanted(kBarcodeFormatIdsKey)) {
        UpdateJsonValueWithStringList(this, kBarcodeFormatIdsKey, barcodeFormatIds.GetFormatStrArray());
    }
    for (const SpecificationNumber& number : kSpecificationNumbers) {
        if (isWanted(number.key)) UpdateJsonValueInner(number.key, this->*number.member);
    }
    for (const SpecificationText& text : kSpecificationTexts) {
        if (isWanted(text.key)) UpdateJsonValueInner(text.key, this->*text.member);
    }
    if (!GetBaseName().empty()) UpdateJsonValueInner(OV_LMRParameter::BaseFormatSpecificationKey, GetBaseName());
    ForEachObjectList([&](const std::string& key, auto member, const auto&) {
        if (isWanted(key)) UpdateJsonValueInner(key, MakeModeListJson(this->*member, writeAll));
    });
    if (isWanted(kPatchCodeSearchingMarginsKey)) {
        UpdateJsonValueInner(kPatchCodeSearchingMarginsKey, patchCodeSearchingMargins.GetJsonValue(writeAll));
    }
    for (const SpecificationName& name : kSpecificationNames) {
        if (isWanted(name.key)) UpdateJsonValueInner(name.key, ModeValueToName(this->*name.member, name.names()));
    }
    for (const SpecificationNameList& list : kSpecificationNameLists) {
        if (isWanted(list.key)) WriteNamedValues(*this, list.key, list.names(), this->*list.member);
    }
}

}  // namespace orvane
