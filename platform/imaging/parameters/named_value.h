#pragma once

#include <span>
#include <string>

namespace orvane __attribute__((visibility("default"))) {

// Names of a template stand for numbers; they are compared without regard to ASCII case, blanks around them don't
// count.
struct NamedValue {
    const char* name;
    int value;
};

bool IsSameName(const std::string& text, const char* name);
const NamedValue* FindNamedValue(std::span<const NamedValue> values, const std::string& text);  // null: none
const char* FindNameOfValue(std::span<const NamedValue> values, int value);                     // "" for none

}  // namespace orvane
