/*
 * Finds the finder pattern at either end of a row for the DataBar formats and turns it into a
 * unit, with helpers for characters, text and widths beside it. FindEndPatternUnits trims the row
 * and hands it to FinderSearch, which slides a window of five elements inward and compares the
 * widths with the finder tables. The search also writes the measured module width into the shared
 * options, even when it finds nothing in the end. StandsOnDarkGround rejects omnidirectional
 * finders whose surroundings are ink.
 */
#include "oned/databar/databar_fragment_base.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "oned/databar/databar_finders.h"
#include "oned/databar/databar_values.h"
#include "oned/oned_decoder_base.h"
#include "oned/rows/run_profile_helpers.h"
#include "platform/imaging/ink.h"
#include "settings/format_families.h"
#include "settings/format_specification.h"

namespace orvane::lvx {
namespace {

constexpr int kFinderModules = 15;

// Looks for one finder, element after element from an end of the row. Widths are in the order of the search.
class FinderSearch {
public:
    FinderSearch(const OnedFragmentContext& context, int first, int last, bool atStart)
        : mContext(context), mElements(*context.elements), mFirst(first), mLast(last), mAtStart(atStart) {}

    // The first window that matches decides: if its colour is wrong or it stands on a dark ground,
    // the search gives up instead of going on. A guard of 2 elements and a character of 8 put the
    // finder at offset 10, which both ranges cover.
    bool FindOmnidirectional(OnedPattern& finder) {
        const bool isStacked = mContext.options->format == BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL;
        const int furthest = isStacked ? 11 : 15;
        for (int offset = isStacked ? 0 : 8; offset <= furthest && TakeWindow(offset, 0); ++offset) {
            if (!MatchOmnidirectional(finder)) continue;
            SetRange(offset, finder);
            // The left finder begins with a space, the right one ends with a bar.
            return mElements[mAtStart ? finder.mFirstElement : finder.mLastElement].colour ==
                       (mAtStart ? kPaper : kInk) &&
                   !IsOnDarkGround(finder, isStacked);
        }
        return false;
    }

    // Keeps the best score above 50 and stops at the first certain match. A certain match of 92
    // also replaces an earlier 95 whose widths fitted too badly to be certain.
    bool FindExpanded(const int* finderTable, OnedPattern& finder) {
        constexpr int kFurthest = 14, kShortRow = 12, kGoodScore = 90, kGoodMatch = 80, kLeastScore = 50;
        const int spread = mContext.decoder->GetRelativeInkSpread()[1];
        int bestScore = kLeastScore;
        for (int offset = 0; offset <= kFurthest && TakeWindow(offset, spread); ++offset) {
            // There the first finder's neighbour looks like a finder too.
            const bool isBesideFinder = offset >= 5 && offset <= 7 && mLast - mFirst > kShortRow;
            // In the unstacked format the first finder starts with a space. Stacked rows may be
            // printed backwards, so there a bar is let through.
            const bool beginsWithBar = mElements[PlaceOf(offset)].colour == kInk;
            if (isBesideFinder || (beginsWithBar && mAtStart && mContext.options->format == BF_GS1_DATABAR_EXPANDED)) {
                continue;
            }
            OnedPattern match;
            int widthScore = 0;
            if (!MatchExpanded(finderTable, !beginsWithBar, match, widthScore)) continue;
            const bool isCertain = match.mScore > kGoodScore && widthScore > kGoodMatch;
            if (!isCertain && match.mScore <= bestScore) continue;
            SetRange(offset, match);
            finder = match;
            bestScore = match.mScore;
            if (isCertain) break;
        }
        return bestScore > kLeastScore;
    }

private:
    int PlaceOf(int offset) const { return mAtStart ? mFirst + offset : mLast - offset; }

    // A full row has another finder, with a character on either side of it.
    bool IsOnDarkGround(const OnedPattern& finder, bool isStacked) const {
        // The other half is two characters and a finder, 8 + 8 + 5 = 21 elements. A left finder at
        // 10 to 14 in a full row thus has its outermost characters beginning at 2 and ending at 14
        // + 8 + 21 = 43.
        constexpr int kCharacter = kDataBarCharacterElements, kOtherHalf = 2 * kCharacter + kFinderElements;
        const int before = isStacked || mAtStart ? 0 : kOtherHalf, behind = isStacked || !mAtStart ? 0 : kOtherHalf;
        return StandsOnDarkGround(mElements, finder.mFirstElement - kCharacter - before,
                                  finder.mLastElement + kCharacter + behind, mModuleWidth);
    }

    // False when fewer than five elements are left.
    bool TakeWindow(int offset, int spread) {
        // With five elements in the range only offset 0 passes. The ink spread is added to bars
        // and taken from spaces, and the module width is the sum divided by 15, rounded down.
        if (offset > mLast - mFirst - (kFinderElements - 1)) return false;
        for (int i = 0; i < kFinderElements; ++i) {
            const SegmentInfo& element = mElements[PlaceOf(offset + i)];
            mWidths[i] = element.finerLength + (element.colour == kInk ? spread : -spread);
        }
        mModuleWidth = std::accumulate(mWidths, mWidths + kFinderElements, 0) / kFinderModules;
        mContext.options->moduleWidth = mModuleWidth;
        return true;
    }

    // Two neighbours are five to six times as wide as the last two.
    float ScoreRatio() const {
        const int inner = mWidths[1] + mWidths[2], outer = mWidths[3] + mWidths[4];
        if (outer <= 0) return 0;
        const float ratio = static_cast<float>(inner) / outer;
        // A ratio of 3 scores 60, 5.5 scores 100 and 9 scores 50; above 12 the score is negative.
        return 100 * (ratio > 6 ? (12 - ratio) / 6 : ratio >= 5 ? 1 : ratio / 5);
    }

    // Both the ratio and the widths must fit. With a full ratio score, a width score of 40 gives
    // 0.6 * 40 + 40 = 64 and fails, while 42 gives 65.2 and passes. Of equally good table rows the
    // first wins.
    bool MatchOmnidirectional(OnedPattern& finder) const {
        constexpr int kLeastRatioScore = 50, kLeastMatch = 40, kOtherFinder = 1, kCertainlyOther = 90;
        constexpr double kLeastScore = 65;
        const float ratioScore = ScoreRatio();
        if (ratioScore <= kLeastRatioScore) return false;
        int best = -1, bestScore = kLeastMatch - 1;
        for (int row = 0; row < static_cast<int>(std::size(kDataBarOmniFinders)); ++row) {
            const int score = DataBarWidthHelper(mModuleWidth, mWidths, kDataBarOmniFinders[row]);
            if (score <= bestScore) continue;
            best = row;
            bestScore = score;
        }
        if (best < 0) return false;
        // This finder, 3 5 5 1 1, is close to 3 6 4 1 1 of the expanded table, so a very good fit
        // there rules it out.
        if (best == kOtherFinder &&
            DataBarWidthHelper(mModuleWidth, mWidths, kDataBarExpandedFinders[1]) > kCertainlyOther) {
            return false;
        }
        const double score = 0.6 * bestScore + 0.4 * static_cast<double>(ratioScore);
        if (score <= kLeastScore) return false;
        Fill(finder, kDataBarOmniFinders[best], best, static_cast<int>(score));
        return true;
    }

    bool MatchExpanded(const int* finderTable, bool beginsWithSpace, OnedPattern& finder, int& widthScore) const {
        constexpr int kRows = static_cast<int>(std::size(kDataBarExpandedFinders)), kBonusOfFirst = 15;
        bool isReversed = false;
        if (!DataBarEdgeHelper(reinterpret_cast<DataBarFinderTable>(finderTable), kRows, mModuleWidth, mWidths, finder,
                               beginsWithSpace, isReversed, mContext.options->edgeMode)) {
            return false;
        }
        // The width score must be read before Fill, which overwrites mMatchScore with the total
        // score.
        widthScore = finder.mMatchScore;
        const int value = finder.mAuxValue;
        const int* modules = kDataBarExpandedFinders[value / 2];
        // The bonus helps the first finder at the start of the row: a score of 76 becomes 91 and
        // passes the mark for a certain match.
        const bool isFirst = mAtStart && value == 0;
        Fill(finder, modules, value, std::min(finder.mScore + (isFirst ? kBonusOfFirst : 0), 100));
        // Odd values are mirrored finders: value 3 takes table row 1, 3 6 4 1 1, and stores it as
        // 1 1 4 6 3.
        if (value % 2 == 1) std::reverse(finder.mValues, finder.mValues + kFinderElements);
        return true;
    }

    void Fill(OnedPattern& finder, const int* modules, int value, int score) const {
        std::copy_n(modules, kFinderElements, finder.mValues);
        finder.mElementCount = kFinderElements;
        finder.mSymbolValue = finder.mAuxValue = value;
        finder.mScore = finder.mMatchScore = score;
        finder.mAuxFlags = mModuleWidth;
    }

    // The range is in row order whichever way the search runs. From the end with mLast 40, offset
    // 3 covers the elements 37 down to 33, so the first is PlaceOf(7) = 33.
    void SetRange(int offset, OnedPattern& finder) const {
        finder.mFirstElement = PlaceOf(mAtStart ? offset : offset + kFinderElements - 1);
        finder.mLastElement = finder.mFirstElement + kFinderElements - 1;
    }

    const OnedFragmentContext& mContext;
    const LVXIFragmentDecoder::Elements& mElements;
    int mFirst, mLast;
    bool mAtStart;
    int mWidths[kFinderElements] = {};
    int mModuleWidth = 0;
};

// What a row shows of the ground beside a symbol.
enum Ground { kPaperGround = -2, kUnknownGround = 0, kLikelyInkGround = 1, kInkGround = 2 };

// Beside the characters there is a guard of two elements, a module each. On a dark ground its outer one is a bar that
// runs into the ground, or a space that the ground follows.
Ground FindGround(const LVXIFragmentDecoder::Elements& elements, int character, int step, double moduleWidth) {
    // A wide outer element decides by its own colour, otherwise the element beyond it does. Where
    // the row ends at the guard, a bar of 1.4 modules or more is ink ground, one of 1.3 or 0.7 is
    // only likely so, and one of 1.1 says nothing.
    constexpr double kWidestElement = 2, kWidestLastBar = 1.4, kLargestDeviation = 0.2;  // modules
    const int outer = character + 2 * step, beyond = outer + step, count = static_cast<int>(elements.size());
    if (outer < 0 || outer >= count) return kUnknownGround;
    const SegmentInfo& element = elements[outer];
    const double modules = element.finerLength / moduleWidth;
    if (modules >= kWidestElement) return element.colour == kInk ? kInkGround : kPaperGround;
    if (beyond >= 0 && beyond < count) return elements[beyond].colour == kInk ? kInkGround : kPaperGround;
    // The row ends here: with the guard, or with ground that was cut off.
    if (element.colour != kInk) return kUnknownGround;
    if (modules >= kWidestLastBar) return kInkGround;
    return std::abs(modules - 1) > kLargestDeviation ? kLikelyInkGround : kUnknownGround;
}

}  // namespace

// Adds up both sides: one certain ink side is enough beside an unknown one, and so are two likely
// ones, 1 + 1. Paper on the other side cancels ink, 2 - 2 = 0.
bool StandsOnDarkGround(const LVXIFragmentDecoder::Elements& elements, int first, int last, double moduleWidth) {
    return FindGround(elements, first, -1, moduleWidth) + FindGround(elements, last, 1, moduleWidth) >= kInkGround;
}

int AddDataBarUnit(LVXOnedDecoderBase& decoder, const OnedPattern& pattern, int kind, int segment) {
    int index = -1;
    OnedUnit& unit = decoder.NewUnit(index);
    unit.mKind = kind;
    unit.mScore = pattern.mScore;
    unit.mFirstElement = pattern.mFirstElement;
    unit.mLastElement = pattern.mLastElement;
    unit.mCandidates[0] = pattern;
    unit.mSegmentKind = segment;
    return index;
}

// Only the first candidate, the kind and the score are replaced; the unit keeps its element range.
void SetCharacter(OnedUnit& unit, const int* modules, int elements, int value, int auxValue, int score) {
    OnedPattern& pattern = unit.mCandidates[0];
    std::copy_n(modules, elements, pattern.mValues);
    pattern.mElementCount = elements;
    pattern.mSymbolValue = value;
    pattern.mAuxValue = auxValue;
    pattern.mScore = pattern.mMatchScore = unit.mScore = score;
    unit.mKind = OUK_CHARACTER;
}

// Keeps the last 14 characters, and shorter text stays whole. Because 16 characters are cut to 14
// before the prefix is added, a full number that already has its 01 doesn't get a second one.
// Without a specification no prefix is added.
void SetImpliedIdentifier(const LVX_BarcodeFormatSpecification* specification, std::string& text) {
    constexpr size_t kNumberDigits = 14;
    text.erase(0, text.size() - std::min(kNumberDigits, text.size()));
    if (specification && specification->includeImpliedAI01 >= 1) text.insert(0, "01");
}

void TakeFlatFormat(const LVXOnedDecoderBase& decoder, uint64_t flatFormat, SequenceText& text) {
    text.format = flatFormat;
    SetImpliedIdentifier(decoder.FindFormatSpecification(flatFormat), text.text);
}

// Bars at both ends of the range are skipped, so offset 0 of the search is a space from either
// side. On failure unitIndices stays as it was, but the options may have been changed.
bool LVXDatabarFragmentDecoder::FindEndPatternUnits(OnedFragmentContext& context, int firstElement, int lastElement,
                                                    std::vector<int>& unitIndices, std::vector<int>*, bool atStart,
                                                    bool) const {
    constexpr int kLeftFinder = 1, kRightFinder = 4;
    if (!context.elements || !context.options) return false;
    const Elements& elements = *context.elements;
    if (firstElement < 0 || lastElement >= static_cast<int>(elements.size())) return false;
    int first = firstElement, last = lastElement;
    while (first <= last && elements[first].colour != kPaper) ++first;
    while (last >= first && elements[last].colour != kPaper) --last;
    if (first > last) return false;

    context.options->measureScale = true;
    const bool isExpanded = (context.options->format & kExpandedFormats) != 0;
    FinderSearch search(context, first, last, atStart);
    OnedPattern finder;
    if (!(isExpanded ? search.FindExpanded(GetFinderTable(), finder) : search.FindOmnidirectional(finder))) {
        return false;
    }
    const int segment = isExpanded ? 0 : atStart ? kLeftFinder : kRightFinder;
    unitIndices.push_back(AddDataBarUnit(*context.decoder, finder, OUK_CHARACTER, segment));
    return true;
}

bool LVXDatabarFragmentDecoder::MatchCharacterWindow(OnedFragmentContext&, const CharacterWindow&,
                                                     std::vector<OnedPattern>&, OnedPattern&, bool&) const {
    return false;
}

void LVXDatabarFragmentDecoder::FillFragmentParams(OnedFragmentParams&, int, int) const {}

// Needs 2 * pairs - 2 sums of neighbouring widths. For 17 modules and the sums 4 3 6 5 3 3,
// starting with 1 gives 1 3 0 6 -1 4 -1 5. The narrowest at an odd index is 3, so 2 modules move
// across, which gives 3 1 2 4 1 2 1 3.
void LVXDatabarFragmentDecoder::WidthsFromPairSums(const int* pairSums, int* widths, int totalModules,
                                                   int pairs) const {
    constexpr int kWiderThanAny = 10;
    const int last = 2 * pairs - 1;
    widths[0] = 1;
    for (int i = 0; i < last - 1; ++i) widths[i + 1] = pairSums[i] - widths[i];
    widths[last] = totalModules - std::accumulate(widths, widths + last, 0);

    // One of the odd elements is a module wide: what they have more belongs to the even ones.
    int narrowest = kWiderThanAny;
    for (int i = 1; i <= last; i += 2) narrowest = std::min(narrowest, widths[i]);
    if (narrowest < 2) return;
    // Moving the same amount between neighbours keeps the pair sums and the total. Sums that don't
    // belong together can still leave widths of zero or less.
    for (int i = 0; i <= last; ++i) widths[i] += i % 2 == 0 ? narrowest - 1 : 1 - narrowest;
}

// Compares the whole value, so a format outside these cases gives null, which the caller has to
// handle.
const LVXIFragmentDecoder* SelectDataBarFragmentDecoder(uint64_t format) {
    switch (format) {
        case BF_GS1_DATABAR_OMNIDIRECTIONAL:
        case BF_GS1_DATABAR_STACKED_OMNIDIRECTIONAL:
            return &GetDataBarOmnidirectionalFragment();
        case BF_GS1_DATABAR_EXPANDED:
        case BF_GS1_DATABAR_EXPANDED_STACKED:
            return &GetDataBarExpandedFragment();
        case BF_GS1_DATABAR_LIMITED:
            return &GetDataBarLimitedFragment();
        default:
            return nullptr;
    }
}

}  // namespace orvane::lvx
