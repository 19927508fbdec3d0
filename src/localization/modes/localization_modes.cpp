/*
 * Maps a localization mode to the function that runs it and the image it has to be given, by a
 * linear search through a fixed table. The table and the fallback entry are static, so the
 * returned reference stays valid after the call.
 */
#include "localization/modes/localization_modes.h"

#include <vector>

#include "localization/modes/connected_blocks_mode.h"
#include "localization/modes/fast_scan_mode.h"
#include "localization/modes/lines_mode.h"
#include "localization/modes/neural_network_mode.h"
#include "localization/modes/patch_code_mode.h"
#include "localization/modes/postal_statistics_mode.h"
#include "localization/modes/scan_directly_mode.h"
#include "localization/modes/statistics_marks_mode.h"
#include "localization/modes/statistics_mode.h"
#include "settings/mode_values.h"

namespace orvane::lvx {

const LocalizationModeEntry& FindLocalizationMode(int mode) {
    // The third value must name the latest image the function reads: LocalizeByLines needs the
    // line set besides the contours, hence kLineSegments.
    static const std::vector<LocalizationModeEntry> modes = {
        {LM_CONNECTED_BLOCKS, LocateByConnectedBlocks, ZoneInput::kContours},
        {LM_LINES, LocalizeByLines, ZoneInput::kLineSegments},
        {LM_NEURAL_NETWORK, LocalizeCodeAreasByNeuralNetwork, ZoneInput::kEnhancedGrey},
        {LM_ONED_FAST_SCAN, LocalizeByOneDFastScan, ZoneInput::kEnhancedGrey},
        {LM_SCAN_DIRECTLY, LocalizeByScanDirectly, ZoneInput::kBinaryImage},
        {LM_STATISTICS, LocateByStatistics, ZoneInput::kTextRemoved},
        {LM_STATISTICS_MARKS, LocalizeByStatisticsOfMarks, ZoneInput::kBinaryImage},
        {LM_PATCHCODE, LocalizePatchCode, ZoneInput::kBinaryImage},
        {LM_STATISTICS_POSTAL_CODE, ReadPostalCodeByStatistic, ZoneInput::kLineSegments},
    };
    // Its defaults are a null function and kNone, so callers have to test the function before they
    // call it.
    static const LocalizationModeEntry findsNothing;
    for (const LocalizationModeEntry& entry : modes) {
        if (entry.mode == mode) return entry;
    }
    return findsNothing;
}

}  // namespace orvane::lvx
