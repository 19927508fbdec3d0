#pragma once

#include <string>

namespace orvane::lvx {

class LVXOnedDecoderBase;

// Whether rows show the digits of an add-on by themselves. Together, rows of mere background may give a text that
// hardly any of them shows.
bool IsAddOnSeenOnRows(const LVXOnedDecoderBase& decoder, const std::string& text);

}  // namespace orvane::lvx
