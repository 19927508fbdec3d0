/*
 * Judges which linear formats a zone is likely to hold before units are built for a mode. A key is
 * chosen, the mode's image is binarized with it, and a quick scan of the bars gives a confidence
 * per format and direction. Those records are split, blended with the zone's earlier ones, sorted
 * and stored back in the zone. The building state remembers the last judged bar profile, so that a
 * similar image need not be scanned again.
 */
#include "decode/units/linear_format_judgement.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "decode/units/format_evidence.h"
#include "decode/units/unit_binarization.h"
#include "oned/oned_decoder.h"
#include "pipeline/code_area_helpers.h"
#include "platform/base/mathutils.h"
#include "settings/format_families.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using Records = std::vector<FormatDecodeStat>;

int BestConfidenceOf(const FormatDecodeStat& record) { return std::max(record.confidences[0], record.confidences[1]); }

// Blocks have to be wider than a module. -1 when there is no key at all.
int ChooseBlockPower(const std::vector<int>& powers, float moduleSize) {
    // The comparison is strict: with modules of 4 pixels, power 2 gives a side of 4 and is passed
    // over, while 4 gives 16 and fits. If none fits, the first power is used all the same.
    const auto power =
        std::find_if(powers.begin(), powers.end(), [=](int power) { return std::ldexp(1.0f, power) > moduleSize; });
    if (power != powers.end() && *power >= 0) return *power;
    return powers.empty() ? -1 : powers.front();
}

BinarizationKey ChooseKey(const PreparedMode& mode, const UnitBuildingState& state) {
    // Later threshold modes fall through to a block power, like the other modes.
    if (mode.setting.GetMode() == DM_THRESHOLD_BINARIZATION && mode.isFirstThresholdMode) {
        return {state.thresholds.empty() ? -1 : state.thresholds.front(), true};
    }
    return {ChooseBlockPower(state.blockPowers, mode.codeArea.moduleSize), false};
}

OVRef<OVMatrix> TakeBinaryImage(const PreparedMode& mode, const BinarizationKey& key, uint64_t formats,
                                UnitBuildingState& state) {
    if (mode.setting.GetMode() == DM_BASED_ON_LOC_BIN) return mode.image;
    // An empty result makes the caller keep its records and go on with the mode.
    if (key.value <= 0) return {};
    DecodeHints hints;
    hints.formats = formats;
    return BinarizeUnitImage(key, mode.setting.GetMode(), mode.image, mode.codeArea, &hints, state);
}

// EAN and UPC codes share their guards and are scored together, but decoded one by one.
void SplitEanUpc(Records& records) {
    const auto shared = std::find_if(records.begin(), records.end(),
                                     [](const FormatDecodeStat& record) { return record.format & kEanUpcAFormats; });
    if (shared == records.end()) return;
    // Copied first, because erasing invalidates the iterator. The three copies go to the end, so
    // the list has to be sorted afterwards.
    FormatDecodeStat record = *shared;
    records.erase(shared);
    for (uint64_t format : {BF_EAN_13, BF_EAN_8, BF_UPC_A}) {
        record.format = format;
        records.push_back(record);
    }
}

// False when the widths of the bars are those of no code.
bool ScanFormats(const PreparedMode& mode, OVRef<OVMatrix> binary, const OVRef<ScanRowCache>& rowCache,
                 uint64_t formats, Records& records) {
    const BarcodeFormatContainer& groups = mode.codeArea.formats;
    // The scan gets a copy of the zone, and its findings come back through records.
    LVX_CodeArea area(mode.codeArea);
    const int family = groups.IsFormat(BFG_LINEAR)    ? BFG_LINEAR
                       : groups.IsFormat(BFG_DATABAR) ? BFG_DATABAR
                                                      : BFG_LINEAR | BFG_DATABAR;
    bool isNoCode = false;
    if (groups.IsFormat(BFG_LINEAR) || groups.HasAnyFormat(BFG_DATABAR)) {
        DecodeOnedMultiFormat(records, {&area, binary, rowCache}, mode.contourImage, mode.wrapper.formatSpecifications,
                              BarcodeFormatContainer(family), formats, isNoCode);
    }
    return !isNoCode;
}

}  // namespace

void BlendWithEarlierRecords(const std::vector<FormatDecodeStat>& earlier, std::vector<FormatDecodeStat>& records) {
    constexpr float kNewShare = 0.8f, kNewShareOfEanUpc = 0.2f;
    for (FormatDecodeStat& record : records) {
        // On a tie the first direction is the one adjusted.
        int& better = record.confidences[record.confidences[0] < record.confidences[1] ? 1 : 0];
        if (better < 0) continue;
        const float newShare = record.format & kEanUpcFormats ? kNewShareOfEanUpc : kNewShare;
        for (const FormatDecodeStat& known : earlier) {
            if (!(record.format & known.format)) continue;
            // An earlier 90 and a new 40 give 18 + 32 = 50 for most formats, but 72 + 8 = 80 for
            // EAN and UPC. The earlier value is the better of both directions, whichever one is
            // adjusted here.
            better = MathUtils::truncate(BestConfidenceOf(known) * (1 - newShare) + better * newShare);
        }
    }
}

bool JudgeOnedPossibleFormats(const PreparedMode& mode, UnitBuildingState& state, uint64_t formats) {
    if (!HasBars(mode.codeArea)) return true;
    const int deblurMode = mode.setting.GetMode();
    const BinarizationKey key = ChooseKey(mode, state);
    const OVRef<OVMatrix> binary = TakeBinaryImage(mode, key, formats, state);
    if (!binary) return true;
    // Narrowed to the power just used, so that a later choice from this list gives the same one.
    if (deblurMode == DM_THRESHOLD_BINARIZATION && !mode.isFirstThresholdMode) state.blockPowers = {key.value};

    const BarCountProfile& profile = state.barCounts[key.value];
    // The records from the last scan still hold for a matching profile. Smoothing is scanned in
    // any case.
    if (deblurMode != DM_SMOOTHING && SameBarCountProfiles(state.lastJudged, profile, mode.codeArea)) return true;
    Records& earlier = mode.codeArea.linearDecodeRecords;
    // Once a profile with lines has been judged, the old records no longer take part in blending.
    if (state.lastJudged.lineCount != 0) earlier.clear();
    Records records;
    if (!ScanFormats(mode, binary, state.rowCache, formats, records)) return false;
    // Splitting comes before blending so that each of the three formats meets its own earlier
    // record, and sorting comes last because blending changes the confidences.
    SplitEanUpc(records);
    BlendWithEarlierRecords(earlier, records);
    std::stable_sort(records.begin(), records.end(), CompareLinearRecords);
    earlier = std::move(records);
    state.lastJudged = profile;
    return true;
}

}  // namespace orvane::lvx
