#pragma once

#include <cstdint>

namespace orvane::lvx {

// The ASCII character that Code 39 and Code 93 write as a shift ('$', '%', '/' or '+') and a character; the character
// itself where the shift doesn't change it.
constexpr uint8_t ApplyFullAsciiShift(char shift, char character) {
    const auto isBetween = [character](char first, char last) { return character >= first && character <= last; };
    const bool isLetter = isBetween('A', 'Z');
    if (shift == '$' && isLetter) return character - 64;
    if (shift == '+' && isLetter) return character + 32;
    if (shift == '/' && isBetween('A', 'O')) return character - 32;
    if (shift == '/' && character == 'Z') return ':';
    if (shift == '%') {
        if (isBetween('A', 'E')) return character - 38;
        if (isBetween('F', 'J')) return character - 11;
        if (isBetween('K', 'O')) return character + 16;
        if (isBetween('P', 'T')) return character + 43;
        if (character == 'U') return 0;
        if (character == 'V') return '@';
        if (character == 'W') return '`';
        if (isBetween('X', 'Z')) return 127;
    }
    return character;
}

}  // namespace orvane::lvx
