/*
 * Translates between the names in a settings text and the numbers behind them, using tables that
 * the callers supply. Reading goes from name to number through FindNamedValue, writing goes back
 * through FindNameOfValue. The two bind functions attach such a lookup, or a range check, to a key
 * of a field, which runs it when it reads its JSON.
 */
#include "platform/imaging/parameters/named_value.h"

#include <strings.h>

#include <cstring>

#include "platform/base/errorcodes.h"

namespace orvane {

bool IsSameName(const std::string& text, const char* name) {
    // Only spaces are trimmed, not tabs. A text of nothing but spaces equals just the empty name.
    const size_t first = text.find_first_not_of(' ');
    if (first == std::string::npos) return *name == '\0';
    const std::string trimmed = text.substr(first, text.find_last_not_of(' ') - first + 1);
    // The lengths are compared too because strcasecmp stops at a zero byte, which a text from JSON
    // may contain.
    return trimmed.size() == std::strlen(name) && strcasecmp(trimmed.c_str(), name) == 0;
}

const NamedValue* FindNamedValue(std::span<const NamedValue> values, const std::string& text) {
    for (const NamedValue& value : values) {
        if (IsSameName(text, value.name)) return &value;
    }
    return nullptr;
}

const char* FindNameOfValue(std::span<const NamedValue> values, int value) {
    for (const NamedValue& candidate : values) {
        if (candidate.value == value) return candidate.name;
    }
    // Callers may dereference the result at once to test for a missing name, so it must not become
    // null.
    return "";
}

void BindNamedMember(OV_ParameterFieldBase& field, const std::string& key, std::span<const NamedValue> values,
                     int& member) {
    // The reader refers to the field and the member and views the table without copying it, so all
    // three must outlive it. An unknown name leaves the member unchanged.
    field.BindStringSetter({{key, [&field, key, values, &member](const std::string& text) -> int {
                                 const NamedValue* value = FindNamedValue(values, text);
                                 if (!value) return field.HandleError(key, EC_VALUE_INVALID, "");
                                 member = value->value;
                                 return EC_OK;
                             }}});
}

void BindIntMember(OV_ParameterFieldBase& field, const std::string& key, int& member, std::pair<int, int> range) {
    field.BindIntSetter(
        {{key, [&field, key, &member, range](int value) { return field.CommonIntSetter(member, value, range, key); }}});
}

}  // namespace orvane
