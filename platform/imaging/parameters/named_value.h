#pragma once

#include <span>
#include <string>
#include <utility>

#include "platform/base/exported.h"
#include "platform/imaging/parameters/parameter_field.h"

namespace ORVANE_EXPORTED orvane {

// Names of a template stand for numbers; they are compared without regard to ASCII case, blanks around them don't
// count.
struct NamedValue {
    const char* name;
    int value;
};

bool IsSameName(const std::string& text, const char* name);
const NamedValue* FindNamedValue(std::span<const NamedValue> values, const std::string& text);  // null: none
const char* FindNameOfValue(std::span<const NamedValue> values, int value);                     // "" for none

// Bind a key to a member of the field: by name, or as a number within a range.
void BindNamedMember(OV_ParameterFieldBase& field, const std::string& key, std::span<const NamedValue> values,
                     int& member);
void BindIntMember(OV_ParameterFieldBase& field, const std::string& key, int& member, std::pair<int, int> range);

}  // namespace orvane
