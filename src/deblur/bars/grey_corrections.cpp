/*
 * Corrects the module counts of elements by how far their extremum reaches, by the room between
 * their neighbours and by the slope of the profile. CorrectCountsByGreyLevel runs rounds in which
 * one pass confirms or narrows counts and the next widens elements of one module. Both work on
 * m_elements and share the locked flag: it ends the work on an element and makes it a reference
 * for its neighbours. PromoteWideTwoModuleBars is a separate step that compares bars with others
 * nearby by width. All of this needs moduleWidthAt to be set beforehand, as widths are measured
 * against it.
 */
#include <algorithm>
#include <cmath>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {

// Makes a count final: the lock keeps the later passes from changing it again and lets the
// neighbours measure their room from this element.
void OneD_Debluring::SettleCount(int index, int count) {
    OneDDeblurElement& element = m_elements[index];
    element.baseModuleCount = count;
    element.CentreOn(count);
    element.locked = true;
}

// Elements counted as wide whose extremum is that of one-module elements. True when something changed.
bool OneD_Debluring::ConfirmOrNarrow(int index) {
    OneDDeblurElement& element = m_elements[index];
    const double module = element.moduleWidthAt;
    const float width = CorrectedWidth(index);
    const auto classify = [&](float ratio) { return ClassifyByExtremumLevel(m_elements, index, ratio); };
    switch (element.ModuleCount()) {
        case 1:
            // One module is confirmed when the element is faint, or when it has no room to widen
            // and its level is that of one module. The lock alone counts as a change, since it may
            // decide about a neighbour.
            if (!IsFaintElement(index, 0.7f) && (HasRoomToWiden(index, 0) || classify(0.5f) != 1)) return false;
            element.locked = true;
            return true;
        case 2: {
            // Without room on either side, less evidence from the level is enough to call the
            // element narrow.
            const bool isSqueezed =
                !HasRoomToWiden(index, 0) && width < 2 * module && (IsFaintElement(index, 0.7f) || classify(0.6f) == 1);
            bool isOne = isSqueezed || IsFaintElement(index, 0.6f);
            if (!isOne) {
                const int level = classify(0.35f);
                // For a module of 5, a level of one module is enough below 11.5 pixels; from there
                // on the test with ratio 0.01 must agree.
                isOne = level == 1 && (width < 2.3 * module || classify(0.01f) == 1);
                // Only a note on the element; the count stays, so this isn't reported as a change.
                if (level == 2) element.wideByGrey = true;
            }
            if (isOne) SettleCount(index, 1);
            return isOne;
        }
        case 3: {
            // In two-width mode a large width doesn't protect the count, while the start character
            // of Code 128 keeps its three-module elements in both modes.
            if ((width >= 2.8 * module && !m_twoWidthMode) || IsInCode128Start(index) || classify(0.5f) != 1) {
                return false;
            }
            // Two-width mode knows no count of two, so the element drops straight to one.
            // Otherwise it becomes two unless the stricter look confirms one.
            const bool isOne = m_twoWidthMode || classify(0) == 1;
            element.baseModuleCount = isOne ? 1 : 2;
            if (isOne) {
                // In two-width mode the element isn't locked here, so the widening pass may still
                // turn it back into three. A count of two isn't locked either and can be tested
                // again in the next round.
                element.locked = element.locked || !m_twoWidthMode;
                // Needs the new baseModuleCount, against which it fits the edge, and comes before
                // CentreOn so that the edges are final by then.
                ReassignEdgeOfNarrowedElement(index);
            }
            element.CentreOn(element.baseModuleCount);
            return true;
        }
        default:
            return false;
    }
}

// In reversed reading the start character lies at the end of the list; with no direction known, no
// element is taken for a part of it.
bool OneD_Debluring::IsInCode128Start(int index) const {
    if (m_targetFormat != BF_CODE_128) return false;
    return m_direction > 0 ? index <= 5 : m_direction < 0 && index > static_cast<int>(m_elements.size()) - 7;
}

// A one-module element that a settled neighbour leaves room, or that looks like wider ones.
bool OneD_Debluring::IsOneToBeWidened(int index) const {
    const OneDDeblurElement& element = m_elements[index];
    const double module = element.moduleWidthAt;
    const float width = CorrectedWidth(index);
    const auto looksWide = [&](float ratio) { return ClassifyByExtremumLevel(m_elements, index, ratio) == 2; };
    const double room = (m_twoWidthMode ? 1.0 : 0.8) * module;
    for (int j : {index - 1, index + 1}) {
        if (j < 0 || j > LastElement() || !m_elements[j].locked) continue;
        const OneDDeblurElement& neighbour = m_elements[j];
        // Half of the settled neighbour, measured from its centre. With a module of 6 and a
        // neighbour of one module, a centre distance of 6 leaves 3, as for one module, and a
        // distance of 9 leaves 6, above the 4.8 allowed.
        const double taken = neighbour.ModuleCount() * neighbour.moduleWidthAt / 2;
        if (std::abs(neighbour.centrePos - element.centrePos) - taken <= room) continue;
        if (looksWide(width < 1.1 * module ? 0.35f : 0.5f)) return true;
        // The level test depends on this element alone, so the other neighbour couldn't change its
        // answer.
        break;
    }
    // A space that isn't wider than a module is left out here when m_skipBrightBarTest is set.
    const bool mayBeWide = index % 2 == 0 || width > 1.1 * module || !m_skipBrightBarTest;
    if (mayBeWide && looksWide(0.3f) && HasRoomToWiden(index, EdgeSlackOfNeighbours(index))) return true;
    // The last resort asks for no room at all, but uses a smaller ratio and is limited to these
    // modes.
    return m_estimateMode != kPlain && m_formatMethod == kStartStop && !m_twoWidthMode && looksWide(0.15f);
}

// Blur takes far more contrast from narrow elements than width: the levels correct the counts.
void OneD_Debluring::CorrectCountsByGreyLevel() {
    // Each change may give a neighbour new evidence, so the passes repeat until nothing changes,
    // three times at most.
    constexpr int kMostRounds = 3;
    bool hasChanged = true;
    for (int round = 0; round < kMostRounds && hasChanged; ++round) {
        hasChanged = false;
        for (int i = 0; i <= LastElement(); ++i) {
            if (m_elements[i].locked || m_elements[i].characterLocked) continue;
            // The call has to stand first: behind a true hasChanged it would be skipped, and the
            // rest of the elements with it.
            hasChanged = ConfirmOrNarrow(i) || hasChanged;
        }
        for (int i = 0; i <= LastElement(); ++i) {
            const OneDDeblurElement& element = m_elements[i];
            if (element.ModuleCount() != 1 || element.locked || !IsOneToBeWidened(i)) continue;
            // Two-width mode has only counts of one and three.
            SettleCount(i, m_twoWidthMode ? 3 : 2);
            hasChanged = true;
        }
    }
}

// Soft edges of the neighbours reach into what may be the element's own room.
int OneD_Debluring::EdgeSlackOfNeighbours(int index) const {
    int slack = 0;
    for (int side : {-1, 1}) {
        const int j = index + side;
        if (j < 0 || j > LastElement()) continue;
        const OneDDeblurElement& neighbour = m_elements[j];
        // From the edge beside the element inwards.
        const int step = side < 0 ? -1 : 1;
        const int from = side < 0 ? neighbour.savedEnd : neighbour.savedStart;
        const int to = side < 0 ? neighbour.savedStart : neighbour.savedEnd;
        if (from < 0 || from >= m_derivativeCount) continue;
        int length = 0;
        double formerChange = 0;
        for (int k = from + step; (to - k) * step > 0; k += step) {
            if (k < 0 || k >= m_derivativeCount || m_derivative[k] * m_derivative[from] < 0) break;
            const double change = std::abs(m_derivative[k] - m_derivative[k - step]);
            // A run of nearly constant slope ends where the slope jumps or its change suddenly
            // drops. Derivatives 10, 9.5, 9.1, 8.6 and 6 give three even steps before the jump,
            // which add 3 / 2 = 1 pixel. A run that ends by a change of sign or at the far edge
            // adds nothing.
            if (change > 1 || change < 0.2 * formerChange) {
                slack += length / 2;
                break;
            }
            formerChange = change;
            ++length;
        }
    }
    return slack;
}

// A wide element that became one module leaves the soft part of its edge to the neighbour.
void OneD_Debluring::ReassignEdgeOfNarrowedElement(int index) {
    OneDDeblurElement& element = m_elements[index];
    const double* d = m_derivative;
    const int margin = element.baseModuleCount > 3 ? 3 : 2;
    double steepest = 0;
    for (int j = element.start + margin + 1; j < element.end - margin; ++j)
        steepest = std::max(steepest, std::abs(d[j]));
    // The slopes at the two edges normally have opposite signs, so their difference adds both
    // steepnesses: 15 and -15 ask for 0.28 * 30 = 8.4 inside the element, and 12 is the most that
    // is asked for.
    if (steepest < std::min(12.0, 0.28 * std::abs(d[element.start] - d[element.end]))) return;
    const int first = std::clamp(element.savedStart, 0, m_derivativeCount - 1);
    const int last = std::clamp(element.savedEnd, first, m_derivativeCount - 1);
    if (d[first] * d[last] >= 0) return;

    std::vector<int> flat;  // where the profile keeps its slope beside the first edge that has such a run
    for (int j = first + 1; j < last; ++j) {
        // Keeps the run on one flank, as the slope changes its sign behind the extremum.
        if (!flat.empty() && d[j] * d[flat.front()] < 0) break;
        if (std::abs(d[j] - d[j - 1]) < 1) flat.push_back(j);
    }
    if (flat.empty()) return;
    const bool isAtStart = d[flat.front()] * d[first] > 0;
    const int farEdge = isAtStart ? last : first;
    // How many modules the element would be off its count if it reached from the far edge to this
    // position: with a module of 5 and one module, 6 pixels are off by 0.2.
    const auto misfit = [&](int position) {
        return std::abs(std::abs(position - farEdge) / element.moduleWidthAt - element.baseModuleCount);
    };
    const int edge = *std::min_element(flat.begin(), flat.end(), [&](int a, int b) { return misfit(a) < misfit(b); });
    // An edge that would move by a module or less stays where it is.
    if (std::abs(edge - (isAtStart ? element.start : element.end)) <= element.moduleWidthAt) return;
    if (isAtStart) {
        // Both elements are changed together, so that they meet without sharing a pixel.
        element.start = edge + 1;
        if (index > 0) m_elements[index - 1].end = edge;
    } else {
        element.end = edge;
        if (index < LastElement()) m_elements[index + 1].start = edge + 1;
    }
}

// Mean width and module width of the narrower cluster of two-module bars around; false with too few of them.
bool OneD_Debluring::MeasureTwoModuleBars(int index, double& width, double& module) const {
    const int size = IsTightEstimate() ? 36 : 16;
    // Near an end the window is shifted instead of cut: for size 16, index 4 looks at 0 to 16.
    const int last = std::min(std::max(index - size / 2, 0) + size, LastElement()), first = std::max(last - size, 0);
    std::vector<int> bars;
    for (int j = first + first % 2; j <= last; j += 2) {
        if (j != index && m_elements[j].ModuleCount() == 2) bars.push_back(j);
    }
    // The results aren't written before this point, so they mean nothing after false.
    if (bars.size() < 3) return false;
    std::stable_sort(bars.begin(), bars.end(),
                     [this](int a, int b) { return m_elements[a].Width() < m_elements[b].Width(); });
    const auto step = [&](size_t k) { return m_elements[bars[k + 1]].Width() - m_elements[bars[k]].Width(); };

    size_t cluster = bars.size();
    const size_t steps = bars.size() - 1;
    // When the second and third widest are equal, only the widest can be an outlier: 9, 10, 10, 15
    // drops the 15. Otherwise the list is cut at the last step above 0.7 modules.
    if (step(steps - 2) == 0) {
        if (step(steps - 1) != 0) --cluster;
    } else {
        for (size_t k = 0; k < steps; ++k) {
            if (step(k) > 0.7 * m_elements[index].moduleWidthAt) cluster = k + 1;
        }
    }
    // A cluster of one or two bars is too small for a mean, so all bars are used then.
    if (cluster > 2) bars.resize(cluster);
    width = module = 0;
    for (int j : bars) {
        width += m_elements[j].Width();
        module += m_elements[j].moduleWidthAt;
    }
    width /= bars.size();
    module /= bars.size();
    return true;
}

// Two-module bars that are clearly wider than the others nearby have three.
void OneD_Debluring::PromoteWideTwoModuleBars() {
    for (int i = 0; i <= LastElement(); i += 2) {
        const OneDDeblurElement& element = m_elements[i];
        if (element.ModuleCount() != 2 || element.characterLocked || element.locked) continue;
        const bool needsMonotony = m_estimateMode != kTight && m_targetFormat == 0 && element.end > element.start;
        if (needsMonotony) {
            const double low = std::min(m_derivative[element.start], m_derivative[element.end]);
            const double high = std::max(m_derivative[element.start], m_derivative[element.end]);
            // Asks only that the slopes inside stay between those at the two edges, not that they
            // fall steadily. A bar with a steeper place inside is passed over.
            const bool isMonotone = std::all_of(m_derivative + element.start, m_derivative + element.end,
                                                [=](double d) { return d >= low && d <= high; });
            if (!isMonotone) continue;
        }
        double width, module;
        if (!MeasureTwoModuleBars(i, width, module)) continue;
        // With a mean of 10 and a module of 5, a bar needs more than 13.5 pixels for three
        // modules. Above an extremum of 250 more than 13 will do, or 12.5 in EAN-13 mode.
        const double excess = element.extremumValue <= 250 ? 0.7 : m_estimateMode == kEan13 ? 0.5 : 0.6;
        if (width + excess * module < element.Width()) SettleCount(i, 3);
    }
}

}  // namespace orvane::lvx
