#pragma once

#include <string>

#include "platform/base/exported.h"

namespace ORVANE_EXPORTED orvane {

// A text that no other object of the process has.
std::string MakeUniqueId(const char* kind);

}  // namespace orvane
