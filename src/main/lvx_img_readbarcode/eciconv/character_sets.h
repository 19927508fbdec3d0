#pragma once

#include <cstdint>

// The character sets behind the ECI values, one character at a time.
namespace eciconv {

// Bytes of the first character of the input, 0 when they are none. The input is never empty.
using Converter = int (*)(const uint8_t* source, int length, uint32_t& codePoint);

struct CharacterSet {
    Converter convert = nullptr;
    // Bytes to pass over where `convert` answers 0; never more than `length`.
    int (*invalidLength)(const uint8_t* source, int length) = nullptr;
};

// Without a converter for values that no set has, and for those whose bytes need no table (see eciconv.cpp).
CharacterSet FindCharacterSet(int eci);

}  // namespace eciconv
