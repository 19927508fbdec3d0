/*
 * Makes the binary images from which the units of a zone are read, and remembers them by key in
 * the building state. A grey image is binarised by blocks, by a fixed threshold, or by blocks with
 * repaired bar edges, depending on the mode and the key. For linear and postal zones the bars are
 * then counted, and an image whose counts match those of another key is dropped. Empty answers are
 * remembered as well, so no key is worked out twice.
 */
#include "decode/units/unit_binarization.h"

#include <algorithm>
#include <cstdlib>

#include "decode/modes/bar_edge_repair.h"
#include "decode/module_function_table.h"
#include "main/lvx_img_readbarcode/binarizer.h"
#include "oned/postal/multi_state_entry.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_blur.h"
#include "platform/imaging/ov_image_process.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

constexpr int kBinarizingModes = DM_DIRECT_BINARIZATION | DM_THRESHOLD_BINARIZATION | DM_GRAY_EQUALIZATION |
                                 DM_SMOOTHING | DM_MORPHING | DM_SHARPENING | DM_SHARPENING_SMOOTHING;

OVRef<OVMatrix> BinarizeWithBlocks(const OVRef<OVMatrix>& grey, int blockSizePower) {
    if (grey->IsBinary()) return matrixcore::BinarizerToNothing(grey, true).getMatrix();
    return matrixcore::HybridBinarizer(grey, blockSizePower, true).getMatrix();
}

// Bars that a low threshold made too thin grow by half a module, and the other way round.
OVRef<OVMatrix> BinarizeByThreshold(const BinarizationKey& key, const OVMatrix& grey, const LVX_CodeArea& area) {
    // Only the low eight bits count as a grey level, so 300 works as 44.
    const OVRef<OVMatrix> binary = OV_ImageProcess::BinarizeImageByThresholdValue(grey, key.value & 0xFF);
    if (key.morphologyKind == 0 || !binary) return binary;
    // A module size of 10 gives 5.5, cut to a kernel of 5. The lower limit of 1 keeps the kernel
    // valid for very small modules.
    const int kernel = std::max(1, MathUtils::truncate(area.moduleSize * 0.5 + 0.5));
    const int operation = key.morphologyKind == 1 ? OVMORPH_ERODE : OVMORPH_DILATE;
    return OVBlur::Morphology(*binary, operation, OVMORPH_RECT, kernel, kernel);
}

OVRef<OVMatrix> BinarizeWithRepairedEdges(int blockSizePower, const OVRef<OVMatrix>& grey, const LVX_CodeArea& area,
                                          const ThresholdStatistics& statistics) {
    // Equal thresholds leave no range between them to repair with, as in a state whose statistics
    // were never measured.
    if (statistics.firstThreshold == statistics.secondThreshold) return {};
    OVRef<OVMatrix> binary = BinarizeWithBlocks(grey, blockSizePower);
    if (!binary || !area.formats.HasAnyFormat(BFG_LINEAR | BFG_DATABAR)) return binary;
    const auto low = OV_ImageProcess::BinarizeImageByThresholdValue(*grey, statistics.firstThreshold);
    const auto high = OV_ImageProcess::BinarizeImageByThresholdValue(*grey, statistics.secondThreshold);
    // If either threshold image is missing, the block image is returned without repair.
    if (low && high) RepairBarEdges(*grey, binary, *low, *high, area, statistics);
    return binary;
}

BarCountProfile MeasureBarCounts(const OVRef<OVMatrix>& binary, LVX_CodeArea& area, DecodeHints* hints) {
    constexpr int kPostalScanLines = 4;
    BarCountProfile profile;
    const ModuleFunctionTable& table = LVXModuleLoader::Instance().Table();
    if (area.formats.HasAnyFormat(BFG_LINEAR) && table.MeasureScanRowProfile) {
        table.MeasureScanRowProfile(profile.runCounts, profile.barWidths, profile.lineCount, binary.get(), 0);
    }
    if (area.formats.HasAnyFormat(BFG_POSTAL)) {
        // In a zone of both families the postal lines come last and set the line count.
        profile.lineCount = kPostalScanLines;
        CountPostalRunsOnScanLines(profile.runCounts, kPostalScanLines, binary.get(), &area, hints);
    }
    return profile;
}

bool RepeatsAnotherKey(int key, const OVRef<OVMatrix>& binary, LVX_CodeArea& area, DecodeHints* hints,
                       std::map<int, BarCountProfile>& barCounts) {
    const BarCountProfile current = MeasureBarCounts(binary, area, hints);
    // The profile is stored even if the image is dropped afterwards, so later keys are compared
    // with it too. The key itself is left out below, or each image would repeat its own.
    barCounts.emplace(key, current);
    return std::any_of(barCounts.begin(), barCounts.end(), [&](const auto& entry) {
        return entry.first != key && SameBarCountProfiles(entry.second, current, area);
    });
}

}  // namespace

OVRef<OVMatrix> BinarizeUnitImage(const BinarizationKey& key, int deblurMode, const OVRef<OVMatrix>& grey,
                                  LVX_CodeArea& area, DecodeHints* hints, UnitBuildingState& state) {
    // Returns before the lookup, so this mode neither gets a stored image nor leaves an empty one
    // behind.
    if (deblurMode == DM_DEEP_ANALYSIS) return {};
    // Only the value is looked up. A request with the same value but another mode or
    // morphologyKind gets the stored image, so keys that must differ need different values or
    // another state.
    const auto known = state.binaryImages.find(key.value);
    if (known != state.binaryImages.end()) return known->second;

    OVRef<OVMatrix> binary;
    if ((deblurMode & kBinarizingModes) && grey && !grey->empty()) {
        if (deblurMode != DM_THRESHOLD_BINARIZATION) {
            binary = BinarizeWithBlocks(grey, key.value);
        } else if (key.isThreshold) {
            binary = BinarizeByThreshold(key, *grey, area);
        } else {
            binary = BinarizeWithRepairedEdges(key.value, grey, area, state.statistics);
        }
    }
    // Other formats have no bar profile to compare, so their images are always kept.
    if (binary && area.formats.HasAnyFormat(BFG_LINEAR | BFG_POSTAL) &&
        RepeatsAnotherKey(key.value, binary, area, hints, state.barCounts)) {
        binary.Reset();
    }
    // Reached with an empty image too, which answers later requests for this value.
    state.binaryImages.emplace(key.value, binary);
    return binary;
}

bool SameBarCountProfiles(const BarCountProfile& a, const BarCountProfile& b, const LVX_CodeArea& area) {
    if (a.lineCount == 0 || b.lineCount == 0) return false;
    const bool isLinear = area.formats.HasAnyFormat(BFG_LINEAR), isPostal = area.formats.HasAnyFormat(BFG_POSTAL);
    // For a module size of 3 the tolerance is 6: widths that differ by 5 match, by 6 they don't.
    const int tolerance = MathUtils::truncate(2.0 * area.moduleSize);
    int matches = 0;
    for (size_t i = 0; i < std::min(a.runCounts.size(), b.runCounts.size()); ++i) {
        // Run counts must be equal, as one bar more or less may be what makes a row readable.
        if (a.runCounts[i] != b.runCounts[i]) continue;
        const bool hasWidths = i < a.barWidths.size() && i < b.barWidths.size();
        if (isLinear && hasWidths && std::abs(a.barWidths[i] - b.barWidths[i]) < tolerance) ++matches;
        if (isPostal) ++matches;
    }
    const int neededTenths = isPostal ? 9 : 7;
    // The share must be exceeded, not just reached. Of 10 linear rows 8 are enough (80 > 70) and 7
    // aren't; of 4 postal lines all must match, since 30 isn't above 36.
    return matches * 10 > a.lineCount * neededTenths;
}

}  // namespace orvane::lvx
