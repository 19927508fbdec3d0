/*
 * Reads a JSON object into the members of a field and writes them back. ReadJson lets BindSetter
 * register one reader per key, reports keys that have none, runs the readers in the order of
 * binding and then calls CheckMembers. Problems gather in a list from which GetErrorCode derives
 * the result, and MergeError carries them up to the enclosing field with their path. Writing works
 * through UpdateJsonValue, whose overrides add their members to the value that GetJsonValue has
 * started.
 */
#include "platform/imaging/parameters/parameter_field.h"

#include <json/json.h>

#include <algorithm>

#include "platform/base/errorcodes.h"

namespace orvane {
namespace {

bool IsFailure(int code) { return code != EC_OK && code != EC_WARNING; }

}  // namespace

OV_ParameterFieldBase::OV_ParameterFieldBase() = default;
OV_ParameterFieldBase::~OV_ParameterFieldBase() = default;

// Copies just the name and the index. The bound readers hold the "this" of their source, so a copy
// that took them over would write into the other object.
OV_ParameterFieldBase::OV_ParameterFieldBase(const OV_ParameterFieldBase& other)
    : OVObjectBase(other), mName(other.mName), mIndex(other.mIndex) {}

OV_ParameterFieldBase& OV_ParameterFieldBase::operator=(const OV_ParameterFieldBase& other) {
    mName = other.mName;
    mIndex = other.mIndex;
    return *this;
}

void OV_ParameterFieldBase::UpdateJsonValue(bool) {
    // An unnamed field writes no name at all rather than an empty one.
    if (!mName.empty()) UpdateJsonValueInner(NameKey, mName);
}

void OV_ParameterFieldBase::BindSetter() {
    // Overrides that want a "Name" call this first; the others do without one.
    BindStringSetter({{NameKey, [this](const std::string& name) { return SetName(name); }}});
}

// Hook for rules between several members, such as a minimum and a maximum. An override must record
// its finding with HandleError, because ReadJson ignores the value returned.
int OV_ParameterFieldBase::CheckMembers() { return EC_OK; }

int OV_ParameterFieldBase::ReadJson(const Json::Value& object) {
    // Errors belong to one reading, so a parent has to merge them before the same child reads
    // again.
    mErrors.clear();
    // Null counts as left out: the members keep their values.
    if (object.isNull()) return EC_OK;
    if (!object.isObject()) return HandleError("", EC_JSON_KIND_INVALID, "An object is expected.");
    mReaders.clear();
    BindSetter();
    // First of all: a misspelt member may be why another one is refused, and that ends the reading.
    for (const std::string& key : object.getMemberNames()) {
        if (!ReadFunc(key)) HandleError(key, EC_WARNING, "This member is unknown.");
    }
    // The check across members runs only when each one could be read; after a failure some of them
    // may still hold old values.
    if (!IsFailure(ReadAllMembers(object, {}, false))) CheckMembers();
    mReaders.clear();  // they hold on to this object
    return GetErrorCode();
}

int OV_ParameterFieldBase::ReadAllMembers(const Json::Value& object, const std::vector<std::string>& handledKeys,
                                          bool) {
    const auto isHandled = [&handledKeys](const std::string& key) {
        return std::find(handledKeys.begin(), handledKeys.end(), key) != handledKeys.end();
    };
    // The order is that of binding, not that of the text. The first failure ends the loop, and the
    // members read before it keep their new values.
    for (size_t i = 0; i < mReaders.size(); ++i) {
        const auto& [key, reader] = mReaders[i];
        if (!object.isMember(key) || isHandled(key)) continue;
        const size_t errorsBefore = mErrors.size();
        const int code = reader(object);
        if (!IsFailure(code)) continue;
        // A setter may return a bare code. It is then recorded here under its key, since a code
        // missing from the list would be lost to GetErrorCode. If the reader has recorded
        // something itself, nothing is added.
        return mErrors.size() == errorsBefore ? HandleError(key, code, "") : code;
    }
    return GetErrorCode();
}

void OV_ParameterFieldBase::UpdateFunctionMap(const std::string& key, Reader reader) {
    const auto bound =
        std::find_if(mReaders.begin(), mReaders.end(), [&key](const auto& entry) { return entry.first == key; });
    if (bound != mReaders.end()) {
        // Binding a key again replaces its reader but keeps its place, so a derived class can take
        // over a key without changing the order.
        bound->second = std::move(reader);
    } else {
        mReaders.emplace_back(key, std::move(reader));
    }
}

// The pointer leads into the list of readers and holds only until the next binding or clearing.
const OV_ParameterFieldBase::Reader* OV_ParameterFieldBase::ReadFunc(const std::string& key) const {
    const auto bound =
        std::find_if(mReaders.begin(), mReaders.end(), [&key](const auto& entry) { return entry.first == key; });
    return bound == mReaders.end() ? nullptr : &bound->second;
}

void OV_ParameterFieldBase::BindIntSetter(const SetterList<IntSetter>& setters) {
    for (const auto& [key, setter] : setters) {
        // Key and setter are copied into the reader, because the list passed in may be gone by the
        // time it runs.
        UpdateFunctionMap(key, [this, key = key, setter = setter](const Json::Value& object) -> int {
            const Json::Value& member = object[key];
            if (member.isNull()) return EC_OK;
            // Refuses 2.5 as well as 3000000000, which doesn't fit an int.
            if (!member.isInt()) return HandleError(key, EC_JSON_KIND_INVALID, "A whole number is expected.");
            return setter(member.asInt());
        });
    }
}

void OV_ParameterFieldBase::BindStringSetter(const SetterList<StringSetter>& setters) {
    for (const auto& [key, setter] : setters) {
        UpdateFunctionMap(key, [this, key = key, setter = setter](const Json::Value& object) -> int {
            const Json::Value& member = object[key];
            if (member.isNull()) return EC_OK;
            if (!member.isString()) return HandleError(key, EC_JSON_KIND_INVALID, "A text is expected.");
            return setter(member.asString());
        });
    }
}

void OV_ParameterFieldBase::BindStringArraySetter(const SetterList<StringArraySetter>& setters) {
    for (const auto& [key, setter] : setters) {
        UpdateFunctionMap(key, [this, key = key, setter = setter](const Json::Value& object) -> int {
            const Json::Value& member = object[key];
            if (member.isNull()) return EC_OK;
            std::vector<std::string> texts;
            bool isTextList = member.isArray();
            for (Json::ArrayIndex i = 0; isTextList && i < member.size(); ++i) {
                isTextList = member[i].isString();
                if (isTextList) texts.push_back(member[i].asString());
            }
            // The setter sees either the whole list or nothing: ["a", 5] is refused before "a" has
            // any effect. An empty list does reach the setter, which decides about it.
            if (!isTextList) return HandleError(key, EC_JSON_KIND_INVALID, "A list of texts is expected.");
            return setter(texts);
        });
    }
}

// Both ends of the range are allowed, and a refused value leaves the member as it was.
int OV_ParameterFieldBase::CommonIntSetter(int& field, int value, std::pair<int, int> range, const std::string& key) {
    if (value < range.first || value > range.second) {
        return HandleError(key, EC_VALUE_INVALID,
                           "The value " + std::to_string(value) + " is outside " + std::to_string(range.first) +
                               " to " + std::to_string(range.second) + ".");
    }
    field = value;
    return EC_OK;
}

int OV_ParameterFieldBase::HandleError(const std::string& key, int code, const std::string& message) {
    // Warnings and mere notes with EC_OK go into the same list. The code is handed back so that a
    // caller can record and return in one statement.
    mErrors.push_back({key, code, message});
    return code;
}

int OV_ParameterFieldBase::MergeError(const std::string& key, const OV_ParameterFieldBase& child, bool) {
    for (const Error& error : child.mErrors) {
        // Builds the path from the inside out: "Timeout" of a child at "LumoraTemplates[0]"
        // becomes "LumoraTemplates[0].Timeout". An error about the child as a whole has no key and
        // takes the place itself.
        mErrors.push_back({error.key.empty() ? key : key + "." + error.key, error.code, error.message});
    }
    return child.GetErrorCode();
}

int OV_ParameterFieldBase::GetErrorCode() const {
    int code = EC_OK;
    for (const Error& error : mErrors) {
        // The first failure wins, even over earlier warnings. Entries with EC_OK add text but
        // don't change the result.
        if (IsFailure(error.code)) return error.code;
        if (error.code == EC_WARNING) code = EC_WARNING;
    }
    return code;
}

const Json::Value& OV_ParameterFieldBase::GetJsonValue(bool writeAll) {
    // Starts afresh on each call, so a reference from an earlier call is no longer valid.
    mJson = std::make_unique<Json::Value>();
    UpdateJsonValue(writeAll);
    return *mJson;
}

void OV_ParameterFieldBase::UpdateJsonValueInner(const std::string& key, const Json::Value& value) {
    // Allows a member to be written before GetJsonValue has been called.
    if (!mJson) mJson = std::make_unique<Json::Value>();
    (*mJson)[key] = value;
}

int OV_ParameterFieldBase::SetName(const std::string& name) {
    mName = name;
    return EC_OK;
}

void UpdateJsonValueWithStringList(OV_ParameterFieldBase* field, const std::string& key,
                                   const std::vector<std::string>& values) {
    // Stays null when there are no values, and the string list reader takes null as left out.
    Json::Value list;
    for (const std::string& value : values) list.append(value);
    field->UpdateJsonValueInner(key, list);
}

int OV_ParaWithBaseName::SetBaseName(const std::string& name) {
    mBaseName = name;
    return EC_OK;
}

void OV_ParaWithBaseName::SetOutputFlag(const std::string& key, bool on) {
    const auto place = std::find(mOutputKeys.begin(), mOutputKeys.end(), key);
    // A key is held at most once, so a single erase is enough to switch it off.
    if (on && place == mOutputKeys.end()) mOutputKeys.push_back(key);
    if (!on && place != mOutputKeys.end()) mOutputKeys.erase(place);
}

bool OV_ParaWithBaseName::GetOutputFlag(const std::string& key) const {
    return std::find(mOutputKeys.begin(), mOutputKeys.end(), key) != mOutputKeys.end();
}

}  // namespace orvane
