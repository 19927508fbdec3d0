#include "decode/modes/deblur_mode_list.h"

#include <algorithm>
#include <cstdint>

#include "platform/imaging/sections/section_processor.h"
#include "settings/barcode_stages.h"
#include "settings/task_setting.h"

namespace orvane::lvx {
namespace {

using Modes = std::vector<DeblurModeSetting>;

DeblurModeSetting MakeMode(int mode, int level) {
    DeblurModeSetting setting(mode);
    setting.level = level;
    return setting;
}

Modes::iterator FindMode(Modes& modes, int mode) {
    return std::find_if(modes.begin(), modes.end(),
                        [mode](const DeblurModeSetting& setting) { return setting.GetMode() == mode; });
}

bool UsesStandardModes(const DW_DeblurModes& wrapper) {
    if (!wrapper.taskSetting) return false;
    const auto* stage = GetDecodeBarcodesStage(wrapper.taskSetting->GetSection(OST_DECODING));
    return stage && stage->isDefaultList;
}

// A zone that the network has deblurred already wants no more than its models' level asks for.
Modes ModesForDeblurredZone(Modes& configured, const BarcodeFormatContainer& groups) {
    constexpr int kLeastLevelForDeepAnalysis = 5;
    const uint64_t formats = MapDeblurFormatFlagsToBarcodeFormat(groups);
    int modelLevel = 1;
    for (DeblurModeSetting& setting : configured) {
        if (setting.GetMode() != DM_NEURAL_NETWORK) continue;
        for (const OVRef<LVX_DeblurModelWrapper>& model : setting.CreateDeblurModelWrapper()) {
            if (model->GetModelBarcodeFormats() & formats) modelLevel = std::max(modelLevel, setting.level);
        }
    }
    const int level = modelLevel > 3 ? modelLevel - 2 : 1;
    Modes modes{MakeMode(DM_THRESHOLD_BINARIZATION, level), MakeMode(DM_DIRECT_BINARIZATION, level)};
    if (modelLevel >= kLeastLevelForDeepAnalysis) modes.push_back(MakeMode(DM_DEEP_ANALYSIS, level));
    return modes;
}

// A zone that may be no code at all gets one cheap try.
Modes ModesForDoubtfulZone(const Modes& configured, bool isStandard, int deblurLevel) {
    if (isStandard) return deblurLevel > 0 ? Modes{DeblurModeSetting(DM_DIRECT_BINARIZATION)} : Modes{};
    for (const DeblurModeSetting& setting : configured) {
        const int mode = setting.GetMode();
        if (mode == DM_DIRECT_BINARIZATION || mode == DM_THRESHOLD_BINARIZATION) return {DeblurModeSetting(mode)};
    }
    return {};
}

// The deep analysis of PDF417 lives on what the other modes have found.
Modes ConfiguredModes(Modes& configured, bool isPDF417) {
    for (DeblurModeSetting& setting : configured) {
        if (setting.GetMode() == DM_NEURAL_NETWORK) setting.CreateCTCModelWrapper();  // complete before it is copied
    }
    Modes modes = configured;
    const auto network = FindMode(modes, DM_NEURAL_NETWORK);
    if (network != modes.end()) modes.erase(network);
    if (!isPDF417) return modes;
    const auto deepAnalysis = FindMode(modes, DM_DEEP_ANALYSIS);
    if (deepAnalysis == modes.end()) return modes;
    modes.erase(deepAnalysis);
    modes.emplace_back(DM_DEEP_ANALYSIS);
    return modes;
}

Modes StandardModes(int deblurLevel, bool isPDF417) {
    struct ModeFromLevel {
        int mode, leastLevel;
    };
    static constexpr ModeFromLevel kOrder[] = {
        {DM_BASED_ON_LOC_BIN, 0},
        {DM_THRESHOLD_BINARIZATION, 0},
        {DM_DIRECT_BINARIZATION, 1},
        {DM_DEEP_ANALYSIS, 9},
        {DM_SMOOTHING, 4},
        {DM_GRAY_EQUALIZATION, 7},
        {DM_MORPHING, 9},
    };
    Modes modes;
    for (const ModeFromLevel& entry : kOrder) {
        const bool comesLast = entry.mode == DM_DEEP_ANALYSIS && isPDF417;
        if (!comesLast && deblurLevel >= entry.leastLevel) modes.emplace_back(entry.mode);
    }
    if (isPDF417 && deblurLevel >= 9) modes.emplace_back(DM_DEEP_ANALYSIS);
    return modes;
}

// The hint names the modes that read the zone's duplicates.
Modes HintedModes(const Modes& configured, bool isStandard, DuplicateState hint) {
    constexpr int kStandardLevel = 9;
    struct HintedMode {
        int bit, mode;
    };
    static constexpr HintedMode kHintedModes[] = {{1, DM_BASED_ON_LOC_BIN}, {2, DM_DEEP_ANALYSIS}};
    Modes modes;
    for (const HintedMode& hinted : kHintedModes) {
        if (!(hint & hinted.bit)) continue;
        int level = isStandard ? kStandardLevel : -1;
        for (const DeblurModeSetting& setting : configured) {
            if (!isStandard && setting.GetMode() == hinted.mode) level = setting.level;
        }
        if (level >= 0) modes.push_back(MakeMode(hinted.mode, level));
    }
    return modes;
}

// The network keeps its place among the configured modes, when it has models to read with.
void InsertNetworkMode(Modes& modes, Modes& configured, bool atEnd) {
    const auto network = FindMode(configured, DM_NEURAL_NETWORK);
    if (network == configured.end() || network->CreateCTCModelWrapper().empty()) return;
    if (network == configured.begin()) {
        modes.emplace(modes.begin(), DM_NEURAL_NETWORK);
    } else if (atEnd) {
        modes.emplace_back(DM_NEURAL_NETWORK);
    } else {
        const auto before = FindMode(modes, std::prev(network)->GetMode());
        if (before != modes.end()) modes.emplace(before + 1, DM_NEURAL_NETWORK);
    }
}

}  // namespace

std::vector<DeblurModeSetting> BuildDeblurModeList(const DW_DeblurModes& wrapper) {
    const LocalizedBarcodeObject& zone = *wrapper.localizedBarcode;
    Modes& configured = *wrapper.deblurModes;
    const bool isStandard = UsesStandardModes(wrapper), isPDF417 = zone.formats.IsFormat(BFG_PDF417);
    const bool isDoubtful = zone.networkCheckState == NCS_NOT_JUDGED;
    const DuplicateState hint = zone.duplicateState;

    Modes modes;
    if (zone.deblurredArea) {
        modes = ModesForDeblurredZone(configured, zone.formats);
    } else if (isDoubtful) {
        modes = ModesForDoubtfulZone(configured, isStandard, wrapper.deblurLevel);
    } else if (hint != DUS_NO_DUPLICATE) {
        modes = HintedModes(configured, isStandard, hint);
    } else {
        modes = isStandard ? StandardModes(wrapper.deblurLevel, isPDF417) : ConfiguredModes(configured, isPDF417);
    }
    if (hint == DUS_NO_DUPLICATE) InsertNetworkMode(modes, configured, zone.deblurredArea || isDoubtful);
    return modes;
}

}  // namespace orvane::lvx
