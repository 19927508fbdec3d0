/*
 * Turns one binarisation key of a prepared zone into decode units, each with the formats to look
 * for. Deep analysis gets at most one deblurring unit; other modes get a BinUnits pass over the
 * list of formats. That pass drops formats that weren't asked for, don't suit the zone, are
 * covered by a related one or lack evidence from the quick scan, and fills in bin, formats and
 * scan statistics for the rest. It widens allowed on the way, so later formats see what earlier
 * ones added. Units point into the zone, which has to outlive them.
 */
#include <algorithm>
#include <bit>
#include <iterator>
#include <span>
#include <utility>

#include "decode/units/format_evidence.h"
#include "decode/units/unit_building.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/parameters/barcode_format_setting.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"
#include "settings/mode_values.h"

// The decode units of one binarisation key.
namespace orvane::lvx {
namespace {

using Units = std::vector<MultiThreadUnit>;

// What the plain units of a zone with bars may read.
constexpr uint64_t kFormatsOfPlainUnits = kPlainLinearFormats | BF_GS1_DATABAR_LIMITED | BF_NONSTANDARD_BARCODE |
                                          BF_GS1_COMPOSITE | BF_PHARMACODE_ONE_TRACK | kAddOnFormats;
// Used for two questions: which formats suit a DataBar zone, and which need a record of the quick
// scan before AddUnit makes a unit.
constexpr uint64_t kScannedFormats = kFormatsOfPlainUnits | BF_GS1_DATABAR | kLinearFormatMask;

constexpr uint64_t kCommonFormats = 0xFF;  // from Code 39 to UPC-A

constexpr uint64_t kPartsOfComposites = kFormatsWithComponent | kComponentFormats;

uint64_t FormatOfMatrixZone(const BarcodeFormatContainer& groups) {
    static constexpr FormatGroup kInOrder[] = {
        {BFG_PDF417, BF_PDF417},
        {BFG_QR, BF_QR_CODE},
        {BFG_DATAMATRIX, BF_DATAMATRIX},
        {BFG_AZTEC, BF_AZTEC},
        {BFG_MAXICODE, BF_MAXICODE},
        {BFG_MICRO_QR, BF_MICRO_QR},
        {BFG_MICRO_PDF417, BF_MICRO_PDF417},
        {BFG_DOTCODE, BF_DOTCODE},
    };
    static_assert(GroupsIn(kInOrder) == kMatrixGroups, "no unit would read the missing group");
    // The first match wins, so a zone marked as both QR and DataMatrix counts as QR. Without a
    // matrix group the result is 0.
    for (const FormatGroup& entry : kInOrder) {
        if (groups.HasAnyFormat(entry.group)) return entry.formats;
    }
    return 0;
}

// Deblurring

uint64_t FormatsToDeblur(const LVX_CodeArea& area) {
    constexpr uint64_t kLinear = kPlainLinearFormats | BF_GS1_DATABAR_LIMITED | BF_GS1_COMPOSITE;
    const BarcodeFormatContainer& groups = area.formats;
    if (groups.IsFormat(BFG_LINEAR)) return kLinear | BF_PHARMACODE_ONE_TRACK;
    if (groups.HasAnyFormat(BFG_DATABAR)) {
        // Linear formats are left out only if the zone has no linear group and its DataBar is
        // marked as stacked.
        const bool isSurelyStacked = !groups.HasAnyFormat(BFG_LINEAR) && area.dataBar.stacked;
        return isSurelyStacked ? BF_GS1_DATABAR | BF_GS1_COMPOSITE : kLinear | BF_GS1_DATABAR;
    }
    const uint64_t format = FormatOfMatrixZone(groups);
    // A format that can be the component of a composite brings the composite along. 0 stays 0,
    // which gives no unit.
    return format & kComponentFormats ? format | BF_GS1_COMPOSITE : format;
}

void AddDeblurUnit(const PreparedMode& mode, uint64_t formats, Units& units) {
    constexpr float kLongestEdge = 5000;  // pixels
    LVX_CodeArea& area = mode.codeArea;
    if (HasBars(area) && RulesOutEveryFormat(area.linearDecodeRecords)) return;
    // What was asked for is cut down to what suits the zone; if nothing is left, no unit is made.
    formats &= FormatsToDeblur(area);
    const float length = std::max(area.GetEdges()[0].GetRealLength(), area.GetEdges()[1].GetRealLength());
    // An edge of exactly 5000 pixels still passes.
    if (formats == 0 || length > kLongestEdge) return;
    // The reference holds only until units grows again.
    MultiThreadUnit& unit = units.emplace_back(&area, DM_DEEP_ANALYSIS, DUT_DEBLUR);
    unit.unitFormat = unit.hints.formats = formats;
    unit.grayImage = (mode.invertedImage ? mode.invertedImage : mode.image).get();
    unit.hints.refinedBounds = &area.refinedBounds;
}

// Plain decoding

const LVX_BarcodeFormatSpecification* FindAddOnSpecification(const PreparedMode& mode, uint64_t formats) {
    for (const LVX_BarcodeFormatSpecification* specification : *mode.wrapper.formatSpecifications) {
        // The list may hold null entries. The first specification that fits and wants add-ons is
        // returned.
        if (!specification || !(specification->GetBarcodeFormatIds() & formats)) continue;
        if (specification->enableAddOnCode > 0) return specification;
    }
    return nullptr;
}

// 0 has no single bit either, so it counts as a combination and IsAskedFor turns it down.
bool IsCombination(uint64_t format) { return !std::has_single_bit(format); }

// Builds the units of one binarisation key, one a format.
class BinUnits {
public:
    // Asking for composites also allows their parts. They are added before the common formats are
    // counted, so they may turn one common format into several.
    BinUnits(const PreparedMode& mode, const UnitBuildingState& state, uint64_t formats, int binIndex, Units& units)
        : mode(mode),
          area(mode.codeArea),
          records(mode.codeArea.linearDecodeRecords),
          state(state),
          binIndex(binIndex),
          units(units),
          allowed(formats & BF_GS1_COMPOSITE ? formats | kPartsOfComposites : formats),
          wantsOneCommonFormat(std::popcount(allowed & kCommonFormats) == 1) {}
    void Add();

private:
    bool IsAskedFor(uint64_t format) const;
    bool IsPostal() const;
    bool SuitsZone(uint64_t format) const;
    bool IsCoveredByAnother(uint64_t format) const;
    bool WantsAddOns() const;
    bool PassesZoneFilter(uint64_t format) const;
    const FormatDecodeStat* FindEvidence(uint64_t format) const;
    bool HasEvidence(uint64_t format) const;
    bool TakeStatistics(MultiThreadUnit& unit, uint64_t format) const;
    void SetBin(MultiThreadUnit& unit) const;
    void SetFormats(MultiThreadUnit& unit, uint64_t format) const;
    bool AddUnit(uint64_t format);

    const PreparedMode& mode;
    LVX_CodeArea& area;
    const std::vector<FormatDecodeStat>& records;
    const UnitBuildingState& state;
    const int binIndex;
    Units& units;
    // Has to stay above wantsOneCommonFormat: members are initialised in the order of their
    // declaration, and that one is computed from allowed.
    uint64_t allowed;
    const bool wantsOneCommonFormat;
};

bool BinUnits::IsAskedFor(uint64_t format) const {
    // The two-digit add-on speaks for both lengths, as Add replaces it with kAddOnFormats; a unit
    // for the five-digit one would be a second try at the same.
    if (IsCombination(format) || format == BF_FIVE_DIGIT_ADD_ON) return false;
    if (format == BF_TWO_DIGIT_ADD_ON) return WantsAddOns();
    // A UPC-A code has the same bars as an EAN-13 code with a leading zero, so it gets no unit
    // beside EAN-13.
    if (format == BF_UPC_A && (allowed & BF_EAN_13)) return false;
    return (format & allowed) != 0;
}

// Add-ons belong to an EAN or UPC code.
bool BinUnits::WantsAddOns() const {
    return (allowed & kEanUpcFormats) && FindAddOnSpecification(mode, kEanUpcFormats) != nullptr;
}

bool BinUnits::IsPostal() const {
    const BarcodeFormatContainer& groups = area.formats;
    return groups.HasAnyFormat(BFG_POSTAL) && !groups.HasAnyFormat(BFG_DATABAR);
}

bool BinUnits::SuitsZone(uint64_t format) const {
    const BarcodeFormatContainer& groups = area.formats;
    // The order of these tests decides for zones with several groups: linear comes first, then
    // DataBar, postal and matrix.
    if (groups.IsFormat(BFG_LINEAR)) return (format & (kFormatsOfPlainUnits | kTelepenFormats)) != 0;
    if (groups.HasAnyFormat(BFG_DATABAR)) return (format & kScannedFormats) != 0;
    if (IsPostal()) return (format & kPostalFormats) != 0;
    // One matrix format at most passes. A zone of no known group gives 0 here, which equals no
    // single format.
    return format == FormatOfMatrixZone(groups);
}

// Formats that the unit of a related one reads as well.
bool BinUnits::IsCoveredByAnother(uint64_t format) const {
    struct Cover {
        uint64_t format, by;
    };
    static constexpr Cover kCovers[] = {
        {BF_GS1_DATABAR_TRUNCATED, BF_GS1_DATABAR_OMNIDIRECTIONAL},
        {BF_GS1_DATABAR_STACKED, BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL},
        {BF_CODE_39_EXTENDED, BF_CODE_39},
        {BF_CODE_32, kCode39Formats},
        {BF_TELEPEN_NUMERIC, BF_TELEPEN},
    };
    // With Code 39 and its extended form allowed, the extended one is dropped here and SetFormats
    // lets the Code 39 unit report it.
    return std::any_of(std::begin(kCovers), std::end(kCovers),
                       [&](const Cover& cover) { return cover.format == format && (allowed & cover.by); });
}

bool BinUnits::PassesZoneFilter(uint64_t format) const {
    const uint64_t filter = area.formatFilter == BF_CODE_39_EXTENDED ? uint64_t(BF_CODE_39) : area.formatFilter;
    // A filter of 0 lets all formats pass.
    return filter == 0 || (filter & format);
}

bool IsEvidenceFor(const FormatDecodeStat& record, uint64_t format) {
    if (format == BF_CODE_39_EXTENDED) return record.format == BF_CODE_39;
    if (format == BF_TELEPEN_NUMERIC) return record.format == BF_TELEPEN;
    // Sharing one bit is enough because format may be a group, as when TakeStatistics looks for
    // kEanUpcAFormats.
    return (record.format & format) != 0;
}

const FormatDecodeStat* BinUnits::FindEvidence(uint64_t format) const {
    const auto record = std::find_if(records.begin(), records.end(),
                                     [format](const FormatDecodeStat& entry) { return IsEvidenceFor(entry, format); });
    // The pointer leads into records, and TakeStatistics computes an index from it, so this must
    // not return a copy.
    return record == records.end() ? nullptr : &*record;
}

// A format is tried when the quick scan found it nearly as likely as the best one. When only one of the common formats
// is asked for, it is enough that it wasn't ruled out. Whoever wants add-ons gets a try in any case.
bool BinUnits::HasEvidence(uint64_t format) const {
    constexpr double kLeastShareOfBest = 0.3;
    if (wantsOneCommonFormat) {
        const FormatDecodeStat* judged = FindEvidence(format);
        // A format without a record fails as well as one with negative confidence; 0 passes here,
        // though not below.
        return judged && BetterConfidence(*judged) >= 0;
    }
    int best = 0, own = 0;
    for (const FormatDecodeStat& record : records) {
        best = std::max(best, BetterConfidence(record));
        if (IsEvidenceFor(record, format)) own = BetterConfidence(record);
    }
    // With a best confidence of 85 the limit is 25.5, cut to 25. The floor of 1 matters when the
    // best is below 4: a best of 2 would give 0 and let formats without any evidence through.
    if (own >= std::max(1, MathUtils::truncate(best * kLeastShareOfBest))) return true;
    const auto* specification = FindUnitFormatSpecification(format, *mode.wrapper.formatSpecifications);
    return specification && specification->enableAddOnCode > 0;
}

void BinUnits::SetBin(MultiThreadUnit& unit) const {
    const bool byThreshold = unit.deblurMode == DM_THRESHOLD_BINARIZATION && mode.isFirstThresholdMode;
    const std::vector<int>& levels = byThreshold ? state.thresholds : state.blockPowers;
    // An index beyond the list leaves the bin fields of the unit as they were constructed.
    if (binIndex < static_cast<int>(levels.size())) {
        unit.binLevel = levels[binIndex];
        unit.binIndex = binIndex;
        // Only the length of thresholds was checked, so morphologyKinds needs an entry for each
        // threshold.
        if (byThreshold) unit.binFlag = state.morphologyKinds[binIndex];
    }
    unit.grayImage = (mode.invertedImage ? mode.invertedImage : mode.image).get();
    // In this mode the prepared image itself serves as the binary one, even if an inverted image
    // serves as the grey one.
    if (unit.deblurMode == DM_BASED_ON_LOC_BIN) unit.binaryImage = mode.image;
}

// The unit is named after its main format and may report related ones.
void BinUnits::SetFormats(MultiThreadUnit& unit, uint64_t format) const {
    unit.unitFormat = unit.hints.formats = format;
    // Add doesn't put add-ons into allowed, so the masking at the end could remove them.
    if (format == kAddOnFormats) return;
    if (format & kCode39Formats) {
        if (allowed & BF_CODE_39_EXTENDED) unit.unitFormat = BF_CODE_39_EXTENDED;
        unit.hints.formats |= kCode39Formats | BF_CODE_32;
    } else if (format == BF_TELEPEN) {
        unit.hints.formats |= BF_TELEPEN_NUMERIC;
    }
    // The related formats were added without asking; this takes away those that aren't allowed. If
    // just Code 39 and Code 32 are allowed, the unit is named Code 39 and may report both.
    unit.unitFormat &= allowed;
    unit.hints.formats &= allowed;
}

// Takes over how the quick scan saw the format. False when it didn't see it at all.
bool BinUnits::TakeStatistics(MultiThreadUnit& unit, uint64_t format) const {
    constexpr unsigned kNoDirection = 2;
    if (records.empty()) return false;
    const bool isAddOn = format == kAddOnFormats, isEanUpcA = (format & kEanUpcAFormats) != 0;
    // Add-ons have no record of their own and borrow the first one. EAN and UPC-A are looked up as
    // one group, so a record of either serves both.
    const FormatDecodeStat* record = isAddOn ? &records[0] : FindEvidence(isEanUpcA ? kEanUpcAFormats : format);
    if (!record) return false;
    unit.statisticsIndex = static_cast<int>(record - records.data());
    unit.noStartStop = record->noStartStop;
    if (isAddOn) return true;
    unit.directionConfidence = BetterConfidence(*record);
    // The scan directions keep their initial values for this group.
    if (isEanUpcA) return true;

    const int forward = record->confidences[0], reversed = record->confidences[1];
    const auto isLikely = [&unit](int confidence) {
        // A direction needs half of the better confidence: with 80, a direction with 40 is tried
        // and one with 39 isn't.
        return confidence >= 0 && confidence * 2 >= unit.directionConfidence;
    };
    unit.scanDirections[0] = isLikely(forward) ? 0 : kNoDirection;
    unit.scanDirections[1] = isLikely(reversed) ? 1 : kNoDirection;
    // The likelier direction goes first. Forward 30 and reversed 80 give {2, 1}, which becomes {1,
    // 2}: reversed, then none.
    if (forward < reversed) std::swap(unit.scanDirections[0], unit.scanDirections[1]);
    return true;
}

// True when the unit reads all formats of the zone.
bool BinUnits::AddUnit(uint64_t format) {
    MultiThreadUnit unit(&area, mode.setting.GetMode(), DUT_PLAIN);
    // In a postal zone the first format to get here takes all allowed postal ones along, which is
    // why Add stops after this unit.
    if (IsPostal()) format |= allowed & kPostalFormats;
    const auto own = std::find_if(records.begin(), records.end(),
                                  [format](const FormatDecodeStat& record) { return record.format == format; });
    // False means here that no unit was added, and Add goes on. This also stops formats that
    // HasEvidence let through just because add-ons are wanted.
    if (own != records.end() && IsWithoutConfidence(*own)) return false;

    SetBin(unit);
    SetFormats(unit, format);
    // A scanned format without a record gets no unit; formats outside this set need none.
    if ((format & kScannedFormats) && !TakeStatistics(unit, format)) return false;
    unit.hints.refinedBounds = &area.refinedBounds;
    units.push_back(unit);
    return IsPostal();
}

void BinUnits::Add() {
    // format is a copy, so replacing it below leaves the table as it is.
    for (uint64_t format : std::span(PARAEXPORT_iOVBarcodeFormats, PARAEXPORT_BARCODE_FORMAT_COUNT)) {
        if (!IsAskedFor(format) || !SuitsZone(format) || IsCoveredByAnother(format)) continue;
        if (format == BF_TWO_DIGIT_ADD_ON) {
            format = kAddOnFormats;
        } else if (format == BF_GS1_DATABAR_TRUNCATED) {
            format = BF_GS1_DATABAR_OMNIDIRECTIONAL;
        } else if (format == BF_GS1_DATABAR_STACKED) {
            format = BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL;
        } else if (format == BF_CODE_32) {
            format = BF_CODE_39;
        }
        // Without this, SetFormats would mask a replaced format away: if only Code 32 is asked
        // for, the unit is one for Code 39, which allowed didn't hold.
        if (format != kAddOnFormats) allowed |= format;
        // Evidence is asked only of zones with bars, and for the format after its replacement.
        if (!PassesZoneFilter(format) || (HasBars(area) && !HasEvidence(format))) continue;
        if (AddUnit(format)) return;
    }
}

}  // namespace

void AddBinDecodeUnits(const PreparedMode& mode, const UnitBuildingState& state, uint64_t formats, int binIndex,
                       std::vector<MultiThreadUnit>& units) {
    if (mode.setting.GetMode() == DM_DEEP_ANALYSIS) {
        // Neither state nor binIndex has a say in the deblurring unit.
        AddDeblurUnit(mode, formats, units);
    } else {
        BinUnits(mode, state, formats, binIndex, units).Add();
    }
}

}  // namespace orvane::lvx
