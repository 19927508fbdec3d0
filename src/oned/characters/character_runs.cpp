/*
 * Decodes a run of characters from a row of elements, window by window and in either direction.
 * BuildPatternList checks its input, sets up the options and lets a CharacterRun move the window;
 * for each window it works out widths, makes units and has DecodeCharacterWindow fill them. Code
 * 128 windows that fail get a second, loose try if edges are known. With edges, CheckCounts at
 * last compares the characters of EAN/UPC and Code 128 with the lengths of their elements.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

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

// Bounds the width buffers of BuildPatternList, which refuses larger windows.
constexpr int kMostElements = 16;
constexpr int kCode128Modules = 11;  // of a character

// A weak character makes the next one less credible too: they may have lost their step.
constexpr float kShareOfEarlierLoss = 0.1f;

// Both ends belong to the range.
struct ElementRange {
    int first, last;
};

bool HasEdges(const OnedFragmentContext& context) { return context.edges && !context.edges->empty(); }

// Widths of five pairs of neighbours from an element on, in modules.
struct PairWidths {
    // A bar and the space beside it keep their common width when ink spreads, as one gains what
    // the other loses. A character of 2, 1, 2, 2, 2, 2 modules gives 3, 3, 4, 4, 4. Without any
    // span the values are 0.
    PairWidths(const EdgeView& edges, ElementRange range) {
        const float module = edges.SpanOf(range.first, range.last) / kCode128Modules;
        for (int i = 0; i < 5; ++i) {
            values[i] = module > 0 ? edges.SpanOf(range.first + i, range.first + i + 1) / module : 0;
        }
    }
    float values[5];
};

// Widths without ink spread. False when an element is nothing but spread.
bool FillWidths(const Elements& elements, ElementRange range, const OnedMatchOptions& options, float thinBar,
                int* widths) {
    for (int i = range.first; i <= range.last; ++i) {
        const SegmentInfo& element = elements[i];
        int width = element.finerLength;
        // Paper loses the start spread and ink gains the stop spread. A negative stop spread is
        // kept from bars shorter than thinBar: at -2 a bar of 30 becomes 28, while a thin one
        // stays as it is.
        if (element.colour != kInk) {
            width -= options.relStartSpread;
        } else if (options.relStopSpread >= 0 || element.length >= thinBar) {
            width += options.relStopSpread;
        }
        if (width <= 0) return false;
        *widths++ = width;
    }
    return true;
}

// An element without width is left out and the later ones move up, so the buffer has to be zeroed
// beforehand.
void FillEdgeWidths(const EdgeView& edges, ElementRange range, int* widths) {
    for (int i = range.first; i <= range.last; ++i) {
        const int width = edges.TenthsOf(i, i);
        if (width > 0) *widths++ = width;
    }
}

void SetRange(OnedUnit& unit, ElementRange range) {
    unit.mFirstElement = range.first;
    unit.mLastElement = range.last;
    // Empty slots keep their range, and the alternative candidates aren't touched.
    for (OnedPattern& candidate : unit.mCandidates) {
        if (candidate.mScore <= 0) continue;
        candidate.mFirstElement = range.first;
        candidate.mLastElement = range.last;
    }
}

void CopyToSlots(const std::vector<OnedPattern>& patterns, OnedUnit& unit) {
    // The first three go to the main slots and the next three to the alternative ones. Slots
    // beyond the patterns keep what they hold.
    for (size_t i = 0; i < std::min<size_t>(patterns.size(), 6); ++i) {
        (i < 3 ? unit.mCandidates[i] : unit.mAltCandidates[i - 3]) = patterns[i];
    }
}

// The run of one call: where its windows lie and how good its last unit was.
class CharacterRun {
public:
    // The step gives the direction by its sign. Gap and separator are part of each move: windows
    // of 9 elements with a gap are 10 apart.
    CharacterRun(const OnedFragmentContext& context, int windowElements, int from, int to, int step)
        : mElementCount(static_cast<int>(context.elements->size())),
          mFrom(from),
          mTo(to),
          mGap(context.options->format & kGapFormats ? 1 : 0),
          mSeparator(context.options->format & kAddOnFormats ? 2 : 0),
          mAdvance(step * (windowElements + mGap + mSeparator)) {
        // Read backwards, what separates the last character from the range's end isn't part of the first window.
        const int last = step > 0 ? from + windowElements - 1 : to - mGap - mSeparator;
        // With from 0, to 29, windows of 9 and a gap, reading backwards begins at 20 to 28 and
        // goes on to 10 to 18; the gaps are 29 and 19.
        mWindow = {last - windowElements + 1, last};
    }

    ElementRange GetWindow() const { return mWindow; }
    // Tests both ends, so it stops a run in either direction.
    bool IsInside() const { return mWindow.first >= mFrom && mWindow.last <= mTo; }
    void Advance() {
        mWindow.first += mAdvance;
        mWindow.last += mAdvance;
    }

    // The window with the gap or separator that follows. False when that lies beyond the range.
    bool FindUnitRange(ElementRange& range) const {
        range = mWindow;
        range.last += mGap + mSeparator;
        // A gap must lie within the range: a window that ends right at mTo has no unit then. A
        // separator may reach two elements beyond mTo, and where the row itself ends before that,
        // the unit is the bare window.
        if (range.last > mTo + mSeparator) return false;
        if (mSeparator > 0 && range.last >= mElementCount) range.last = mWindow.last;
        return true;
    }

    void AddCharacter(OnedUnit& unit, bool isMarked, ContinousOnedUnit& run) {
        // After a character of 60 the next one loses (100 - 60) * 0.1 = 4, so 80 becomes 76. The
        // lessened score is remembered, so a loss carries on, ever weaker, to later characters.
        const int score = static_cast<int>(unit.mCandidates[0].mScore - GetEarlierLoss());
        Append(unit, score, isMarked ? OUK_CHARACTER | OUK_MARKED_RUN : unit.mKind, run);
        mPreviousScore = score;
    }
    void AddPair(OnedUnit& first, OnedUnit& second, ContinousOnedUnit& run) {
        // Both halves share one score. Unlike in AddCharacter, the mean before the loss is
        // remembered: after pairs of 60 and 80, the third loses 2, not 2.4.
        const int mean = (first.mScore + second.mScore) / 2;
        const int score = static_cast<int>(mean - GetEarlierLoss());
        Append(first, score, OUK_CHARACTER | OUK_PAIR_FIRST, run);
        Append(second, score, OUK_CHARACTER | OUK_PAIR_SECOND, run);
        mPreviousScore = mean;
    }

private:
    float GetEarlierLoss() const { return (100 - mPreviousScore) * kShareOfEarlierLoss; }

    static void Append(OnedUnit& unit, int score, int kind, ContinousOnedUnit& run) {
        unit.mScore = score;
        // A unit whose score falls below 0 stays in the run as a gap, so the characters after it
        // keep their places.
        unit.mKind = score < 0 ? OUK_GAP : kind;
        run.mUnitIndices.push_back(unit.mIndex);
    }

    int mElementCount;
    int mFrom, mTo;
    // The initialiser of mAdvance reads the other two, so it must stay behind them.
    int mGap, mSeparator, mAdvance;
    ElementRange mWindow;
    // Full marks, so the first character loses nothing.
    int mPreviousScore = 100;
};

// The units that a window is decoded into. They are large: those of a window without a character leave their places to
// others.
struct NewUnits {
    NewUnits(LVXOnedDecoderBase& decoder, bool isPair)
        : decoder(decoder), unitsBefore(static_cast<int>(decoder.mUnits.size())) {
        int index = -1;
        // first is held while the second unit is made, so mUnits must not move its units when it
        // grows.
        first = &decoder.NewUnit(index);
        if (isPair) second = &decoder.NewUnit(index);
    }
    ~NewUnits() {
        // Drops the units made since construction, on whichever way the loop is left.
        if (!areKept) decoder.mUnits.KeepOnly(-1, unitsBefore);
    }
    // A copy would drop the units a second time.
    NewUnits(const NewUnits&) = delete;
    NewUnits& operator=(const NewUnits&) = delete;

    LVXOnedDecoderBase& decoder;
    int unitsBefore;
    OnedUnit *first = nullptr, *second = nullptr;
    // Set once the unit has its range and is about to join the run; a break before that gives the
    // units back.
    bool areKept = false;
};

// Characters whose best candidate doesn't have the module counts of the row are matched again, loosely.
class CountCheck {
public:
    CountCheck(const LVXIFragmentDecoder& fragment, OnedFragmentContext& context, bool edgesReversed)
        : mFragment(fragment), mContext(context), mEdgesReversed(edgesReversed) {}

    // Needs the element ranges that SetRange has put in the candidates.
    void Check(OnedUnit& unit) const {
        // A copy, since the loop below may clear the score of this very slot and MatchAgain still
        // needs its range.
        const OnedPattern best = unit.mCandidates[0];
        for (OnedPattern& candidate : unit.mCandidates) {
            // One module of difference is tolerated in a candidate, but in the best one it is
            // enough for a new match.
            if (candidate.mScore > 0 && candidate.mElementCount > 0 && CountDeviation(candidate) > 1) {
                candidate.mScore = 0;
            }
        }
        if (best.mElementCount > 0 && CountDeviation(best) > 0) MatchAgain(unit, best);
    }

private:
    const Elements& GetElements() const { return *mContext.elements; }

    // Lengths are compared with module counts as they are, so the elements must be measured in
    // modules. Lengths 2, 1, 2, 2 against 2, 1, 3, 1 deviate by 2. An element beyond the row
    // counts as length 0.
    int CountDeviation(const OnedPattern& pattern) const {
        int deviation = 0;
        for (int i = 0; i < pattern.mElementCount; ++i) {
            const size_t element = pattern.mFirstElement + i;
            const int length = element < GetElements().size() ? GetElements()[element].length : 0;
            deviation += std::abs(length - pattern.mValues[i]);
        }
        return deviation;
    }

    void MatchAgain(OnedUnit& unit, const OnedPattern& best) const {
        constexpr int kDoubtfulScore = 50;
        std::vector<OnedPattern> patterns;
        int excluded[3] = {-1, -1, -1};
        for (OnedPattern& candidate : unit.mCandidates) {
            if (candidate.mScore <= 0) continue;
            // The candidates that are left go into the new list with one equal score.
            candidate.mScore = candidate.mMatchScore = kDoubtfulScore;
            // Must come before the push, while the size of the list is still the index of this
            // candidate.
            excluded[patterns.size()] = candidate.mSymbolValue;
            patterns.push_back(candidate);
        }
        int widths[6] = {};
        for (int i = 0; i < 6; ++i) {
            const size_t element = best.mFirstElement + i;
            if (element < GetElements().size()) widths[i] = GetElements()[element].finerLength;
        }
        // Reads the edges without a test, so CheckCounts may run only when there are some.
        const PairWidths pairWidths(EdgeView(*mContext.edges, mEdgesReversed), {best.mFirstElement, best.mLastElement});
        mFragment.MatchCharacterLoosely(patterns, mContext, widths, unit.mCandidates[0].mScore, excluded,
                                        pairWidths.values);
        SortPatternsByScore(patterns);
        // finerLength is in tenths of a module here: 20, 10, 20 fits 2, 1, 2 exactly. A pattern
        // that fits so in six elements drives out the others.
        const auto exact = std::find_if(patterns.begin(), patterns.end(), [&widths](const OnedPattern& pattern) {
            return std::equal(widths, widths + 6, pattern.mValues,
                              [](int w, int modules) { return w == 10 * modules; });
        });
        if (exact != patterns.end()) patterns = {OnedPattern(*exact)};
        CopyToSlots(patterns, unit);
    }

    const LVXIFragmentDecoder& mFragment;
    OnedFragmentContext& mContext;
    bool mEdgesReversed;
};

// A Code 128 window that has no character by its widths, matched by its edges. False when nothing is near.
bool FindLooseCandidates(const LVXIFragmentDecoder& fragment, OnedFragmentContext& context, bool edgesReversed,
                         ElementRange window, const int* widths, OnedUnit& unit) {
    // A false return leaves the unit as it was.
    constexpr int kLooseScore = 30;
    constexpr int kNoneExcluded[3] = {-1, -1, -1};
    const PairWidths pairWidths(EdgeView(*context.edges, edgesReversed), window);
    std::vector<OnedPattern> patterns;
    fragment.MatchCharacterLoosely(patterns, context, widths, kLooseScore, kNoneExcluded, pairWidths.values);
    if (patterns.empty()) return false;
    SortPatternsByScore(patterns);
    // The range is set here for all patterns, since SetRange passes over the alternative slots.
    for (OnedPattern& pattern : patterns) {
        pattern.mFirstElement = window.first;
        pattern.mLastElement = window.last;
    }
    CopyToSlots(patterns, unit);
    unit.mKind = OUK_CHARACTER;
    unit.mScore = patterns.front().mScore;
    return true;
}

// The first element needs a length because PrepareWindows divides by it.
bool IsUsable(const OnedFragmentContext& context, int from, int to) {
    if (!context.elements || !context.params || !context.options) return false;
    const int count = static_cast<int>(context.elements->size());
    return from >= 0 && from < count && to >= 1 && to < count && (*context.elements)[from].length != 0;
}

// Elements of a window; 0 when the narrow and wide widths that it needs aren't known.
int PrepareWindows(const OnedFragmentContext& context, int from) {
    OnedMatchOptions& options = *context.options;
    // Must be set before a CharacterRun is made, which takes gap and separator from it.
    options.format = context.decoder->mBarcodeFormat;
    if (!(options.format & kTwoWidthFormats)) return context.params->elementsPerPattern;
    if (options.narrowWidth == -1 || options.wideWidth == -1) return 0;
    // The other formats have returned with the table's element count; those with two widths also
    // need the scale between fine length and length, taken from the first element.
    const SegmentInfo& element = (*context.elements)[from];
    options.mode = 1;
    options.finePerPixel = element.finerLength / element.length;
    const bool isPaired = (options.format & (BF_ITF | BF_INDUSTRIAL_25)) != 0;  // bars and spaces of five elements each
    // Five elements a pattern make windows of ten.
    return context.params->elementsPerPattern * (isPaired ? 2 : 1);
}

void CheckCounts(const LVXIFragmentDecoder& fragment, OnedFragmentContext& context, bool edgesReversed,
                 const std::vector<int>& unitIndices, const std::vector<int>& looseUnits) {
    const uint64_t format = context.options->format;
    const bool isEanUpc = format == BF_EAN_13 || format == BF_EAN_8 || format == BF_UPC_A || format == BF_UPC_E;
    if (!isEanUpc && format != BF_CODE_128) return;

    // With the guard between them, both halves of a symbol are in the list; the first was checked before.
    constexpr size_t kBothHalves = 13, kFirstHalf = 7;
    const bool isFirstHalfChecked = (format == BF_EAN_13 || format == BF_UPC_A) && unitIndices.size() == kBothHalves;
    const CountCheck check(fragment, context, edgesReversed);
    // Of 13 units, 0 to 5 are the digits of the first half and 6 is the guard, so the second half
    // begins at 7.
    for (size_t i = isFirstHalfChecked ? kFirstHalf : 0; i < unitIndices.size(); ++i) {
        OnedUnit& unit = context.decoder->mUnits[unitIndices[i]];
        if (unit.mKind == OUK_MIDDLE_GUARD) continue;
        // Loosely matched units have been through MatchCharacterLoosely already and aren't sent
        // there again.
        if (std::find(looseUnits.begin(), looseUnits.end(), unitIndices[i]) == looseUnits.end()) check.Check(unit);
    }
}

}  // namespace

// Adds characters to the run until a window fails, the range ends or the expected count is
// reached; without continueRun it stops after one. The units found before a failure stay in the
// run.
bool LVXIFragmentDecoder::BuildPatternList(OnedFragmentContext& context, bool edgesReversed, int from, int to,
                                           ContinousOnedUnit& run, int step, int expectedCount,
                                           bool continueRun) const {
    if (!IsUsable(context, from, to)) return false;
    LVXOnedDecoderBase& decoder = *context.decoder;
    OnedMatchOptions& options = *context.options;
    const Elements& elements = *context.elements;
    const int windowElements = PrepareWindows(context, from);
    if (windowElements < 1 || windowElements > kMostElements) return false;

    const bool hasEdges = HasEdges(context), isCode128 = options.format == BF_CODE_128;
    const float thinBar = decoder.GetAverageWidthSample(-1);
    // Kept because decoding a window may change the module width in the options; when scaleFlag is
    // set, it is put back before the next window.
    const int givenModuleWidth = options.moduleWidth;
    std::vector<int> looseUnits;
    int widths[kMostElements + 1], edgeWidths[kMostElements + 1];
    int decodedCount = 0;
    bool kindFlag = false, scaleFlag = false;
    const size_t unitsBefore = run.mUnitIndices.size();

    CharacterRun characters(context, windowElements, from, to, step);
    for (; characters.IsInside(); characters.Advance()) {
        const ElementRange window = characters.GetWindow();
        // Windows may fill less than the buffers, and nothing of the window before may show
        // through.
        std::fill_n(widths, std::size(widths), 0);
        std::fill_n(edgeWidths, std::size(edgeWidths), 0);
        if (!FillWidths(elements, window, options, thinBar, widths)) break;
        if (hasEdges) {
            const EdgeView edges(*context.edges, edgesReversed);
            FillEdgeWidths(edges, window, edgeWidths);
            if (isCode128) options.edgeModuleWidth = edges.TenthsOf(window.first, window.last) / kCode128Modules;
        }

        // Made after the widths, so a window without usable widths costs no units.
        NewUnits units(decoder, (options.format & BF_ITF) != 0);
        OnedUnit& unit = *units.first;
        unit.mSegmentKind = run.mSegmentCase;
        const bool isDecoded = DecodeCharacterWindow(context, hasEdges ? edgeWidths : nullptr, widths, kindFlag,
                                                     scaleFlag, decodedCount, unit, units.second);
        // Only Code 128 with edges goes on after a failure, and only if something is near.
        if (!isDecoded) {
            if (!isCode128 || !hasEdges) break;
            if (!FindLooseCandidates(*this, context, edgesReversed, window, widths, unit)) break;
        }
        if (scaleFlag) options.moduleWidth = givenModuleWidth;

        ElementRange range;
        if (!characters.FindUnitRange(range)) break;
        SetRange(unit, range);
        units.areKept = true;
        if (units.second) {
            // The second of a pair gets the bare window, as its spaces lie between the bars of the
            // first.
            SetRange(*units.second, window);
            characters.AddPair(unit, *units.second, run);
        } else {
            characters.AddCharacter(unit, kindFlag, run);
            if (!isDecoded) looseUnits.push_back(run.mUnitIndices.back());
        }
        if (!continueRun || decodedCount == expectedCount) break;
    }

    // Goes over the whole list, including units that were in the run before this call.
    if (hasEdges) CheckCounts(*this, context, edgesReversed, run.mUnitIndices, looseUnits);
    // True as soon as one unit was added, even if a later window failed, so a caller that needs a
    // certain number has to count.
    return run.mUnitIndices.size() > unitsBefore;
}

}  // namespace orvane::lvx
