/*
 * Finds how many pixels a module takes in a one-dimensional code and tidies the element list by
 * that width. Bars stand at even indexes and spaces at odd ones, and the list ends with a closing
 * record that doesn't count as an element. One estimate divides the span of patterns whose module
 * total is fixed, another averages the narrow widths, and -1 stands for no estimate. The
 * difference between the colours passes through m_barWidthDeficit into CorrectedWidth, on which
 * the widening of thin elements rests. That widening also needs moduleWidthAt, which trimming
 * fills in up to the wide element.
 */
#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <numeric>

#include "deblur/bars/character_layout.h"
#include "deblur/bars/oned_debluring.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

int SumOfWidths(const std::vector<OneDDeblurElement>& elements, std::initializer_list<int> indexes) {
    return std::accumulate(indexes.begin(), indexes.end(), 0,
                           [&elements](int sum, int index) { return sum + elements[index].Width(); });
}

}  // namespace

// Bars of a thick print are wider than spaces of as many modules; this evens it out.
float OneD_Debluring::CorrectedWidth(int index) const {
    // The deficit is space minus bar, so thick bars make it negative: at -2, a bar of 6 and a
    // space of 4 both come out as 5.
    const float half = m_barWidthDeficit / 2;
    return m_elements[index].Width() + (index % 2 == 0 ? half : -half);
}

// From the characters or guards whose modules are known. A list that can't be the format clears it.
float OneD_Debluring::EstimateModuleWidthFromStartStop() {
    const int n = static_cast<int>(m_elements.size());
    if (n == 0 || m_targetFormat == BF_ITF) return -1;
    // The closing record is why n - 1 is tested here and why the last element below is n - 2.
    if (!FitsElementCount(m_targetFormat, n - 1)) {
        m_targetFormat = 0;
        return -1;
    }
    const auto widths = [this](std::initializer_list<int> indexes) { return SumOfWidths(m_elements, indexes); };

    if (m_targetFormat == BF_CODE_39) {
        // In either reading direction the end character has 9 modules of bars and 6 of spaces,
        // hence 18 and 12 for both ends, and 30 for the two spans.
        const float spaces = widths({1, 3, 5, 7, n - 9, n - 7, n - 5, n - 3});
        const float bars = widths({0, 2, 4, 6, 8, n - 10, n - 8, n - 6, n - 4, n - 2});
        m_barWidthDeficit = spaces / 12 - bars / 18;
        return (SpanOf(0, 8) + SpanOf(n - 10, n - 2)) / 30.0f;
    }
    if (m_targetFormat == BF_CODE_128) {
        const int direction = DirectionFromVotes();
        // The stop pattern has 13 modules in seven elements, other characters have 11 in six. With
        // the direction unknown both ends are read as six elements, which also holds for the stop:
        // its outer six make 13 - 2 = 11 modules.
        const float atStart = direction < 0 ? SpanOf(0, 6) / 13.0f : SpanOf(0, 5) / 11.0f;
        const float atEnd = direction > 0 ? SpanOf(n - 8, n - 2) / 13.0f : SpanOf(n - 7, n - 2) / 11.0f;
        if (direction == 0 && (atStart > 2 * atEnd || atEnd > 2 * atStart)) return -1;
        m_barWidthDeficit = 0;
        if (atStart <= 0 || atEnd <= 0) return -1;
        if (direction > 0) {
            // Start C is 2 1 1 2 3 2, so its third bar is wider than the space before it; in A and
            // B that bar has one module. The bars of start and stop then sum to 6 + 8 = 14
            // modules, otherwise to 4 + 8 = 12, out of 24.
            const bool isStartC = m_elements[4].Width() > m_elements[3].Width();
            const int barModules = isStartC ? 14 : 12;
            const float bars = widths({0, 2, 4, n - 8, n - 6, n - 4, n - 2});
            const float spaces = widths({1, 3, 5, n - 7, n - 5, n - 3});
            m_barWidthDeficit = spaces / (24 - barModules) - bars / barModules;
        }
        return (atStart + atEnd) / 2;
    }
    if (m_targetFormat == BF_CODE_93 && m_direction != 0) {
        // The start has 9 modules in six elements and the stop 10 in seven; which end holds which
        // depends on the direction, so none is estimated without it.
        const float atStart = m_direction > 0 ? SpanOf(0, 5) / 9.0f : SpanOf(0, 6) / 10.0f;
        const float atEnd = m_direction > 0 ? SpanOf(n - 8, n - 2) / 10.0f : SpanOf(n - 7, n - 2) / 9.0f;
        return atStart > 0 && atEnd > 0 ? (atStart + atEnd) / 2 : -1;
    }
    if (m_targetFormat == kEan13Formats) {
        // The three guards hold six bars and five spaces of one module each. Means more than a
        // factor of three apart are not taken for a difference in print, and the deficit becomes
        // 0.
        const float bar = widths({0, 2, 28, 30, 56, 58}) / 6.0f, space = widths({1, 27, 29, 31, 57}) / 5.0f;
        m_barWidthDeficit = space > 3 * bar || bar > 3 * space ? 0 : space - bar;
        return (SpanOf(0, 2) + SpanOf(27, 31) + SpanOf(56, 58)) / 11.0f;
    }
    return -1;
}

// Left, middle and right; stays as it is for other formats.
void OneD_Debluring::EstimateGuardModuleWidths(float guards[3]) const {
    const size_t count = m_elements.size();
    if (m_targetFormat == kEan13Formats && count > 58) {
        guards[0] = SpanOf(0, 2) / 3.0f;
        guards[1] = SpanOf(27, 31) / 5.0f;
        guards[2] = SpanOf(56, 58) / 3.0f;
        const int first = m_elements[0].end - m_elements[0].start, second = m_elements[2].end - m_elements[2].start;
        // Both bars of the left guard have one module, so a ratio above two means that the guard
        // was misread.
        if (second > 2 * first || first > 2 * second) guards[0] = -1;
    } else if (m_targetFormat == BF_UPC_E && count > 32) {
        guards[0] = SpanOf(0, 2) / 3.0f;
        guards[2] = SpanOf(30, 32) / 3.0f;
        // This format has no middle guard, so the mean of both ends stands in.
        guards[1] = (guards[0] + guards[2]) / 2;
    }
}

namespace {

// The mean width around the peak of the distribution; -1 when it has a second peak or none worth the name.
float NarrowWidthOfColour(const std::vector<int>& widths, float moduleWidth) {
    const int widest = widths.empty() ? 0 : *std::max_element(widths.begin(), widths.end());
    if (widest <= 0) return -1;
    // Two more than the widest, so that counts[peak + 1] exists even when the peak is the widest.
    // Widths must not be negative, as they serve as indexes; the caller sees to that.
    std::vector<int> counts(widest + 2);
    for (int width : widths) ++counts[width];

    int peak = 0, formerPeak = -1;
    for (int width = 1; width <= widest; ++width) {
        // Equal counts keep the narrower width. formerPeak is the width that held the record
        // before, so a lesser peak behind the highest one isn't noticed here.
        if (counts[width] <= counts[peak]) continue;
        formerPeak = counts[peak] > 0 ? peak : -1;
        peak = width;
    }
    if (peak == 0) return -1;
    const int around = counts[peak - 1] + counts[peak] + counts[peak + 1];
    const bool isSinglePeak = formerPeak < 0 || formerPeak == peak - 1 || counts[formerPeak] <= 0.3 * widths.size();
    if (!isSinglePeak || around < 0.5 * widths.size()) return -1;
    // With widths 4, 5 and 6 seen 2, 6 and 3 times the peak is 5 and the mean 56 / 11 = 5.09; the
    // result is capped at moduleWidth.
    const int sum = counts[peak - 1] * (peak - 1) + counts[peak] * peak + counts[peak + 1] * (peak + 1);
    return std::min(moduleWidth, sum / static_cast<float>(around));
}

}  // namespace

// Takes the two colours apart, since thick print shifts them in opposite directions, and then
// averages both. Each has to yield a width, or the result is -1.
float OneD_Debluring::EstimateNarrowWidthByHistogram(float moduleWidth) const {
    std::vector<int> widths[2];
    for (size_t k = 0; k + 1 < m_elements.size(); ++k) {
        const int width = m_elements[k].Width();
        const bool isOne = EvaluateModuleCandidates(width, moduleWidth, false, 4) == 1;
        // For a module of 5 pixels this admits widths 4 to 6, provided that the candidates also
        // give one module.
        if (isOne && width >= 0 && std::abs(width - moduleWidth) < 0.3f * moduleWidth) widths[k % 2].push_back(width);
    }
    const float bars = NarrowWidthOfColour(widths[0], moduleWidth);
    const float spaces = NarrowWidthOfColour(widths[1], moduleWidth);
    if (bars <= 0 || spaces <= 0) return -1;
    const float estimate = (bars + spaces) / 2;
    return estimate > moduleWidth ? -1 : estimate;
}

// A wide element is the quiet zone beside a neighbouring print: what lies on its shorter side goes.
void OneD_Debluring::TrimAtWideElement(float moduleWidth) {
    const bool mayBeDataBar = m_codeArea && (m_codeArea->formats.groups & BFG_DATABAR) != 0;
    const int count = static_cast<int>(m_elements.size());
    std::vector<float> widths;
    for (const OneDDeblurElement& element : m_elements) widths.push_back(element.end - element.start);
    std::sort(widths.begin(), widths.end());
    const float widestModules = mayBeDataBar ? 16.0f : 7.5f;
    // With a module of 4 and a quantile mean of 8 the limit is 12 + 15 = 27 pixels, or 12 + 32 =
    // 44 where a DataBar code is possible.
    const float limit = 1.5f * QuantileMean(widths, 0.5f, 0.7f) + 0.5f * widestModules * moduleWidth;

    int wide = 0;
    for (; wide < count && m_elements[wide].Width() <= limit; ++wide) m_elements[wide].moduleWidthAt = moduleWidth;
    if (wide == count) return;
    if (m_estimateMode == kEan13 && count <= kEan13Records && wide >= 6 && wide < count - 10) return;

    if (wide > count / 2.0) {
        // The closing record stays. The list must have an even size to end with a bar before that
        // record: a wide element at 31 leaves 32 records, one at 30 leaves 31, and the space at 29
        // goes as well.
        m_elements.erase(m_elements.begin() + wide, m_elements.end() - 1);
        if (m_elements.size() % 2 != 0) m_elements.erase(m_elements.end() - 2);
    } else {
        // Removes an even number, so that a bar comes first again and the parity of the indexes
        // still tells the colour: wide elements at 4 and at 5 both make the former element 6 the
        // first.
        m_elements.erase(m_elements.begin(), m_elements.begin() + std::min(wide + 2 - wide % 2, count));
    }
    const int left = static_cast<int>(m_elements.size()) - 1;
    // The new count may fit another format. The last fit in this order wins, and without one the
    // format stays.
    for (uint64_t format : {uint64_t(BF_CODE_128), kEan13Formats, uint64_t(BF_UPC_E)}) {
        if (FitsElementCount(format, left)) m_targetFormat = format;
    }
}

// Elements too thin to be a module take room from their neighbours, as far as these can spare it.
void OneD_Debluring::WidenThinElements() {
    // The outermost elements are left out because they lack a neighbour on one side. Moved edges
    // count at once for the next element.
    for (int k = 1; k + 2 < static_cast<int>(m_elements.size()); ++k) {
        OneDDeblurElement& element = m_elements[k];
        const double module = element.moduleWidthAt;
        const int width = static_cast<int>(CorrectedWidth(k));
        if (width > 0.6 * module) continue;
        const int before = static_cast<int>(CorrectedWidth(k - 1)), behind = static_cast<int>(CorrectedWidth(k + 1));
        if (before < 1 || behind < 1) continue;

        // The missing width is shared in proportion to the neighbours. For a module of 5, a width
        // of 2 and neighbours of 10 and 5, the missing 3 pixels split into 2 and 1. A neighbour
        // that would fall below half a module gives nothing.
        const auto spare = [&](int neighbour) {
            const double share = static_cast<double>(neighbour) / (before + behind) * (module - width);
            return neighbour - share >= 0.5 * module ? MathUtils::round(static_cast<float>(share)) : 0;
        };
        m_elements[k - 1].end -= spare(before);
        m_elements[k + 1].start += spare(behind);
        element.start = m_elements[k - 1].end;
        element.end = m_elements[k + 1].start;
    }
}

// Compares the typical one-module width of both colours and stores space minus bar.
void OneD_Debluring::EstimateBarWidthDeficit() {
    const size_t needed = std::max<size_t>(3, m_elements.size() / 10);
    float means[2] = {0, 0};
    for (size_t colour = 0; colour < 2; ++colour) {
        std::vector<int> ones, all;
        for (size_t k = colour; k < m_elements.size(); k += 2) {
            if (m_elements[k].baseModuleCount == 1) ones.push_back(m_elements[k].Width());
            if (k + 1 < m_elements.size()) all.push_back(m_elements[k].Width());
        }
        // Too few elements are known to have one module, so the narrowest of the colour take their
        // place.
        if (ones.size() < needed) {
            std::sort(all.begin(), all.end());
            all.resize(std::min(all.size(), needed));
            ones = all;
        }
        std::sort(ones.begin(), ones.end());
        const int count = static_cast<int>(ones.size());
        // Averages the sorted widths from 20 to 60 percent, which keeps outliers out: of ten
        // widths those at 2 to 6. An empty list gives last = -1 and is skipped.
        const int first = static_cast<int>(0.2f * count), last = std::min(static_cast<int>(0.6f * count), count - 1);
        if (last < first) continue;
        const int sum = std::accumulate(ones.begin() + first, ones.begin() + last + 1, 0);
        means[colour] = static_cast<float>(sum) / (last - first + 1);
    }
    m_barWidthDeficit = means[1] - means[0];
}

}  // namespace orvane::lvx
