#pragma once

#include <string>

namespace orvane __attribute__((visibility("default"))) {

// A text that no other object of the process has.
std::string MakeUniqueId(const char* kind);

}  // namespace orvane
