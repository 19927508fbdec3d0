#pragma once

#include <cstdint>
#include <string>

// Values and numbers of GS1 DataBar symbols.
namespace orvane::lvx {

constexpr int kDataBarCharacterElements = 8;  // of all but DataBar Limited

// The value of every second element of a character: how many sets of as many elements, modules and no wider ones come
// before it. `elements` is at most 7. Without `mayLackNarrow` only sets with an element of one module count.
int DataBarSubsetValue(const int* widths, int elements, int widest, bool mayLackNarrow);

// The check digit of a trade item number, from its 13 first digits.
char GtinCheckDigit(const std::string& digits);
// The 14 digits that a symbol's value stands for. The digit before them says that a composite component goes with it.
std::string MakeGtin14(int64_t value);

}  // namespace orvane::lvx
