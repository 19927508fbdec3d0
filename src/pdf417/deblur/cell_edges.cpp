/*
 * Finds where the bars and spaces of a blurred codeword may meet, from a grey cell of the picture.
 * The rows of the cell are averaged into one darkness profile, whose turning points give the
 * centres of the elements and whose steepest slopes between those centres give the boundaries. The
 * steps build on one another through the shared CellElements: centres, then transitions, then
 * extents, then at most one element that blur has swallowed, and last the candidates. Bars stand
 * at even element numbers and spaces at odd ones, and the sign tests on the slopes rely on that.
 */
#include "pdf417/deblur/cell_edges.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <numeric>

#include "pdf417/deblur/element_pruning.h"

namespace matrixcore::pdf417 {
namespace {

// Six centres are enough to go on with, because a swallowed element also splits its neighbour in
// two, and putting it back brings six up to eight.
constexpr size_t kLeastCentres = 6, kCentres = 8;
constexpr int kElements = 8;

// Darkness is 255 minus the mean grey value of a pixel column, so bars are peaks. Slope i is the
// change from column i to column i + 1, positive where it turns dark, and there is one slope fewer
// than columns. The row range must not be empty, as its height is the divisor.
void MeasureDarkness(const OVMatrix& image, const CellRange& range, CellElements& cell) {
    for (int x = range.x0; x <= range.x1; ++x) {
        int64_t sum = 0;
        for (int y = range.y0; y < range.y1; ++y) sum += image.ptr(y)[x];
        cell.darkness.push_back(255 - static_cast<float>(sum) / (range.y1 - range.y0));
        const size_t count = cell.darkness.size();
        if (count > 1) cell.slope.push_back(cell.darkness[count - 1] - cell.darkness[count - 2]);
    }
}

// Middle of the plateau around the extreme value between two places.
int FindPlateau(const std::vector<float>& values, int from, int to, bool isPeak) {
    constexpr float kEqual = 1e-6f;
    const auto begin = values.begin() + from, end = values.begin() + to + 1;
    const int extreme =
        static_cast<int>((isPeak ? std::max_element(begin, end) : std::min_element(begin, end)) - values.begin());
    // The search for the extreme stops at the first of equal values, so the plateau is followed to
    // the right from there. Equal peaks at 10 to 13 give 11.
    int last = extreme;
    while (last < to && std::abs(values[last + 1] - values[extreme]) <= kEqual) ++last;
    return (extreme + last) / 2;
}

// Centres of bars and spaces by turns, a bar first: places at which the darkness turns round by enough.
std::vector<int> FindEdgeExtrema(const std::vector<float>& darkness, int first, int length, float threshold) {
    // A turn counts from a third of the threshold: a threshold of 54 asks for a change of 18.
    const float change = threshold / 3;
    std::vector<int> centres;
    const auto add = [&](int from, int to, bool isBar) {
        const int centre = FindPlateau(darkness, from, to, isBar);
        if (centres.empty() && !isBar) centres.push_back(first + (centre - first == 1 ? 0 : 1));
        centres.push_back(centre);
    };
    int anchor = first, candidate = first + 1, i = first + 1;
    const int end = first + length - 1;
    for (; i < end; ++i) {
        // The anchor is the last turning point and the candidate the furthest value since. With a
        // change of 10 and darkness 40, 90, 85, 70, the drop of 5 after 90 is ignored, while the
        // drop of 20 confirms 90 as a bar's centre.
        const float rise = darkness[candidate] - darkness[anchor], fall = darkness[candidate] - darkness[i + 1];
        if (std::abs(rise) < change || rise * fall < 0) {
            // Still too close to the anchor, or still moving the same way, so the candidate moves
            // along.
            candidate = i + 1;
        } else if (std::abs(fall) >= change) {
            add(anchor, i, rise > 0);
            anchor = candidate;
            candidate = i + 1;
        }
    }
    // The next codeword's bar begins there; what falls off behind it isn't seen whole.
    if (std::max(darkness[candidate], darkness[end]) - darkness[anchor] > change) add(anchor, end, true);
    // An odd count ends with a bar that has no space after it. Dropping it leaves whole pairs of
    // bar and space.
    if (centres.size() % 2 == 1) centres.pop_back();
    return centres;
}

// The steepest places between neighbouring centres, before the first one and behind the last one.
std::array<float, kBoundaries> PlaceTransitions(CellElements& cell, const std::vector<ElementCentre>& elements,
                                                int module) {
    // A strength of -1 marks a boundary that was placed by fallback, without a slope behind it.
    // MeasureExtents then finds no slope quiet enough on that side and stays at the centre.
    std::array<float, kBoundaries> strengths;
    strengths.fill(-1);
    const int end = static_cast<int>(cell.slope.size());
    const auto steepest = [&](int from, int to, auto strengthOf) {
        int best = -1;
        for (int i = std::max(from, 0); i < std::min(to, end); ++i) {
            if (best < 0 || strengthOf(i) >= strengthOf(best)) best = i;
        }
        return best;
    };
    const auto rising = [&cell](int i) { return cell.slope[i]; };
    const auto either = [&cell](int i) { return std::abs(cell.slope[i]); };
    const auto place = [&](size_t boundary, int at, int fallback) {
        cell.transitions[boundary] = at < 0 ? fallback : at;
        if (at >= 0) strengths[boundary] = std::abs(cell.slope[at]);
    };

    const int first = steepest(0, elements[0].first, rising);
    // The codeword must begin with paper turning to ink, so a falling slope isn't taken and the
    // boundary goes to the cell's left side.
    place(0, first >= 0 && cell.slope[first] >= 0 ? first : -1, 0);
    for (size_t k = 1; k < elements.size(); ++k) {
        const int from = elements[k - 1].last;
        place(k, steepest(from, elements[k].first, either), from);
    }
    const int behind = elements.back().last;
    int last = -1;
    for (int i = behind; i < end; ++i) {
        if (cell.slope[i] > 0 && (last < 0 || cell.slope[i] > cell.slope[last])) last = i;
    }
    // Without a rise behind the last space, the boundary is assumed one module before the end of
    // the cell, but not before the last element.
    place(elements.size(), last, std::max(end - module, behind));
    return strengths;
}

// From where the darkness begins to change on either side of an element's centre.
void MeasureExtents(CellElements& cell, const std::vector<ElementCentre>& elements,
                    const std::array<float, kBoundaries>& strengths) {
    constexpr float kNoticeable = 0.2f;
    for (size_t k = 0; k < elements.size(); ++k) {
        const int from = cell.transitions[k], to = cell.transitions[k + 1];
        // Both sides walk outwards while the slope stays within a fifth of the boundary's own.
        // With the centre at 20 and quiet slopes from 17 to 22, right stops at 23 and left becomes
        // 17, so the extent has centre 20 and width 6.
        int right = elements[k].centre, left = right - 1;
        while (right < to && std::abs(cell.SlopeAt(right)) <= kNoticeable * strengths[k + 1]) ++right;
        while (left >= from && std::abs(cell.SlopeAt(left)) <= kNoticeable * strengths[k]) --left;
        left = left >= from ? left + 1 : from;
        cell.extents[k] = {(left + right) / 2, right - left};
    }
}

// An element that blur has filled shows as a kink inside its neighbour.
struct HiddenElement {
    int place;  // of the steepest change against its neighbour's own
    float strength;
    int element;  // that hides it
    int runStart;
};

// Looks between an element's leading and closing slopes for a change against its own course. A bar
// with slopes 20, 10, -5, 8, -25 is trimmed from the right past -25 and 8, which leaves -5 as the
// place of a hidden space. In a bar without a kink the trimming reaches the leading slope, and
// nothing is reported. The strongest find comes first.
std::vector<HiddenElement> FindHiddenElements(const CellElements& cell) {
    std::vector<HiddenElement> hidden;
    for (int k = 0; k < kElements; ++k) {
        const int to = cell.transitions[k + 1];
        // Boundaries that weren't placed are still -1, so there are no more elements.
        if (to < 0) break;
        const float sense = k % 2 == 0 ? 1.0f : -1.0f;  // of the element's leading edge
        int from = k == 0 ? 0 : cell.transitions[k], end = to;
        while (from < to && cell.SlopeAt(from) * sense <= 0) ++from;
        while (end > from && cell.SlopeAt(end) * sense <= 0) --end;  // the closing slope
        while (end > from && cell.SlopeAt(end) * sense > 0) --end;
        if (end <= from) continue;
        int place = -1;
        for (int i = from; i <= end; ++i) {
            if (cell.SlopeAt(i) * sense < 0 && (place < 0 || cell.SlopeAt(i) * sense < cell.SlopeAt(place) * sense)) {
                place = i;
            }
        }
        if (place < 0) continue;
        int runStart = place;
        while (runStart > 0 && cell.SlopeAt(runStart - 1) * sense < 0) --runStart;
        hidden.push_back({place, std::abs(cell.SlopeAt(place)), k, runStart});
    }
    std::stable_sort(hidden.begin(), hidden.end(),
                     [](const HiddenElement& a, const HiddenElement& b) { return a.strength > b.strength; });
    return hidden;
}

// Puts back at most one element.
void AddMissingElement(CellElements& cell, float moduleWidth) {
    constexpr float kLeastSlope = 2;
    const int half = static_cast<int>(0.5f * moduleWidth), count = static_cast<int>(cell.darkness.size());
    for (const HiddenElement& hidden : FindHiddenElements(cell)) {
        const bool isBar = cell.SlopeAt(hidden.place) > 0;
        const float sense = isBar ? 1.0f : -1.0f;
        // Follows the hidden element through its rise and its way back, or the reverse for a
        // space. If that reaches the cell's edge, the element can't be told from what lies
        // outside, and the next one is tried.
        int end = hidden.runStart;
        while (end < count && cell.SlopeAt(end) * sense >= 0) ++end;
        while (end < count && cell.SlopeAt(end) * sense <= 0) ++end;
        if (end >= count) continue;
        float steepest = 0;
        for (int i = hidden.runStart; i < end; ++i) steepest = std::max(steepest, std::abs(cell.SlopeAt(i)));
        if (steepest < kLeastSlope) continue;

        const int middle = FindPlateau(cell.darkness, hidden.runStart, end, isBar), k = hidden.element;
        // With six elements, transitions 7 and 8 and extents 6 and 7 are still free. They are
        // filled in any order and sorted into place below. The width of -1 marks an extent that
        // wasn't measured.
        cell.transitions[7] = std::max(middle - half, 0);
        cell.transitions[8] = std::min(middle + half, count - 1);
        cell.extents[6] = {middle, -1};
        // The second new extent stands for the part of the neighbour that is cut off, on the side
        // of its centre where the hidden element lies.
        const int other =
            middle > cell.extents[k].centre
                ? (k < 6 ? (cell.extents[k + 1].centre + middle) / 2 : std::max(end, middle + half))
                : (k > 0 ? (cell.extents[k - 1].centre + middle) / 2 : std::min(hidden.runStart, middle - half));
        cell.extents[7] = {other, -1};
        std::sort(cell.transitions.begin(), cell.transitions.end());
        // The ninth extent is left out because its centre is still -1 and would sort to the front.
        std::sort(cell.extents.begin(), cell.extents.begin() + kCentres,
                  [](const CellElements::Extent& a, const CellElements::Extent& b) { return a.centre < b.centre; });
        return;
    }
}

// Places beside a transition where the darkness changes almost as fast.
void CollectElementCandidates(CellElements& cell, int boundaries) {
    constexpr float kTolerance = 0.4f;
    constexpr size_t kMany = 3;
    const int last = static_cast<int>(cell.slope.size()) - 1;
    for (int k = 0; k < boundaries; ++k) {
        const int transition = cell.transitions[k];
        if (transition < 0) continue;
        std::vector<float>& candidates = cell.candidates[k];
        candidates.push_back(static_cast<float>(transition));
        // Next to an extent that wasn't measured, the transition stays the sole candidate. The
        // last boundary has no element behind it and is searched regardless.
        if (cell.extents[k].width >= 0 || k == boundaries - 1) {
            // Slopes are compared with their sign, so a candidate changes in the same direction. A
            // slope of 20 admits others between 12 and 28.
            const float slope = cell.SlopeAt(transition), limit = std::abs(kTolerance * slope);
            // The search is confined to the stretch between the centres of the two elements that
            // meet here.
            const int right = k == kElements ? last : std::min(std::max(cell.extents[k].centre, transition), last);
            const int left = k == 0 ? 0 : std::max(cell.extents[k - 1].centre, 0);
            for (int i = left; i <= right; ++i) {
                if (i != transition && std::abs(cell.SlopeAt(i) - slope) < limit) {
                    candidates.push_back(static_cast<float>(i));
                }
            }
        }
        std::sort(candidates.begin(), candidates.end());
        cell.crowdedCount += candidates.size() > kMany;
    }
}

}  // namespace

bool MeasureCellElements(const OVMatrix& image, const CellRange& range, float moduleWidth, CellElements& cell) {
    constexpr float kLeastThreshold = 30, kLowThreshold = 15;
    cell = {};
    // Needed after the reset, which leaves zeros, and 0 would be a valid place.
    cell.transitions.fill(-1);
    const CellRange inside{std::max(range.y0, 0), std::min(range.y1, image.GetRows()), std::max(range.x0, 0),
                           std::min(range.x1, image.GetCols() - 1)};
    const int module = static_cast<int>(moduleWidth), length = inside.x1 - inside.x0 + 1;
    // Leaves more than a pixel for each element between the two margins. A module width of 4.6
    // counts as 4, so at least 17 columns are needed.
    if (inside.y0 >= inside.y1 || length <= 2 * module + static_cast<int>(kCentres)) return false;
    MeasureDarkness(image, inside, cell);

    const auto [lightest, darkest] = std::minmax_element(cell.darkness.begin(), cell.darkness.end() - 1);
    // Three tenths of the contrast, but not less than 30: a contrast of 180 gives 54.
    const float threshold = std::max(std::trunc((*darkest - *lightest) * 0.3f), kLeastThreshold);
    std::vector<int> centres = FindEdgeExtrema(cell.darkness, module, length - module - 1, threshold);
    // Weak contrast can hide elements from the first threshold, so the search is repeated with a
    // finer one, whose centres replace the earlier ones.
    if (centres.size() < kCentres) {
        centres = FindEdgeExtrema(cell.darkness, module, length - module - 1, kLowThreshold);
    }
    if (centres.size() < kLeastCentres) return false;
    const std::vector<ElementCentre> elements = PruneEdges(cell, centres);
    if (elements.size() < kLeastCentres || elements.size() > kCentres) return false;

    const std::array<float, kBoundaries> strengths = PlaceTransitions(cell, elements, module);
    MeasureExtents(cell, elements, strengths);
    if (elements.size() < kCentres) AddMissingElement(cell, moduleWidth);
    // A seventh extent exists when eight elements were found or completed, and then all nine
    // boundaries are set. Six elements have seven.
    CollectElementCandidates(cell, cell.extents[6].centre >= 0 ? kBoundaries : kBoundaries - 2);
    return true;
}

}  // namespace matrixcore::pdf417
