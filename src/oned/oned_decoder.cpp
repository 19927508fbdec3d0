#include "oned/oned_decoder.h"

#include <algorithm>

#include "oned/characters/linear_formats.h"
#include "oned/results/add_on.h"
#include "oned/rows/end_records.h"
#include "oned/sequence/missing_ends.h"
#include "platform/base/ovlog.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

// Fine width of a module by one unit of a Code 128 or EAN/UPC sequence; -1 when the unit is too small to tell.
int MeasureModule(uint64_t format, const OnedUnit& unit) {
    constexpr int kDigitModules = 7, kUpcEStopModules = 6;
    if (format == BF_CODE_128) return unit.mCandidates[0].mAuxFlags;
    const int width = unit.mLastElement - unit.mFirstElement + 1;
    if (unit.mKind & OUK_CHARACTER) return width / kDigitModules;
    return format == BF_UPC_E && unit.mKind == OUK_STOP ? width / kUpcEStopModules : -1;
}

// Characters of one printed symbol share one module width. A wide spread means that characters of two neighbouring
// symbols were joined into one sequence, or that it was read out of step.
bool HasOneModuleWidth(const LVXOnedDecoderBase& decoder) {
    constexpr double kLargestSpread = 1.3;
    std::vector<int> widths;
    widths.reserve(decoder.mUnitSequence.size());
    for (int unit : decoder.mUnitSequence) {
        const int width = MeasureModule(decoder.mBarcodeFormat, decoder.mUnits[unit]);
        if (width >= 0) widths.push_back(width);
    }
    if (widths.size() < 2) return true;
    std::sort(widths.begin(), widths.end());
    const int lowerMedian = widths[widths.size() / 2 - 1];
    return widths.back() < kLargestSpread * lowerMedian && lowerMedian < kLargestSpread * widths.front();
}

// Where a character was lost, its place went to a neighbour. True unless one is much wider than the others.
bool HasEvenCharacters(const LVXOnedDecoderBase& decoder) {
    constexpr double kLargestSpread = 1.35;  // Codabar has two widths
    std::vector<int> widths;
    int widestEnd = 0;
    for (int index : decoder.mUnitSequence) {
        const OnedUnit& unit = decoder.mUnits[index];
        const int width = unit.mLastElement - unit.mFirstElement + 1;
        if (unit.mKind & OUK_CHARACTER) {
            widths.push_back(width);
        } else {
            widestEnd = std::max(widestEnd, width);
        }
    }
    if (widths.empty()) return true;
    std::sort(widths.begin(), widths.end());
    const int median = widths[widths.size() / 2];
    if (widths.back() >= kLargestSpread * median || median >= kLargestSpread * widths.front()) return false;
    // A few narrow elements at the ends of an ITF code say little about where it ends.
    constexpr double kWidestEnd = 1.5, kWidestMsiEnd = 0.7;
    return decoder.mBarcodeFormat == BF_ITF ||
           widestEnd < median * (decoder.mBarcodeFormat == BF_MSI_CODE ? kWidestMsiEnd : kWidestEnd);
}

// Whether the units of the sequence are as wide as those of one symbol.
bool HasPlausibleWidths(const LVXOnedDecoderBase& decoder) {
    constexpr uint64_t kWithFixedModules = BF_CODE_128 | kEanUpcFormats;
    constexpr uint64_t kWithEvenCharacters = kTwoWidthFormats | BF_MSI_CODE | BF_CODE_93;
    if (decoder.mBarcodeFormat & kWithFixedModules) return HasOneModuleWidth(decoder);
    return decoder.mNoStartStop || !(decoder.mBarcodeFormat & kWithEvenCharacters) || HasEvenCharacters(decoder);
}

}  // namespace

void LVXOnedDecoder::FinishRowCollection(const OnedPositionRecord&, const OnedPositionRecord&, bool) {}

OVRef<matrixcore::Result> LVXOnedDecoder::DecodePass(bool reverse, bool keepRows) {
    constexpr int kDataBarCharacterElements = 8;
    PlanScanRows();
    PrepareScanRows(reverse, keepRows);
    UpdateAverageRowSpan(reverse);
    SortRowGroups();
    for (const OVRef<LVXOnedRowDecoder>& row : mScanRows) row->mEndStates[0] = row->mEndStates[3] = kUnreadEnd;
    if (!MergeRowResults(reverse)) return {};

    OVLog::m_instance.WriteTextLog(9, "currentDecodeRows size : %d", static_cast<int>(mRows.size()));
    VoteCandidatePatterns();
    if (IsStopRequested()) return {};
    RefineVotedSequence();
    if (!IsSequenceComplete() || !HasPlausibleWidths(*this)) return {};
    if ((mBarcodeFormat & BF_GS1_DATABAR) &&
        mUnits[mUnitSequence.front()].mCandidates[0].mElementCount < kDataBarCharacterElements) {
        return {};
    }
    if (mNoStartStop && !AddMissingEnds(*this)) return {};
    const bool isAddOn = (mBarcodeFormat & kAddOnFormats) != 0;
    const OVRef<matrixcore::Result> result = DecodeRowPatterns(reverse);
    return result && isAddOn && !IsAddOnSeenOnRows(*this, result->text) ? OVRef<matrixcore::Result>() : result;
}

}  // namespace orvane::lvx
