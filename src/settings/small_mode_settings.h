#pragma once

#include <cstdint>
#include <string>

#include "platform/base/hash.h"
#include "platform/imaging/parameters/parameter_field.h"
#include "settings/barcode_format.h"
#include "settings/mode_values.h"

namespace orvane {

// Whether codes marked directly on parts are read, and which.
class DPMCodeReadingModeSetting : public OV_ParameterFieldBase, public ICalcHash {
public:
    explicit DPMCodeReadingModeSetting(int mode);
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    const std::string& GetHashText() override;

    int GetMode() const { return mode; }
    bool operator==(const DPMCodeReadingModeSetting& other) const {
        return mode == other.mode && barcodeFormat == other.barcodeFormat;
    }

    int mode;                                // DPMCRM_ value
    uint64_t barcodeFormat = BF_DATAMATRIX;  // or BF_QR_CODE
};

// A key that results are ordered by.
class TextResultOrderModeSetting : public OV_ParameterFieldBase, public ICalcHash {
public:
    explicit TextResultOrderModeSetting(int mode);
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    const std::string& GetHashText() override;

    int GetMode() const { return mode; }
    bool operator==(const TextResultOrderModeSetting& other) const { return mode == other.mode; }

    int mode;  // TROM_ value
};

// What is searched around a patch code.
class PatchCodeSearchingMarginSetting : public OV_ParameterFieldBase {
public:
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    int CheckMembers() override;
    bool operator==(const PatchCodeSearchingMarginSetting& other) const {
        return left == other.left && right == other.right && top == other.top && bottom == other.bottom &&
               measuredByPercentage == other.measuredByPercentage;
    }

    int left = 20, right = 20, top = 20, bottom = 20;
    int measuredByPercentage = 1;
};

class BarcodeScaleModeSetting : public OV_ParameterFieldBase, public ICalcHash {
public:
    explicit BarcodeScaleModeSetting(int mode = BSM_AUTO);
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    const std::string& GetHashText() override;

    int GetMode() const { return mode; }
    bool operator==(const BarcodeScaleModeSetting& other) const {
        return mode == other.mode && moduleSizeThreshold == other.moduleSizeThreshold &&
               targetModuleSize == other.targetModuleSize && acuteAngleWithXThreshold == other.acuteAngleWithXThreshold;
    }
    int GetModuleSizeThreshold() const { return moduleSizeThreshold; }
    int GetTargetModuleSize() const { return targetModuleSize; }

    int mode;  // BSM_ value
    int moduleSizeThreshold = 0;
    int targetModuleSize = 0;
    int acuteAngleWithXThreshold = -1;
};

}  // namespace orvane
