#pragma once

namespace orvane::host {

extern const char* const kDefaultTemplate;  // reads every format

}  // namespace orvane::host
