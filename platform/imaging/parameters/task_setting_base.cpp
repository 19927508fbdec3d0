/*
 * Keeps what tasks have in common: their sections in a set order, a limit of threads and names of
 * resources, along with the image and global parameters they look up. A task reads its sections
 * into a new list and adopts it only when all are sound. Each section names an image parameter,
 * which the OV_LMRParameter must know by the time the task is read. Without an OV_LMRParameter,
 * lookups yield null or, for the global parameter, a standard one.
 */
#include "platform/imaging/parameters/task_setting_base.h"

#include <json/json.h>

#include <algorithm>
#include <thread>

#include "platform/imaging/parameters/lmr_parameter.h"
#include "platform/imaging/parameters/mode_list.h"
#include "platform/imaging/parameters/named_value.h"

namespace orvane {
namespace {

const std::string kMaxThreadsKey = "MaxThreadsInOneTask", kImageDimensionKey = "ImageDimension";

}  // namespace

void OV_ImageParameter::UpdateJsonValue(bool writeAll) {
    OV_ParameterFieldBase::UpdateJsonValue(writeAll);
    // An array even when empty, so the key is written as [] and not as null.
    Json::Value list(Json::arrayValue);
    for (const OVRef<OV_StageBase>& stage : mStages) list.append(stage->GetJsonValue(writeAll));
    UpdateJsonValueInner(OV_SectionBase::StageArrayKey, list);
}

void OV_ImageParameter::BindSetter() {
    OV_ParameterFieldBase::BindSetter();
    // Reads into the stages already held, so those the text doesn't mention stay as they are. The
    // stages here are created without an OV_LMRParameter.
    UpdateFunctionMap(OV_SectionBase::StageArrayKey,
                      [this](const Json::Value& object) { return ReadStages(*this, object, nullptr, mStages); });
}

void OV_GlobalParameter::UpdateJsonValue(bool) { UpdateJsonValueInner(kImageDimensionKey, mImageDimension); }

// Doesn't bind "Name", so that key is reported as unknown here. The dimension may be 1 to 10000,
// and 0 is refused.
void OV_GlobalParameter::BindSetter() { BindIntMember(*this, kImageDimensionKey, mImageDimension, {1, 10000}); }

OV_TaskSettingBase::OV_TaskSettingBase() = default;
OV_TaskSettingBase::~OV_TaskSettingBase() = default;

void OV_TaskSettingBase::UpdateJsonValue(bool writeAll) {
    OV_ParameterFieldBase::UpdateJsonValue(writeAll);
    UpdateJsonValueInner(kMaxThreadsKey, mMaxThreads);
    Json::Value list(Json::arrayValue);
    for (const OVRef<OV_SectionBase>& section : mSections) list.append(section->GetJsonValue(writeAll));
    UpdateJsonValueInner(SectionArrayKey, list);
}

void OV_TaskSettingBase::BindSetter() {
    OV_ParameterFieldBase::BindSetter();
    BindIntSetter({{kMaxThreadsKey, [this](int threads) { return SetMaxThreadsInOneTask(threads); }}});
    // The list gets a reader of its own because its elements are objects that the bound setters
    // for plain values can't take.
    UpdateFunctionMap(SectionArrayKey, [this](const Json::Value& object) { return ReadSections(object); });
}

// The list names all sections in their order; each is read into a fresh one.
int OV_TaskSettingBase::ReadSections(const Json::Value& object) {
    constexpr int kSectionCount = 3;
    const Json::Value& list = object[SectionArrayKey];
    // Without the key the task keeps the sections it has.
    if (list.isNull()) return EC_OK;
    if (!list.isArray()) {
        return HandleError(SectionArrayKey, EC_JSON_KIND_INVALID, "A list of objects is expected.");
    }
    if (list.size() != kSectionCount) {
        return HandleError(SectionArrayKey, EC_VALUE_INVALID, "The three sections are expected.");
    }
    // Collected aside, so that a failure in the second or third section leaves the task with its
    // former ones.
    std::vector<OVRef<OV_SectionBase>> sections;
    for (int type = 1; type <= kSectionCount; ++type) {
        const Json::Value& element = list[type - 1];
        const std::string place = SectionArrayKey + "[" + std::to_string(type - 1) + "]";
        const Json::Value name = element.isObject() ? element["Section"] : Json::Value();
        // The place decides the type: the first element must be "RegionPredetection", which is 1,
        // and so on. Missing, unknown and swapped names all end here.
        if (!name.isString() || FindSectionType(name.asString()) != type) {
            return HandleError(place, EC_VALUE_INVALID, "The sections aren't in their order.");
        }
        const OVRef<OV_SectionBase> section = CreateSection(type, type - 1);
        if (!section) return HandleError(place, EC_VALUE_INVALID, "The section is unknown here.");
        section->SetIndex(type - 1);
        if (section->GetImageParameterName().empty()) {
            // Set before the reading, so that a name in the text overrides it and a section
            // without one still has images to work on.
            section->SetImageParameterName(OV_LMRParameter::GetDefaultImageParameterName(1));
        }
        const int code = section->ReadJson(element);
        // Merged before the code is looked at, so that warnings of a section that succeeds are
        // kept as well.
        MergeError(place, *section, false);
        if (IsSettingFailure(code)) return code;
        const std::string& images = section->GetImageParameterName();
        if (mParameter && !mParameter->GetImageParameter(images)) {  // nothing would ever be decoded
            return HandleError(place, EC_NAME_IN_ARRAY_INVALID, images + " is an invalid name.");
        }
        sections.push_back(section);
    }
    SetSections(sections);
    return EC_OK;
}

void OV_TaskSettingBase::SetSections(const std::vector<OVRef<OV_SectionBase>>& sections) {
    mSections = sections;
    // Numbers the sections by their place. They are shared with the caller's list, so the new
    // indexes show there too.
    for (size_t i = 0; i < mSections.size(); ++i) mSections[i]->SetIndex(static_cast<int>(i));
}

OV_SectionBase* OV_TaskSettingBase::GetSection(int sectionType) const {
    for (const OVRef<OV_SectionBase>& section : mSections) {
        if (section->GetSection() == sectionType) return section.get();
    }
    // Null means that the task has no such section. Otherwise the pointer is lent and lasts while
    // the task keeps the section.
    return nullptr;
}

int OV_TaskSettingBase::SetMaxThreadsInOneTask(int threads) {
    return CommonIntSetter(mMaxThreads, threads, {1, 256}, kMaxThreadsKey);
}

int OV_TaskSettingBase::GetMaxThreadsInOneTask() const {
    // The standard library may return 0 if it can't tell the number, hence at least 1.
    const int machine = std::max(1, static_cast<int>(std::thread::hardware_concurrency()));
    // Limits only the result: with 16 set on a machine of 8 threads this gives 8, while 16 is
    // still what gets written to JSON.
    return std::min(mMaxThreads, machine);
}

const OV_GlobalParameter* OV_TaskSettingBase::GetGlobalParameter() const {
    // Made once and shared by all tasks without a parameter, so the result isn't null as long as
    // mParameter supplies one in the other case.
    static const OVRef<OV_GlobalParameter> standard = MakeOVRefOfObject<OV_GlobalParameter>();
    return mParameter ? mParameter->GetGlobalParameter() : standard.get();
}

OV_ImageParameter* OV_TaskSettingBase::GetImageParaForSimplifiedSetting() const {
    if (!mParameter || mSections.empty()) return nullptr;
    // The first section stands for the whole task here; image parameters that later sections name
    // aren't considered.
    return mParameter->GetImageParameter(mSections.front()->GetImageParameterName());
}

const std::vector<const char*>& OV_TaskSettingBase::GetResourceNames() { return mResourceNames; }

void OV_TaskSettingBase::AddResourceName(const char* name) {
    // Null and names already known are ignored, so each name is listed once.
    if (!name || std::any_of(mResourceTexts.begin(), mResourceTexts.end(),
                             [name](const std::unique_ptr<std::string>& known) { return *known == name; })) {
        return;
    }
    // Each text gets its own allocation because the list of names points into it. Short strings
    // keep their characters inside the string object, so in a plain vector of strings the pointers
    // would dangle as soon as it grew.
    mResourceTexts.push_back(std::make_unique<std::string>(name));
    mResourceNames.push_back(mResourceTexts.back()->c_str());
}

}  // namespace orvane
