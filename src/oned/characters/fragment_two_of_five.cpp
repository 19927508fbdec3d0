/*
 * Reads the 2 of 5 codes, in which two of a digit's five elements are wide. DecodeCharacterWindow
 * picks the five elements that carry a digit, according to the format: the bars, the bars and then
 * the spaces, or the window as it comes. FindDigit sorts them by width, and MatchCharacterWindow
 * turns the widest ones into digit candidates. Start and stop of Industrial 2 of 5 are matched on
 * the bars alone by MatchBars, which then converts the positions back to elements.
 */
#include <algorithm>
#include <numeric>

#include "oned/characters/character_candidates.h"
#include "oned/characters/fragment_selection.h"
#include "oned/characters/pattern_table.h"
#include "settings/barcode_format.h"

namespace orvane::lvx {
namespace {

// Five elements have ten pairs, one for each digit, so a pair of wide elements always names a
// digit. kWide is the width of a wide element in the table.
constexpr int kDigits = 10, kElements = 5, kWide = 3;
constexpr PatternTable<kDigits, kElements> kPatterns("11331 31113 13113 33111 11313 31311 13311 11133 31131 13131");

// The five bars (first 0) or the five spaces (first 1) of ten elements.
struct EverySecond {
    // Reads up to ten widths. Null gives zeros, so a caller must still test its own pointer before
    // using `values`.
    EverySecond(const int* widths, int first) {
        for (int i = 0; i < kElements; ++i) values[i] = widths ? widths[2 * i + first] : 0;
    }
    int Sum() const { return std::accumulate(values, values + kElements, 0); }
    int values[kElements];
};

// Two elements of a digit are wide. `order` lists them by width.
unsigned PairMask(const int* order, int first, int second) { return 1u << order[first] | 1u << order[second]; }

class LVXItfIndustrialFragmentDecoder final : public LVXIFragmentDecoder {
    void FillFragmentParams(OnedFragmentParams& params, int, int) const override { params = kPatterns.Describe(); }

    bool DecodeCharacterWindow(OnedFragmentContext& context, const int* edgeWidths, const int* widths, bool&, bool&,
                               int&, OnedUnit& unit, OnedUnit* secondUnit) const override {
        const uint64_t format = context.options->format;
        // In the other formats bars and spaces both count, so five elements in a row are one
        // digit.
        if (format != BF_ITF && format != BF_INDUSTRIAL_25) return FindDigit(context, edgeWidths, widths, unit);

        const EverySecond bars(widths, 0), spaces(widths, 1), barEdges(edgeWidths, 0), spaceEdges(edgeWidths, 1);
        const int* barEdgeWidths = edgeWidths ? barEdges.values : nullptr;
        if (format == BF_INDUSTRIAL_25) {
            constexpr float kWidestSpace = 2.5f;  // narrow widths
            const int widest = *std::max_element(spaces.values, spaces.values + kElements);
            // The spaces carry no data here and have to be narrow: with a narrow width of 4, one
            // of 11 refuses the window.
            return widest <= kWidestSpace * context.options->narrowWidth &&
                   FindDigit(context, barEdgeWidths, bars.values, unit);
        }
        constexpr float kLargestImbalance = 1.5f;
        const int barSum = bars.Sum(), spaceSum = spaces.Sum();
        // Both digits have two wide and three narrow elements, so bars and spaces should take
        // about the same room. Bars of 30 go with spaces of up to 45.
        if (spaceSum > kLargestImbalance * barSum || barSum > kLargestImbalance * spaceSum) return false;
        // The bars are the first digit, the spaces the second. If the bars fail, the second unit
        // isn't touched.
        return FindDigit(context, barEdgeWidths, bars.values, unit) &&
               FindDigit(context, edgeWidths ? spaceEdges.values : nullptr, spaces.values, *secondUnit);
    }

    bool FindDigit(OnedFragmentContext& context, const int* edgeWidths, const int* widths, OnedUnit& unit) const {
        int order[kElements];
        SortElementWidths(widths, kElements, order);
        return FindStartCandidates(context, {{widths, kElements, edgeWidths}, order}, unit);
    }

    bool MatchCharacterWindow(OnedFragmentContext& context, const CharacterWindow& window,
                              std::vector<OnedPattern>& candidates, OnedPattern& pattern, bool&) const override {
        constexpr int kMeasured = 3;
        const OnedMatchOptions& options = *context.options;
        const int *widths = window.widths, *order = window.order;
        // The order runs from the widest down, so this is the gap between the second and the
        // third. With narrow 2 and wide 6, widths of 6, 5, 2, 2, 2 are clear, as 2 * 3 > 4, but 6,
        // 4, 3, 2, 2 are not, as 2 * 1 isn't. A wide width below 3 is never clear.
        const bool isClear = options.wideWidth >= kMeasured &&
                             2 * (widths[order[1]] - widths[order[2]]) > options.wideWidth - options.narrowWidth;
        // The two widest come first, the only pair tried when the gap is clear. The other two let
        // the third widest take the place of the second or of the first.
        const unsigned masks[] = {PairMask(order, 0, 1), PairMask(order, 0, 2), PairMask(order, 1, 2)};
        pattern.mElementCount = kElements;
        for (int i = 0; i < (isClear ? 1 : 3); ++i) {
            const int row = kPatterns.FindByElements(kWide, masks[i]);
            pattern.mWidthTable = kPatterns.Row(row);  // each pair of elements is a digit
            pattern.mSymbolValue = row;
            AppendBestMatch(context, window, pattern, candidates);
        }
        return true;
    }

    bool MatchStartStop(OnedFragmentContext& context, const std::vector<int>& widths,
                        const std::vector<int>& pairWidths, OnedPattern& pattern, std::vector<OnedPattern>& patterns,
                        bool atStart) const override {
        if (context.options->format != BF_INDUSTRIAL_25) {
            return LVXIFragmentDecoder::MatchStartStop(context, widths, pairWidths, pattern, patterns, atStart);
        }
        return MatchBars(context, widths, pattern, patterns, atStart);
    }

    // Industrial 2 of 5 is written in the bars alone; a wide space before the last bar ends what isn't part of the
    // symbol.
    static bool MatchBars(OnedFragmentContext& context, const std::vector<int>& widths, OnedPattern& pattern,
                          std::vector<OnedPattern>& patterns, bool atStart) {
        constexpr int kLeastBars = 3;
        const int count = static_cast<int>(widths.size());
        std::vector<int> bars;
        int firstBar = 0;
        for (int i = 0; i < count; ++i) {
            if (i % 2 == 0) {
                // Elements alternate from a bar at index 0, so even indexes are bars.
                bars.push_back(widths[i]);
            } else if (i != count - 2 && widths[i] > 2 * context.options->wideWidth) {
                // What came before the wide space is dropped, and firstBar remembers where the
                // kept bars begin in `widths`. With a wide width of 9, a space of 19 does this and
                // one of 18 doesn't.
                bars.clear();
                firstBar = i + 1;
            }
        }
        const int barCount = static_cast<int>(bars.size());
        if (barCount < kLeastBars) return false;

        if (!TakeEndPattern(context, pattern, atStart)) return false;
        // Only matches added from here on count in bars; earlier entries must not be converted
        // again.
        const size_t earlier = patterns.size();
        // A start is sought from the first bar onwards, a stop from the last bar backwards.
        MatchPatternReverse(context, {bars.data(), barCount}, atStart ? 0 : barCount - 1, pattern, patterns,
                            atStart ? 1 : -1);
        for (size_t i = earlier; i < patterns.size(); ++i) {
            OnedPattern& match = patterns[i];
            // Bar n lies 2n elements after firstBar. With firstBar 4, a match of three bars from
            // bar 1 begins at element 6 and ends at 11 as a start, at 10 as a stop. mElementCount
            // goes on counting bars.
            match.mFirstElement = firstBar + 2 * match.mFirstElement;
            const int elements = 2 * match.mElementCount - (atStart ? 0 : 1);  // a start takes the space behind it
            match.mLastElement = match.mFirstElement + elements - 1;
        }
        return patterns.size() > earlier;
    }
};

}  // namespace

const LVXIFragmentDecoder& GetTwoOfFiveFragment() {
    // One instance serves all these formats, since the format is read from the context's options
    // at each call.
    static const LVXItfIndustrialFragmentDecoder instance;
    return instance;
}

}  // namespace orvane::lvx
