#include "platform/imaging/parameters/named_value.h"

#include <strings.h>

namespace orvane {

bool IsSameName(const std::string& text, const char* name) {
    const size_t first = text.find_first_not_of(' ');
    if (first == std::string::npos) return *name == '\0';
    const std::string trimmed = text.substr(first, text.find_last_not_of(' ') - first + 1);
    return strcasecmp(trimmed.c_str(), name) == 0;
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
    return "";
}

}  // namespace orvane
