#pragma once

#include <cstdint>

namespace orvane::lvx {

// How the modules of an EAN-13 (95), EAN-8 (67) or UPC-E (51) symbol are laid out. Sections are numbered from the left:
// guards and digits alike. Any other format has the layout of EAN-13. Colours: 1 bar, 0 space, -1 either.
struct EanUpcLayout {
    EanUpcLayout(uint64_t format, bool isTurned = false) : format(format), isTurned(isTurned) {}

    uint64_t format;
    bool isTurned;  // UPC-E from right to left: the guard of six modules comes first; the others look alike
};

struct ModuleRange {
    int first = 0, last = -1;  // inclusive
    bool Contains(int module) const { return first <= module && module <= last; }
};

int ModuleCountOfFormat(uint64_t format);
int EanUpcSectionCount(uint64_t format);
int EanUpcSectionOfModule(int module, const EanUpcLayout& layout);
ModuleRange EanUpcSectionModuleRange(int section, const EanUpcLayout& layout);

int EanUpcMiddleGuardSection(uint64_t format);  // -1 for UPC-E
// A left digit begins with a space and ends with a bar, a right one the other way round.
bool IsEanUpcLeftDigit(int section, const EanUpcLayout& layout);
bool IsEanUpcRightDigit(int section, const EanUpcLayout& layout);
inline bool IsEanUpcDigit(int section, const EanUpcLayout& layout) {
    return IsEanUpcLeftDigit(section, layout) || IsEanUpcRightDigit(section, layout);
}

// What the layout forces on the modules. Nothing for UPC-E, whose guards could also be those of another symbol.
bool IsEanUpcGuardModule(int module, const EanUpcLayout& layout);
int ExpectedModuleColour(int module, const EanUpcLayout& layout);
// 1 the layout forces this colour, 0 it forces the other one, -1 it forces none.
int MatchesExpectedColour(int module, int colour, const EanUpcLayout& layout);

}  // namespace orvane::lvx
