#include "settings/small_mode_settings.h"

#include <json/json.h>

#include <climits>
#include <initializer_list>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/barcode_format_setting.h"
#include "settings/mode_values.h"

namespace orvane {
namespace {

const std::string kBarcodeFormatKey = "BarcodeFormat";
const std::string kTopKey = "Top", kLeftKey = "Left", kRightKey = "Right", kBottomKey = "Bottom",
                  kMeasuredByPercentageKey = "MeasuredByPercentage";
const std::string kModuleSizeThresholdKey = "ModuleSizeThreshold", kTargetModuleSizeKey = "TargetModuleSize",
                  kAcuteAngleKey = "AcuteAngleWithXThreshold";
constexpr int kStandardMargin = 20, kLargestPercentage = 50;

std::string HashTextOf(std::initializer_list<std::string> parts) {
    std::string text;
    for (const std::string& part : parts) text += "[" + part + "]";
    return text;
}

std::string NameOfFormat(uint64_t format) { return OV_BarcodeFormatSetting(format).GetFormatStrArray().front(); }

}  // namespace

DPMCodeReadingModeSetting::DPMCodeReadingModeSetting(int mode) : mode(mode) {}

void DPMCodeReadingModeSetting::UpdateJsonValue(bool writeAll) {
    UpdateJsonValueInner(ModeKey, ModeValueToName(mode, DPMCodeReadingModeNames()));
    if (writeAll || barcodeFormat != BF_DATAMATRIX)
        UpdateJsonValueInner(kBarcodeFormatKey, NameOfFormat(barcodeFormat));
}

void DPMCodeReadingModeSetting::BindSetter() {
    BindNamedMember(*this, ModeKey, DPMCodeReadingModeNames(), mode);
    BindStringSetter({{kBarcodeFormatKey, [this](const std::string& name) -> int {
                           OV_BarcodeFormatSetting format(BF_DATAMATRIX);
                           const int code = format.SetBarcodeFormats(std::vector<std::string>{name});
                           const uint64_t value = format.GetBarcodeFormatIds();
                           if (code != EC_OK || (value != BF_QR_CODE && value != BF_DATAMATRIX)) {
                               return HandleError(kBarcodeFormatKey, EC_VALUE_INVALID, "");
                           }
                           barcodeFormat = value;
                           return EC_OK;
                       }}});
}

const std::string& DPMCodeReadingModeSetting::GetHashText() {
    return SetString(HashTextOf({ModeValueToName(mode, DPMCodeReadingModeNames()), NameOfFormat(barcodeFormat)}));
}

TextResultOrderModeSetting::TextResultOrderModeSetting(int mode) : mode(mode) {}

void TextResultOrderModeSetting::UpdateJsonValue(bool) {
    UpdateJsonValueInner(ModeKey, ModeValueToName(mode, TextResultOrderModeNames()));
}

void TextResultOrderModeSetting::BindSetter() { BindNamedMember(*this, ModeKey, TextResultOrderModeNames(), mode); }

const std::string& TextResultOrderModeSetting::GetHashText() {
    return SetString(HashTextOf({ModeValueToName(mode, TextResultOrderModeNames())}));
}

void PatchCodeSearchingMarginSetting::UpdateJsonValue(bool writeAll) {
    const auto write = [this, writeAll](const std::string& key, int value, int standard) {
        if (writeAll || value != standard) UpdateJsonValueInner(key, value);
    };
    write(kTopKey, top, kStandardMargin);
    write(kLeftKey, left, kStandardMargin);
    write(kRightKey, right, kStandardMargin);
    write(kBottomKey, bottom, kStandardMargin);
    write(kMeasuredByPercentageKey, measuredByPercentage, 1);
}

void PatchCodeSearchingMarginSetting::BindSetter() {
    BindIntMember(*this, kTopKey, top, {0, INT_MAX});
    BindIntMember(*this, kLeftKey, left, {0, INT_MAX});
    BindIntMember(*this, kRightKey, right, {0, INT_MAX});
    BindIntMember(*this, kBottomKey, bottom, {0, INT_MAX});
    BindIntMember(*this, kMeasuredByPercentageKey, measuredByPercentage, {0, 1});
}

int PatchCodeSearchingMarginSetting::CheckMembers() {
    const int largest = measuredByPercentage ? kLargestPercentage : INT_MAX;
    for (const auto& [key, margin] : std::initializer_list<std::pair<const std::string&, int>>{
             {kTopKey, top}, {kLeftKey, left}, {kRightKey, right}, {kBottomKey, bottom}}) {
        if (margin < 0 || margin > largest) return HandleError(key, EC_VALUE_INVALID, "");
    }
    return OV_ParameterFieldBase::CheckMembers();
}

BarcodeScaleModeSetting::BarcodeScaleModeSetting(int mode) : mode(mode) {}

void BarcodeScaleModeSetting::UpdateJsonValue(bool writeAll) {
    UpdateJsonValueInner(ModeKey, ModeValueToName(mode, BarcodeScaleModeNames()));
    if (writeAll || moduleSizeThreshold != 0) UpdateJsonValueInner(kModuleSizeThresholdKey, moduleSizeThreshold);
    if (writeAll || targetModuleSize != 0) UpdateJsonValueInner(kTargetModuleSizeKey, targetModuleSize);
    UpdateJsonValueInner(kAcuteAngleKey, acuteAngleWithXThreshold);  // left out, a 0 would be read as -1
}

void BarcodeScaleModeSetting::BindSetter() {
    BindNamedMember(*this, ModeKey, BarcodeScaleModeNames(), mode);
    BindIntMember(*this, kModuleSizeThresholdKey, moduleSizeThreshold, {0, INT_MAX});
    BindIntMember(*this, kTargetModuleSizeKey, targetModuleSize, {0, INT_MAX});
    BindIntMember(*this, kAcuteAngleKey, acuteAngleWithXThreshold, {-1, 90});
}

const std::string& BarcodeScaleModeSetting::GetHashText() {
    return SetString(HashTextOf({"BarcodeScaleModeSetting", ModeValueToName(mode, BarcodeScaleModeNames()),
                                 std::to_string(moduleSizeThreshold), std::to_string(targetModuleSize),
                                 std::to_string(acuteAngleWithXThreshold)}));
}

}  // namespace orvane
