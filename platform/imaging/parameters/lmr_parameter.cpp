/*
 * Turns a JSON text into named setting objects and answers which templates, target definitions and
 * tasks belong together. InitParameterFromString keeps the parsed text in mText, builds the
 * objects in mObjects, one list for each options key, fills in defaults, and then notes settings
 * that have no effect. Tasks and format specifications are only looked at as JSON there; the
 * AddParameter overload with a factory builds one element with all that it takes from its bases.
 * Lookups by name go through GetParameter and need the objects to have been added before.
 */
#include "platform/imaging/parameters/lmr_parameter.h"

#include <json/json.h>

#include <algorithm>
#include <climits>
#include <memory>
#include <sstream>

#include "platform/base/errorcodes.h"
#include "platform/imaging/parameters/image_stages.h"
#include "platform/imaging/parameters/mode_list.h"
#include "platform/imaging/parameters/named_value.h"

namespace orvane {
namespace {

const std::string kTimeoutKey = "Timeout", kTargetDefsKey = "TargetROIDefs", kRegionKey = "Region",
                  kFilterKey = "BarcodeFilteringCondition", kEveryName = "*";
const std::string kDefaultTarget = "DefaultTarget", kDefaultTask = "lvx_task_default";

// The parser writes "* Line 1, Column 22\n  What is wrong\n" for each error; the later ones follow from the first.
std::string GetFirstError(const std::string& parserMessage) {
    std::istringstream lines(parserMessage);
    std::string place, error;
    std::getline(lines >> std::ws, place);
    std::getline(lines >> std::ws, error);
    if (place.rfind("* ", 0) == 0) place.erase(0, 2);
    return place + ": " + error;
}

bool ParseObject(const std::string& text, Json::Value& object, std::string& message) {
    Json::CharReaderBuilder builder;  // comments are allowed
    const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
    try {
        if (!reader->parse(text.data(), text.data() + text.size(), &object, &message)) {
            message = GetFirstError(message);
            return false;
        }
    } catch (const Json::Exception& error) {  // nested too deeply
        message = error.what();
        return false;
    }
    // Valid JSON such as [1] gets this far too, so the kind is checked last. The message is set
    // even when the result is true; callers may read it only after false.
    message = "The text is no JSON object.";
    return object.isObject();
}

// The cast is not checked, so the list must come from the options key whose objects are of this
// type. The result is a list of its own: adding to mObjects while walking it does no harm.
template <class Object>
std::vector<OVRef<Object>> CastAll(const std::vector<OVRef<OV_ParameterFieldBase>>& objects) {
    std::vector<OVRef<Object>> cast;
    for (const OVRef<OV_ParameterFieldBase>& object : objects) cast.emplace_back(static_cast<Object*>(object.get()));
    return cast;
}

// Keeps the order in which elements first came. The search is linear, which suits the short lists
// of names and definitions here.
template <class T>
void AppendNew(std::vector<T>& list, const T& element) {
    if (std::find(list.begin(), list.end(), element) == list.end()) list.push_back(element);
}

// The last element of that name; -1 when there is none.
int FindIndex(const Json::Value& options, const std::string& name) {
    if (!options.isArray()) return -1;
    // Walks from the back with a signed index, so that the loop can end below zero. For elements
    // named A, B, A the name A gives 2. Elements that are no objects are skipped first, because
    // JsonCpp throws when such a value is asked for a member.
    for (int i = static_cast<int>(options.size()) - 1; i >= 0; --i) {
        if (!options[i].isObject()) continue;
        const Json::Value& own = options[i][OV_ParameterFieldBase::NameKey];
        if (own.isString() && own.asString() == name) return i;
    }
    return -1;
}

// The pointer leads into `options` itself, not to a copy. It lives only as long as that value, and
// ReadImageParameters relies on it to recognise the element by its address.
const Json::Value* FindElement(const Json::Value& options, const std::string& name) {
    const int index = FindIndex(options, name);
    return index < 0 ? nullptr : &options[index];
}

// Calls visit(index, text) for the texts that the elements hold under a key: one each, or a list of them.
template <class Visitor>
void ForEachText(const Json::Value& elements, const std::string& key, const Visitor& visit) {
    if (!elements.isArray()) return;
    for (Json::ArrayIndex i = 0; i < elements.size(); ++i) {
        if (!elements[i].isObject()) continue;
        const Json::Value& member = elements[i][key];
        // The index handed on is that of the element, not the position within its list of texts,
        // so all texts of one element share it. Members of other kinds are passed over silently.
        if (member.isString()) visit(static_cast<int>(i), member.asString());
        if (!member.isArray()) continue;
        for (const Json::Value& text : member) {
            if (text.isString()) visit(static_cast<int>(i), text.asString());
        }
    }
}

std::string PlaceOf(const std::string& optionsKey, int index) { return optionsKey + "[" + std::to_string(index) + "]"; }

}  // namespace

void OV_LumoraSetting::UpdateJsonValue(bool writeAll) {
    OV_ParameterFieldBase::UpdateJsonValue(writeAll);
    UpdateJsonValueWithStringList(this, kTargetDefsKey, mTargetDefNames);
    UpdateJsonValueInner(kTimeoutKey, mTimeoutMs);
}

void OV_LumoraSetting::BindSetter() {
    OV_ParameterFieldBase::BindSetter();
    // The names are stored unchecked, since the definitions may not have been read yet.
    // CompleteTemplates looks them up later and replaces an empty list with the default target.
    BindStringArraySetter({{kTargetDefsKey, [this](const std::vector<std::string>& names) -> int {
                                mTargetDefNames = names;
                                return EC_OK;
                            }}});
    BindIntSetter({{kTimeoutKey, [this](int value) {
                        return CommonIntSetter(mTimeoutMs, value, {0, INT_MAX}, kTimeoutKey);
                    }}});
}

void OV_TargetROIDef::Region::UpdateJsonValue(bool) {
    UpdateJsonValueInner("Left", left);
    UpdateJsonValueInner("Top", top);
    UpdateJsonValueInner("Right", right);
    UpdateJsonValueInner("Bottom", bottom);
    UpdateJsonValueInner("MeasuredByPercentage", measuredByPercentage);
}

void OV_TargetROIDef::Region::BindSetter() {
    // A setter sees one value only, so it can refuse no more than negative numbers. How the sides
    // relate to each other is left to CheckMembers.
    constexpr std::pair<int, int> kAnyCoordinate{0, INT_MAX};
    BindIntMember(*this, "Left", left, kAnyCoordinate);
    BindIntMember(*this, "Top", top, kAnyCoordinate);
    BindIntMember(*this, "Right", right, kAnyCoordinate);
    BindIntMember(*this, "Bottom", bottom, kAnyCoordinate);
    BindIntMember(*this, "MeasuredByPercentage", measuredByPercentage, {0, 1});
}

// Left and top need no upper limit of their own, as they must be smaller than right and bottom. In
// percent, 0 to 100 passes, 50 to 50 is empty and 0 to 101 is too large. A region in pixels is not
// compared with the page, whose size is known only in CalcTargetQuad.
int OV_TargetROIDef::Region::CheckMembers() {
    const bool isTooLarge = measuredByPercentage && (right > 100 || bottom > 100);
    if (left < right && top < bottom && !isTooLarge) return EC_OK;
    return HandleError("", EC_VALUE_INVALID, "The region is empty or larger than the page.");
}

OV_TargetROIDef::OV_TargetROIDef() = default;

void OV_TargetROIDef::UpdateJsonValue(bool writeAll) {
    OV_ParameterFieldBase::UpdateJsonValue(writeAll);
    UpdateJsonValueWithStringList(this, TasksKey, mTaskNames);
    UpdateJsonValueInner(kRegionKey, mRegion.GetJsonValue(writeAll));
    if (mFilter) UpdateJsonValueInner(kFilterKey, mFilter->GetBarcodeFilteringCondition()->GetJsonValue(writeAll));
}

void OV_TargetROIDef::BindSetter() {
    OV_ParameterFieldBase::BindSetter();
    BindStringArraySetter({{TasksKey, [this](const std::vector<std::string>& names) -> int {
                                mTaskNames = names;
                                return EC_OK;
                            }}});
    UpdateFunctionMap(kRegionKey, [this](const Json::Value& object) {
        mRegion.ReadJson(object[kRegionKey]);
        return MergeError(kRegionKey, mRegion, false);
    });
    UpdateFunctionMap(kFilterKey, [this](const Json::Value& object) -> int {
        // Null leaves mFilter as it is. Anything else is read into a new condition with a new
        // filter, so no part of an earlier condition carries over.
        if (object[kFilterKey].isNull()) return EC_OK;
        auto condition = MakeOVRefOfObject<OV_BarcodeFilteringConditionSetting>();
        condition->ReadJson(object[kFilterKey]);
        mFilter = MakeOVRefOfObject<OV_ReferenceObjectFilter>(condition);
        return MergeError(kFilterKey, *condition, false);
    });
}

// CompleteTemplates uses this for templates that name no definition. The task name is set in code
// and not in the text, so NoteNamesWithoutOptions does not see it.
void OV_TargetROIDef::MakeDefault() {
    SetName(kDefaultTarget);
    mTaskNames = {kDefaultTask};
    mIsDefault = true;
}

OV_Quad OV_TargetROIDef::CalcTargetQuad(int width, int height) const {
    const auto toPixel = [this](int value, int size) {
        // The product is formed in 64 bits, because a large pixel value times a percentage could
        // overflow an int. The result is cut to the page size.
        const int64_t pixel = mRegion.measuredByPercentage ? int64_t(value) * size / 100 : value;
        return static_cast<int>(std::min<int64_t>(pixel, size));
    };
    const int left = toPixel(mRegion.left, width), top = toPixel(mRegion.top, height);
    // Right and bottom are exclusive in the region but inclusive in the quad, hence the minus one.
    // With 10 to 50 percent of a width of 1000 the quad runs from pixel 100 to pixel 499. The
    // corners go from the top left to the top right, bottom right and bottom left.
    const int right = toPixel(mRegion.right, width) - 1, bottom = toPixel(mRegion.bottom, height) - 1;
    return {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
}

OV_LMRParameter::OV_LMRParameter() : mGlobalParameter(MakeOVRefOfObject<OV_GlobalParameter>()) {}
OV_LMRParameter::~OV_LMRParameter() = default;

template <class Object>
int OV_LMRParameter::ReadOptions(const std::string& optionsKey) {
    const Json::Value& options = GetJsonValue(optionsKey);
    // A missing key is fine and leaves the list of objects as it was; any other kind than a list
    // is an error. The loop below stops at the first element that fails, and those before it stay
    // added. The empty last argument of AddParameter means that these settings have no bases.
    if (options.isNull()) return EC_OK;
    if (!options.isArray()) return HandleError(optionsKey, EC_JSON_KIND_INVALID, "A list of objects is expected.");
    const ParameterFactory<Object> factory;
    for (Json::ArrayIndex i = 0; i < options.size(); ++i) {
        const int code = AddParameter(&factory, options, static_cast<int>(i), optionsKey, "");
        if (IsSettingFailure(code)) return code;
    }
    return EC_OK;
}

// The default image parameter is there already; an element of its name changes it stage by stage.
int OV_LMRParameter::ReadImageParameters() {
    const Json::Value& options = GetJsonValue(ImageParameterOptionsKey);
    // The default must exist before the text is read, so that an element of its name changes the
    // stages already there instead of starting from nothing.
    CreateDefaultImageParameter(1);
    OV_ImageParameter* standard = GetImageParameter(GetDefaultImageParameterName(1));
    const Json::Value* own = FindElement(options, standard->GetName());
    if (own) {
        const int code = standard->ReadJson(*own);
        MergeError(ImageParameterOptionsKey, *standard, false);
        if (IsSettingFailure(code)) return code;
    }
    // Without a list nothing was found above, and ReadOptions tells a missing key from a wrong
    // kind.
    if (!options.isArray()) return ReadOptions<OV_ImageParameter>(ImageParameterOptionsKey);

    const ParameterFactory<OV_ImageParameter> factory;
    for (Json::ArrayIndex i = 0; i < options.size(); ++i) {
        // The element is skipped by its address, not by its name. An earlier element of the same
        // name therefore still goes through AddParameter, where the name is already taken.
        if (&options[i] == own) continue;
        const int code = AddParameter(&factory, options, static_cast<int>(i), ImageParameterOptionsKey, "");
        if (IsSettingFailure(code)) return code;
    }
    return EC_OK;
}

// Every template has definitions, every text a template.
int OV_LMRParameter::CompleteTemplates() {
    // The access by key also creates the entry when there is none. CollectUsedTasks reads it with
    // at(), so this method has to run before it.
    if (mObjects[LumoraTemplatesKey].empty()) {
        auto standard = MakeOVRefOfObject<OV_LumoraSetting>();
        standard->SetName("Default");
        AddParameter(standard, LumoraTemplatesKey);
    }
    for (const OVRef<OV_LumoraSetting>& setting : CastAll<OV_LumoraSetting>(mObjects[LumoraTemplatesKey])) {
        if (setting->GetTargetROIDefNames().empty()) {
            // The text may define a target of this name itself, and then that one is used.
            // Otherwise the first template in need creates it and later ones share it.
            if (!GetParameter(TargetROIDefOptionsKey, kDefaultTarget)) {
                auto standard = MakeOVRefOfObject<OV_TargetROIDef>();
                standard->MakeDefault();
                AddParameter(standard, TargetROIDefOptionsKey);
            }
            setting->SetTargetROIDefNames({kDefaultTarget});
        }
        // Runs after the default has been filled in, so each template is checked with its final
        // names. The first unknown name ends the check.
        for (const std::string& name : setting->GetTargetROIDefNames()) {
            if (GetParameter(TargetROIDefOptionsKey, name)) continue;
            return HandleError(LumoraTemplatesKey, EC_NAME_IN_ARRAY_INVALID, name + " is an invalid name.");
        }
    }
    return EC_OK;
}

// Those of every template, and those that they build on.
std::vector<std::string> OV_LMRParameter::CollectUsedTasks() const {
    std::vector<std::string> used;
    for (const OVRef<OV_ParameterFieldBase>& setting : mObjects.at(LumoraTemplatesKey)) {
        for (const std::string& task : GetTaskNames(0, setting->GetName())) AppendNew(used, task);
    }
    const Json::Value& tasks = GetJsonValue(BarcodeReaderTaskSettingOptionsKey);
    // The list grows while it is walked, so the loop goes by index and asks for the size each
    // time. If only T1 is used and builds on T0, the first step appends T0 and the second looks
    // for the base of T0. AppendNew takes no name twice, which also ends a circle of bases.
    for (size_t i = 0; i < used.size(); ++i) {
        const Json::Value* task = FindElement(tasks, used[i]);
        const Json::Value base = task ? (*task)[BaseTaskSettingNameKey] : Json::Value();
        if (base.isString()) AppendNew(used, base.asString());
    }
    return used;
}

std::vector<std::string> OV_LMRParameter::CollectNamedSpecifications() const {
    std::vector<std::string> names;
    // Names may repeat, because NoteUnusedElements only sets a mark for each. A specification
    // counts as named even when the task or specification that names it is itself unused.
    const auto add = [&names](int, const std::string& name) { names.push_back(name); };
    ForEachText(GetJsonValue(BarcodeReaderTaskSettingOptionsKey), FormatSpecificationNamesKey, add);
    ForEachText(GetJsonValue(BarcodeFormatSpecificationOptionsKey), BaseFormatSpecificationKey, add);
    return names;
}

std::vector<std::string> OV_LMRParameter::CollectNamedImageParameters() const {
    // The default image parameter counts as used even if no section names it, so changing it in
    // the text brings no note.
    std::vector<std::string> names{GetDefaultImageParameterName(1)};
    for (const Json::Value& task : GetJsonValue(BarcodeReaderTaskSettingOptionsKey)) {
        if (!task.isObject()) continue;
        ForEachText(task[OV_TaskSettingBase::SectionArrayKey], OV_SectionBase::ImageParameterNameKey,
                    [&names](int, const std::string& name) { names.push_back(name); });
    }
    return names;
}

void OV_LMRParameter::NoteUnusedElements(const std::string& optionsKey, const std::vector<std::string>& usedNames,
                                         const std::string& message) {
    const Json::Value& options = GetJsonValue(optionsKey);
    if (!options.isArray()) return;
    std::vector<bool> isUsed(options.size());
    for (const std::string& name : usedNames) {
        // FindIndex takes the last element of a name. With A, B, A and only A in use, the elements
        // 0 and 1 are noted.
        const int index = FindIndex(options, name);
        if (index >= 0) isUsed[index] = true;
    }
    for (size_t i = 0; i < isUsed.size(); ++i) {
        // The code EC_OK marks an entry as a mere note: GetErrorString then prints its place and
        // message without an error text.
        if (!isUsed[i]) HandleError(PlaceOf(optionsKey, static_cast<int>(i)), EC_OK, message);
    }
}

// These are no faults, but nobody writes them on purpose.
void OV_LMRParameter::NoteUnusedSettings() {
    for (const OVRef<OV_TargetROIDef>& definition : GetTargetROIDefArray()) {
        if (!definition->GetTaskNames().empty()) continue;
        // The index was set when the definition was read from the text. The default definition,
        // made in code without one, has a task and never gets here.
        HandleError(PlaceOf(TargetROIDefOptionsKey, definition->GetIndex()), EC_OK,
                    "It has no \"" + OV_TargetROIDef::TasksKey + "\": nothing is read there.");
    }
    NoteUnusedElements(BarcodeReaderTaskSettingOptionsKey, CollectUsedTasks(), "No template uses this task.");
    NoteUnusedElements(BarcodeFormatSpecificationOptionsKey, CollectNamedSpecifications(),
                       "No task names it in its \"" + FormatSpecificationNamesKey + "\": it has no effect.");
    NoteUnusedElements(
        ImageParameterOptionsKey, CollectNamedImageParameters(),
        "No section names it as its \"" + OV_SectionBase::ImageParameterNameKey + "\": it has no effect.");
}

// Where there are options, the names are checked when their module reads them.
void OV_LMRParameter::NoteNamesWithoutOptions(const std::string& namingOptionsKey, const std::string& namesKey,
                                              const std::string& optionsKey) {
    // Only a missing or null member counts; an empty list is taken as options that are there. The
    // names come from the text, so those filled in as defaults are not reported.
    if (!GetJsonValue(optionsKey).isNull()) return;
    ForEachText(GetJsonValue(namingOptionsKey), namesKey, [&](int index, const std::string& name) {
        HandleError(PlaceOf(namingOptionsKey, index) + "." + namesKey, EC_OK,
                    name + " is an invalid name: there are no \"" + optionsKey + "\".");
    });
}

int OV_LMRParameter::InitParameterFromString(const std::string& text) {
    std::string message;
    Json::Value object;
    if (!ParseObject(text, object, message)) return HandleError("", EC_JSON_KIND_INVALID, message);
    // Has to come before the reading below, as GetJsonValue answers null for all keys until mText
    // is set.
    mText = std::make_unique<Json::Value>(object);
    for (const std::string& key : object.getMemberNames()) {
        const std::string* known[] = {&LumoraTemplatesKey,
                                      &TargetROIDefOptionsKey,
                                      &BarcodeReaderTaskSettingOptionsKey,
                                      &BarcodeFormatSpecificationOptionsKey,
                                      &ImageParameterOptionsKey,
                                      &GlobalParameterKey};
        if (std::none_of(std::begin(known), std::end(known),
                         [&key](const std::string* name) { return *name == key; })) {
            // An unknown member brings a warning and reading goes on, so a misspelt key shows up
            // in the error string.
            HandleError(key, EC_WARNING, "This member is unknown.");
        }
    }
    mGlobalParameter->ReadJson(GetJsonValue(GlobalParameterKey));
    // The steps run in this order and the first failure skips the rest, along with the defaults
    // and notes below, which need complete lists.
    if (IsSettingFailure(MergeError(GlobalParameterKey, *mGlobalParameter, false)) ||
        IsSettingFailure(ReadImageParameters()) ||
        IsSettingFailure(ReadOptions<OV_TargetROIDef>(TargetROIDefOptionsKey)) ||
        IsSettingFailure(ReadOptions<OV_LumoraSetting>(LumoraTemplatesKey))) {
        return GetErrorCode();
    }
    // The result is not looked at here, and the notes follow even when a name was invalid. The
    // outcome is taken from GetErrorCode at the end.
    CompleteTemplates();
    NoteUnusedSettings();
    NoteNamesWithoutOptions(TargetROIDefOptionsKey, OV_TargetROIDef::TasksKey, BarcodeReaderTaskSettingOptionsKey);
    NoteNamesWithoutOptions(BarcodeReaderTaskSettingOptionsKey, FormatSpecificationNamesKey,
                            BarcodeFormatSpecificationOptionsKey);
    return GetErrorCode();
}

std::string OV_LMRParameter::GetErrorString() const {
    std::string text;
    for (const Error& error : GetErrors()) {
        if (!text.empty()) text += '\n';
        if (!error.key.empty()) text += error.key + ": ";
        // The blank is added only when a message follows. An error reads "key: error text
        // message", a note "key: message"; line breaks stand between entries, with none at the
        // end.
        if (error.code != EC_OK) text += OB_GetErrorString(error.code) + std::string(error.message.empty() ? "" : " ");
        text += error.message;
    }
    return text;
}

const std::string& OV_LMRParameter::GetFirstLMRName() const {
    // The function returns a reference, so the answer for "no template" has to outlive the call.
    static const std::string none;
    const auto templates = mObjects.find(LumoraTemplatesKey);
    return templates == mObjects.end() || templates->second.empty() ? none : templates->second.front()->GetName();
}

std::vector<std::string> OV_LMRParameter::GetLMRNames() const {
    std::vector<std::string> names;
    const auto templates = mObjects.find(LumoraTemplatesKey);
    if (templates == mObjects.end()) return names;
    for (const OVRef<OV_ParameterFieldBase>& setting : templates->second) names.push_back(setting->GetName());
    return names;
}

// Gives an empty reference when the key or the name is absent. AddParameter keeps names unique
// within one key, so the first match is the only one.
OVRef<OV_ParameterFieldBase> OV_LMRParameter::GetParameter(const std::string& optionsKey,
                                                           const std::string& name) const {
    const auto objects = mObjects.find(optionsKey);
    if (objects == mObjects.end()) return {};
    for (const OVRef<OV_ParameterFieldBase>& object : objects->second) {
        if (object->GetName() == name) return object;
    }
    return {};
}

int OV_LMRParameter::AddParameter(const OVRef<OV_ParameterFieldBase>& object, const std::string& optionsKey) {
    if (!object) return EC_NULL_ARGUMENT;
    // The same name may stand under different keys, since each key has its own list. On a
    // duplicate the object that came first stays.
    if (GetParameter(optionsKey, object->GetName())) {
        return HandleError(optionsKey, EC_VALUE_INVALID, "The name " + object->GetName() + " stands there twice.");
    }
    mObjects[optionsKey].push_back(object);
    return EC_OK;
}

// Settings that build on each other: each of them copies all that it builds on.
constexpr size_t kMostBases = 32;

// Adds to the element what it leaves to its base, and so on. `names` are those on the way, to see a circle.
int OV_LMRParameter::MergeWithBase(const Json::Value& options, const std::string& baseNameKey,
                                   std::vector<std::string>& names, Json::Value& element) {
    // An empty baseNameKey stands for settings that know no base; the merge then ends here with
    // the element unchanged.
    const Json::Value baseName = baseNameKey.empty() ? Json::Value() : element[baseNameKey];
    if (!baseName.isString() || baseName.asString().empty()) return EC_OK;
    const std::string name = baseName.asString();
    if (std::find(names.begin(), names.end(), name) != names.end()) return EC_VALUE_INVALID;
    // The names include the element's own, so 33 of them mean 32 bases, which is still allowed.
    // The next base is refused, and this also bounds the depth of the recursion.
    if (names.size() > kMostBases) return EC_VALUE_INVALID;
    // Added before the lookup, so that the caller finds a missing base as the last name and can
    // put it into the message.
    names.push_back(name);
    const Json::Value* found = FindElement(options, name);
    if (!found) return EC_NAME_IN_ARRAY_INVALID;

    Json::Value base = *found;
    // The base is completed first, on a copy that leaves the text untouched. What is nearer to the
    // element wins: if A holds x=1, its base B y=2 and B's base C y=3 and z=4, then B becomes y=2,
    // z=4 and A gets x=1, y=2, z=4. The name and the base name are not passed on.
    if (const int code = MergeWithBase(options, baseNameKey, names, base)) return code;
    for (const std::string& key : base.getMemberNames()) {
        if (key != NameKey && key != baseNameKey && !element.isMember(key)) element[key] = base[key];
    }
    return EC_OK;
}

int OV_LMRParameter::AddParameter(const ParameterFactoryBase* factory, const Json::Value& options, int index,
                                  const std::string& optionsKey, const std::string& baseNameKey) {
    const std::string place = PlaceOf(optionsKey, index);
    // A copy, because the merge adds members to it while `options` stays as written.
    Json::Value element = options[index];
    if (!element.isObject()) return HandleError(place, EC_JSON_KIND_INVALID, "An object is expected.");

    // The first name is the element's own, or empty if it has none. After the merge the second is
    // its direct base, and the size tells whether there is one.
    std::vector<std::string> names{element[NameKey].isString() ? element[NameKey].asString() : ""};
    if (const int code = MergeWithBase(options, baseNameKey, names, element)) {
        const bool isTooLong = names.size() > kMostBases;
        return HandleError(place + "." + baseNameKey, code,
                           isTooLong ? "More than " + std::to_string(kMostBases) + " settings build on each other."
                                     : names.back() + " is an invalid name.");
    }
    OVRef<OV_ParameterFieldBase> base;
    if (names.size() > 1) {
        base = GetParameter(optionsKey, names[1]);
        if (!base) {
            // The base may stand later in the text, so it is built on demand and stored under the
            // same key. Its index is valid because the merge has found the name, and the recursion
            // ends because the merge refuses circles.
            const int code = AddParameter(factory, options, FindIndex(options, names[1]), optionsKey, baseNameKey);
            if (IsSettingFailure(code)) return code;
            base = GetParameter(optionsKey, names[1]);
        }
    }

    OVRef<OV_ParameterFieldBase> object;
    factory->Create(object);
    object->SetIndex(index);
    // Types without a base are left alone by the cast. For the others the base is set before
    // ReadJson, and it is an empty reference if none is named.
    if (auto* withBase = dynamic_cast<OV_ParaWithBaseName*>(object.get())) withBase->SetBaseObject(base);
    const int code = object->ReadJson(element);
    // Errors are merged before the result is judged, so they are kept under the element's place
    // even when the object itself is dropped.
    MergeError(place, *object, false);
    return IsSettingFailure(code) ? code : AddParameter(object, optionsKey);
}

std::string OV_LMRParameter::FindPlaceOfName(const std::string& optionsKey, const std::string& namesKey,
                                             const std::string& name) const {
    std::string place;
    ForEachText(GetJsonValue(optionsKey), namesKey, [&](int index, const std::string& text) {
        // ForEachText cannot be stopped early, so the check for an empty place keeps the first
        // match. The result has the form "options[1].names" and is empty if the name is nowhere.
        if (place.empty() && text == name) place = PlaceOf(optionsKey, index) + "." + namesKey;
    });
    return place;
}

const Json::Value& OV_LMRParameter::GetJsonValue(const std::string& optionsKey) const {
    // The const access matters: on a Json::Value that may change, asking for a missing key would
    // insert it. The reference leads into mText and ends when a new text replaces it.
    return mText ? std::as_const(*mText)[optionsKey] : Json::Value::nullSingleton();
}

std::vector<OVRef<OV_TargetROIDef>> OV_LMRParameter::GetTargetROIDefArray() const {
    const auto definitions = mObjects.find(TargetROIDefOptionsKey);
    return definitions == mObjects.end() ? std::vector<OVRef<OV_TargetROIDef>>()
                                         : CastAll<OV_TargetROIDef>(definitions->second);
}

std::vector<OVRef<OV_TargetROIDef>> OV_LMRParameter::GetRelatedTargetROIDefs(const std::string& name) const {
    if (name == kEveryName) return GetTargetROIDefArray();
    std::vector<OVRef<OV_TargetROIDef>> related;
    // Names without a definition are dropped, and a definition that is named twice is taken once,
    // at its first place.
    const auto append = [this, &related](const std::string& definitionName) {
        if (const auto definition = GetParameter(TargetROIDefOptionsKey, definitionName)) {
            AppendNew(related, OVRef<OV_TargetROIDef>(static_cast<OV_TargetROIDef*>(definition.get())));
        }
    };
    // A template goes before a definition of the same name. A name that is neither gives an empty
    // list.
    if (const auto setting = GetParameter(LumoraTemplatesKey, name)) {
        for (const std::string& definition :
             static_cast<const OV_LumoraSetting*>(setting.get())->GetTargetROIDefNames()) {
            append(definition);
        }
    } else {
        append(name);
    }
    return related;
}

// The task type is ignored. Definitions with the tasks A, B and B, C give A, B, C, in the order of
// the definitions.
std::vector<std::string> OV_LMRParameter::GetTaskNames(int, const std::string& name) const {
    std::vector<std::string> names;
    for (const OVRef<OV_TargetROIDef>& definition : GetRelatedTargetROIDefs(name)) {
        for (const std::string& task : definition->GetTaskNames()) AppendNew(names, task);
    }
    return names;
}

OVRef<OVVector<OVRef<OV_TaskSettingBase>>> OV_LMRParameter::GetTaskSettings(const std::string& name,
                                                                            int taskType) const {
    auto settings = MakeOVRefOfObject<OVVector<OVRef<OV_TaskSettingBase>>>();
    for (const std::string& task : GetTaskNames(taskType, name)) {
        const auto setting = OVRefCast<OV_TaskSettingBase>(GetParameter(BarcodeReaderTaskSettingOptionsKey, task));
        if (setting) settings->push_back(setting);
    }
    // Tasks without a setting object are left out. If none remains, the caller gets an empty
    // reference instead of an empty list and must test for it.
    return settings->empty() ? OVRef<OVVector<OVRef<OV_TaskSettingBase>>>() : settings;
}

int OV_LMRParameter::CreateDefaultImageParameter(int taskType) {
    // Below a scaling step's own default: an A4 page at 300 dpi stays whole, a large photo is searched at half size.
    constexpr int kDefaultEdgeLength = 2560;
    const std::string& name = GetDefaultImageParameterName(taskType);
    // Makes repeated calls harmless: a default that exists keeps its changes.
    if (GetImageParameter(name)) return EC_OK;
    auto parameter = MakeOVRefOfObject<OV_ImageParameter>();
    parameter->SetName(name);
    OV_StageFactory stages(this);
    for (int type : {OV_ScaleImageStage::kStageType, OV_ConvertToGrayscaleStage::kStageType,
                     OV_TransformGrayscaleStage::kStageType, OV_EnhanceGrayscaleStage::kStageType,
                     OV_BinarizeImageStage::kStageType}) {
        parameter->UpdateStage(stages.CreateStage(type));
    }
    // The scaling stage was added by the loop above, which has to run first, as the result of
    // GetStage is used without a test.
    static_cast<OV_ScaleImageStage*>(parameter->GetStage(OV_ScaleImageStage::kStageType))
        ->GetImageScaleSetting()
        ->SetSimplifiedSettingVal(kDefaultEdgeLength);
    return AddParameter(parameter, ImageParameterOptionsKey);
}

// One name serves all task types, so the argument has no influence.
const std::string& OV_LMRParameter::GetDefaultImageParameterName(int) {
    static const std::string name = "DefaultImageParameter";
    return name;
}

OV_ImageParameter* OV_LMRParameter::GetImageParameter(const std::string& name) const {
    // The result is null if the name is unknown. The pointer owns nothing; it is good as long as
    // the object stays in mObjects.
    return static_cast<OV_ImageParameter*>(GetParameter(ImageParameterOptionsKey, name).get());
}

}  // namespace orvane
