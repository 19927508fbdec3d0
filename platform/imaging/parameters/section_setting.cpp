/*
 * Reads and writes the stages of a section or of a shared image parameter, and finds the stage
 * that applies. Tables tie the names in the text to type numbers; ReadStages uses them to pick a
 * stage that is already in the list or to have one created, and then lets it read its own members.
 * A section looks among its own stages first and then in the image parameter it names. The lists
 * hold references to the stages, and plain pointers to them are lent out.
 */
#include "platform/imaging/parameters/section_setting.h"

#include <json/json.h>

#include <algorithm>

#include "platform/imaging/parameters/barcode_stage_types.h"
#include "platform/imaging/parameters/image_stages.h"
#include "platform/imaging/parameters/lmr_parameter.h"
#include "platform/imaging/parameters/mode_list.h"
#include "platform/imaging/parameters/named_value.h"

namespace orvane {
namespace {

const std::string kStageKey = "Stage", kSectionKey = "Section";

// Serves both directions, name to type when reading and type to name when writing. A stage type
// missing here can't be chosen by a text.
constexpr NamedValue kStages[] = {
    {"ScaleImage", OV_ScaleImageStage::kStageType},
    {"ConvertToGrayscale", OV_ConvertToGrayscaleStage::kStageType},
    {"TransformGrayscale", OV_TransformGrayscaleStage::kStageType},
    {"EnhanceGrayscale", OV_EnhanceGrayscaleStage::kStageType},
    {"BinarizeImage", OV_BinarizeImageStage::kStageType},
    {"PredetectRegions", OV_PredetectRegionsStage::kStageType},
    {"DetectShortLines", OV_DetectShortLinesStage::kStageType},
    {"AssembleLines", OV_AssembleLinesStage::kStageType},
    {"LocalizeCandidateBarcodes", BST_LOCALIZE_CANDIDATE_BARCODES},
    {"ResistDeformation", BST_RESIST_DEFORMATION},
    {"ComplementBarcode", BST_COMPLEMENT_BARCODE},
    {"ScaleBarcodeImage", BST_SCALE_BARCODE_IMAGE},
    {"DecodeBarcodes", BST_DECODE_BARCODES},
};
// The numbers are also the order in which a task expects its sections, starting at 1 because 0
// means that no name matched.
constexpr NamedValue kSections[] = {{"RegionPredetection", 1}, {"BarcodeLocalization", 2}, {"BarcodeDecoding", 3}};

int ValueOrZero(std::span<const NamedValue> values, const std::string& name) {
    const NamedValue* value = FindNamedValue(values, name);
    return value ? value->value : 0;
}

}  // namespace

int FindStageType(const std::string& name) { return ValueOrZero(kStages, name); }
int FindSectionType(const std::string& name) { return ValueOrZero(kSections, name); }

void OV_StageBase::UpdateJsonValue(bool writeAll) {
    OV_ParameterFieldBase::UpdateJsonValue(writeAll);
    // A type without a name in the table is written as "".
    UpdateJsonValueInner(kStageKey, FindNameOfValue(kStages, mStageType));
}

void OV_StageBase::BindSetter() {
    OV_ParameterFieldBase::BindSetter();
    // Bound so that ReadJson doesn't report the key as unknown; there is nothing left to read.
    UpdateFunctionMap(kStageKey, [](const Json::Value&) { return EC_OK; });  // it has chosen this stage
}

OVRef<OV_StageBase> OV_StageFactory::CreateStage(int stageType) {
    switch (stageType) {
        case OV_ScaleImageStage::kStageType:
            return MakeOVRefOfObject<OV_ScaleImageStage>();
        case OV_ConvertToGrayscaleStage::kStageType:
            return MakeOVRefOfObject<OV_ConvertToGrayscaleStage>();
        case OV_TransformGrayscaleStage::kStageType:
            return MakeOVRefOfObject<OV_TransformGrayscaleStage>();
        case OV_EnhanceGrayscaleStage::kStageType:
            return MakeOVRefOfObject<OV_EnhanceGrayscaleStage>();
        case OV_BinarizeImageStage::kStageType:
            return MakeOVRefOfObject<OV_BinarizeImageStage>();
        case OV_PredetectRegionsStage::kStageType:
            return MakeOVRefOfObject<OV_PredetectRegionsStage>();
        case OV_DetectShortLinesStage::kStageType:
            return MakeOVRefOfObject<OV_DetectShortLinesStage>();
        case OV_AssembleLinesStage::kStageType:
            return MakeOVRefOfObject<OV_AssembleLinesStage>();
        case OV_StageBase::kBareStageType:
            return MakeOVRefOfObject<OV_StageBase>(stageType);
        default:
            // An empty reference tells ReadStages that this type can't be created here, even if
            // its name is in the table.
            return {};
    }
}

// The list keeps ownership: the pointer lasts only as long as the stage is held there, and a later
// ReplaceStage may end that. Null means that no stage has this type.
OV_StageBase* FindStage(const std::vector<OVRef<OV_StageBase>>& stages, int stageType) {
    const auto found = std::find_if(stages.begin(), stages.end(), [stageType](const OVRef<OV_StageBase>& stage) {
        return stage->GetStageType() == stageType;
    });
    return found == stages.end() ? nullptr : found->get();
}

void ReplaceStage(std::vector<OVRef<OV_StageBase>>& stages, const OVRef<OV_StageBase>& stage) {
    // An empty reference changes nothing, so callers needn't check for one.
    if (!stage) return;
    for (OVRef<OV_StageBase>& known : stages) {
        if (known->GetStageType() != stage->GetStageType()) continue;
        // The newcomer takes over the index and the place of the stage it replaces. A type that is
        // new to the list goes to its end: with three stages there, it gets index 3.
        stage->SetIndex(known->GetIndex());
        known = stage;
        return;
    }
    stage->SetIndex(static_cast<int>(stages.size()));
    stages.push_back(stage);
}

int ReadStages(OV_ParameterFieldBase& owner, const Json::Value& object, OV_LMRParameter* parameter,
               std::vector<OVRef<OV_StageBase>>& stages) {
    const std::string& key = OV_SectionBase::StageArrayKey;
    const Json::Value& list = object[key];
    if (list.isNull()) return EC_OK;
    if (!list.isArray()) return owner.HandleError(key, EC_JSON_KIND_INVALID, "A list of objects is expected.");
    for (Json::ArrayIndex i = 0; i < list.size(); ++i) {
        const std::string place = key + "[" + std::to_string(i) + "]";
        // Asks for a member only if the element is an object, since JsonCpp refuses a lookup by
        // name on other kinds. Whatever has no usable name ends up as type 0.
        const Json::Value name = list[i].isObject() ? list[i][kStageKey] : Json::Value();
        const int type = name.isString() ? FindStageType(name.asString()) : 0;
        // A stage that is already there reads on in place, so members the text leaves out keep
        // their values. If the text names a stage twice, the second element adds to the first.
        OV_StageBase* stage = FindStage(stages, type);
        if (!stage) {
            const OVRef<OV_StageBase> created = OV_StageFactory(parameter).CreateStage(type);
            if (!created) return owner.HandleError(place, EC_VALUE_INVALID, "The stage is unknown here.");
            // The list must hold the stage before the local reference ends, otherwise the pointer
            // taken below would dangle.
            ReplaceStage(stages, created);
            stage = created.get();
        }
        const int code = stage->ReadJson(list[i]);
        // Merged on success too, so that warnings about misspelt members reach the owner.
        owner.MergeError(place, *stage, false);
        // Elements before the failing one have already taken effect; the list isn't rolled back.
        if (IsSettingFailure(code)) return code;
    }
    return EC_OK;
}

void OV_SectionBase::UpdateJsonValue(bool writeAll) {
    OV_ParameterFieldBase::UpdateJsonValue(writeAll);
    UpdateJsonValueInner(kSectionKey, FindNameOfValue(kSections, mSectionType));
    UpdateJsonValueInner(ImageParameterNameKey, mImageParameterName);
    // Made an array from the start, so that a section without stages writes [] rather than null.
    Json::Value list(Json::arrayValue);
    for (const OVRef<OV_StageBase>& stage : mStages) {
        // Leaves out stages without a name in the table, because ReadStages would find no type for
        // them when the text is read again.
        if (*FindNameOfValue(kStages, stage->GetStageType())) list.append(stage->GetJsonValue(writeAll));
    }
    UpdateJsonValueInner(StageArrayKey, list);
}

void OV_SectionBase::BindSetter() {
    OV_ParameterFieldBase::BindSetter();
    // Keeps ReadJson from taking the key for an unknown member.
    UpdateFunctionMap(kSectionKey, [](const Json::Value&) { return EC_OK; });  // it has chosen this section
    BindStringSetter(
        {{ImageParameterNameKey, [this](const std::string& name) { return SetImageParameterName(name); }}});
    UpdateFunctionMap(StageArrayKey,
                      [this](const Json::Value& object) { return ReadStages(*this, object, mParameter, mStages); });
}

int OV_SectionBase::SetImageParameterName(const std::string& name) {
    mImageParameterName = name;
    return EC_OK;
}

void OV_SectionBase::UpdateStage(const OVRef<OV_StageBase>& stage) { ReplaceStage(mStages, stage); }

// A section's own stage hides the shared one as a whole; members of the two aren't mixed. Without
// a parameter, or if it knows no image parameter of that name, only the section's own stages count
// and the result may be null.
OV_StageBase* OV_SectionBase::GetStage(int stageType) const {
    if (OV_StageBase* own = FindStage(mStages, stageType)) return own;
    OV_ImageParameter* shared = mParameter ? mParameter->GetImageParameter(mImageParameterName) : nullptr;
    return shared ? shared->GetStage(stageType) : nullptr;
}

OV_RegionPredetectionSection::OV_RegionPredetectionSection(OV_LMRParameter* parameter) : OV_SectionBase(parameter) {
    SetSection(1);
    // Having this stage from the start means that a text adjusts it in place and that a shared
    // stage of the same type is never used instead.
    UpdateStage(MakeOVRefOfObject<OV_PredetectRegionsStage>());
}

}  // namespace orvane
