#pragma once

namespace orvane::lvx {

class DP_CandidateBarcodeZones;

// Images of the localization tree, each made from the one before. A mode reads one of them and those before it.
enum class ZoneInput { kNone, kEnhancedGrey, kBinaryImage, kContours, kTextRemoved, kLineSegments };

// Appends the zones that a localization mode finds to the step's list.
using LocalizationModeFunction = void (*)(DP_CandidateBarcodeZones& zones);

struct LocalizationModeEntry {
    int mode = 0;
    LocalizationModeFunction function = nullptr;
    ZoneInput input = ZoneInput::kNone;
};

// An entry without function and input for a mode that finds nothing.
const LocalizationModeEntry& FindLocalizationMode(int mode);

}  // namespace orvane::lvx
