/*
 * Corrects the module counts of bars and spaces by comparing their grey extremum and ink with
 * those of other elements of the same colour and count. RepairModuleCounts drives it: on freshly
 * sorted lists a run treats the one-module elements, then the two-module ones, and wishes that
 * could not be met stay behind as narrow or widen marks. Later steps of the run settle such marks
 * between neighbours, and a last one narrows wide elements that look narrow. Splitting on the way
 * shifts indexes and outdates the lists, so a change in the number of elements leads to a second
 * run.
 */
#include <algorithm>
#include <cmath>

#include "deblur/bars/oned_debluring.h"
#include "deblur/bars/sorted_levels.h"

namespace orvane::lvx {
namespace {

// Expects an ascending list. The index is cut to the last entry, so a share of 1 stays inside;
// with 10 entries a share of 0.5 reads entry 5.
float ValueAt(const std::vector<ExtremumEntry>& sorted, float share, float ifEmpty) {
    if (sorted.empty()) return ifEmpty;
    return sorted[std::min(static_cast<size_t>(share * sorted.size()), sorted.size() - 1)].value;
}

// -1 for none.
float MeanBetween(const std::vector<ExtremumEntry>& sorted, float from, float to) {
    const int count = static_cast<int>(sorted.size());
    // Both ends are included: 10 entries with 0.1 and 0.4 give the mean of entries 1 to 4. An
    // empty list makes last -1 and so leads to the return below.
    const int first = static_cast<int>(from * count), last = std::min(static_cast<int>(to * count), count - 1);
    if (last < first) return -1;
    float sum = 0;
    for (int i = first; i <= last; ++i) sum += sorted[i].value;
    return sum / (last - first + 1);
}

// Gives +1, -1 or 0 modules; the widen mark wins if both are set.
int MarkedChange(const OneDDeblurElement& element) {
    return element.widenMark - (element.widenMark ? 0 : element.narrowMark);
}

void ClearMarks(OneDDeblurElement& element) { element.widenMark = element.narrowMark = false; }

constexpr float kClearDistance = 40;  // grey levels from the other elements of that count

}  // namespace

// What a run compares with; some of it is learnt on the way.
struct OneD_Debluring::RepairLevels {
    float faintBar = 0;             // bars below are hardly wide
    float brightSpace = 0;          // spaces above are hardly wide
    bool isSpread = false;          // narrow and wide bars reach different levels
    // Set in the round for one module and still compared with in the round for two.
    float oneModule[2] = {-1, -1};  // bars, spaces
    // Negative until learnt; NarrowFaintElements leaves out its ink test as long as it is.
    float mostInk[2] = {-1, -1};    // of two-module elements
    // Decided anew for each count. While set, some outlier ranges are indexes into the ink list
    // instead of the extremum list.
    bool inkMode = false;
};

// Reads the sorted extremum lists, so BuildExtremumLists has to come first. Without bars, faintBar
// stays 0 and isSpread false.
OneD_Debluring::RepairLevels OneD_Debluring::MeasureRepairLevels() const {
    RepairLevels levels;
    if (!m_evenExtrema.empty()) {
        const float lowest = m_evenExtrema.front().value, highest = m_evenExtrema.back().value;
        levels.faintBar = lowest + 0.3f * (highest - lowest);
        const bool usesExtremes = m_formatMethod == kExtremeLevels;
        // Means over a part of the list give a single odd bar less weight than the plain extremes
        // do.
        const float low = usesExtremes ? lowest : MeanBetween(m_evenExtrema, 0.1f, 0.4f);
        const float high = usesExtremes ? highest : MeanBetween(m_evenExtrema, 0.7f, 0.9f);
        // Levels of 60 and 95 are spread, 60 and 90 are not. A high level of 150 is enough by
        // itself, and so is a level that isn't positive.
        levels.isSpread = low <= 0 || high <= 0 || std::abs(low - high) >= 35 || high >= 150;
    }
    levels.brightSpace = ValueAt(m_oddExtrema, 0.7f, 255);
    return levels;
}

void OneD_Debluring::TryMarkedChange(int index, int count, int change, bool skipInnerEdgeTest, bool force) {
    const bool hasChanged = TryChangeModuleCount(index, count, change, skipInnerEdgeTest, force);
    OneDDeblurElement& element = m_elements[index];
    // A change that was made fulfils the mark, and an element with inner edges is a matter for
    // splitting. Otherwise the mark stays for the steps that settle it between neighbours.
    if (hasChanged || element.hasInnerEdges) ClearMarks(element);
}

// Bars that are too faint for their count, spaces that are too dark for it.
void OneD_Debluring::RepairLowOutliers(const SortedLevels& list, const SortedLevels& inks, int lowEnd, int count,
                                       bool isEven, RepairLevels& levels) {
    // In this case lowEnd is an index into inks and must not be used on list.
    const bool isInkRange = !isEven && count == 2 && levels.inkMode;
    // Without a range from the search, the leading two-module bars below faintBar are taken.
    // lowEnd climbs from -1 to the last of them and stays -1 if the first entry isn't below.
    if (lowEnd < 0 && isEven && count == 2 && m_edgeSteepness < 85 && levels.isSpread) {
        while (lowEnd + 1 < list.Count() && list.entries[lowEnd + 1].value < levels.faintBar) ++lowEnd;
    }
    if (lowEnd < 0) return;
    if (isInkRange) {
        if (lowEnd > 0) levels.mostInk[1] = inks.entries[lowEnd - 1].value;
        for (int t = lowEnd; t < inks.Count(); ++t) {
            OneDDeblurElement& element = m_elements[inks.entries[t].index];
            // Sets marks without touching the count; the exchange between neighbours can act on
            // them.
            element.widenMark = !element.hasInnerEdges;
        }
        return;
    }

    // Measured once, at the last entry of the range, and used for all of it. With a level of 60
    // and that entry at 15 the distance is 45, above 40, so the changes are forced.
    const float distance = std::abs(list.entries[lowEnd].value - list.level);
    // The first space past the outliers becomes the one-module level for the round with two
    // modules.
    if (count == 1 && !isEven && lowEnd + 1 < list.Count()) levels.oneModule[1] = list.entries[lowEnd + 1].value;
    // Takes the most ink among the bars that aren't outliers. It stays negative if the range
    // covers the whole list.
    if (count == 2 && isEven && levels.mostInk[0] < 0) {
        for (int t = lowEnd + 1; t < list.Count(); ++t) {
            levels.mostInk[0] = std::max(levels.mostInk[0], m_elements[list.entries[t].index].inkSum);
        }
    }
    for (int t = 0; t <= lowEnd; ++t) {
        const int index = list.entries[t].index;
        OneDDeblurElement& element = m_elements[index];
        if (element.locked || element.characterLocked) continue;
        int change = 0;
        if (isEven) {
            // Low among the bars of its count isn't enough: the bar must also lie in about the
            // lowest third of all bars.
            if (element.extremumValue > ValueAt(m_evenExtrema, 0.3f, 0)) continue;
            if (count == 2) {
                element.narrowMark = true;
                change = -1;
            }
        } else {
            if (count == 1 && !HasRoomToWiden(index, 0)) continue;
            element.widenMark = true;
            // A two-module space is marked but asks for a change of 0. If the mark survives the
            // call, its neighbours can still give it room.
            change = count == 1 ? 1 : 0;
        }
        TryMarkedChange(index, count, change, !levels.isSpread, distance > kClearDistance);
    }
}

// Bars that are too bright for their count, spaces that are too bright for it.
void OneD_Debluring::RepairHighOutliers(const SortedLevels& list, const SortedLevels& inks, int highStart, int count,
                                        bool isEven, RepairLevels& levels) {
    if (highStart < 0) return;
    // Here highStart is an index into inks, not into list.
    if (isEven && count == 2 && levels.inkMode) {
        const float first = m_elements[inks.entries[highStart].index].extremumValue;
        // Ink has chosen the range, but the grey level of its first bar decides between a forced
        // extra module and a change of 0.
        const bool isClear = std::abs(first - list.level) > kClearDistance;
        for (int t = highStart; t < inks.Count(); ++t) {
            OneDDeblurElement& element = m_elements[inks.entries[t].index];
            element.widenMark = true;
            // inkWidened makes NarrowFaintElements pass over the bar, which could otherwise lose
            // the module again.
            element.inkWidened = TryChangeModuleCount(inks.entries[t].index, 2, isClear ? 1 : 0, false, isClear);
            if (element.inkWidened || element.hasInnerEdges) ClearMarks(element);
        }
        return;
    }

    const float distance = std::abs(list.entries[highStart].value - list.level);
    if (count == 1 && isEven && highStart > 0) levels.oneModule[0] = list.entries[highStart - 1].value;
    if (count == 2 && !isEven && highStart > 0 && levels.mostInk[1] < 0) {
        // With 0 the value counts as learnt even if the loop has nothing to measure.
        levels.mostInk[1] = 0;
        for (int t = 0; t + 1 < highStart; ++t) {
            levels.mostInk[1] = std::max(levels.mostInk[1], m_elements[list.entries[t].index].inkSum);
        }
    }
    for (int t = highStart; t < list.Count(); ++t) {
        const int index = list.entries[t].index;
        OneDDeblurElement& element = m_elements[index];
        if (element.locked || element.characterLocked) continue;
        bool force = distance > kClearDistance;
        // Stays 0 for one-module spaces, which get no mark either.
        int change = 0;
        if (isEven) {
            element.widenMark = true;
            change = 1;
            const bool isClearlyWide = element.extremumValue > levels.faintBar;
            // Where bars are spread, a one-module bar above faintBar is widened by force even if
            // it is close to the others; with kStartStop the distance alone decides.
            force = force || (count == 1 && levels.isSpread && m_formatMethod != kStartStop && isClearlyWide);
        } else if (count == 2) {
            element.narrowMark = true;
            change = -1;
            force = force || element.extremumValue > levels.brightSpace;
        }
        TryMarkedChange(index, count, change, !levels.isSpread, force);
    }
}

void OneD_Debluring::RepairOutliersOfCount(int count, RepairLevels& levels) {
    // Wide elements of two-width codes have three modules, so the round for 2 collects those with
    // 3, while the methods called below still get 2.
    const int searched = count == 2 && m_twoWidthMode ? 3 : count;
    std::vector<ExtremumEntry> extrema[2], inks[2];
    for (int i = 0; i <= LastElement(); ++i) {
        const OneDDeblurElement& element = m_elements[i];
        // An alternative count is enough, so an element with 1 and 2 takes part in both rounds.
        if (element.chosenModuleCount != searched && element.altModuleCount != searched) continue;
        extrema[i % 2].push_back({i, element.extremumValue});
        inks[i % 2].push_back({i, element.inkSum});
    }
    // Both colours are sorted before the first repair, so that changes to bars don't alter the
    // list by which spaces are judged.
    const SortedLevels sortedExtrema[2] = {SortedLevels(extrema[0]), SortedLevels(extrema[1])};
    if (count == 1) {
        for (int colour = 0; colour < 2; ++colour) levels.oneModule[colour] = sortedExtrema[colour].level;
    }
    levels.inkMode = count == 2 && CheckWideEvenLevels();
    for (int colour = 0; colour < 2; ++colour) {
        const SortedLevels& list = sortedExtrema[colour];
        if (list.meanGap < 0) continue;
        const SortedLevels sortedInks(inks[colour]);
        const bool isEven = colour == 0;
        const OutlierRange range =
            FindOutlierRange(list, sortedInks, levels.oneModule[colour], count, isEven, levels.inkMode);
        RepairLowOutliers(list, sortedInks, range.lowEnd, count, isEven, levels);
        RepairHighOutliers(list, sortedInks, range.highStart, count, isEven, levels);
    }
    if (!SplitsElements() || m_formatMethod == kStartStop) return;
    for (int i = 0; i <= LastElement(); ++i) {
        const OneDDeblurElement& element = m_elements[i];
        const bool hasEdges = element.hasInnerEdges && element.innerEdgeFirst >= 0 && element.innerEdgeSecond >= 0;
        // At a module width of 4 pixels, elements below 8.8 pixels stay whole.
        if (!hasEdges || CorrectedWidth(i) < 2.2 * element.moduleWidthAt) continue;
        SplitElementAtInnerEdges(i, true);
        // Three pieces now stand in place of one, and together with the loop's own step this leads
        // behind them. The split inserts into m_elements, so element must not be used after it.
        i += 2;
    }
}

// An extreme element between two that are to be narrowed takes their room.
void OneD_Debluring::WidenSqueezedElements() {
    const float brightBar = ValueAt(m_evenExtrema, 0.6f, 255), darkSpace = ValueAt(m_oddExtrema, 0.4f, 0);
    for (int i = 1; i < LastElement(); ++i) {
        OneDDeblurElement& element = m_elements[i];
        // These are marks that the rounds before could not fulfil.
        const bool isSqueezed = m_elements[i - 1].narrowMark && m_elements[i + 1].narrowMark;
        if (!isSqueezed || element.narrowMark || element.widenMark) continue;
        if (element.chosenModuleCount < 1 || element.altModuleCount != 0) continue;
        // A bar has to be brighter than the level at 60 percent of all bars, a space darker than
        // that at 40 percent of all spaces.
        if (i % 2 == 0 ? element.extremumValue <= brightBar : element.extremumValue >= darkSpace) continue;
        TryChangeModuleCount(i, element.chosenModuleCount, 1, true, true);
        for (int j : {i - 1, i + 1}) {
            const OneDDeblurElement& neighbour = m_elements[j];
            int count = neighbour.chosenModuleCount;
            // Counts outside 1 to 4 are passed as 5, and a smaller alternative goes first: 3 with
            // the alternative 2 is passed as 2.
            if (count < 1 || count > 4) count = 5;
            if (neighbour.altModuleCount > 0) count = std::min(count, neighbour.altModuleCount);
            TryChangeModuleCount(j, count, MarkedChange(neighbour), true, true);
        }
        // The loop above still reads the marks, so they are cleared after it. They go even if a
        // change was refused, so no mark serves two squeezed elements.
        for (int j = i - 1; j <= i + 1; ++j) ClearMarks(m_elements[j]);
    }
}

void OneD_Debluring::ForceMarkedChange(int index, int count) {
    const OneDDeblurElement& element = m_elements[index];
    const bool usesAlternative = element.altModuleCount == count;
    const int change = MarkedChange(element);
    const int current = usesAlternative ? element.altModuleCount : element.chosenModuleCount;
    // Two-width codes jump between 1 and 3, others move by one module, so 3 marked narrow becomes
    // 2.
    const int changed = m_twoWidthMode ? (change > 0 ? 3 : 1) : current + change;
    // An element never shrinks to nothing here, and one with wideByGrey set isn't brought down to
    // a single module.
    if (changed == 0 || (changed == 1 && element.wideByGrey)) return;
    ChangeModuleCount(index, usesAlternative, change, true);
}

// A module moves between neighbours of which one is wanted wider and the other narrower.
void OneD_Debluring::ExchangeBetweenNeighbours() {
    for (int count : {1, 2}) {
        const int searched = count == 2 && m_twoWidthMode ? 3 : count;
        for (int i = 0; i <= LastElement(); ++i) {
            const OneDDeblurElement& element = m_elements[i];
            if (element.chosenModuleCount != searched && element.altModuleCount != searched) continue;
            const int change = MarkedChange(element);
            if (change == 0) continue;
            for (int j : {i - 1, i + 1}) {
                if (j < 0 || j > LastElement() || MarkedChange(m_elements[j]) != -change) continue;
                // In the round for 1 the element itself must want to grow, in the round for 2 to
                // shrink. A 1 marked wide beside a 3 marked narrow leads to requests for 2 and 2.
                if (change != (count == 2 ? 1 : -1)) {
                    ForceMarkedChange(i, searched);
                    ForceMarkedChange(j, searched);
                    ClearMarks(m_elements[i]);
                    ClearMarks(m_elements[j]);
                }
                break;
            }
        }
    }
}

// Elements counted as wide that are as faint or hold as little ink as narrow ones.
void OneD_Debluring::NarrowFaintElements(const RepairLevels& levels) {
    constexpr float kBrightOutlier = 10;  // mean deviations
    std::vector<float> bright;
    for (size_t t = static_cast<size_t>(0.7f * m_evenExtrema.size()); t < m_evenExtrema.size(); ++t) {
        bright.push_back(m_evenExtrema[t].value);
    }
    float brightMean, brightDeviation;
    MeanAndMeanDeviation(bright, brightMean, brightDeviation);
    bool isParted = false;  // the bars fall into two groups
    if (m_evenExtrema.size() > 3) {
        std::vector<float> gaps = SortedLevels(m_evenExtrema).gaps;
        std::sort(gaps.begin(), gaps.end());
        // One big step and no other of note: gaps of 4, 9 and 48 part the bars, gaps of 4, 20 and
        // 48 don't.
        isParted = gaps.back() > 35 && gaps[gaps.size() - 2] < 15;
    }

    for (int i = 0; i <= LastElement(); ++i) {
        OneDDeblurElement& element = m_elements[i];
        if (element.characterLocked || element.inkWidened) continue;
        const auto isExamined = [&](int count) {
            // Counts above 2 are examined in any case, a 2 just when the element is wider than 2.3
            // modules and its grey level doesn't speak for wide.
            if (count != 2) return count > 2;
            return CorrectedWidth(i) > 2.3 * element.moduleWidthAt && ClassifyByExtremumLevel(m_elements, i, 0.3f) < 2;
        };
        const bool usesAlternative = !isExamined(element.chosenModuleCount);
        if (usesAlternative && !isExamined(element.altModuleCount)) continue;

        const bool isBar = i % 2 == 0;
        const float value = element.extremumValue, mostInk = levels.mostInk[i % 2];
        // Parted bars have to be thinner to count: with a most of 1000 the limit is 600 instead of
        // 780.
        const bool isThin = mostInk >= 0 && element.inkSum < mostInk * (isParted ? 0.6f : 0.78f);
        bool isFaint;
        if (isBar) {
            // Without the test for a positive deviation, equal bright bars would make the
            // slightest difference an outlier.
            isFaint = value < 1.04f * levels.faintBar ||
                      (brightDeviation > 0 && std::abs(value - brightMean) > kBrightOutlier * brightDeviation);
        } else {
            isFaint = value > levels.brightSpace || ClassifyByExtremumLevel(m_elements, i, 0.5f) == 1 ||
                      IsFaintElement(i, 0.7f);
        }
        if (!isFaint && !isThin) continue;
        // May find inner edges. The element then keeps its count and is left to the splitting loop
        // below.
        if (levels.isSpread) MarkHiddenSplit(element);
        if (element.hasInnerEdges) continue;
        if (ChangeModuleCount(i, usesAlternative, -1, isFaint && isThin && !m_wideEvenBright)) continue;
        if (m_wideEvenBright && isThin && element.chosenModuleCount > 1 && element.altModuleCount == 0) {
            // Narrowing was refused, so the smaller count is at least kept beside the chosen one,
            // such as 2 beside 3.
            element.altModuleCount = element.chosenModuleCount - 1;
            element.altWidth = element.chosenWidth;
        }
    }
    if (!SplitsElements()) return;
    for (int i = 0; i <= LastElement(); ++i) {
        if (!m_elements[i].hasInnerEdges) continue;
        const size_t count = m_elements.size();
        SplitElementEvenly(i);
        // The growth of the vector tells how many pieces to skip; it is 0 if the element was too
        // narrow to split.
        i += static_cast<int>(m_elements.size() - count);
    }
}

void OneD_Debluring::RepairCountsByGreyClusters() {
    for (OneDDeblurElement& element : m_elements) {
        ClearMarks(element);
        element.inkWidened = false;
    }
    RepairLevels levels = MeasureRepairLevels();
    // One module comes first because the round for two compares with the levels learnt there. The
    // two steps after it live on the marks left over.
    for (int count : {1, 2}) RepairOutliersOfCount(count, levels);
    WidenSqueezedElements();
    ExchangeBetweenNeighbours();
    if (!m_twoWidthMode && m_targetFormat == 0) NarrowFaintElements(levels);
}

// Counts that stay doubtful get a second one beside them.
void OneD_Debluring::AddAlternativeCounts() {
    constexpr double kLargestOverlap = 0.3;  // of the element
    for (int i = 0; i <= LastElement(); ++i) {
        OneDDeblurElement& element = m_elements[i];
        if (element.locked || element.characterLocked || element.altModuleCount != 0) continue;
        // At a module width of 4, three modules with 15 pixels are beyond the limit of 14 and get
        // 4 as alternative.
        if (element.chosenModuleCount == 3 && element.Width() > 3.5 * element.moduleWidthAt) {
            element.altModuleCount = 4;
            element.altWidth = element.Width();
            continue;
        }
        if (element.chosenModuleCount < 1) continue;
        // For a fitted length of 10, a neighbour reaching 4 into the element exceeds the limit of
        // 3, and one module fewer becomes the alternative.
        const double limit = kLargestOverlap * element.FittedLength();
        const bool overlapsPrevious = i > 0 && m_elements[i - 1].endPos - element.startPos > limit;
        const bool overlapsNext = i < LastElement() && element.endPos - m_elements[i + 1].startPos > limit;
        if (!overlapsPrevious && !overlapsNext) continue;
        element.altModuleCount = element.chosenModuleCount - 1;
        element.altWidth = static_cast<float>(element.FittedLength());
    }
}

void OneD_Debluring::RepairModuleCounts() {
    if (m_elements.empty()) return;
    BuildExtremumLists();
    m_wideEvenBright = false;
    for (OneDDeblurElement& element : m_elements) element.adjustDirection = 0;
    const size_t count = m_elements.size();
    RepairCountsByGreyClusters();
    // The lists hold indexes and levels from before the split. The run is repeated once, even if
    // it splits again.
    if (m_elements.size() != count) {
        BuildExtremumLists();
        RepairCountsByGreyClusters();
    }
    if (!m_twoWidthMode) AddAlternativeCounts();
}

}  // namespace orvane::lvx
