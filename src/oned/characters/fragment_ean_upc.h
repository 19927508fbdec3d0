#pragma once

#include <cstdint>
#include <string>

namespace orvane::lvx {

// Digits by row: number set A (rows 0 to 9), then B, as they follow the start guard, a space first. Set C has the
// widths of set A, a bar first.
const int (&GetEanUpcDigitPatterns())[20][4];

// The last digit checks the others.
bool CheckEanUpcDigit(const std::string& text);
// The UPC-A text, 12 digits, of a UPC-E text with number system and check digit; empty for another length.
std::string ExpandUpcEToUpcA(const std::string& text);
// Add-ons have no check digit; which digits are of set A and which of set B ("A", "B") tells whether they are right.
bool CheckAddOnParity(const std::string& text, const std::string& parity);

}  // namespace orvane::lvx
