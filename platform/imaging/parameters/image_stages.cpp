/*
 * Lets image stages write their settings to JSON and read them back through setters bound by key.
 * Both directions call OV_StageBase first and then handle the stage's own member: a list of modes,
 * kept by the OV_ModeListStage template, or the scale setting. The constructors at the end tie a
 * stage type to the key that its mode list has in the text.
 */
#include "platform/imaging/parameters/image_stages.h"

#include <json/json.h>

#include "platform/imaging/parameters/mode_list.h"

namespace orvane {
namespace {

const std::string kImageScaleKey = "ImageScaleSetting";

}  // namespace

template <class Mode>
void OV_ModeListStage<Mode>::UpdateJsonValue(bool writeAll) {
    OV_StageBase::UpdateJsonValue(writeAll);
    UpdateJsonValueInner(mKey, MakeModeListJson(mModes, writeAll));
}

template <class Mode>
void OV_ModeListStage<Mode>::BindSetter() {
    OV_StageBase::BindSetter();
    UpdateFunctionMap(mKey, [this](const Json::Value& object) {
        return ReadModeList<Mode>(*this, mKey, object, Mode(),
                                  [this](const std::vector<Mode>& modes) { return SetModes(modes); });
    });
}

template <class Mode>
int OV_ModeListStage<Mode>::SetModes(const std::vector<Mode>& modes) {
    // An empty list is refused before mModes is touched, so the modes set earlier stay in force.
    if (modes.empty()) return HandleError(mKey, EC_VALUE_INVALID, "The list must not be empty.");
    mModes = modes;
    return EC_OK;
}

OV_ScaleImageStage::OV_ScaleImageStage() : OV_StageBase(kStageType), mSetting(IST_REDUCE) {}

void OV_ScaleImageStage::UpdateJsonValue(bool writeAll) {
    OV_StageBase::UpdateJsonValue(writeAll);
    UpdateJsonValueInner(kImageScaleKey, mSetting.GetJsonValue(writeAll));
}

void OV_ScaleImageStage::BindSetter() {
    OV_StageBase::BindSetter();
    UpdateFunctionMap(kImageScaleKey, [this](const Json::Value& object) {
        mSetting.ReadJson(object[kImageScaleKey]);
        // The setter returns the result of the merge, not that of ReadJson, so errors of the
        // nested setting reach the stage under its key.
        return MergeError(kImageScaleKey, mSetting, false);
    });
}

// The template bodies stand in this source file, so other files can only link to what is
// instantiated here. A stage with a new mode type needs its own line.
template class OV_ModeListStage<OV_ColourConversionModeSetting>;
template class OV_ModeListStage<OV_GrayscaleTransformationModeSetting>;
template class OV_ModeListStage<OV_GrayscaleEnhancementModeSetting>;
template class OV_ModeListStage<OV_BinarizationModeSetting>;
template class OV_ModeListStage<OV_RegionPredetectionModeSetting>;

OV_ConvertToGrayscaleStage::OV_ConvertToGrayscaleStage() : OV_ModeListStage(kStageType, "ColourConversionModes") {}
OV_TransformGrayscaleStage::OV_TransformGrayscaleStage()
    : OV_ModeListStage(kStageType, "GrayscaleTransformationModes") {}
OV_EnhanceGrayscaleStage::OV_EnhanceGrayscaleStage() : OV_ModeListStage(kStageType, "GrayscaleEnhancementModes") {}
OV_BinarizeImageStage::OV_BinarizeImageStage() : OV_ModeListStage(kStageType, "BinarizationModes") {}
OV_PredetectRegionsStage::OV_PredetectRegionsStage() : OV_ModeListStage(kStageType, "RegionPredetectionModes") {}
OV_DetectShortLinesStage::OV_DetectShortLinesStage() : OV_StageBase(kStageType) {}
OV_AssembleLinesStage::OV_AssembleLinesStage() : OV_StageBase(kStageType) {}

}  // namespace orvane
