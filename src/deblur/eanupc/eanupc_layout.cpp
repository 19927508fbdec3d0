#include "deblur/eanupc/eanupc_layout.h"

#include "settings/barcode_format.h"

namespace orvane::lvx {

namespace {

constexpr int kDigitModules = 7;
constexpr int kOuterGuardModules = 3;
constexpr int kMiddleGuardModules = 5;

int DigitsPerHalf(uint64_t format) { return format == BF_EAN_8 ? 4 : 6; }

int FirstMiddleGuardModule(uint64_t format) { return kOuterGuardModules + kDigitModules * DigitsPerHalf(format); }

}  // namespace

int ModuleCountOfFormat(uint64_t format) { return 2 * FirstMiddleGuardModule(format) + kMiddleGuardModules; }

int EanUpcSectionCount(uint64_t format) { return 2 * DigitsPerHalf(format) + 3; }

int EanUpcMiddleGuardSection(uint64_t format) { return DigitsPerHalf(format) + 1; }

int EanUpcSectionOfModule(int module, uint64_t format) {
    const int middle = FirstMiddleGuardModule(format);
    if (module < kOuterGuardModules) return 0;
    if (module >= ModuleCountOfFormat(format) - kOuterGuardModules) return EanUpcSectionCount(format) - 1;
    if (module < middle) return (module - kOuterGuardModules) / kDigitModules + 1;
    if (module < middle + kMiddleGuardModules) return EanUpcMiddleGuardSection(format);
    return (module - middle - kMiddleGuardModules) / kDigitModules + EanUpcMiddleGuardSection(format) + 1;
}

ModuleRange EanUpcSectionModuleRange(int section, uint64_t format) {
    const int middleSection = EanUpcMiddleGuardSection(format);
    const int middle = FirstMiddleGuardModule(format);
    const int count = ModuleCountOfFormat(format);
    if (section <= 0) return {0, kOuterGuardModules - 1};
    if (section >= EanUpcSectionCount(format) - 1) return {count - kOuterGuardModules, count - 1};
    if (section == middleSection) return {middle, middle + kMiddleGuardModules - 1};

    const int first = section < middleSection
                          ? kOuterGuardModules + kDigitModules * (section - 1)
                          : middle + kMiddleGuardModules + kDigitModules * (section - middleSection - 1);
    return {first, first + kDigitModules - 1};
}

bool IsEanUpcLeftDigit(int section, uint64_t format) {
    return section > 0 && section < EanUpcMiddleGuardSection(format);
}

bool IsEanUpcRightDigit(int section, uint64_t format) {
    return section > EanUpcMiddleGuardSection(format) && section < EanUpcSectionCount(format) - 1;
}

bool IsEanUpcGuardModule(int module, uint64_t format) {
    return !IsEanUpcDigit(EanUpcSectionOfModule(module, format), format);
}

int ExpectedModuleColour(int module, uint64_t format) {
    const int section = EanUpcSectionOfModule(module, format);
    const ModuleRange range = EanUpcSectionModuleRange(section, format);
    const bool isEven = (module - range.first) % 2 == 0;
    if (section == EanUpcMiddleGuardSection(format)) return isEven ? 0 : 1;
    if (IsEanUpcGuardModule(module, format)) return isEven ? 1 : 0;

    const int firstColour = IsEanUpcRightDigit(section, format) ? 1 : 0;
    if (module == range.first) return firstColour;
    if (module == range.last) return 1 - firstColour;
    return -1;
}

int MatchesExpectedColour(int module, int colour, uint64_t format) {
    const int expected = ExpectedModuleColour(module, format);
    if (expected == -1) return -1;
    return colour == expected ? 1 : 0;
}

}  // namespace orvane::lvx
