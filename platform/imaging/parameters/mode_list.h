#pragma once

#include <json/json.h>

#include <functional>
#include <string>
#include <vector>

#include "platform/base/errorcodes.h"
#include "platform/base/exported.h"
#include "platform/imaging/parameters/parameter_field.h"

namespace ORVANE_EXPORTED orvane {

inline bool IsSettingFailure(int code) { return code != EC_OK && code != EC_WARNING; }

// Reads a list of mode objects, each into a copy of the prototype, and hands it to the setter when all are sound.
template <class Mode>
int ReadModeList(OV_ParameterFieldBase& owner, const std::string& key, const Json::Value& object, const Mode& prototype,
                 const std::function<int(const std::vector<Mode>&)>& setter) {
    const Json::Value& list = object[key];
    if (list.isNull()) return EC_OK;
    if (!list.isArray()) return owner.HandleError(key, EC_JSON_KIND_INVALID, "A list of objects is expected.");
    constexpr Json::ArrayIndex kMostModes = 1000;
    if (list.size() > kMostModes) return owner.HandleError(key, EC_VALUE_INVALID, "The list is too long.");
    std::vector<Mode> modes;
    for (Json::ArrayIndex i = 0; i < list.size(); ++i) {
        Mode& mode = modes.emplace_back(prototype);
        mode.SetIndex(static_cast<int>(i));
        const int code = mode.ReadJson(list[i]);
        owner.MergeError(key + "[" + std::to_string(i) + "]", mode, false);
        if (IsSettingFailure(code)) return code;
    }
    return setter(modes);
}

// Elements without members are left out; a list with nothing left is written as null.
template <class Mode>
Json::Value MakeModeListJson(const std::vector<Mode>& modes, bool writeAll) {
    Json::Value list;
    for (const Mode& mode : modes) {
        const Json::Value value = Mode(mode).GetJsonValue(writeAll);
        if (!value.empty()) list.append(value);
    }
    return list;
}

}  // namespace orvane
