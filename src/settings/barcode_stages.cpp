/*
 * Implements the stages of a barcode task, which keep lists of modes and carry them to and from
 * JSON. BindSetter registers a function that reads a JSON list and hands its modes to the stage's
 * setter, and UpdateJsonValue writes the list back when it is wanted. The setters share
 * ReplaceModes; those of the localization and decoding stages go on to bind network models, chosen
 * by the mode's model names and by the barcode formats that the factory gave the stage.
 */
#include "settings/barcode_stages.h"

#include <json/json.h>

#include <functional>

#include "platform/base/errorcodes.h"
#include "platform/imaging/ov_model.h"
#include "platform/imaging/parameters/mode_list.h"
#include "settings/mode_values.h"
#include "settings/model_wrappers.h"

namespace orvane {
namespace {

const std::string kLocalizationModesKey = "LocalizationModes", kDeblurModesKey = "DeblurModes",
                  kDeformationModesKey = "DeformationResistingModes", kComplementModesKey = "BarcodeComplementModes",
                  kScaleModesKey = "BarcodeScaleModes", kClarityKey = "ReturnBarcodeZoneClarity";

// Serves both the constructor and the comparison in UpdateJsonValue, so the two cannot drift
// apart.
std::vector<LocalizationModeSetting> DefaultLocalizationModes() {
    return {LocalizationModeSetting(LM_CONNECTED_BLOCKS), LocalizationModeSetting(LM_SCAN_DIRECTLY),
            LocalizationModeSetting(LM_STATISTICS), LocalizationModeSetting(LM_LINES)};
}

std::vector<DeblurModeSetting> DefaultDeblurModes() {
    std::vector<DeblurModeSetting> modes;
    for (int mode : {DM_BASED_ON_LOC_BIN, DM_THRESHOLD_BINARIZATION, DM_DIRECT_BINARIZATION, DM_NEURAL_NETWORK,
                     DM_DEEP_ANALYSIS, DM_SMOOTHING, DM_GRAY_EQUALIZATION, DM_MORPHING}) {
        modes.emplace_back(mode);
        // With names of its own the mode stays with these three decoders; left unset,
        // GetModelNames() would answer its longer standard list.
        if (mode == DM_NEURAL_NETWORK) {
            modes.back().modelNames = std::make_shared<std::vector<std::string>>(GetDefaultDecoderModelNames());
        }
    }
    return modes;
}

// Finds the models that the mode names and the task's formats need. The wrappers made from earlier ones go.
template <class Mode>
int BindModels(OV_LMRParameter* parameter, Mode& mode, uint64_t formats, const std::function<void()>& forgetWrappers) {
    // The wrappers are written into the mode itself, so it has to be the element kept in the
    // stage's list, not a copy. Both callbacks refer to this call's arguments and must not be kept
    // beyond it.
    return OV_ModelSetting::SetModels(
        parameter, &mode, [&mode, formats] { return FilterModelNamesByFormat(mode.GetModelNames(), formats); },
        [&mode, &forgetWrappers](const std::vector<OVRef<OV_ModelWrapper>>& wrappers) {
            mode.modelWrappers = wrappers;
            forgetWrappers();
        });
}

// The key points at the failing entry by the mode's own index: index 2 in the deblur list gives
// "DeblurModes[2]".
template <class Mode>
int MergeModeError(OV_StageBase& stage, const std::string& key, const Mode& mode) {
    return stage.MergeError(key + "[" + std::to_string(mode.GetIndex()) + "]", mode, false);
}

template <class Mode>
int ReplaceModes(OV_StageBase& stage, const std::string& key, const std::vector<Mode>& modes,
                 std::vector<Mode>& stored) {
    // Refused before anything is stored, so the present modes stay as they are.
    if (modes.empty()) return stage.HandleError(key, EC_VALUE_INVALID, "");
    // A caller may pass back the very list that the stage's getter returned; then there is nothing
    // to copy, and a setter that binds models simply binds them again.
    if (&modes != &stored) stored = modes;
    return EC_OK;
}

template <class Mode>
void BindModeList(OV_StageBase& stage, const std::string& key, const Mode& prototype,
                  const std::function<int(const std::vector<Mode>&)>& setter) {
    // The function runs after this call has ended, so it holds copies of the key, the prototype
    // and the setter. The stage is held by reference and has to be alive whenever the function
    // runs.
    stage.UpdateFunctionMap(key, [&stage, key, prototype, setter](const Json::Value& object) {
        return ReadModeList<Mode>(stage, key, object, prototype, setter);
    });
}

template <class Mode>
void WriteModes(OV_StageBase& stage, const std::string& key, const std::vector<Mode>& modes, bool isWanted,
                bool writeAll) {
    if (isWanted) stage.UpdateJsonValueInner(key, MakeModeListJson(modes, writeAll));
}

}  // namespace

// The list is made at the first call and lives until the program ends, so the reference may be
// kept.
const std::vector<std::string>& GetDefaultDecoderModelNames() {
    static const std::vector<std::string> names{"EAN13Decoder", "Code128Decoder", "Code39ITFDecoder"};
    return names;
}

// Only the two stages whose modes can use network models get the parameter and the formats. A type
// without a case here is left to the base factory.
OVRef<OV_StageBase> LVX_StageFactory::CreateStage(int stageType) {
    switch (stageType) {
        case LVX_LocalizeCandidateBarcodesStage::kStageType:
            return MakeOVRefOfObject<LVX_LocalizeCandidateBarcodesStage>(GetLMRParameter(), mBarcodeFormats);
        case LVX_ResistDeformationStage::kStageType:
            return MakeOVRefOfObject<LVX_ResistDeformationStage>();
        case LVX_ComplementBarcodeStage::kStageType:
            return MakeOVRefOfObject<LVX_ComplementBarcodeStage>();
        case LVX_ScaleBarcodeImageStage::kStageType:
            return MakeOVRefOfObject<LVX_ScaleBarcodeImageStage>();
        case LVX_DecodeBarcodesStage::kStageType:
            return MakeOVRefOfObject<LVX_DecodeBarcodesStage>(GetLMRParameter(), mBarcodeFormats);
        default:
            return OV_StageFactory::CreateStage(stageType);
    }
}

// The default modes are put in place directly, not through SetLocalizationModes, so no models are
// bound for them and isDefaultList stays true.
LVX_LocalizeCandidateBarcodesStage::LVX_LocalizeCandidateBarcodesStage(OV_LMRParameter* parameter,
                                                                       uint64_t barcodeFormats)
    : OV_StageBase(kStageType),
      localizationModes(DefaultLocalizationModes()),
      mParameter(parameter),
      mBarcodeFormats(barcodeFormats) {}

void LVX_LocalizeCandidateBarcodesStage::UpdateJsonValue(bool writeAll) {
    OV_StageBase::UpdateJsonValue(writeAll);
    // Compares contents and does not look at isDefaultList: a list that was set but equals the
    // default is left out too, unless everything is written.
    WriteModes(*this, kLocalizationModesKey, localizationModes,
               writeAll || localizationModes != DefaultLocalizationModes(), writeAll);
}

void LVX_LocalizeCandidateBarcodesStage::BindSetter() {
    OV_StageBase::BindSetter();
    BindModeList<LocalizationModeSetting>(*this, kLocalizationModesKey, LocalizationModeSetting(LM_CONNECTED_BLOCKS),
                                          [this](const auto& modes) { return SetLocalizationModes(modes); });
}

int LVX_LocalizeCandidateBarcodesStage::SetLocalizationModes(const std::vector<LocalizationModeSetting>& modes) {
    // A refused list ends the call here, with the old modes and isDefaultList untouched.
    if (const int code = ReplaceModes(*this, kLocalizationModesKey, modes, localizationModes)) return code;
    // From here on the new list is in place. If the models of one mode cannot be bound, its error
    // is returned, the modes after it are not bound, and the list stays replaced.
    isDefaultList = false;
    for (LocalizationModeSetting& mode : localizationModes) {
        // Every mode is bound here, whatever its kind, while SetDeblurModes picks out the neural
        // network ones.
        const int code =
            BindModels(mParameter, mode, mBarcodeFormats, [&mode] { mode.localizationModelWrappers.clear(); });
        if (code != EC_OK) return MergeModeError(*this, kLocalizationModesKey, mode);
    }
    return EC_OK;
}

LVX_ResistDeformationStage::LVX_ResistDeformationStage()
    : OV_StageBase(kStageType), deformationResistingModes{DeformationResistingModeSetting(DRM_SKIP)} {}

void LVX_ResistDeformationStage::UpdateJsonValue(bool writeAll) {
    OV_StageBase::UpdateJsonValue(writeAll);
    // Has to match the constructor's list, or an untouched stage would write its modes as if they
    // had been set.
    const std::vector<DeformationResistingModeSetting> standard{DeformationResistingModeSetting(DRM_SKIP)};
    WriteModes(*this, kDeformationModesKey, deformationResistingModes,
               writeAll || !(deformationResistingModes == standard), writeAll);
}

void LVX_ResistDeformationStage::BindSetter() {
    OV_StageBase::BindSetter();
    // The prototype is the general mode, although the stage itself starts out with the skipping
    // one; changing one of them does not change the other.
    BindModeList<DeformationResistingModeSetting>(
        *this, kDeformationModesKey, DeformationResistingModeSetting(DRM_GENERAL),
        [this](const auto& modes) { return SetDeformationResistingModes(modes); });
}

int LVX_ResistDeformationStage::SetDeformationResistingModes(
    const std::vector<DeformationResistingModeSetting>& modes) {
    // These modes have no models to bind, so storing the list is all there is to do.
    return ReplaceModes(*this, kDeformationModesKey, modes, deformationResistingModes);
}

LVX_ComplementBarcodeStage::LVX_ComplementBarcodeStage()
    : OV_StageBase(kStageType), barcodeComplementModes{BarcodeComplementModeSetting(BCM_SKIP)} {}

void LVX_ComplementBarcodeStage::UpdateJsonValue(bool writeAll) {
    OV_StageBase::UpdateJsonValue(writeAll);
    // The same list as in the constructor; the two have to be changed together.
    const std::vector<BarcodeComplementModeSetting> standard{BarcodeComplementModeSetting(BCM_SKIP)};
    WriteModes(*this, kComplementModesKey, barcodeComplementModes, writeAll || !(barcodeComplementModes == standard),
               writeAll);
}

void LVX_ComplementBarcodeStage::BindSetter() {
    OV_StageBase::BindSetter();
    BindModeList<BarcodeComplementModeSetting>(*this, kComplementModesKey, BarcodeComplementModeSetting(BCM_SKIP),
                                               [this](const auto& modes) { return SetBarcodeComplementModes(modes); });
}

int LVX_ComplementBarcodeStage::SetBarcodeComplementModes(const std::vector<BarcodeComplementModeSetting>& modes) {
    // An empty list is an error here; to switch the step off, the list needs the BCM_SKIP entry
    // that the stage starts with.
    return ReplaceModes(*this, kComplementModesKey, modes, barcodeComplementModes);
}

LVX_ScaleBarcodeImageStage::LVX_ScaleBarcodeImageStage()
    : OV_StageBase(kStageType), barcodeScaleModes{BarcodeScaleModeSetting(BSM_AUTO)} {}

void LVX_ScaleBarcodeImageStage::UpdateJsonValue(bool writeAll) {
    OV_StageBase::UpdateJsonValue(writeAll);
    // Repeats the constructor's default, so a stage left at BSM_AUTO writes no scale modes unless
    // asked for everything.
    const std::vector<BarcodeScaleModeSetting> standard{BarcodeScaleModeSetting(BSM_AUTO)};
    WriteModes(*this, kScaleModesKey, barcodeScaleModes, writeAll || !(barcodeScaleModes == standard), writeAll);
}

void LVX_ScaleBarcodeImageStage::BindSetter() {
    OV_StageBase::BindSetter();
    BindModeList<BarcodeScaleModeSetting>(*this, kScaleModesKey, BarcodeScaleModeSetting(BSM_AUTO),
                                          [this](const auto& modes) { return SetBarcodeScaleModes(modes); });
}

int LVX_ScaleBarcodeImageStage::SetBarcodeScaleModes(const std::vector<BarcodeScaleModeSetting>& modes) {
    return ReplaceModes(*this, kScaleModesKey, modes, barcodeScaleModes);
}

// The deblur modes are set without SetDeblurModes, so the neural network mode has its model names
// but no models bound yet.
LVX_DecodeBarcodesStage::LVX_DecodeBarcodesStage(OV_LMRParameter* parameter, uint64_t barcodeFormats)
    : OV_StageBase(kStageType),
      deblurModes(DefaultDeblurModes()),
      mParameter(parameter),
      mBarcodeFormats(barcodeFormats) {}

// The default list is no list of its own: it is written as none, and the deblur step makes a better one for each zone.
void LVX_DecodeBarcodesStage::UpdateJsonValue(bool writeAll) {
    OV_StageBase::UpdateJsonValue(writeAll);
    // The flag decides here, not a comparison: a list that was set is written even when it equals
    // the default.
    if (!isDefaultList) {
        WriteModes(*this, kDeblurModesKey, deblurModes, true, writeAll);
    } else if (writeAll) {
        UpdateJsonValueInner(kDeblurModesKey, Json::Value());
    }
    if (writeAll || returnBarcodeZoneClarity != 0) UpdateJsonValueInner(kClarityKey, returnBarcodeZoneClarity);
}

void LVX_DecodeBarcodesStage::BindSetter() {
    OV_StageBase::BindSetter();
    BindIntSetter({{kClarityKey, [this](int value) { return SetReturnBarcodeZoneClarity(value); }}});
    BindModeList<DeblurModeSetting>(*this, kDeblurModesKey, DeblurModeSetting(DM_SKIP),
                                    [this](const auto& modes) { return SetDeblurModes(modes); });
}

int LVX_DecodeBarcodesStage::SetReturnBarcodeZoneClarity(int value) {
    // The bounds let through 0 for off and 1 for on.
    return CommonIntSetter(returnBarcodeZoneClarity, value, {0, 1}, kClarityKey);
}

int LVX_DecodeBarcodesStage::SetDeblurModes(const std::vector<DeblurModeSetting>& modes) {
    if (modes.empty()) return EC_OK;  // stands for the present list
    // The code can be dropped, because the one error that ReplaceModes returns is for an empty
    // list, and that case has already left.
    ReplaceModes(*this, kDeblurModesKey, modes, deblurModes);
    isDefaultList = false;
    for (DeblurModeSetting& mode : deblurModes) {
        // Other modes keep whatever they came with; model names set on them are not looked up.
        if (mode.GetMode() != DM_NEURAL_NETWORK) continue;
        // Two kinds of wrappers are kept beside this mode's models, and both have to go when the
        // models change.
        const int code = BindModels(mParameter, mode, mBarcodeFormats, [&mode] {
            mode.deblurModelWrappers.clear();
            mode.ctcModelWrappers.clear();
        });
        if (code != EC_OK) return MergeModeError(*this, kDeblurModesKey, mode);
    }
    return EC_OK;
}

}  // namespace orvane
