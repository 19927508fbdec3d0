#include "decode/units/unit_building.h"

#include <algorithm>

#include "decode/units/binarization_keys.h"
#include "decode/units/decode_unit_order.h"
#include "decode/units/format_evidence.h"
#include "decode/units/linear_format_judgement.h"
#include "platform/base/ovlog.h"
#include "settings/format_families.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

using Units = std::vector<MultiThreadUnit>;

const char* ShortNameOf(int mode) {
    switch (mode) {
        case DM_SKIP:
            return "SKIP";
        case DM_DIRECT_BINARIZATION:
            return "DIRECT";
        case DM_THRESHOLD_BINARIZATION:
            return "THRESHOLD";
        case DM_GRAY_EQUALIZATION:
            return "GRAY_EQUALIZATION";
        case DM_SMOOTHING:
            return "SMOOTHING";
        case DM_MORPHING:
            return "MORPHING";
        case DM_DEEP_ANALYSIS:
            return "DEEP_ANALYSIS";
        case DM_BASED_ON_LOC_BIN:
            return "BASED_ON_LOC_BIN";
        case DM_SHARPENING_SMOOTHING:
            return "SHARPENING_SMOOTHING";
        default:
            return "unkown";
    }
}

// Keys and formats of a mode

bool BinarizesAnew(int mode) { return mode != DM_DEEP_ANALYSIS && mode != DM_BASED_ON_LOC_BIN; }

// How many binarisation keys the mode's setting allows, of those that suit the image.
int ChooseKeys(const PreparedMode& mode, UnitBuildingState& state) {
    if (!BinarizesAnew(mode.setting.GetMode())) return 1;
    state.binaryImages.clear();
    state.barCounts.clear();
    int keys = 0;
    if (mode.setting.GetMode() == DM_THRESHOLD_BINARIZATION && mode.isFirstThresholdMode) {
        keys = CalcCodeAreaGreyThresholds(*mode.image, mode.codeArea, state.thresholds, state.morphologyKinds,
                                          state.statistics);
    } else {
        state.blockPowers.clear();
        BuildBinarizationBlockPowers(mode.image->GetRows(), mode.image->GetCols(), state.blockPowers, mode.codeArea);
        keys = static_cast<int>(state.blockPowers.size());
    }
    return std::min(std::max(keys, 1), mode.setting.level);
}

// Some modes are worth one or two keys only.
int LimitKeys(const PreparedMode& mode, int keys) {
    const int deblurMode = mode.setting.GetMode();
    if (deblurMode == DM_THRESHOLD_BINARIZATION) {
        if (!mode.isFirstThresholdMode) keys = 1;
    } else if (BinarizesAnew(deblurMode) && deblurMode != DM_DIRECT_BINARIZATION &&
               mode.codeArea.formats.HasAnyFormat(BFG_LINEAR)) {
        keys = 2;
    }
    return mode.codeArea.linearClassificationState == LCS_NOT_CLASSIFIED ? std::min(keys, 2) : keys;
}

// False when no unit of the mode is worth while.
bool UpdateLinearFormats(const PreparedMode& mode, UnitBuildingState& state, uint64_t formats) {
    std::vector<FormatDecodeStat>& records = mode.codeArea.linearDecodeRecords;
    if (!mode.judgesFormats) {
        std::erase_if(records, [formats](const FormatDecodeStat& record) { return !(record.format & formats); });
        return true;
    }
    const bool isPossible = JudgeOnedPossibleFormats(mode, state, formats);
    OVLog::m_instance.WriteTextLog(9, "JudgeOnedPossibleFormats result %d, possible count %d", isPossible,
                                   static_cast<int>(records.size()));
    if (!isPossible) return false;
    return mode.setting.GetMode() == DM_THRESHOLD_BINARIZATION || !HasBars(mode.codeArea) ||
           !RulesOutEveryFormat(records);
}

// Fast-scanned zones are many; only their likeliest formats are tried.
void CutFormatsOfFastScan(LVX_CodeArea& area) {
    constexpr size_t kFormats = 3, kFormatsWithEanUpc = 5;
    std::vector<FormatDecodeStat>& records = area.linearDecodeRecords;
    if (area.localizationMode != LM_ONED_FAST_SCAN || records.size() <= kFormats) return;
    const bool hasEanUpc = std::any_of(records.begin(), records.begin() + kFormats, [](const FormatDecodeStat& record) {
        return (record.format & kEanUpcAFormats) != 0;
    });
    for (size_t i = hasEanUpc ? kFormatsWithEanUpc : kFormats; i < records.size(); ++i) {
        records[i].confidences[0] = records[i].confidences[1] = -1;
    }
}

// The additional unit that reads EAN and UPC codes from their grey profile, once a group of modes

bool IsEanUpcUnit(const MultiThreadUnit& unit) { return (unit.unitFormat & kEanUpcFormats) != 0; }

// Where it belongs among the others; -1 when the zone shows no sign of such a code.
int FindPlaceOfDeblurUnit(const LVX_CodeArea& area, const Units& units) {
    const auto first = std::find_if(units.begin(), units.end(), IsEanUpcUnit);
    if (first != units.end()) {
        return static_cast<int>(first - units.begin()) + ((area.formatFilter & kEanUpcFormats) ? 1 : 0);
    }
    const bool isPossible = std::any_of(area.linearDecodeRecords.begin(), area.linearDecodeRecords.end(),
                                        [](const FormatDecodeStat& record) {
                                            return !IsWithoutConfidence(record) && (record.format & kEanUpcFormats);
                                        });
    return isPossible ? static_cast<int>(units.size()) : -1;
}

void AddEanUpcDeblurUnit(const PreparedMode& mode, uint64_t formats, CodeAreaGrayImgHistInfo& record, Units& units) {
    const LocalizedBarcodeObject& zone = *mode.wrapper.localizedBarcode;
    if (zone.duplicateState != DUS_NO_DUPLICATE && zone.networkCheckState == NCS_REFUSED) return;
    const int place = FindPlaceOfDeblurUnit(mode.codeArea, units);
    const CodeAreaGrayImgHistInfo& firstRecord = mode.wrapper.grayImageRecords.front().second;
    const bool hasFailed = firstRecord.eanUpcUnitBuilt == 1 && firstRecord.elementVerdict == 0;
    formats &= kEanUpcFormats;
    if (place < 0 || hasFailed || formats == 0) return;
    if (formats & BF_UPC_A) formats |= BF_EAN_13;

    MultiThreadUnit unit(&mode.codeArea, mode.setting.GetMode(), DUT_EAN_UPC_DEBLUR);
    unit.unitFormat = unit.hints.formats = formats;
    unit.grayImage = mode.image.get();
    units.insert(units.begin() + place, unit);
    record.eanUpcUnitBuilt = 1;
}

void CompleteEanUpcUnits(const PreparedMode& mode, uint64_t formats, Units& units) {
    auto& records = mode.wrapper.grayImageRecords;
    const int deblurMode = mode.setting.GetMode();
    const auto record = std::find_if(records.begin(), records.end(),
                                     [deblurMode](const auto& entry) { return (entry.first & deblurMode) != 0; });
    if (record == records.end()) return;
    if (record->second.eanUpcUnitBuilt == 0) {
        AddEanUpcDeblurUnit(mode, formats, record->second, units);
    } else if (deblurMode == DM_THRESHOLD_BINARIZATION && !mode.isFirstThresholdMode) {
        const auto ean13 = std::find_if(units.begin(), units.end(),
                                        [](const MultiThreadUnit& unit) { return (unit.unitFormat & BF_EAN_13) != 0; });
        if (ean13 != units.end()) units.erase(ean13);
    }
}

// Once the elements of an EAN or UPC code are settled, nothing else is looked for. Few formats have even bars.
uint64_t LimitFormats(const PreparedMode& mode) {
    const auto& records = mode.wrapper.grayImageRecords;
    const bool isSettled = std::any_of(records.begin(), records.end(), [](const auto& entry) {
        return entry.second.eanUpcUnitBuilt == 1 && entry.second.elementVerdict == 1;
    });
    if (isSettled && mode.setting.GetMode() != DM_DEEP_ANALYSIS) return mode.formats & kEanUpcFormats;
    const uint64_t filter = HasBars(mode.codeArea) ? mode.codeArea.formatFilter : 0;
    return filter != 0 ? mode.formats & filter : mode.formats;
}

}  // namespace

bool BuildModeDecodeUnits(const PreparedMode& mode, UnitBuildingState& state, std::vector<MultiThreadUnit>& units) {
    const uint64_t formats = LimitFormats(mode);
    state.rowCache = MakeOVRefOfObject<ScanRowCache>();
    int keys = ChooseKeys(mode, state);
    if (!UpdateLinearFormats(mode, state, formats)) return false;
    CutFormatsOfFastScan(mode.codeArea);
    keys = LimitKeys(mode, keys);
    OVLog::m_instance.WriteTextLog(9, "DeblurMode_BinCount %s, %d", ShortNameOf(mode.setting.GetMode()), keys);

    for (int i = 0; i < keys; ++i) AddBinDecodeUnits(mode, state, formats, i, units);
    std::sort(units.begin(), units.end(), CompareDecodeUnits);
    ReorderDecodeUnits(units);
    CompleteEanUpcUnits(mode, formats, units);
    return true;
}

}  // namespace orvane::lvx
