#include "localization/localization_modes.h"

#include <vector>

#include "settings/mode_values.h"

namespace orvane::lvx {

const LocalizationModeEntry& FindLocalizationMode(int mode) {
    // One line a mode, here and for its function's declaration.
    static const std::vector<LocalizationModeEntry> modes = {};
    static const LocalizationModeEntry findsNothing;
    for (const LocalizationModeEntry& entry : modes) {
        if (entry.mode == mode) return entry;
    }
    return findsNothing;
}

}  // namespace orvane::lvx
