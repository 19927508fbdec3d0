#pragma once

namespace orvane::host {

extern const char* const kDefaultTemplate;

}  // namespace orvane::host
