/*
 * Declares the barcode stages, the factory that makes them by type number and the accessors that
 * fetch a stage from a section. A stage starts with a default list of modes, takes another through
 * its setter, and is tied to JSON by BindSetter and UpdateJsonValue. The lists are public as well,
 * but a direct assignment passes by what the setters do: the handling of empty lists and, for
 * localization and decoding, the binding of models and the default flag.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/imaging/parameters/barcode_stage_types.h"
#include "platform/imaging/parameters/image_stages.h"
#include "platform/imaging/parameters/section_setting.h"
#include "settings/deblur_mode_setting.h"
#include "settings/deformation_complement_settings.h"
#include "settings/localization_mode_setting.h"
#include "settings/small_mode_settings.h"

// The barcode stages of a task: each holds the list of modes that its step works with.
namespace orvane {

// Adds the module's stage types to those of the framework's factory. One factory serves one set of
// formats, which it hands to the stages that choose models by it.
class LVX_StageFactory : public OV_StageFactory {
public:
    LVX_StageFactory(OV_LMRParameter* parameter, uint64_t barcodeFormats)
        : OV_StageFactory(parameter), mBarcodeFormats(barcodeFormats) {}
    OVRef<OV_StageBase> CreateStage(int stageType) override;

private:
    uint64_t mBarcodeFormats;
};

// Holds the ways of finding barcode candidates, with four modes to begin with.
class LVX_LocalizeCandidateBarcodesStage : public OV_StageBase {
public:
    static constexpr int kStageType = BST_LOCALIZE_CANDIDATE_BARCODES;
    LVX_LocalizeCandidateBarcodesStage(OV_LMRParameter* parameter, uint64_t barcodeFormats);
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    // An empty list is refused and leaves the present one; a failing model leaves the new list in
    // place and returns the error.
    int SetLocalizationModes(const std::vector<LocalizationModeSetting>& modes);  // also finds their network models
    const std::vector<LocalizationModeSetting>& GetLocalizationModes() const { return localizationModes; }

    std::vector<LocalizationModeSetting> localizationModes;
    // Cleared by the setter once a list is stored, even if that list equals the default.
    bool isDefaultList = true;  // still the one it was made with

private:
    // Not owned; SetLocalizationModes hands it to the model lookup, so it has to outlive the
    // stage's last setter call.
    OV_LMRParameter* mParameter;
    // Narrows the model names of a mode to those that these formats need.
    uint64_t mBarcodeFormats;
};

// Holds the modes against deformation; a new stage has just the skipping mode.
class LVX_ResistDeformationStage : public OV_StageBase {
public:
    static constexpr int kStageType = BST_RESIST_DEFORMATION;
    LVX_ResistDeformationStage();
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    // Replaces the whole list and never appends to it; an empty one gives an error.
    int SetDeformationResistingModes(const std::vector<DeformationResistingModeSetting>& modes);
    const std::vector<DeformationResistingModeSetting>& GetDeformationResistingModes() const {
        return deformationResistingModes;
    }

    std::vector<DeformationResistingModeSetting> deformationResistingModes;
};

// Holds the modes for completing a barcode, which a new stage skips.
class LVX_ComplementBarcodeStage : public OV_StageBase {
public:
    static constexpr int kStageType = BST_COMPLEMENT_BARCODE;
    LVX_ComplementBarcodeStage();
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    int SetBarcodeComplementModes(const std::vector<BarcodeComplementModeSetting>& modes);
    const std::vector<BarcodeComplementModeSetting>& GetBarcodeComplementModes() const {
        return barcodeComplementModes;
    }

    std::vector<BarcodeComplementModeSetting> barcodeComplementModes;
};

// Holds the modes for scaling the image of a barcode, automatic in a new stage.
class LVX_ScaleBarcodeImageStage : public OV_StageBase {
public:
    static constexpr int kStageType = BST_SCALE_BARCODE_IMAGE;
    LVX_ScaleBarcodeImageStage();
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    int SetBarcodeScaleModes(const std::vector<BarcodeScaleModeSetting>& modes);
    const std::vector<BarcodeScaleModeSetting>& GetBarcodeScaleModes() const { return barcodeScaleModes; }

    std::vector<BarcodeScaleModeSetting> barcodeScaleModes;
};

// Holds the deblur modes and the switch for the zone clarity. Unlike in the other stages, an
// untouched list is not written as a list.
class LVX_DecodeBarcodesStage : public OV_StageBase {
public:
    static constexpr int kStageType = BST_DECODE_BARCODES;
    LVX_DecodeBarcodesStage(OV_LMRParameter* parameter, uint64_t barcodeFormats);
    void UpdateJsonValue(bool writeAll) override;
    void BindSetter() override;
    // An empty list changes nothing and counts as success, where the setters of the other stages
    // return an error.
    int SetDeblurModes(const std::vector<DeblurModeSetting>& modes);  // also finds their network models
    int SetReturnBarcodeZoneClarity(int value);
    const std::vector<DeblurModeSetting>& GetDeblurModes() const { return deblurModes; }

    std::vector<DeblurModeSetting> deblurModes;
    // Steers the writing: while true, the key is left out, or is null when everything is written.
    bool isDefaultList = true;  // still the one it was made with
    // 0 or 1 when set through the setter; 0 is left out of the JSON unless everything is written.
    int returnBarcodeZoneClarity = 0;

private:
    // Not owned, and needed whenever SetDeblurModes looks up models.
    OV_LMRParameter* mParameter;
    uint64_t mBarcodeFormats;
};

// The default modes' decoder models.
const std::vector<std::string>& GetDefaultDecoderModelNames();

// A section's stage; null without one.
inline OV_ScaleImageStage* GetScaleImageStage(const OV_SectionBase* section) {
    // The section is const but the stage is not, here and in the accessors below, so a caller can
    // change the section's settings through the result.
    return GetStageAs<OV_ScaleImageStage>(section);
}
inline OV_TransformGrayscaleStage* GetTransformGrayscaleStage(const OV_SectionBase* section) {
    return GetStageAs<OV_TransformGrayscaleStage>(section);
}
inline OV_EnhanceGrayscaleStage* GetEnhanceGrayscaleStage(const OV_SectionBase* section) {
    return GetStageAs<OV_EnhanceGrayscaleStage>(section);
}
inline LVX_LocalizeCandidateBarcodesStage* GetLocalizeCandidateBarcodesStage(const OV_SectionBase* section) {
    return GetStageAs<LVX_LocalizeCandidateBarcodesStage>(section);
}
inline LVX_ResistDeformationStage* GetResistDeformationStage(const OV_SectionBase* section) {
    return GetStageAs<LVX_ResistDeformationStage>(section);
}
inline LVX_ComplementBarcodeStage* GetComplementBarcodeStage(const OV_SectionBase* section) {
    return GetStageAs<LVX_ComplementBarcodeStage>(section);
}
inline LVX_ScaleBarcodeImageStage* GetScaleBarcodeImageStage(const OV_SectionBase* section) {
    return GetStageAs<LVX_ScaleBarcodeImageStage>(section);
}
inline LVX_DecodeBarcodesStage* GetDecodeBarcodesStage(const OV_SectionBase* section) {
    return GetStageAs<LVX_DecodeBarcodesStage>(section);
}

}  // namespace orvane
