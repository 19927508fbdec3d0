#pragma once

#include <string>

// Compacted GS1 data, as DataBar Expanded symbols and composite components hold it. Bits are strings of '0' and '1';
// the text is the element string without parentheses, with byte 29 where a separator (FNC1) stands.
namespace orvane::lvx {

enum GeneralPurposeMode : int { GPM_NUMERIC = 0, GPM_ALPHANUMERIC = 1, GPM_ISO_646 = 2, GPM_UPPER_CASE = 3 };

// Appends to the text and returns the position behind the last bits used. With `stopAtSeparator` the first separator
// ends the field; with `lotEnd` it does too, and is reported there.
int DecodeGeneralPurposeField(std::string& text, const std::string& bits, int start, GeneralPurposeMode mode,
                              bool stopAtSeparator, bool* lotEnd);

// Bytes of a composite component in, text out; empty when the data is invalid.
void DecodeCompositeDataField(std::string& data);

// The two other methods of a composite component; the bits start behind those that name the method.
void DecodeCompositeDateLot(std::string& text, const std::string& bits);
void DecodeCompositeAI90(std::string& text, const std::string& bits);

}  // namespace orvane::lvx
