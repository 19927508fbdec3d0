#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace orvane::lvx {

// The modules of an EAN/UPC code with this text, 1 for a bar; empty when the text isn't one of the format.
std::vector<uint8_t> MakeEanUpcModules(uint64_t format, const std::string& text);

// Where a digit stands among the modules of its code.
struct DigitPlace {
    int firstModule;
    bool isOfSetC;
};
std::vector<DigitPlace> GetDigitPlaces(uint64_t format);

// Seven modules a digit. Rows as in `GetEanUpcDigitPatterns`: set A, then set B.
constexpr int kDigitModules = 7;
const std::vector<std::vector<uint8_t>>& GetDigitModules();

}  // namespace orvane::lvx
