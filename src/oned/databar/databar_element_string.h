#pragma once

#include <string>

namespace orvane::lvx {

// Appends the text of a GS1 DataBar Expanded symbol to `text`: application identifiers and their data, without
// parentheses. The bits are those of its data characters as '0' and '1'; the first one says whether a composite
// component goes with the symbol. False when they are too few or hold no valid data.
bool DecodeExpandedElementString(std::string& text, const std::string& bits);

}  // namespace orvane::lvx
