/*
 * Turns the cut profile into a list of elements in which even places are bars and odd ones spaces.
 * BuildElementsFromEdges leads: it merges doubtful elements, finds the extrema again, measures a
 * module, trims the ends and, for EAN-13, splits wide elements where some are missing. Merging and
 * splitting change the list by two elements at a time, because the colour of an element is known
 * only from its place. The steps share m_elements, m_profile and m_derivative, which must all
 * belong to the current scale. Once the closing record is appended, the last real element is the
 * one before it.
 */
#include <algorithm>
#include <cmath>
#include <numeric>

#include "deblur/bars/character_layout.h"
#include "deblur/bars/oned_debluring.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

float OneD_Debluring::EdgeStrengthSum(int index) const {
    const OneDDeblurElement& element = m_elements[index];
    return static_cast<float>(std::abs(m_derivative[element.start]) + std::abs(m_derivative[element.end]));
}

// Both edges must be weak; a single strong one keeps the element.
bool OneD_Debluring::HasWeakEdges(int index, float limit) const {
    const OneDDeblurElement& element = m_elements[index];
    return std::abs(m_derivative[element.start]) < limit && std::abs(m_derivative[element.end]) < limit;
}

// The weakest of the element and its neighbours goes; on a tie none does.
OneD_Debluring::MergePartner OneD_Debluring::ChooseMergePartner(int index) const {
    // The index must have a neighbour on both sides. A neighbour can go only if there is an
    // element beyond it to take the room, so at index 1 the previous one can't. With strengths 4,
    // 10, 7 around index 1 the choice is then the next element if it isn't the last; with 4, 10,
    // 12 it is the element itself.
    const int last = static_cast<int>(m_elements.size()) - 1;
    const float own = EdgeStrengthSum(index);
    const float before = EdgeStrengthSum(index - 1), behind = EdgeStrengthSum(index + 1);
    if (own < before && own < behind) return MergePartner::kSelf;
    if (before < own && before < behind) {
        if (index > 1) return MergePartner::kPrevious;
        return behind > own || index + 1 == last ? MergePartner::kSelf : MergePartner::kNext;
    }
    if (behind < own && behind < before) {
        if (index + 1 < last) return MergePartner::kNext;
        return before > own || index == 1 ? MergePartner::kSelf : MergePartner::kPrevious;
    }
    return MergePartner::kNone;
}

// Tells whether the derivative runs one way through the element. The trend is first minus last, so
// it is positive when the derivative falls, and a step of the same sign goes against the run:
// falling from 5 to -5 the trend is 10, and a step of +1 fails. Steps up to 0.2 are ignored as
// noise.
bool OneD_Debluring::IsDerivativeMonotone(int index) const {
    const OneDDeblurElement& element = m_elements[index];
    if (element.start + 1 >= m_derivativeCount) return true;
    const double trend = m_derivative[element.start + 1] - m_derivative[element.end];
    for (int j = element.start + 1; j <= element.end - 2; ++j) {
        const double step = m_derivative[j] - m_derivative[j - 1];
        if (step * trend > 0 && std::abs(step) > 0.2) return false;
    }
    return true;
}

bool OneD_Debluring::AllowsMerge(int index, MergePartner partner, const ElementLevels& levels) const {
    if (partner == MergePartner::kNone) return false;
    const bool isSelf = partner == MergePartner::kSelf;
    const bool isBar = index % 2 == 0;
    const int merged = isSelf ? index : partner == MergePartner::kPrevious ? index - 1 : index + 1;

    // Outside a tight estimate this high limit leaves the decision mostly to the levels below. In
    // a tight one the later rules override the earlier: at a mean strength of 50 the limit is 7,
    // or 8 for an invalid neighbour; at 70 it is 13 for the element itself.
    float edgeLimit = 255;
    if (IsTightEstimate()) {
        edgeLimit = m_meanEdgeStrength > 40 ? 7 : 5;
        if (!isSelf && !m_elements[merged].valid && m_meanEdgeStrength > 35) edgeLimit = 8;
        if (isSelf && m_meanEdgeStrength > 60) edgeLimit = 13;

        // Only the neighbours that the merge swallows are looked at: one for a merge to a side,
        // both when the element itself goes.
        const bool isMonotone = (partner == MergePartner::kNext || IsDerivativeMonotone(index - 1)) &&
                                (partner == MergePartner::kPrevious || IsDerivativeMonotone(index + 1));
        const bool isFaintBar = isSelf && isBar && m_elements[index].extremumValue < levels.leastBar;
        if (!isMonotone && !(isFaintBar && m_meanEdgeStrength > 60)) return false;
    }
    if (!HasWeakEdges(merged, edgeLimit)) return false;

    // The levels are tested for the colour that remains. When a neighbour goes, the joined element
    // keeps the colour of this one; when the element itself goes, its neighbours join, so a
    // vanishing bar needs all three to be light enough for a space and a vanishing space needs all
    // three dark enough for a bar.
    const float own = m_elements[index].extremumValue;
    if (!isSelf) {
        const float highest = std::max(own, m_elements[merged].extremumValue);
        return isBar ? highest >= levels.leastBar : highest <= levels.mostSpace;
    }
    const auto [lowest, highest] =
        std::minmax({m_elements[index - 1].extremumValue, own, m_elements[index + 1].extremumValue});
    return isBar ? highest <= levels.mostSpace : lowest >= levels.leastBar;
}

// Two elements go and their neighbour takes their room, so that bars and spaces keep alternating.
void OneD_Debluring::MergeElement(int index, MergePartner partner) {
    // At index 4, kSelf stretches 3 to the end of 5 and erases 4 and 5; kPrevious stretches 2 to
    // the end of 4 and erases 3 and 4; kNext starts 6 where 4 started and erases 4 and 5.
    int firstGone = index;
    if (partner == MergePartner::kSelf) {
        m_elements[index - 1].end = m_elements[index + 1].end;
    } else if (partner == MergePartner::kPrevious) {
        m_elements[index - 2].end = m_elements[index].end;
        firstGone = index - 1;
    } else {
        m_elements[index + 2].start = m_elements[index].start;
    }
    m_elements.erase(m_elements.begin() + firstGone, m_elements.begin() + firstGone + 2);
}

void OneD_Debluring::MergeInvalidElements(const ElementLevels& levels) {
    constexpr float kFaintEdge = 8;
    // After a merge k stays, since another element has moved to its place and must be examined
    // too. The size is read again each round for the same reason.
    for (int k = 0; k < static_cast<int>(m_elements.size());) {
        const int last = static_cast<int>(m_elements.size()) - 1;
        if (m_elements[k].valid) {
            ++k;
        } else if (k == 0 || k == last) {
            // An end element has no neighbour on one side to merge with, so it is dropped together
            // with the one next to it. That keeps bars at even places, and at least two elements
            // remain.
            if (last >= 3 && HasWeakEdges(k, kFaintEdge)) {
                const auto first = k == 0 ? m_elements.begin() : m_elements.end() - 2;
                m_elements.erase(first, first + 2);
            }
            ++k;
        } else if (const MergePartner partner = ChooseMergePartner(k); AllowsMerge(k, partner, levels)) {
            MergeElement(k, partner);
        } else {
            ++k;
        }
    }
}

bool OneD_Debluring::BuildElementsFromEdges(double& moduleWidth) {
    ElementLevels levels = CutIntoElements();
    MergeInvalidElements(levels);
    // Merging moved borders, so the extrema have to be found again before anything uses their
    // values.
    FindAllElementExtrema(m_elements);
    if (m_elements.empty()) return false;
    // The end is copied first, because appending may move the elements in memory. The closing
    // record lets later loops stop one short of the list's end.
    const int end = m_elements.back().end;
    m_elements.emplace_back().startPos = end;

    double width = EstimateModuleWidth(m_elements, 0, 0.2f);
    const bool isMeasured = width > 0;
    bool isTrimmed = false;
    if (isMeasured) {
        moduleWidth = width;
        const size_t count = m_elements.size();
        TrimAtWideElement(static_cast<float>(width));
        isTrimmed = m_elements.size() != count;
        if (isTrimmed) TrimAtWideElement(static_cast<float>(width));
        // Only the closing record is left, so there is nothing to work with.
        if (m_elements.size() < 2) {
            m_elements.clear();
            return false;
        }
    }
    if (isTrimmed) {
        // Trimming may have removed the space that set this level, so it is taken again from the
        // spaces that remain, without the closing record.
        levels.darkestSpace = 255;
        for (size_t k = 1; k + 1 < m_elements.size(); k += 2) {
            levels.darkestSpace = std::min(levels.darkestSpace, m_elements[k].extremumValue);
        }
    }
    if (m_estimateMode == kEan13) {
        constexpr int kEan13Modules = 95;
        // An EAN-13 is 95 modules wide in total, so a span of 380 columns gives 4. This is
        // steadier than the narrow elements and replaces their estimate.
        moduleWidth = width = SpanOf(0, static_cast<int>(m_elements.size()) - 2) / double(kEan13Modules);
        CompleteEan13Elements(width, levels.brightestBar, levels.darkestSpace);
    }
    // The width is -1 if nothing was measured; the fixed minimums in DropBarInQuietZone then
    // apply.
    if (!isTrimmed) DropBarInQuietZone(width);
    return isMeasured;
}

// Paper behind the code that is about as dark as the last bar isn't paper: that bar belongs to something else.
void OneD_Debluring::DropBarInQuietZone(double moduleWidth) {
    constexpr size_t kLeastRecords = 11;
    if (m_elements.size() < kLeastRecords) return;
    const OneDDeblurElement& last = m_elements[m_elements.size() - 2];
    const int columns = m_curImage->GetCols();
    // With a module of 4 and a last bar of 180 the next 10 columns are searched, and a single
    // value below 170 proves paper and keeps the bar. If fewer than 2 columns are left behind it,
    // there is no such proof and the bar goes.
    if (columns - last.end - 1 >= std::max(moduleWidth * 0.5, 2.0)) {
        const int quiet = static_cast<int>(std::max(2 * moduleWidth, 10.0));
        const int level = static_cast<int>(last.extremumValue - 10);
        const int stop = std::min(last.end + 1 + quiet, columns - 1);
        for (int j = last.end + 1; j < stop; ++j) {
            if (m_profile[j] < level) return;
        }
    }
    // The bar goes with the space before it; the closing record stays last.
    m_elements.erase(m_elements.end() - 3, m_elements.end() - 1);
}

namespace {

struct SplitCandidate {
    int index = 0;
    float score = 0;
};

struct Ean13Section {
    int elements, modules;
};

// Two end guards, the centre guard and twelve digits.
Ean13Section Ean13SectionAt(int section) {
    // Sections 1 to 6 and 8 to 13 are digits. Together that makes 3 + 24 + 5 + 24 + 3 = 59
    // elements and 3 + 42 + 5 + 42 + 3 = 95 modules.
    if (section == 0 || section == 14) return {3, 3};
    return section == 7 ? Ean13Section{5, 5} : Ean13Section{4, 7};
}

}  // namespace

// Splits the widest elements of sections that lack some, until the code has all of its 59.
void OneD_Debluring::CompleteEan13Elements(double moduleWidth, float brightestBar, float darkestSpace) {
    const int count = static_cast<int>(m_elements.size());
    if (count < 41 || count >= kEan13Records) return;

    std::vector<SplitCandidate> candidates;
    // The sections are laid out from the first bar by their nominal widths, and an element belongs
    // to the section that holds its extremum. The cursor only moves forward and stops at the
    // closing record.
    double position = m_elements[0].start;
    int cursor = 0;
    for (int section = 0; section < 15; ++section) {
        const Ean13Section expected = Ean13SectionAt(section);
        const double sectionEnd = position + expected.modules * moduleWidth;
        while (cursor < count - 1 && m_elements[cursor].extremumIndex < position) ++cursor;
        const int first = cursor;
        while (cursor < count - 1 && m_elements[cursor].extremumIndex < sectionEnd) ++cursor;
        position = sectionEnd;
        const int missing = expected.elements - (cursor - first);

        SplitCandidate best;
        // At most one element per section is chosen, even if more are missing. On equal scores the
        // rearmost stays.
        for (int k = cursor - 1; missing > 0 && k >= first; --k) {
            const OneDDeblurElement& element = m_elements[k];
            const int width = element.Width(), middle = (element.start + element.end) / 2;
            if (width < 2.2 * moduleWidth) continue;
            const double* begin = m_profile + middle - width / 4;
            const double* end = m_profile + middle + width / 4;
            // Elements under four columns have an empty middle half, in which there is no value to
            // find.
            if (begin == end) continue;
            // A bar that hides a space gets lighter in its middle, a space that hides a bar gets
            // darker. A dip of 50 with two elements missing scores 50 + 100 = 150, so sections
            // with larger gaps tend to come first.
            const double dip = k % 2 == 0 ? brightestBar - *std::min_element(begin, end)
                                          : *std::max_element(begin, end) - darkestSpace;
            const auto score = static_cast<float>(dip + 50 * missing);
            if (score > best.score) best = {k, score};
        }
        if (best.score > 0) candidates.push_back(best);
    }

    std::stable_sort(candidates.begin(), candidates.end(),
                     [](const SplitCandidate& a, const SplitCandidate& b) { return a.score > b.score; });
    // Each split adds two elements, so half of what is missing is the most that may be split. The
    // weakest candidates are cut off.
    candidates.resize(std::min<size_t>(candidates.size(), (kEan13Records - count) / 2));
    // From the back, so that the other places stay right.
    std::sort(candidates.begin(), candidates.end(),
              [](const SplitCandidate& a, const SplitCandidate& b) { return a.index > b.index; });
    for (const SplitCandidate& candidate : candidates) SplitIntoThirds(candidate.index);
    // Centring waits until all splits are done, because it reads the neighbours of an element,
    // which may be split pieces themselves.
    for (int k = 0; k < static_cast<int>(m_elements.size()); ++k) {
        if (m_elements[k].splitFromWide) CentreSplitElement(k);
    }
}

void OneD_Debluring::SplitIntoThirds(int index) {
    // A copy, since the insertion below may move the elements and overwrites this place.
    const OneDDeblurElement old = m_elements[index];
    const int third = old.Width() / 3;
    m_elements.insert(m_elements.begin() + index, 2, OneDDeblurElement());
    for (int piece = 0; piece < 3; ++piece) {
        OneDDeblurElement element;
        // The first two pieces take third + 1 columns each and the last the remainder. With a
        // third of 3 and a start of 10 they begin at 10, 14 and 18. The middle piece has the other
        // colour, hence the parity in the extremum search.
        element.start = old.start + piece * (third + 1);
        element.end = piece == 2 ? old.end : element.start + third;
        element.savedStart = element.start - 1;
        element.savedEnd = element.end;
        element.startPos = element.start;
        element.endPos = element.end + 1;
        element.moduleWidthAt = old.moduleWidthAt;
        element.splitFromWide = true;
        FindElementExtremum(element, (index + piece) % 2 == 0);
        m_elements[index + piece] = element;
    }
}

// Moves a split piece to the one-module window that is darkest for a bar or lightest for a space.
// Called from front to back, so a split piece before this one already has its final place.
void OneD_Debluring::CentreSplitElement(int index) {
    OneDDeblurElement& element = m_elements[index];
    const double half = element.moduleWidthAt / 2;
    const auto middleOf = [](const OneDDeblurElement& other) { return (other.start + other.end) / 2; };
    // These bound where the window begins, not its centre: a start of 20 and a module of 4 allow
    // 18 to 22, thus centres from 20 to 24. The neighbours narrow the range, and the upper end
    // stays at least one above the lower one.
    double from = element.startPos - half, to = element.startPos + half;
    if (index > 0) {
        const OneDDeblurElement& before = m_elements[index - 1];
        from = std::max({from, double(middleOf(before)), (before.startPos + before.endPos) / 2});
    }
    if (index + 2 < static_cast<int>(m_elements.size())) {
        const double room = middleOf(m_elements[index + 1]) - element.baseModuleCount * element.moduleWidthAt;
        to = std::max(std::min(to, room), from + 1);
    }
    const double centre = FindExtremeWindow(element.moduleWidthAt, 1, from, to, index % 2 == 0);
    // No window fits in the profile, so the piece keeps the place that SplitIntoThirds gave it.
    if (centre < 0) return;
    element.centrePos = centre;
    element.startPos = centre - half;
    element.endPos = centre + half;
    element.baseModuleCount = 1;
    element.positionChanged = true;
}

float OneD_Debluring::EstimateModuleWidth(const std::vector<OneDDeblurElement>& elements, float low, float high) {
    // Thinner ones are remains of noise, wider ones may have two modules.
    constexpr float kNarrowFrom = 0.1f, kNarrowTo = 0.3f;
    if (elements.empty()) return -1;
    float estimate = -1;
    if (m_formatMethod == kSinglePass || m_formatMethod == kStartStop || m_formatMethod == kGreyClusters) {
        // These methods take the width from the start and stop patterns; a negative answer falls
        // through to the widths of the elements.
        estimate = EstimateModuleWidthFromStartStop();
        if (estimate >= 0) return estimate;
    }
    if (low < 0 && high < 0) {
        low = kNarrowFrom;
        high = kNarrowTo;
    }
    // Bars and spaces are averaged apart, because blur or a threshold widens one colour at the
    // cost of the other: narrow bars of 5 and spaces of 3 give 4. If either colour has no usable
    // width, the result is negative.
    std::vector<float> widths[2];
    for (size_t k = 0; k + 1 < elements.size(); ++k) {
        if (elements[k].Width() <= m_profileCount) widths[k % 2].push_back(elements[k].Width());
    }
    for (auto& colour : widths) std::sort(colour.begin(), colour.end());
    const float bars = QuantileMean(widths[0], low, high), spaces = QuantileMean(widths[1], low, high);
    return bars > 0 && spaces > 0 ? (bars + spaces) * 0.5f : estimate;
}

// Slides a window of whole columns over the possible starts and returns the middle of the one with
// the largest or smallest sum, or -1 if the range lies outside the profile. On equal sums the
// first window wins.
double OneD_Debluring::FindExtremeWindow(double moduleWidth, int modules, double from, double to,
                                         bool brightest) const {
    const double halfWindow = modules * moduleWidth / 2;
    const int length = MathUtils::round(static_cast<float>(modules * moduleWidth));
    const double start = std::max(from, 0.0);
    double end = to + 1;
    // Keeps the whole window inside the profile: with 40 columns and a length of 4 the starts end
    // before 35.
    if (length + end >= m_profileCount) end = m_profileCount - length - 1;
    // Written as negations so that NaN, for which every comparison fails, is turned away as well.
    if (!(start < m_profileCount) || !(end >= 0 && end <= m_profileCount)) return -1;

    // A width that rounds to 0 still has to look at one column.
    const int step = std::max(length, 1);
    const int first = static_cast<int>(start);
    if (first >= end) return std::min(first + halfWindow, m_profileCount - 1.0);
    double extreme = 0;
    int best = first;
    for (int i = first; i < end; ++i) {
        const double sum = std::accumulate(m_profile + i, m_profile + i + step, 0.0);
        // The first window is taken without comparison, so the initial 0 never competes with a
        // real sum.
        if (i > first && (brightest ? sum <= extreme : sum >= extreme)) continue;
        extreme = sum;
        best = i;
    }
    return best + halfWindow;
}

}  // namespace orvane::lvx
