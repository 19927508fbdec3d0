/*
 * Maps the modules of an EAN or UPC symbol to sections and back, and tells which colours the
 * layout fixes. The results are computed from the digit count and the guard widths on each call;
 * no state is kept. The module count, the section lookup and the module ranges share
 * FirstDigitModule and EndOfFirstDigits, so a change there shifts them together. The colour rules
 * at the end build on the lookup and the ranges.
 */
#include "deblur/eanupc/eanupc_layout.h"

#include <algorithm>

#include "settings/barcode_format.h"

namespace orvane::lvx {

namespace {

constexpr int kDigitModules = 7;
constexpr int kOuterGuardModules = 3, kUpcEEndModules = 6;
constexpr int kMiddleGuardModules = 5;

// Before the middle guard, or in all of UPC-E.
int DigitsPerHalf(uint64_t format) { return format == BF_EAN_8 ? 4 : 6; }

int FirstDigitModule(const EanUpcLayout& layout) {
    return layout.format == BF_UPC_E && layout.isTurned ? kUpcEEndModules : kOuterGuardModules;
}

// Behind the digits that begin at the left guard.
int EndOfFirstDigits(const EanUpcLayout& layout) {
    return FirstDigitModule(layout) + kDigitModules * DigitsPerHalf(layout.format);
}

}  // namespace

int ModuleCountOfFormat(uint64_t format) {
    // The format converts implicitly to a layout that isn't turned; the total is the same either
    // way. EAN-13: half = 3 + 6 * 7 = 45 and 2 * 45 + 5 = 95. UPC-E: 45 + 6 = 51.
    const int half = EndOfFirstDigits(format);
    return format == BF_UPC_E ? half + kUpcEEndModules : 2 * half + kMiddleGuardModules;
}

int EanUpcSectionCount(uint64_t format) {
    const int digits = DigitsPerHalf(format);
    return format == BF_UPC_E ? digits + 2 : 2 * digits + 3;
}

int EanUpcMiddleGuardSection(uint64_t format) { return format == BF_UPC_E ? -1 : DigitsPerHalf(format) + 1; }

int EanUpcSectionOfModule(int module, const EanUpcLayout& layout) {
    const int start = FirstDigitModule(layout), middle = EndOfFirstDigits(layout);
    const int last = EanUpcSectionCount(layout.format) - 1;
    if (module < start) return 0;
    if (module < middle) return (module - start) / kDigitModules + 1;
    if (layout.format == BF_UPC_E) return last;
    const int section = EanUpcMiddleGuardSection(layout.format), behind = module - middle - kMiddleGuardModules;
    // EAN-13, module 92: behind = 92 - 45 - 5 = 42, and 42 / 7 + 7 + 1 = 14, the right guard. The
    // cap acts only on modules beyond the symbol, here from 99 on.
    return behind < 0 ? section : std::min(behind / kDigitModules + section + 1, last);
}

ModuleRange EanUpcSectionModuleRange(int section, const EanUpcLayout& layout) {
    const int start = FirstDigitModule(layout), middle = EndOfFirstDigits(layout);
    const int count = ModuleCountOfFormat(layout.format), digits = DigitsPerHalf(layout.format);
    if (section <= 0) return {0, start - 1};
    if (section <= digits) return {start + kDigitModules * (section - 1), start + kDigitModules * section - 1};
    // Three modules (48 to 50) when turned, six (45 to 50) otherwise.
    if (layout.format == BF_UPC_E) return {middle, count - 1};
    if (section == digits + 1) return {middle, middle + kMiddleGuardModules - 1};
    if (section > 2 * digits + 1) return {count - kOuterGuardModules, count - 1};
    // EAN-13, section 8, the first digit behind the middle guard: 8 - 6 - 2 = 0, so it begins at
    // 45 + 5 = 50.
    const int first = middle + kMiddleGuardModules + kDigitModules * (section - digits - 2);
    return {first, first + kDigitModules - 1};
}

bool IsEanUpcLeftDigit(int section, const EanUpcLayout& layout) {
    // Turned UPC-E digits are mirrored: they begin with a bar and so count as right digits.
    return section > 0 && section <= DigitsPerHalf(layout.format) && !(layout.format == BF_UPC_E && layout.isTurned);
}

bool IsEanUpcRightDigit(int section, const EanUpcLayout& layout) {
    const int digits = DigitsPerHalf(layout.format);
    if (layout.format == BF_UPC_E) return layout.isTurned && section > 0 && section <= digits;
    return section > digits + 1 && section <= 2 * digits + 1;
}

bool IsEanUpcGuardModule(int module, const EanUpcLayout& layout) {
    return layout.format != BF_UPC_E && !IsEanUpcDigit(EanUpcSectionOfModule(module, layout), layout);
}

int ExpectedModuleColour(int module, const EanUpcLayout& layout) {
    if (layout.format == BF_UPC_E) return -1;
    const int section = EanUpcSectionOfModule(module, layout);
    const ModuleRange range = EanUpcSectionModuleRange(section, layout);
    // Guards alternate from their first module: 1 0 1 outside, 0 1 0 1 0 in the middle.
    const bool isEven = (module - range.first) % 2 == 0;
    if (section == EanUpcMiddleGuardSection(layout.format)) return isEven ? 0 : 1;
    if (IsEanUpcGuardModule(module, layout)) return isEven ? 1 : 0;

    const int firstColour = IsEanUpcRightDigit(section, layout) ? 1 : 0;
    if (module == range.first) return firstColour;
    if (module == range.last) return 1 - firstColour;
    return -1;
}

int MatchesExpectedColour(int module, int colour, const EanUpcLayout& layout) {
    const int expected = ExpectedModuleColour(module, layout);
    if (expected == -1) return -1;
    // An undecided colour (-1) also gives 0 where the layout forces one.
    return colour == expected ? 1 : 0;
}

}  // namespace orvane::lvx
