/*
 * Judges measured widths and decoded units by how well they fit together. AverageElementWidths
 * turns the colour samples into an ink spread per side, and CompareModuleEstimates decides whether
 * two lots of widths share a module. IsUnitSequencePlausible and IsSequenceComplete check the
 * units that mUnitSequence lists as indices into mUnits. The last two methods find where a row
 * goes on beyond a unit and whether a run of elements still fits there. The samples and
 * mWidths.differences must be measured before the checks that read them.
 */
#include <algorithm>
#include <cstdlib>

#include "oned/characters/format_families.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/width_estimates.h"

namespace orvane::lvx {
namespace {

// Sum and count stay apart so that adding two means weighs each sample equally, even if one side
// has more of them.
struct SampleMean {
    float sum = 0;
    int count = 0;
    void Add(float sample) {
        // A sample of 0 or less was not measured and would pull the mean down.
        if (sample <= 0) return;
        sum += sample;
        ++count;
    }
    SampleMean operator+(const SampleMean& other) const { return {sum + other.sum, count + other.count}; }
};

// Half of what spaces are wider than bars; the old value when one of them wasn't measured.
float SpreadOf(const SampleMean& spaces, const SampleMean& bars, float oldValue) {
    if (spaces.count == 0 || bars.count == 0) return oldValue;
    // Positive when spaces are wider. Spaces of 5 and bars of 3 give 1: moving 1 from each space
    // to each bar would make both 4.
    return (spaces.sum / spaces.count - bars.sum / bars.count) * 0.5f;
}

int SpanOf(const OnedUnit& unit) { return unit.mLastElement - unit.mFirstElement; }

// EAN/UPC digits are as wide as their neighbours, and guards have a few modules only.
bool IsEanUpcUnitPlausible(LVXOnedDecoderBase& decoder, const OnedUnit& unit, const OnedUnit& next, int narrow) {
    constexpr float kLargestWidthDifference = 0.5f;
    if (unit.mKind & OUK_CHARACTER) {
        // A digit beside a guard has no neighbour of its own kind to compare with, so it passes.
        if (!(next.mKind & OUK_CHARACTER)) return true;
        const int width = SpanOf(unit) + 1, nextWidth = SpanOf(next) + 1;
        // Spans of 100 and 150 still pass, as 50 is half of the narrower one; 100 and 151 don't.
        return std::abs(width - nextWidth) <= kLargestWidthDifference * std::min(width, nextWidth);
    }
    // The limits leave room above the nominal 3 modules of a normal guard and 5 of the middle one.
    // With a narrow width of 10, a start may span 50 and a middle guard 80. Other kinds get 0 and
    // pass.
    const int modules = unit.mKind == OUK_START || unit.mKind == OUK_STOP ? 5 : unit.mKind == OUK_MIDDLE_GUARD ? 8 : 0;
    if (modules == 0 || SpanOf(unit) <= modules * narrow) return true;
    // The average may be too small for this guard, so the rows' own estimate gets the last word;
    // -1 means there is none, and the unit fails.
    const int moduleOfRows = decoder.EstimateGuardModuleSize(unit.mKind);
    return moduleOfRows != -1 && SpanOf(unit) <= modules * moduleOfRows;
}

}  // namespace

void LVXOnedDecoderBase::AverageElementWidths() {
    // Without a colour difference the old spread stays as it is.
    if (!(mWidths.differences & WD_COLOURS) || (mBarcodeFormat & (BF_MSI_CODE | BF_INDUSTRIAL_25))) return;
    const int column = mBarcodeFormat & kTwoWidthFormats ? WC_NARROW : WC_MODULE;
    SampleMean spaces[2], bars[2];
    for (int group = 0; group < 4; ++group) {
        // Quarters 0 and 1 make up side 0, quarters 2 and 3 side 1. Each space column is followed
        // by its bar column.
        spaces[group / 2].Add(mWidths.samples[group][column]);
        bars[group / 2].Add(mWidths.samples[group][column + 1]);
    }
    const bool hasTwoSides = (mWidths.differences & WD_HALVES) && (mBarcodeFormat & kEanUpcAFormats);
    for (int side = 0; side < 2; ++side) {
        float& spread = mWidths.inkSpread[side];
        // Unless the two halves are kept apart, both sides get the same spread from all quarters
        // pooled.
        spread = hasTwoSides ? SpreadOf(spaces[side], bars[side], spread)
                             : SpreadOf(spaces[0] + spaces[1], bars[0] + bars[1], spread);
    }
}

bool LVXOnedDecoderBase::CompareModuleEstimates(const std::vector<int>& first, const std::vector<int>& second,
                                                float& firstModule, float& secondModule, bool updateFlag,
                                                bool useLower) {
    constexpr size_t kLeastWidths = 175;
    constexpr float kLargestDifference = 0.25f;
    // Returns without writing either module, so callers must not rely on them after a false from
    // here.
    if (!mUseAltImage && std::min(first.size(), second.size()) < kLeastWidths) return false;
    const WidthBand band{20, false, useLower, -1};
    float a = 0, b = 0;
    EstimateWidthByPercentile(*this, first, band, false, a);
    EstimateWidthByPercentile(*this, second, band, updateFlag, b);
    // Estimates of 4 and 5 count as equal, since 1 isn't more than a quarter of 4, and both
    // modules become 4.5. With 4 and 5.2 each keeps its own.
    const bool isDifferent = std::abs(a - b) > kLargestDifference * std::min(a, b);
    firstModule = isDifferent ? a : (a + b) * 0.5f;
    secondModule = isDifferent ? b : firstModule;
    return isDifferent;
}

bool LVXOnedDecoderBase::IsUnitSequencePlausible() {
    if (mUnitSequence.size() < 2) return true;
    const float narrowPixels = GetAverageWidthSample(-1);
    // In fine units, like the positions of the units. While the length is unknown this is 0, which
    // sends each guard of positive span to the rows' estimate.
    const int narrow = mScanLength > 0 ? static_cast<int>(narrowPixels / mScanLength * kFineRowLength) : 0;
    const OnedUnit &first = mUnits[mUnitSequence.front()], &last = mUnits[mUnitSequence.back()];

    if (mBarcodeFormat & kEanUpcFormats) {
        for (size_t i = 0; i + 1 < mUnitSequence.size(); ++i) {
            if (!IsEanUpcUnitPlausible(*this, mUnits[mUnitSequence[i]], mUnits[mUnitSequence[i + 1]], narrow))
                return false;
        }
    }
    // The loop above takes the last unit only as a neighbour, so the stop of these two formats is
    // checked here.
    const int stopModules = mBarcodeFormat == BF_UPC_E ? 9 : mBarcodeFormat == BF_EAN_8 ? 5 : 0;
    if (stopModules > 0 && last.mKind == OUK_STOP && SpanOf(last) > stopModules * narrow) return false;

    constexpr float kLargestModuleRatio = 1.4f, kLargestMsiStart = 0.4f;
    // The first unit's value must stay below 1.4 times the last one's: 14 against 10 already
    // fails.
    if ((mBarcodeFormat & BF_CODE_128) &&
        first.mCandidates[0].mAuxFlags >= kLargestModuleRatio * last.mCandidates[0].mAuxFlags) {
        return false;
    }
    // An MSI start must be much narrower than the unit after it: at most 40 beside 100.
    return !(mBarcodeFormat & BF_MSI_CODE) || SpanOf(first) <= kLargestMsiStart * SpanOf(mUnits[mUnitSequence[1]]);
}

bool LVXOnedDecoderBase::IsSequenceComplete() {
    constexpr size_t kLeastUnits = 3;
    if (mUnitSequence.size() < kLeastUnits) return false;
    if (mBarcodeFormat == kAddOnFormats) {
        // Start and two or five digits; what follows them is paper.
        constexpr int kLeastEnd = 6000;
        const size_t units = mUnitSequence.size();
        // Four units are a start, two digits and a gap; seven are a start, five digits and a gap.
        // That gap is dropped for good from mUnitSequence, as it would fail the test at the end.
        if (mUnits[mUnitSequence.back()].mKind == OUK_GAP && (units == 4 || units == 7)) mUnitSequence.pop_back();
        if (mUnits[mUnitSequence.back()].mLastElement < kLeastEnd) return false;
    }
    return std::none_of(mUnitSequence.begin(), mUnitSequence.end(),
                        [this](int unit) { return mUnits[unit].mKind == OUK_GAP; });
}

// Gives -1 when the row has no unit for this end. Going left from a unit that begins at element 0
// gives -1 as well.
int LVXOnedDecoderBase::NextElementBeyondEnd(const OnedPositionRecord& end, const LVXOnedRowDecoder& row) {
    const int unit = end.tag >= 0 ? row.mEndUnits[end.tag] : -1;
    if (unit < 0) return -1;
    return end.direction == 1 ? mUnits[unit].mLastElement + 1 : mUnits[unit].mFirstElement - 1;
}

// True means that the window can't be used. `windowStart` receives the far end of the run: from
// element 10 with a count of 6 it is 15 in direction 1 and 5 otherwise. It is written in both
// cases, so check the result before using it. A count of 1 is refused too.
bool LVXOnedDecoderBase::ComputeElementWindow(const OnedPositionRecord& end, const LVXOnedRowDecoder& row,
                                              int startElement, int& windowStart, int elementCount) {
    if (end.direction == 1) {
        windowStart = startElement + elementCount - 1;
        return startElement >= windowStart || windowStart > row.mSpanLast;
    }
    windowStart = startElement - elementCount + 1;
    return startElement <= windowStart || windowStart < row.mSpanFirst;
}

}  // namespace orvane::lvx
