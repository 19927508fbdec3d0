#pragma once

#include <string>

#include "platform/base/hash.h"
#include "platform/imaging/parameters/image_mode_settings.h"
#include "platform/imaging/parameters/parameter_field.h"

namespace orvane {

class DeformationResistingModeSetting : public OV_ParameterFieldBase, public IExtendLib, public ICalcHash {
public:
    explicit DeformationResistingModeSetting(int mode);
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    const std::string& GetHashText() override;

    int GetMode() const { return mode; }
    OV_GrayscaleEnhancementModeSetting* GetGrayscaleEnhancementMode() { return &grayscaleEnhancement; }
    OV_BinarizationModeSetting* GetBinarizationMode() { return &binarization; }
    bool operator==(const DeformationResistingModeSetting& other) const;

    int mode;  // DRM_ value
    int level = 5;
    OV_GrayscaleEnhancementModeSetting grayscaleEnhancement;
    OV_BinarizationModeSetting binarization;
};

class BarcodeComplementModeSetting : public OV_ParameterFieldBase, public IExtendLib, public ICalcHash {
public:
    explicit BarcodeComplementModeSetting(int mode);
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    const std::string& GetHashText() override;

    int GetMode() const { return mode; }
    bool operator==(const BarcodeComplementModeSetting& other) const { return mode == other.mode; }

    int mode;  // BCM_ value
};

}  // namespace orvane
