#include <algorithm>
#include <cmath>
#include <numeric>

#include "oned/characters/fragment_decoder.h"
#include "oned/characters/linear_formats.h"
#include "oned/characters/width_scoring.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/edge_view.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"

namespace orvane::lvx {
namespace {

using Elements = LVXIFragmentDecoder::Elements;

int NearestInt(double value) { return static_cast<int>(std::lround(value)); }

// The widths of an end region. Elements that are nothing but ink spread are left out.
void CollectWidths(const Elements& elements, int first, int last, int spread, OnedWorkingLists& lists) {
    const int count = last - first + 1;
    lists.widths.resize(count);
    lists.elements.resize(count);
    int* const widths = lists.widths.data();
    int* const places = lists.elements.data();
    int kept = 0;
    for (int i = first; i <= last; ++i) {
        widths[kept] = elements[i].finerLength + (elements[i].colour == kPaper ? -spread : spread);
        places[kept] = i;
        if (widths[kept] >= 1) ++kept;
    }
    lists.widths.resize(kept);
    lists.elements.resize(kept);
}

// From the leading edge of each element to the trailing edge of the next, in tenths.
void CollectPairWidths(const EdgeView& edges, int first, int last, std::vector<int>& widths) {
    for (int i = first; i < last; ++i) widths.push_back(edges.TenthsOf(i, i + 1));
    widths.push_back(0);  // the last element has no neighbour
}

// Positions in the list of widths become elements of the row. False when the pattern reaches beyond the list.
bool MapToElements(const std::vector<int>& elements, bool takesGap, OnedPattern& pattern) {
    if (takesGap) ++pattern.mLastElement;
    if (pattern.mLastElement >= static_cast<int>(elements.size())) return false;
    pattern.mFirstElement = elements[pattern.mFirstElement];
    pattern.mLastElement = elements[pattern.mLastElement];
    return true;
}

int AddEndUnit(LVXOnedDecoderBase& decoder, const OnedPattern& pattern, bool atStart) {
    int index = -1;
    OnedUnit& unit = decoder.NewUnit(index);
    unit.mKind = atStart ? OUK_START : OUK_STOP;
    unit.mScore = pattern.mMatchScore;
    unit.mFirstElement = pattern.mFirstElement;
    unit.mLastElement = pattern.mLastElement;
    unit.mCandidates[0] = pattern;
    return index;
}

void PrepareOptions(const OnedFragmentContext& context, int first, int last) {
    OnedMatchOptions& options = *context.options;
    if (context.decoder->mBarcodeFormat != 0) options.format = context.decoder->mBarcodeFormat;
    options.measureScale = true;
    for (int i = first; i <= last; ++i) {
        const SegmentInfo& element = (*context.elements)[i];
        if (element.length == 0) continue;
        options.finePerPixel = element.finerLength / element.length;
        break;
    }
}

}  // namespace

void LVXIFragmentDecoder::FindElementAtPosition(std::pair<int, int>& range, const Elements& elements, int first,
                                                int last, bool fromStart, uint64_t format, float divisor) const {
    constexpr int kShortAddOn = 20, kShortDataBar = 35;
    constexpr int kMatrixElements = 8, kTelepenElements = 14, kIndustrialElements = 8;
    const int count = last - first + 1;
    range = {-1, -1};
    if (count < 3) return;
    if (format == kAddOnFormats && count < kShortAddOn) divisor = 2;
    const int fineReach = NearestInt(kFineRowLength / divisor);
    const int reach = format == BF_GS1_DATABAR_OMNIDIRECTIONAL && count < kShortDataBar ? NearestInt(count / 1.5)
                                                                                        : NearestInt(count / divisor);
    if (fromStart) {
        int end = first + reach;
        if (format == BF_MATRIX_25) end = std::max(end, kMatrixElements);
        if (format & kTelepenFormats) end = std::max(end, kTelepenElements);
        for (int i = first; i <= last; ++i) {
            if (elements[i].finerStart + elements[i].finerLength <= fineReach) continue;
            end = std::max(end, i);
            break;
        }
        if (format == BF_INDUSTRIAL_25) end = std::max(end, first + kIndustrialElements - 1);
        range = {first, std::min(end, last)};
        return;
    }
    int start = last - reach;
    if (format == BF_MATRIX_25) start = std::min(start, last - kMatrixElements);
    for (int i = last; i >= first; --i) {
        if (elements[i].finerStart >= kFineRowLength - fineReach) continue;
        start = std::min(start, i);
        break;
    }
    if (format & kTelepenFormats) start = std::max(start, last - kTelepenElements);
    if (format == BF_INDUSTRIAL_25) start = std::min(start, last - kIndustrialElements + 1);
    range = {std::max(start, first), last};
}

bool LVXIFragmentDecoder::FindEndPatternUnits(OnedFragmentContext& context, int firstElement, int lastElement,
                                              std::vector<int>& unitIndices, std::vector<int>*, bool atStart,
                                              bool edgesReversed) const {
    if (!context.elements || !context.params || !context.options) return false;
    const Elements& elements = *context.elements;
    const int count = static_cast<int>(elements.size());
    if (firstElement < 0 || firstElement >= count || lastElement >= count) return false;
    int first = firstElement, last = lastElement;
    while (first <= lastElement && elements[first].colour != kInk) ++first;
    while (last >= 1 && elements[last].colour != kInk) --last;
    if (last < first || elements[last].colour != kInk) return false;

    PrepareOptions(context, first, last);
    OnedMatchOptions& options = *context.options;
    if (options.format & kTwoWidthFormats) {
        if (options.narrowWidth == -1 || options.wideWidth == -1) return false;
        options.mode = 1;
    }
    LVXOnedDecoderBase& decoder = *context.decoder;
    if (decoder.mNoStartStop) {
        // The outermost character takes the place of the missing pattern.
        OnedFragmentParams params;
        FillFragmentParams(params, 0, 0);
        OnedFragmentContext characterContext = context;
        characterContext.params = &params;
        ContinousOnedUnit run;
        if (BuildPatternList(characterContext, edgesReversed, firstElement, lastElement, run, atStart ? 1 : -1, 1,
                             false)) {
            decoder.mUnits[run.mUnitIndices.front()].mKind = atStart ? OUK_START : OUK_STOP;
            unitIndices.push_back(run.mUnitIndices.front());
            return true;
        }
    }

    const int spread = static_cast<int>(options.finePerPixel * (atStart ? options.startSpread : options.stopSpread));
    OnedWorkingLists& lists = decoder.mWorkingLists;
    CollectWidths(elements, first, last, spread, lists);
    const int kept = static_cast<int>(lists.widths.size());
    if (kept == 0 || (atStart && kept < last - first + 1)) return false;
    lists.pairWidths.clear();
    if (context.edges && !context.edges->empty()) {
        CollectPairWidths({*context.edges, edgesReversed}, first, last, lists.pairWidths);
    }
    OnedPattern pattern;
    SelectEndPatternRow(context, pattern, atStart);
    std::vector<OnedPattern>& patterns = lists.ends;
    patterns.clear();
    MatchStartStop(context, lists.widths, lists.pairWidths, pattern, patterns, atStart);

    const size_t earlier = unitIndices.size();
    unitIndices.reserve(earlier + patterns.size());
    const bool takesGap = atStart && (options.format & kGapFormats) != 0;
    for (OnedPattern& match : patterns) {
        if (!MapToElements(lists.elements, takesGap, match)) continue;
        if (context.endFilter && !context.endFilter->AcceptsEnd(match, atStart)) continue;
        unitIndices.push_back(AddEndUnit(decoder, match, atStart));
    }
    return unitIndices.size() > earlier;
}

// The first one, where a format has several start patterns.
void LVXIFragmentDecoder::SelectEndPatternRow(OnedFragmentContext& context, OnedPattern& pattern, bool atStart) const {
    const LinearFormat* entry = FindLinearFormat(context.options->format);
    if (entry) pattern.mSymbolValue = atStart ? entry->ends.firstStart : entry->ends.stop;
}

bool LVXIFragmentDecoder::MatchStartStop(OnedFragmentContext& context, const std::vector<int>& widths,
                                         const std::vector<int>& pairWidths, OnedPattern& pattern,
                                         std::vector<OnedPattern>& patterns, bool atStart) const {
    return TakeEndPattern(context, pattern, atStart) &&
           MatchFromEnd(context, widths, pairWidths, pattern, patterns, atStart);
}

bool LVXIFragmentDecoder::TakeEndPattern(const OnedFragmentContext& context, OnedPattern& pattern, bool atStart) {
    const OVArray<int>* own = atStart ? context.nonstandardStart : context.nonstandardStop;
    if (context.nonstandard && own && own->size() > 0) {
        pattern.mWidthTable = own->data();
        pattern.mElementCount = static_cast<int>(own->size());
        return true;
    }
    const int row = pattern.mSymbolValue;
    if (row < 0) return false;
    pattern.mWidthTable = atStart ? StartPatternTable[row] : StopPatternTable[row];
    pattern.mElementCount = atStart ? StartPatternLengths[row] : StopPatternLengths[row];
    return true;
}

bool LVXIFragmentDecoder::MatchFromEnd(OnedFragmentContext& context, const std::vector<int>& widths,
                                       const std::vector<int>& pairWidths, const OnedPattern& pattern,
                                       std::vector<OnedPattern>& patterns, bool atStart) {
    const ElementWidths elements{widths.data(), static_cast<int>(widths.size()), pairWidths.data()};
    const int start = atStart ? 0 : elements.count - 1, step = atStart ? 2 : -2;  // a pattern starts with a bar
    return context.options->edgeMode ? MatchPatternForward(context, elements, start, pattern, patterns, step, true)
                                     : MatchPatternReverse(context, elements, start, pattern, patterns, step);
}

void LVXIFragmentDecoder::FindGuardUnits(const Elements& elements, LVXOnedDecoderBase* decoder, int firstElement,
                                         int lastElement, std::vector<int>& unitIndices, bool atStart) const {
    constexpr int kModuleTenths = 10;
    constexpr int kDecayedTenths = 9;
    const int row = !atStart && decoder->mBarcodeFormat == BF_UPC_E ? 1 : 0;
    const int* guard = StopPatternTable[row];
    const int length = StopPatternLengths[row];
    const int count = lastElement - firstElement + 1;
    std::vector<int> widths;
    for (int i = firstElement; i <= lastElement; ++i) widths.push_back(elements[i].finerLength);

    const int outermost = atStart ? 0 : count - length;
    for (int index = outermost; index >= 0 && index + length <= count; index += atStart ? 2 : -2) {
        const int* window = widths.data() + index;
        const int moduleWidth =
            decoder->mUseAltImage ? std::accumulate(window, window + length, 0) / length : kModuleTenths;
        const int score = std::min(ScoreWidthPattern(moduleWidth, window, length, guard, 1), 100);
        if (score <= 0) continue;
        OnedPattern pattern;
        std::copy_n(guard, length, pattern.mValues);
        pattern.mElementCount = length;
        pattern.mFirstElement = firstElement + index;
        pattern.mLastElement = pattern.mFirstElement + length - 1;
        pattern.mMatchScore = score;
        pattern.mScore = DecayScore(score, std::abs(index - outermost), count, kDecayedTenths);
        unitIndices.push_back(AddEndUnit(*decoder, pattern, atStart));
    }
}

void LVXIFragmentDecoder::ScoreStartStopWidths(const Elements& elements, OnedScanRange& range, uint64_t format) const {
    if (format == BF_GS1_DATABAR_LIMITED) return;
    range.score = 0;
    const LinearFormat* entry = FindLinearFormat(format);
    if (!entry || entry->ends.stop < 0) return;
    const EndPatternRows& rows = entry->ends;
    std::vector<int> widths;
    for (const SegmentInfo& element : elements) widths.push_back(element.finerLength);
    int startScore = 0;
    for (int row = rows.firstStart; row <= rows.lastStart; ++row) {
        startScore =
            std::max(startScore, ScoreEndWidths(widths, StartPatternTable[row], StartPatternLengths[row], true));
    }
    const int stopScore = ScoreEndWidths(widths, StopPatternTable[rows.stop], StopPatternLengths[rows.stop], false);
    range.score = (startScore + stopScore) >> 1;
}

}  // namespace orvane::lvx
