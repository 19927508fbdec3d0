/*
 * Follows a blurred Code 128 symbol through several bands at once and mends their element lists on
 * the way. A sweep asks the engines one after the other for their next character and puts the
 * spans into one column; the next sweep starts behind those spans, so the order of the sweeps
 * matters. Behind the first column, a character should be six elements that end eleven modules
 * after their start; where they don't, elements are merged or split. The engines share one module
 * width, which found characters may correct. Once no more than one engine keeps its place, the
 * columns are checked as a whole and put into reading order.
 */
#include "decode/blurred/code128_walk.h"

#include <algorithm>
#include <cmath>

namespace orvane::lvx {
namespace {

constexpr int kModulesOfStop = 13;
constexpr float kAlikeLevels = 40;  // range of the extrema of three elements that are one

class CharacterWalk {
public:
    CharacterWalk(const DeblurBands& bands, OneD_Debluring& engine, Code128Width& width, int direction)
        : bandCount(static_cast<int>(bands.size())), width(width), direction(direction) {
        for (const OVRef<OneD_Debluring>& band : bands) engines.push_back(band.get());
        engines.push_back(&engine);
        isFinished.resize(engines.size());
        formerWidths.resize(engines.size());
    }

    std::vector<CharacterColumn> Run();

private:
    using Elements = std::vector<OneDDeblurElement>;

    float Module() const { return width.module; }
    // In samples. Small modules get more room: 6 at a module of 3, but 8.5 at a module of 5.
    float Tolerance() const { return (Module() < 4 ? 2.0f : 1.7f) * Module(); }
    bool IsNear(int a, double b, double modules) const { return std::abs(a - b) < modules * Module(); }

    int FindStart(int band) const;
    BandCharacterSpan FindSpan(int band);
    BandCharacterSpan FindFirstByPosition(const Elements& elements, double expectedEnd) const;
    BandCharacterSpan SpanOf(const Elements& elements, int first, int last) const;
    BandCharacterSpan Remeasured(const Elements& elements, int first);

    void SplitStraddling(OneD_Debluring& engine, int first, double expectedEnd) const;
    void SplitWide(OneD_Debluring& engine, int index, bool hasEdges) const;
    bool MergeSpurious(OneD_Debluring& engine, int first, bool checksSplit) const;
    bool MergeAroundSixth(OneD_Debluring& engine, int first, double expectedEnd) const;
    void MergeThree(OneD_Debluring& engine, int index) const;

    bool PassesChecks(std::vector<CharacterColumn>& columns) const;
    bool EndsWithStop(const BandCharacterSpan& stop) const;

    // The bands in their order, then the engine tried last; not owned. The same index is used in
    // the spans of a column, `isFinished` and `formerWidths`.
    std::vector<OneD_Debluring*> engines;
    const int bandCount;
    Code128Width& width;
    const int direction;
    std::vector<CharacterColumn> columns;
    std::vector<char> isFinished;
    std::vector<int> formerWidths;
};

BandCharacterSpan CharacterWalk::SpanOf(const Elements& elements, int first, int last) const {
    return {first, last, elements[last].end - elements[first].start};
}

// Takes the character's own width as the new module for all engines and, through the reference,
// for the caller: 44 samples make a module of 4.
BandCharacterSpan CharacterWalk::Remeasured(const Elements& elements, int first) {
    const BandCharacterSpan span = SpanOf(elements, first, first + 5);
    if (span.width > 0) width.module = static_cast<float>(span.width) / kModulesOfCode128Character;
    return span;
}

// Behind the band's last character, or where the first band that kept its place goes on; -1 for nowhere.
int CharacterWalk::FindStart(int band) const {
    if (columns.empty()) return 0;
    const std::vector<BandCharacterSpan>& former = columns.back().spans;
    if (former[band].last >= 1) return former[band].last + 1;
    const auto guide = std::find_if(former.begin(), former.begin() + bandCount,
                                    [](const BandCharacterSpan& span) { return span.last >= 1; });
    if (guide == former.begin() + bandCount) return -1;
    const Elements& guiding = engines[guide - former.begin()]->m_elements;
    if (guide->last + 1 >= static_cast<int>(guiding.size()) - 1) return -1;
    const OneDDeblurElement& next = guiding[guide->last + 1];
    if (next.start < 1) return -1;

    const Elements& elements = engines[band]->m_elements;
    // Characters begin with a bar, at an even index. From stop to start they begin with a space
    // behind the stop's seven elements, at an odd one: 7, 13, 19.
    for (int i = direction < 0 ? 1 : 0; i < static_cast<int>(elements.size()) - 1; i += 2) {
        if (IsNear(elements[i].start, next.start, 0.5) && IsNear(elements[i].end, next.end, 0.5)) return i;
        if (elements[i].start > next.end) break;
    }
    return -1;
}

BandCharacterSpan CharacterWalk::FindFirstByPosition(const Elements& elements, double expectedEnd) const {
    // The parity is the reverse of that in FindStart, as an end is looked for: the start character
    // ends with a space, the stop read backwards with a bar.
    for (int i = direction > 0 ? 1 : 0; i < static_cast<int>(elements.size()) - 1; i += 2) {
        if (IsNear(elements[i].end, expectedEnd, 2)) return SpanOf(elements, 0, i);
        if (elements[i].end > expectedEnd) break;
    }
    return {};
}

// Puts one element in the place of three. As two go, bars stay at even indexes, but the indexes
// behind them move by two.
void CharacterWalk::MergeThree(OneD_Debluring& engine, int index) const {
    Elements& elements = engine.m_elements;
    OneDDeblurElement merged;
    merged.start = merged.savedStart = elements[index].start;
    merged.end = merged.savedEnd = elements[index + 2].end;
    merged.startPos = merged.start;
    merged.endPos = merged.end;
    merged.moduleWidthAt = elements[index].moduleWidthAt;
    // Keeps the repairs from undoing each other: SplitStraddling passes over marked elements, and
    // so does MergeSpurious when `checksSplit` is set.
    merged.splitFromWide = true;
    engine.FindElementExtremum(merged, index % 2 == 0);
    elements[index] = merged;
    elements.erase(elements.begin() + index + 1, elements.begin() + index + 3);
}

float RangeOfLevels(const std::vector<OneDDeblurElement>& elements, int index) {
    const auto [lowest, highest] = std::minmax(
        {elements[index].extremumValue, elements[index + 1].extremumValue, elements[index + 2].extremumValue});
    return highest - lowest;
}

// Three elements of one level are one that noise has cut.
bool CharacterWalk::MergeSpurious(OneD_Debluring& engine, int first, bool checksSplit) const {
    const Elements& elements = engine.m_elements;
    // The last three may reach to `first + 7`, but not to the sentinel.
    for (int k = first; k <= first + 5 && k + 2 < static_cast<int>(elements.size()) - 1; ++k) {
        const bool isFree = std::none_of(elements.begin() + k, elements.begin() + k + 3,
                                         [checksSplit](const OneDDeblurElement& element) {
                                             return element.forceOneModule || (checksSplit && element.splitFromWide);
                                         });
        if (!isFree || RangeOfLevels(elements, k) >= kAlikeLevels) continue;
        MergeThree(engine, k);
        return true;
    }
    return false;
}

// A sixth element that is hardly there lies inside the last one.
bool CharacterWalk::MergeAroundSixth(OneD_Debluring& engine, int first, double expectedEnd) const {
    const Elements& elements = engine.m_elements;
    if (first + 7 >= static_cast<int>(elements.size()) - 1) return false;
    // With `first` 6, elements 10 to 12 become element 10, and the former 13 becomes the sixth,
    // 11. So it is the former 13 that has to end near the expected place.
    if (std::abs(elements[first + 7].end - expectedEnd) >= Tolerance() || !engine.IsWeakElement(first + 5))
        return false;
    if (RangeOfLevels(elements, first + 4) <= kAlikeLevels) return false;
    MergeThree(engine, first + 4);
    return true;
}

void CharacterWalk::SplitWide(OneD_Debluring& engine, int index, bool hasEdges) const {
    constexpr float kVeryWide = 6;
    Elements& elements = engine.m_elements;
    // Without inner edges, an element that fails the symmetry check stays whole; FindSpan ends its
    // repairs when the count hasn't changed.
    if (elements[index].Width() <= kVeryWide * Module() || !hasEdges) {
        if (engine.CheckElementSymmetry(index)) {
            engine.SplitElementEvenly(index);
        } else if (hasEdges) {
            engine.SplitElementAtInnerEdges(index, true);
        }
        return;
    }
    engine.SplitElementAtInnerEdges(index, false);
    // Looks at the three elements that now stand there and cuts at most one again. `piece` refers
    // into the changed list, so it mustn't be used after that.
    for (int k = index; k < index + 3; ++k) {
        OneDDeblurElement& piece = elements[k];
        engine.FindInnerEdges(piece, 4, piece.innerEdgeFirst, piece.innerEdgeSecond, 4);
        if (piece.innerEdgeFirst < 0 || piece.innerEdgeSecond < 0) continue;
        engine.SplitElementAtInnerEdges(k, false);
        return;
    }
}

// An element across the character's end may hide others.
void CharacterWalk::SplitStraddling(OneD_Debluring& engine, int first, double expectedEnd) const {
    constexpr float kWide = 3;
    Elements& elements = engine.m_elements;
    const auto straddling =
        std::find_if(elements.begin() + first, elements.end() - 1, [expectedEnd](const OneDDeblurElement& element) {
            return element.start < expectedEnd && element.end > expectedEnd && !element.splitFromWide;
        });
    if (straddling == elements.end() - 1 || straddling->end - straddling->start <= kWide * Module()) return;
    const int index = static_cast<int>(straddling - elements.begin());
    OneDDeblurElement& element = *straddling;
    engine.FindInnerEdges(element, 4, element.innerEdgeFirst, element.innerEdgeSecond, 4);
    const bool hasEdges = element.innerEdgeFirst >= 0 && element.innerEdgeSecond >= 0;
    const float value = element.extremumValue;
    // Elements with two inner edges count as faint more readily: bars below the level of 60 % of
    // the bars instead of 40 %. For spaces the comparison is mirrored.
    const bool isFaint = index % 2 == 0 ? value < LevelAt(engine.m_evenExtrema, hasEdges ? 0.6f : 0.4f)
                                        : value > LevelAt(engine.m_oddExtrema, hasEdges ? 0.4f : 0.6f);
    if (!isFaint) return;
    element.hasInnerEdges = true;
    SplitWide(engine, index, hasEdges);
}

BandCharacterSpan CharacterWalk::FindSpan(int band) {
    OneD_Debluring& engine = *engines[band];
    const Elements& elements = engine.m_elements;
    const auto count = [&elements] { return static_cast<int>(elements.size()); };
    if (isFinished[band]) return {};
    const int first = FindStart(band);
    // The band isn't finished: a later sweep may find its place again by a guide.
    if (first < 0) return {};
    if (count() < kLeastElementsOfBand || first >= count() - 2) {
        isFinished[band] = true;
        return {};
    }
    // Fewer than six are left: the rest becomes a short span without the last element.
    if (first + 5 > count() - 2) return SpanOf(elements, first, count() - 3);

    const bool isFirstSweep = columns.empty();
    const int modules = isFirstSweep && direction < 0 ? kModulesOfStop : kModulesOfCode128Character;
    const double expectedEnd = elements[first].start + modules * Module();
    if (isFirstSweep && (direction < 0 || width.startRow < 0)) return FindFirstByPosition(elements, expectedEnd);

    SplitStraddling(engine, first, expectedEnd);
    const auto endOfSixth = [&] { return elements[first + 5].end; };
    const auto endsWell = [&] {
        // The window is two samples narrower behind the expected end: with a module of 3 and an
        // expected end at 43, the sixth has to end between 37 and 47.
        return endOfSixth() + Tolerance() > expectedEnd && expectedEnd + Tolerance() > endOfSixth() + 2;
    };
    if (endsWell()) {
        const bool hasTwoMore = first + 7 < count() - 1 && IsNear(elements[first + 7].end, expectedEnd, 0.5);
        if (!hasTwoMore || !MergeSpurious(engine, first, false)) MergeAroundSixth(engine, first, expectedEnd);
        return first + 5 <= count() - 2 ? SpanOf(elements, first, first + 5) : BandCharacterSpan();
    }
    // With 32 entries, the sentinel at 31, the character before the stop begins at 18 and the stop
    // at 24; backwards, the start character begins at 25. These six elements are taken wherever
    // they end.
    const bool isLastCharacter =
        (first == count() - 14 && width.isStopFound) || (first == count() - 7 && direction < 0);
    if (isLastCharacter) return Remeasured(elements, first);

    constexpr int kMostRepairs = 6;
    for (int repair = 0; repair < kMostRepairs && !endsWell(); ++repair) {
        const int before = count();
        // Too short means too many elements, so merge; too long means that some are hidden, so
        // split.
        if (endOfSixth() < expectedEnd) {
            if (!MergeSpurious(engine, first, true)) MergeAroundSixth(engine, first, expectedEnd);
        } else {
            SplitStraddling(engine, first, expectedEnd);
        }
        // Leaves before the loop condition reads a sixth element that is no longer there.
        if (count() == before || first + 5 > count() - 2) break;
    }
    if (first + 5 > count() - 2) return {};
    const double misfit = std::abs(endOfSixth() - expectedEnd);
    if (misfit < Tolerance()) return Remeasured(elements, first);
    const BandCharacterSpan span = SpanOf(elements, first, first + 5);
    if (misfit < 2.5 * Module()) return span;
    // Characters are equally wide, so the former one can outweigh the module. At a module of 3, 42
    // samples miss the expected 33 by 9; a former width of 40 differs by 2, less than 9, so the
    // character is kept and the module becomes 3.82.
    if (std::abs(span.width - formerWidths[band]) >= Tolerance() + Module()) return {};
    return Remeasured(elements, first);
}

// The stop's last bar is bright but narrow, and what comes before it wider.
bool CharacterWalk::EndsWithStop(const BandCharacterSpan& stop) const {
    const OneD_Debluring& band = *engines[0];
    const Elements& elements = band.m_elements;
    const int count = static_cast<int>(elements.size());
    const float faintBar = LevelAt(band.m_evenExtrema, 0.3f);
    if (direction > 0) {
        const int i = stop.first;
        if (i < 0 || i > count - 5) return false;
        const OneDDeblurElement &bar = elements[i], &space = elements[i + 1], &next = elements[i + 2];
        return bar.extremumValue >= faintBar && space.Width() > bar.Width() &&
               (next.Width() > bar.Width() || bar.extremumValue <= next.extremumValue);
    }
    const int j = stop.last;
    if (j < 4 || j >= count) return false;
    const OneDDeblurElement &last = elements[j], &first = elements[stop.first];
    if (last.extremumValue > 1.2f * first.extremumValue && first.chosenWidth > 2 * last.chosenWidth) return false;
    return last.extremumValue >= faintBar && elements[j - 1].Width() > last.Width() &&
           elements[j - 2].Width() > last.Width();
}

bool CharacterWalk::PassesChecks(std::vector<CharacterColumn>& found) const {
    if (found.size() < 4) return false;
    found.pop_back();  // the sweep that ended the walk
    const int count = static_cast<int>(engines[0]->m_elements.size());
    // Each engine must have reached the last fifth of band 0's list: index 26 of 32 entries. A
    // lost span has -1 and fails.
    for (const BandCharacterSpan& span : found.back().spans) {
        if (span.last < 0.8 * count) return false;
    }
    if (std::abs(static_cast<int>(engines.back()->m_elements.size()) - count) >= 20 || found.size() < 5) return false;
    const std::vector<BandCharacterSpan>& start = found.front().spans;
    if (bandCount == 3 && start[0].last != start[1].last && start[0].last != start[2].last) return false;
    // This turns round the columns alone; inside a span the indexes still run from stop to start.
    if (direction < 0) std::reverse(found.begin(), found.end());
    const BandCharacterSpan& first = found.front().spans[0];
    if (first.last - first.first < 3) found.erase(found.begin());
    return EndsWithStop(found.back().spans[0]);
}

std::vector<CharacterColumn> CharacterWalk::Run() {
    size_t mostElements = 0;
    for (const OneD_Debluring* engine : engines) mostElements = std::max(mostElements, engine->m_elements.size());
    // A bound for the loop: 32 entries allow 7 sweeps, while four characters, the stop and the
    // sweep that finds the end take 6.
    const size_t mostSweeps = mostElements / 6 + 2;
    while (columns.size() < mostSweeps) {
        CharacterColumn column;
        int lost = 0;
        for (int band = 0; band < static_cast<int>(engines.size()); ++band) {
            column.spans.push_back(FindSpan(band));
            const BandCharacterSpan& span = column.spans.back();
            if (span.IsLost()) {
                ++lost;
            } else {
                formerWidths[band] = span.width;
            }
        }
        columns.push_back(column);
        if (lost >= bandCount) break;
    }
    return PassesChecks(columns) ? columns : std::vector<CharacterColumn>();
}

}  // namespace

// The engines' elements and `width.module` may have changed even when no columns come back.
// `width.module` has to be positive, as the limits are multiples of it.
std::vector<CharacterColumn> WalkCode128Characters(const DeblurBands& bands, OneD_Debluring& engine,
                                                   Code128Width& width, int direction) {
    return CharacterWalk(bands, engine, width, direction).Run();
}

}  // namespace orvane::lvx
