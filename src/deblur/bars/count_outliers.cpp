/*
 * Sorts out elements whose brightness or ink stands apart from the rest of a list, and holds the
 * tests and the step for changing an element's module count. Even elements are bars, which are
 * bright here, and odd ones are spaces, which are dark. Gap t lies between entries t and t + 1 of
 * an ascending list, so a split gives entries up to the gap and entries from gap + 1 on; in a
 * range, -1 means that end is unused. FindOutlierRange collects the big gaps and leaves the choice
 * to ChooseSplitGap or OutliersBesideCluster. A count is changed through TryChangeModuleCount,
 * which may refuse on marks that MarkHiddenSplit left on the element, and then ChangeModuleCount,
 * which writes the result.
 */
#include <algorithm>
#include <cmath>

#include "deblur/bars/oned_debluring.h"
#include "deblur/bars/sorted_levels.h"

namespace orvane::lvx {
namespace {

// The largest gap above the threshold; -1 for none.
int LargestGapIndex(const std::vector<float>& gaps, int from, int to, float threshold) {
    int best = -1;
    for (int t = from; t <= std::min(to, static_cast<int>(gaps.size()) - 1); ++t) {
        if (gaps[t] <= threshold) continue;
        // Raising the threshold to each gap taken leaves the largest one at the end; of equal gaps
        // the first wins.
        threshold = gaps[t];
        best = t;
    }
    return best;
}

// The main cluster is the larger one beside the largest gap; what lies beyond it on either side stands apart.
OutlierRange OutliersBesideCluster(const SortedLevels& list, int gap, float threshold, bool isEven, float oneLevel) {
    const int count = list.Count();
    int low = 0, high = count - 1, direction = 0;
    // The second pass uses half the largest gap as its limit. Where that is more than the
    // threshold, fewer gaps cut the list and the clusters grow.
    for (float least : {threshold, 0.5f * list.gaps[gap]}) {
        low = LargestGapIndex(list.gaps, 0, gap - 1, least) + 1;
        high = LargestGapIndex(list.gaps, gap + 1, count - 1, least);
        if (high < 0) high = count - 1;
        // With 10 entries, gap 3 and no other big gap, low is 0 and high is 9, so 4 entries lie
        // below and 6 above. The 6 exceed 45% of 10, the upper cluster is kept and the result is
        // {3, -1}.
        const int below = gap - low + 1, above = high - gap;
        if (std::max(above, below) < 0.45 * count) continue;
        direction = above < below ? -1 : 1;
        break;
    }
    if (direction == 0) return {};

    // Entries as faint as one module vote against the cluster that would be kept.
    if (isEven == (direction < 0)) {
        const auto countBeyond = [&](int first, int last) {
            return std::count_if(
                list.entries.begin() + first, list.entries.begin() + last + 1,
                [&](const ExtremumEntry& entry) { return isEven ? entry.value > oneLevel : entry.value < oneLevel; });
        };
        // The count takes bars brighter than oneLevel, or spaces darker than it, and the side with
        // more of them is kept. A tie leaves the choice made by size.
        const auto below = countBeyond(low, gap), above = countBeyond(gap + 1, high);
        if (above != below) direction = above < below ? -1 : 1;
    }
    if (direction < 0) return {low - 1, gap + 1};
    return {gap, high + 1 < count ? high + 1 : -1};
}

}  // namespace

// Of several gaps the one that parts the elements best by level, height of the gap and width; -1 for none.
int OneD_Debluring::ChooseSplitGap(const SortedLevels& list, std::vector<int> gaps, bool isEven, bool inkMode) const {
    const std::vector<ExtremumEntry>& extrema = isEven ? m_evenExtrema : m_oddExtrema;
    float reference = -1, middle = -1;
    if (!extrema.empty()) {
        // The reference is the weak end of the colour, the faintest bar or the brightest space,
        // and the middle lies halfway to the strong end.
        reference = isEven ? extrema.front().value : extrema.back().value;
        middle = reference + 0.5f * ((isEven ? extrema.back().value : extrema.front().value) - reference);
    }
    const int count = list.Count();
    // The entry on the weak side of the gap: the last one below it for bars, the first one above
    // it for spaces. For spaces this can run past the list, hence the tests against count.
    const auto separated = [isEven](int gap) { return isEven ? gap : gap + 1; };
    const auto positionScore = [&](int gap) {
        const int entry = separated(gap);
        if (reference < 0 || middle < 0 || reference == middle || entry >= count) return 0;
        // 100 at the reference, falling to 0 at the middle. For bars from 100 to 200 the middle is
        // 150, and an entry of 120 scores 100 / -50 * -30 = 60.
        const float score = 100 / (reference - middle) * (list.entries[entry].value - middle);
        return static_cast<int>(std::clamp(score, 0.0f, 100.0f));
    };
    // This has to come before the largest gap is sought, or a gap dropped here for its poor
    // position would still set the 70% limit for the others.
    if (inkMode) std::erase_if(gaps, [&](int gap) { return positionScore(gap) < 5; });
    float largest = 0;
    for (int gap : gaps) largest = std::max(largest, list.gaps[gap]);
    std::erase_if(gaps, [&](int gap) {
        const int majority = isEven ? gap + 1 : count - gap - 1;
        return list.gaps[gap] <= 0.7f * largest || (!inkMode && majority <= 0.45 * count);
    });
    if (gaps.size() < 2) return gaps.empty() ? -1 : gaps[0];

    int best = -1, bestScore = -1;
    for (int gap : gaps) {
        int widthScore = 0;
        if (separated(gap) < count) {
            const OneDDeblurElement& element = m_elements[list.entries[separated(gap)].index];
            const double modules = element.Width() / element.moduleWidthAt;
            // One module or less gives 100, 1.5 modules give 50, and beyond two modules the score
            // turns negative.
            widthScore = modules > 1 ? static_cast<int>((2 - modules) * 100) : 100;
        }
        const int height = std::min(static_cast<int>(list.gaps[gap]), 100);
        // A position of 60, a height of 40 and a width of 1.5 modules give 100 * 0.45 + 50 * 0.1 =
        // 50.
        const int score = static_cast<int>((positionScore(gap) + height) * 0.45 + widthScore * 0.1);
        // The total can be negative for a very wide element, so the first gap is taken whatever
        // its score. Equal scores keep the earlier gap.
        if (best >= 0 && score <= bestScore) continue;
        best = gap;
        bestScore = score;
    }
    return best;
}

// In ink mode one of the two ends belongs to the list of inks: the low one of spaces, the high one of bars.
OutlierRange OneD_Debluring::FindOutlierRange(const SortedLevels& levels, const SortedLevels& inks, float oneLevel,
                                              int count, bool isEven, bool inkMode) const {
    const double steepness = 0.01 * m_edgeSteepness;
    // Steepness enters squared, so soft edges lower the limit quickly: a contrast of 200 gives
    // 15.6 at a steepness of 100 but 3.9 at 50. The floor of 5 below keeps tiny gaps from
    // counting.
    const double contrastShare = (m_brightestPeak - m_darkestValley) * steepness * steepness * 0.078;
    const auto threshold = static_cast<float>(std::max({contrastShare, 2.0 * levels.meanGap, 5.0}));
    std::vector<int> bigGaps;
    for (int t = 0; t < levels.Count(); ++t) {
        if (levels.gaps[t] > threshold) bigGaps.push_back(t);
    }
    if (count == 1 || !inkMode) {
        if (bigGaps.empty()) return {};
        if (count != 1) {
            const int largest = LargestGapIndex(levels.gaps, 0, levels.Count() - 1, threshold);
            return OutliersBesideCluster(levels, largest, threshold, isEven, oneLevel);
        }
        const int gap = ChooseSplitGap(levels, bigGaps, isEven, false);
        if (gap < 0) return {};
        // For a count of one only the strong side can stand apart: bars above the gap or spaces
        // below it.
        return isEven ? OutlierRange{-1, gap + 1} : OutlierRange{gap, -1};
    }

    constexpr float kLeastInkStep = 0.25f;  // of the ink of one module
    OutlierRange range;
    const int gap = ChooseSplitGap(levels, bigGaps, isEven, true);
    float mostInk = 0;
    if (gap >= 0) {
        const int first = isEven ? 0 : gap + 1, last = isEven ? gap : levels.Count() - 1;
        // The most ink found in the weak group. The search through the inks below skips entries
        // that don't exceed it, so the heavy end starts above what the weak elements reach.
        for (int t = first; t <= last; ++t) mostInk = std::max(mostInk, m_elements[levels.entries[t].index].inkSum);
        (isEven ? range.lowEnd : range.highStart) = isEven ? gap : gap + 1;
    }
    float leastInkGap = 2 * inks.meanGap;
    for (float inkGap : inks.gaps) leastInkGap = std::max(leastInkGap, 0.7f * inkGap);
    // The elements outside the weak group, or all of them without a gap; their mean level sets the
    // ink step.
    const int first = isEven && gap >= 0 ? gap + 1 : 0, last = isEven || gap < 0 ? levels.Count() - 1 : gap;
    float sum = 0;
    for (int t = first; t <= last; ++t) sum += levels.entries[t].value;
    if (last >= first && sum > 0) {
        // With modules 8 wide and a mean level of 100, an ink gap must exceed 8 * 0.25 * 100 =
        // 200, besides the two limits above.
        const double moduleInk = m_elements[0].moduleWidthAt * kLeastInkStep * sum / (last - first + 1);
        leastInkGap = std::max(leastInkGap, static_cast<float>(moduleInk));
    }
    for (int t = 0; t < inks.Count(); ++t) {
        if (inks.gaps[t] <= leastInkGap || inks.entries[t].value <= mostInk) continue;
        (isEven ? range.highStart : range.lowEnd) = t + 1;
        // The first gap that passes ends the search, even if a larger one follows. The position
        // stored is one in inks, not in levels.
        break;
    }
    return range;
}

// Whether wide bars are bright and narrow ones aren't.
bool OneD_Debluring::CheckWideEvenLevels() {
    // Cleared first because the early return below reports true without wide bars to compare, and
    // the flag must then stay false.
    m_wideEvenBright = false;
    std::vector<float> wide;
    float brightestOne = 0;
    for (int i = 0; i <= LastElement(); i += 2) {
        const OneDDeblurElement& element = m_elements[i];
        // One reading of a single module is enough to count as narrow, even if the other reading
        // is wide.
        if (element.chosenModuleCount == 1 || element.altModuleCount == 1) {
            if (!element.widenMark) brightestOne = std::max(brightestOne, element.extremumValue);
        } else if (std::max(element.chosenModuleCount, element.altModuleCount) >= 2) {
            wide.push_back(element.extremumValue);
        }
    }
    if (m_evenExtrema.empty() || wide.empty()) return true;
    std::sort(wide.begin(), wide.end());
    const float lowest = m_evenExtrema.front().value;
    const float bright = lowest + 0.6f * (m_evenExtrema.back().value - lowest);
    m_wideEvenBright = bright <= QuantileMean(wide, 0.3f, 0.5f);
    return m_wideEvenBright && brightestOne <= bright;
}

// The extra is added to the distance on both sides. With modules of 10, a distance of 16 leaves 6
// beside a locked neighbour of two modules, which is enough, but only 1 beside one of three, which
// isn't.
bool OneD_Debluring::HasRoomToWiden(int index, int extra) const {
    const OneDDeblurElement& element = m_elements[index];
    for (int j : {index - 1, index + 1}) {
        if (j < 0 || j > LastElement()) continue;
        const OneDDeblurElement& neighbour = m_elements[j];
        const double distance = std::abs(neighbour.centrePos - element.centrePos) + extra;
        if (distance < 1.3 * element.moduleWidthAt) return false;
        const double taken = neighbour.ModuleCount() * neighbour.moduleWidthAt * 0.5;
        if (neighbour.locked && distance - taken < 0.5 * element.moduleWidthAt) return false;
    }
    return true;
}

// Its extremum is near the other colour's: within a share of the contrast around.
bool OneD_Debluring::IsFaintElement(int index, float ratio) const {
    // A window of 20 elements around the index, shifted inwards at the ends: index 3 gives 0 to
    // 19. With six elements or fewer there is too little to compare, and the answer is true.
    const int last = std::min(std::max(index - 9, 0) + 19, LastElement()), first = std::max(last - 19, 0);
    if (last - first <= 5) return true;
    float brightest = 0, darkest = 255;
    for (int j = first; j <= last; ++j) {
        const float value = m_elements[j].extremumValue;
        j % 2 == 0 ? brightest = std::max(brightest, value) : darkest = std::min(darkest, value);
    }
    // With peaks up to 200, valleys down to 50 and a ratio of 0.3 the span is 45, so a bar of 90
    // is faint, being 40 above the darkest valley.
    const float span = (brightest - darkest) * ratio;
    const float value = m_elements[index].extremumValue;
    return index % 2 == 0 ? value - darkest <= span : brightest - value <= span;
}

// The mark is only ever set here, not cleared. Without a pair of inner edges the element must be
// flat inside to be looked at further; edge slopes of 20 and -20 put that limit at 0.28 * 40 =
// 11.2.
void OneD_Debluring::MarkHiddenSplit(OneDDeblurElement& element) const {
    int first, second;
    FindInnerEdges(element, 0.2f, first, second, 4);
    if (first < 0 || second < 0) {
        const int margin = element.baseModuleCount < 4 ? 2 : 3;
        // Stays at -1 if the margins leave no sample, and such an element then passes as flat.
        double steepest = -1;
        for (int j = element.start + margin; j < element.end - margin; ++j) {
            steepest = std::max(steepest, std::abs(m_derivative[j]));
        }
        const double edges = std::abs(m_derivative[element.start] - m_derivative[element.end]);
        if (steepest >= std::min(0.28 * edges, 12.0)) return;
    }
    if (element.start + 2 >= element.end) {
        element.hasInnerEdges = true;
        return;
    }
    double trend = 0;
    for (int j = element.start + 1; j < element.end; ++j) {
        // Across a plain peak or valley the slope changes in one direction. Slopes of 20, 8, 2, 5
        // step by -12, -6 and +3, and the reversal betrays a dent; reversals up to 0.1 are
        // ignored.
        const double step = m_derivative[j] - m_derivative[j - 1];
        if (trend == 0) trend = step;
        if (step * trend < 0 && std::abs(step) > 0.1) element.hasInnerEdges = true;
    }
}

// Changes the count `count` of the element by a module; in a code of two widths to wide or narrow.
bool OneD_Debluring::TryChangeModuleCount(int index, int count, int change, bool skipInnerEdgeTest, bool force) {
    if (change == 0) return false;
    OneDDeblurElement& element = m_elements[index];
    // Wide elements are stored as 3 in this mode, so a count of 2 would miss the alternative
    // reading.
    if (count == 2 && m_twoWidthMode) count = 3;
    const bool usesAlternative = element.altModuleCount == count;
    // Widening in a code of two widths ends at 3, so it can't reach the values refused here.
    if (!m_twoWidthMode || change < 0) {
        const int current = usesAlternative ? element.altModuleCount : element.chosenModuleCount;
        const int changed = m_twoWidthMode ? 1 : current + change;
        if (changed == 0 || (element.wideByGrey && changed == 1)) return false;
    }
    if (change < 0 && !skipInnerEdgeTest) {
        int first, second;
        FindInnerEdges(element, 2, first, second, 3);
        if (first >= 0 && second >= 0) {
            // The edges stay recorded although the change is refused, and the mark blocks later
            // narrowing too unless the test is skipped.
            element.innerEdgeFirst = first;
            element.innerEdgeSecond = second;
            element.hasInnerEdges = true;
        }
        if (element.hasInnerEdges) return false;
    }
    return ChangeModuleCount(index, usesAlternative, change, force);
}

// Returning false leaves the element untouched. The references let one set of rules serve both
// readings, whichever is being changed.
bool OneD_Debluring::ChangeModuleCount(int index, bool usesAlternative, int change, bool force) {
    OneDDeblurElement& element = m_elements[index];
    int& count = usesAlternative ? element.altModuleCount : element.chosenModuleCount;
    float& width = usesAlternative ? element.altWidth : element.chosenWidth;
    int& otherCount = usesAlternative ? element.chosenModuleCount : element.altModuleCount;
    float& otherWidth = usesAlternative ? element.chosenWidth : element.altWidth;

    int changed = count + change;
    if (m_twoWidthMode && change != 0) changed = change > 0 ? 3 : 1;
    if (changed == 0) return false;
    const double tolerance = m_twoWidthMode ? 1.2 : m_formatMethod == kStartStop ? 0.8 : 0.85;
    const auto isAmbiguous = [this](int j) {
        return j >= 0 && j <= LastElement() && m_elements[j].chosenModuleCount > 0 && m_elements[j].altModuleCount > 0;
    };
    // A fitted length of 2.4 modules supports a change to 3 but not to 4. A neighbour that still
    // has two readings also counts as support, since its own width is undecided.
    const bool isSupported = std::abs(element.FittedLength() / element.moduleWidthAt - changed) <= tolerance ||
                             isAmbiguous(index - 1) || isAmbiguous(index + 1);
    if (!isSupported && !force) return false;

    const auto settleOn = [&element](int settledCount, float settledWidth) {
        element.chosenModuleCount = settledCount;
        element.chosenWidth = settledWidth;
        element.altModuleCount = 0;
        element.altWidth = 0;
    };
    if (otherCount == 0) {
        // A forced change without support keeps the old count as the second reading: 2 widened to
        // 3 leaves 3 chosen and 2 as the alternative.
        if (!isSupported) {
            otherCount = count;
            otherWidth = width;
        }
        count = changed;
    } else if (otherCount == changed) {
        // The change makes both readings agree, as with 2 and 3 when the 2 is widened, so the
        // element is settled and loses its alternative.
        settleOn(otherCount, otherWidth);
    } else if (count == 2 && change < 0 && force && isSupported) {
        settleOn(changed, static_cast<float>(element.FittedLength()));
    } else {
        count = changed;
    }
    element.adjustDirection = change;
    return true;
}

}  // namespace orvane::lvx
