/*
 * Keeps a decimal number as single digits, lowest first, with schoolbook multiplication and
 * carrying; an empty list stands for zero.
 */
#include "pdf417/decimal_digits.h"

namespace matrixcore::pdf417 {

// Example: 95 times 12 turns the digits 5, 9 into 0, 4, and the remaining carry of 11 is appended
// as 1, 1: 1140.
void DecimalDigits::MultiplyBy(unsigned factor) {
    unsigned carry = 0;
    for (unsigned& digit : mDigits) {
        carry += digit * factor;
        digit = carry % 10;
        carry /= 10;
    }
    Carry(carry, mDigits.size());
    // The digits are all 0 here and would be printed one by one.
    if (factor == 0) mDigits.clear();
}

void DecimalDigits::Add(unsigned number) { Carry(number, 0); }

void DecimalDigits::Carry(unsigned carry, size_t from) {
    for (size_t i = from; carry > 0; ++i) {
        if (i == mDigits.size()) mDigits.push_back(0);
        carry += mDigits[i];
        mDigits[i] = carry % 10;
        carry /= 10;
    }
}

std::string DecimalDigits::ToText() const {
    if (mDigits.empty()) return "0";
    std::string text;
    for (size_t i = mDigits.size(); i-- > 0;) text += static_cast<char>('0' + mDigits[i]);
    return text;
}

}  // namespace matrixcore::pdf417
