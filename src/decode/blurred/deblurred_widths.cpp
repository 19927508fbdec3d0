#include "decode/blurred/deblurred_widths.h"

#include <algorithm>
#include <string>

#include "deblur/bars/module_count_readings.h"
#include "decode/blurred/run_width_decoding.h"
#include "oned/characters/module_count_runs.h"
#include "oned/scans/scan_decoder.h"
#include "platform/base/ovlog.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

constexpr uint64_t kManyWidthFormats =
    BF_CODE_128 | BF_CODE_93 | kEan13Formats | kDataBarRowFormats | BF_GS1_DATABAR_EXPANDED | BF_GS1_DATABAR_LIMITED;
constexpr uint64_t kShortFormats = BF_EAN_8 | BF_UPC_E;

// Codes that the deblurring doesn't tell apart.
uint64_t FormatsMeantBy(uint64_t format) {
    if (format == BF_CODE_39) return kCode39Formats;
    if (format == BF_CODE_128) return BF_CODE_128 | BF_CODE_93;
    if (format == BF_EAN_13) return kEan13Formats;
    return format;
}

uint64_t FormatsOfWidths(size_t widthCount, bool isTwoWidth, uint64_t format, uint64_t wanted) {
    constexpr size_t kMostWidthsOfShortFormats = 49;
    uint64_t formats = kDeblurredTwoWidthFormats;
    if (!isTwoWidth) formats = kManyWidthFormats | (widthCount > kMostWidthsOfShortFormats ? 0 : kShortFormats);
    formats &= wanted;
    return format == 0 ? formats : formats & FormatsMeantBy(format);
}

std::string Join(const std::vector<int>& values) {
    std::string text;
    for (int value : values) text += std::to_string(value) + ", ";
    return text;
}

void LogReading(const matrixcore::Result& result, const std::vector<int>& counts) {
    if (!AllowLogging(9, LOG_MODE_TEXT)) return;
    std::vector<int> standard = result.moduleWidths;
    if (result.mirrored) std::reverse(standard.begin(), standard.end());
    int different = 0;
    for (size_t i = 0; i < std::min(counts.size(), standard.size()); ++i) different += counts[i] != standard[i];
    OVLog& log = OVLog::m_instance;
    log.WriteTextLog(9, "oned deblur result, score:\t%2d \ttext:\t%s", result.confidence, result.text.c_str());
    log.WriteTextLog(9, "row text: %s", Join(counts).c_str());
    log.WriteTextLog(9, "std text: %s", Join(standard).c_str());
    log.WriteTextLog(9, "diff seg count %d", different);
}

}  // namespace

DeblurredReading DecodeDeblurredWidths(const DeblurredWidths& widths, std::vector<FormatDecodeStat>& statistics,
                                       const DecodeHints& hints) {
    constexpr int kMostReadings = 10, kGoodConfidence = 60;
    DeblurredReading best;
    ModuleCountReadings readings(widths.entries, widths.groups);
    uint64_t formats = 0;
    for (int i = 0; i < kMostReadings; ++i) {
        DeblurredReading reading;
        const std::vector<int> counts = readings.GetCounts(&reading.elementOfWidth);
        if (i == 0) formats = FormatsOfWidths(counts.size(), widths.isTwoWidth, widths.format, hints.formats);
        if (formats == 0) return {};

        std::vector<SegmentInfo> runs;
        int total = 0;
        ModuleCountsToScanSegments(counts, runs, total);
        DecodeHints narrowed = hints;
        narrowed.formats = formats;
        reading.result = DecodeRunWidths(runs, total, widths.elements, statistics, widths.direction, narrowed, true);
        if (reading.result) {
            LogReading(*reading.result, counts);
            if (!best.result || reading.result->confidence > best.result->confidence) best = reading;
            if (reading.result->confidence > kGoodConfidence) break;
        }
        if (!readings.Advance()) break;
    }
    return best;
}

}  // namespace orvane::lvx
