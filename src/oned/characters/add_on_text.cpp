/*
 * Sets the text of a result and its raw bytes, which are the same characters with the separators
 * taken out: 123-45 stays as text and gives the bytes 12345.
 */
#include "oned/characters/add_on_text.h"

#include <algorithm>

namespace orvane::lvx {

OVRef<OVArray<unsigned char>> MakeBytesWithoutSeparator(const std::string& text) {
    std::string digits = text;
    std::erase(digits, kAddOnSeparator);
    auto bytes = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(digits.size()));
    std::copy(digits.begin(), digits.end(), bytes->data());
    return bytes;
}

void SetTextWithAddOn(matrixcore::Result& result, const std::string& text) {
    result.setText(text);
    result.setRawBytes(MakeBytesWithoutSeparator(text));
}

}  // namespace orvane::lvx
