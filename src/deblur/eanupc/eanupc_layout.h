#pragma once

#include <cstdint>

namespace orvane::lvx {

// How the modules of an EAN-13 (95) or EAN-8 (67) symbol are laid out. Sections are numbered from the left: guards and
// digits alike. Any format but EAN-8 has the layout of EAN-13. Colours: 1 bar, 0 space, -1 either.

struct ModuleRange {
    int first = 0, last = -1;  // inclusive
    bool Contains(int module) const { return first <= module && module <= last; }
};

int ModuleCountOfFormat(uint64_t format);
int EanUpcSectionCount(uint64_t format);
int EanUpcSectionOfModule(int module, uint64_t format);
ModuleRange EanUpcSectionModuleRange(int section, uint64_t format);

int EanUpcMiddleGuardSection(uint64_t format);
bool IsEanUpcLeftDigit(int section, uint64_t format);
bool IsEanUpcRightDigit(int section, uint64_t format);
inline bool IsEanUpcDigit(int section, uint64_t format) {
    return IsEanUpcLeftDigit(section, format) || IsEanUpcRightDigit(section, format);
}
bool IsEanUpcGuardModule(int module, uint64_t format);

// The colour that the layout forces on the module, or -1.
int ExpectedModuleColour(int module, uint64_t format);
// 1 the layout forces this colour, 0 it forces the other one, -1 it forces none.
int MatchesExpectedColour(int module, int colour, uint64_t format);

}  // namespace orvane::lvx
