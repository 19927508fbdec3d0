#pragma once

#include <algorithm>
#include <cstdint>

#include "oned/characters/fragment_code128.h"
#include "oned/characters/fragment_code93.h"
#include "oned/characters/fragment_ean_upc.h"
#include "settings/format_families.h"

namespace orvane::lvx {

constexpr int kEan13Characters = 12, kUpcECharacters = 6;
constexpr int kEan13Elements = 59, kUpcEElements = 33;
constexpr int kEan13Records = kEan13Elements + 1, kUpcERecords = kUpcEElements + 1;  // with the sentinel

// Whether a whole code of the format can have so many bars and spaces.
constexpr bool FitsElementCount(uint64_t format, int count) {
    switch (format) {
        case BF_CODE_128:
        case BF_CODE_93:
            return count > 13 && count % 6 == 1;  // the stop pattern has one element more than the characters
        case BF_CODE_39:
            return count >= 19 && count % 10 == 9;  // a gap between any two characters
        case BF_ITF:
            return count % 10 == 7;  // ten for each pair of digits, four before them and three behind
        case kEan13Formats:
            return count == kEan13Elements;
        case BF_UPC_E:
            return count == kUpcEElements;
        default:
            return true;
    }
}

// Where the characters between start and stop lie among the elements of a code, and how many modules each has.
struct CharacterLayout {
    int elements = 0, modules = 0;

    static CharacterLayout Of(uint64_t format) {
        switch (format) {
            case BF_CODE_128:
                return {6, 11};
            case BF_CODE_93:
                return {6, 9};
            case BF_CODE_39:
                return {9, 15};
            case BF_UPC_E:
            case kEan13Formats:
                return {4, 7};
            default:
                return {};
        }
    }
};

// Direction 1: the elements run in reading order; the stop pattern has one element more than the start character.
constexpr int FirstElementOfCharacter(uint64_t format, int direction, int character) {
    switch (format) {
        case BF_CODE_39:
            return 10 * (character + 1);
        case BF_UPC_E:
            return (direction > 0 ? 3 : 6) + 4 * character;
        case kEan13Formats:
            return (character < 6 ? 3 : 8) + 4 * character;  // the middle guard lies between
        default:
            return (direction > 0 ? 6 : 7) + 6 * character;
    }
}

// The digit with exactly these widths: 0 to 9 from number set A, 10 to 19 from set B; -1 for none.
inline int EanDigitIndex(const int* modules) {
    const auto& patterns = GetEanUpcDigitPatterns();
    for (int row = 0; row < 20; ++row) {
        if (std::equal(patterns[row], patterns[row] + 4, modules)) return row;
    }
    return -1;
}

// The table row of a character whose counts stand in reading order; -1 also for formats without a table here.
inline int CharacterIndex(uint64_t format, const int* modules) {
    switch (format) {
        case BF_CODE_128:
            return Code128PatternIndex(modules);
        case BF_CODE_93:
            return Code93PatternIndex(modules);
        case BF_UPC_E:
        case kEan13Formats:
            return EanDigitIndex(modules);
        default:
            return -1;
    }
}

}  // namespace orvane::lvx
