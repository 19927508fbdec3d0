#include "settings/deformation_complement_settings.h"

#include <json/json.h>

#include "settings/mode_values.h"

namespace orvane {
namespace {

const std::string kLevelKey = "Level", kGrayscaleEnhancementKey = "GrayscaleEnhancementMode",
                  kBinarizationKey = "BinarizationMode";
constexpr int kStandardLevel = 5;

}  // namespace

DeformationResistingModeSetting::DeformationResistingModeSetting(int mode) : mode(mode) {}

void DeformationResistingModeSetting::UpdateJsonValue(bool writeAll) {
    UpdateJsonValueInner(ModeKey, ModeValueToName(mode, DeformationResistingModeNames()));
    if (writeAll || grayscaleEnhancement != OV_GrayscaleEnhancementModeSetting()) {
        UpdateJsonValueInner(kGrayscaleEnhancementKey, grayscaleEnhancement.GetJsonValue(writeAll));
    }
    if (writeAll || binarization != OV_BinarizationModeSetting()) {
        UpdateJsonValueInner(kBinarizationKey, binarization.GetJsonValue(writeAll));
    }
    if (writeAll || level != kStandardLevel) UpdateJsonValueInner(kLevelKey, level);
}

void DeformationResistingModeSetting::BindSetter() {
    const auto readInto = [this](const std::string& key, OV_ParameterFieldBase& member) -> Reader {
        return [this, key, &member](const Json::Value& object) {
            return member.ReadJson(object[key]) == 0 ? 0 : MergeError(key, member, false);
        };
    };
    BindNamedMember(*this, ModeKey, DeformationResistingModeNames(), mode);
    BindIntMember(*this, kLevelKey, level, {1, 9});
    UpdateFunctionMap(kGrayscaleEnhancementKey, readInto(kGrayscaleEnhancementKey, grayscaleEnhancement));
    UpdateFunctionMap(kBinarizationKey, readInto(kBinarizationKey, binarization));
}

const std::string& DeformationResistingModeSetting::GetHashText() {
    return SetString(std::string("[") + ModeValueToName(mode, DeformationResistingModeNames()) + "][" +
                     std::to_string(level) + "][" + grayscaleEnhancement.GetHashText() + "][" +
                     binarization.GetHashText() + "]");
}

bool DeformationResistingModeSetting::operator==(const DeformationResistingModeSetting& other) const {
    return mode == other.mode && level == other.level && grayscaleEnhancement == other.grayscaleEnhancement &&
           binarization == other.binarization;
}

BarcodeComplementModeSetting::BarcodeComplementModeSetting(int mode) : mode(mode) {}

void BarcodeComplementModeSetting::UpdateJsonValue(bool) {
    UpdateJsonValueInner(ModeKey, ModeValueToName(mode, BarcodeComplementModeNames()));
}

void BarcodeComplementModeSetting::BindSetter() { BindNamedMember(*this, ModeKey, BarcodeComplementModeNames(), mode); }

const std::string& BarcodeComplementModeSetting::GetHashText() {
    return SetString(std::string("[") + ModeValueToName(mode, BarcodeComplementModeNames()) + "]");
}

}  // namespace orvane
