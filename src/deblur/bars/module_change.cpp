/*
 * Moves the edges of one inner element of a row so that it becomes about a module wider or
 * narrower, and hands the moved edges on to its neighbours. ApplyModuleChange checks the index and
 * the level lists that the helpers read unchecked, then goes by the sign of the change. Widening
 * samples the profile outside the element, picks a side or refuses, and then settles with the
 * neighbours. Narrowing first tries to share the span with a neighbour of like level and otherwise
 * weighs the samples inside. Even indices are bars, where the profile is high; module counts are
 * read here but not updated.
 */
#include <algorithm>
#include <cmath>
#include <numeric>

#include "deblur/bars/oned_debluring.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// The range is inclusive and cut to the array. Positions beyond the ends add nothing, yet callers
// still divide by their full sample count, so a mean taken at the row's end comes out lower.
double SumOf(const double* values, int count, int first, int last) {
    first = std::max(first, 0);
    last = std::min(last, count - 1);
    return first > last ? 0 : std::accumulate(values + first, values + last + 1, 0.0);
}

int ToPixel(double position) { return MathUtils::round(static_cast<float>(position)); }

}  // namespace

// Sums of the profile over half a module, just inside or just outside both edges.
OneD_Debluring::EdgeMass OneD_Debluring::MeasureEdgeMass(int index, float unit, bool inside) const {
    // With unit 4 this gives 3 samples. For edges at 10 and 20 the inside sums take 11 to 13 and
    // 17 to 19, the outside sums 7 to 9 and 21 to 23; the edge pixels themselves are left out.
    const int samples = 1 + static_cast<int>(unit / 2);
    const int start = ToPixel(m_elements[index].startPos), end = ToPixel(m_elements[index].endPos);
    const auto sum = [this](int first, int last) { return SumOf(m_profile, m_profileCount, first, last); };
    if (inside) return {sum(start + 1, start + samples), sum(end - samples, end - 1), samples};
    return {sum(start - samples, start - 1), sum(end + 1, end + samples), samples};
}

// The side on which the grey levels leave room for another module: -1 left, 1 right, 0 both; nothing = refused.
std::optional<int> OneD_Debluring::ChooseWideningSide(int index, float unit, const EdgeMass& outside) const {
    const OneDDeblurElement& element = m_elements[index];
    const bool isBar = index % 2 == 0;
    const double left = outside.left / outside.samples, right = outside.right / outside.samples;
    const float faintestBar = m_evenExtrema[0].value;
    const double darkPaper = 0.5 * faintestBar + 1;
    // A bar is refused when both sides are too dim to belong to it, a space when both sides are
    // brighter than the second even extremum.
    if (isBar ? std::max(left, right) < darkPaper : std::min(left, right) > m_evenExtrema[1].value) return {};

    // A zero on the right would divide by zero; 2 lies above the upper limit, so it reads as more
    // on the left.
    const double ratio = outside.right > 0 ? outside.left / outside.right : 2;
    if (ratio < 0.66 || ratio > 1.5) {
        // A bar grows towards the higher side, a space towards the lower. Means of 30 on the left
        // and 60 on the right give 0.5: a bar goes right, a space goes left. A neighbour with
        // fewer than two modules can't give one up, so then both sides share the growth.
        const int side = (ratio < 0.66) == isBar ? 1 : -1;
        return m_elements[index + side].chosenModuleCount >= 2 ? side : 0;
    }
    // From here on the sides are balanced. A bar with one dim side and less than 1.5 modules of
    // width grows on one side at small units and is refused from unit 4 on.
    if (!isBar || std::min(left, right) >= darkPaper || element.chosenWidth >= 1.5f * unit) return 0;
    if (unit >= 4) return {};
    return right <= left ? -1 : 1;
}

void OneD_Debluring::WidenToLeft(int index, float unit, float half) {
    OneDDeblurElement& element = m_elements[index];
    // At least one sample, so that a unit below 1 doesn't divide by zero.
    const int start = ToPixel(element.startPos), samples = std::max(static_cast<int>(unit), 1);
    const double level = SumOf(m_profile, m_profileCount, start - samples, start - 1) / samples;
    const float darkSpace = m_oddExtrema[static_cast<size_t>(0.1f * m_oddExtrema.size())].value;
    // A bar takes the whole module when the stretch before it holds at least 55% of its own
    // extremum, such as 110 for 200. A space takes it when that stretch is as low as the chosen
    // odd extremum.
    const bool takesWhole = index % 2 == 0 ? level >= 0.55 * element.extremumValue : level <= darkSpace;
    element.startPos = start - (takesWhole ? unit : half);
}

void OneD_Debluring::WidenToRight(int index, float unit, float half) {
    OneDDeblurElement& element = m_elements[index];
    const int end = ToPixel(element.endPos), samples = 1 + static_cast<int>(unit / 2);
    const double level = SumOf(m_profile, m_profileCount, end + 1, end + static_cast<int>(unit)) / samples;
    // Two adjoining windows of the derivative: with unit 4 they are end to end + 2 and end + 3 to
    // end + 5. A bar whose steeper fall lies in the near one has little room left and takes the
    // smaller step.
    const double nearSlope = SumOf(m_derivative, m_derivativeCount, end, end + samples - 1);
    const double farSlope = SumOf(m_derivative, m_derivativeCount, end + samples, end + 2 * samples - 1);
    const float faintestBar = m_evenExtrema[0].value;
    const bool isFalling = nearSlope < 0 && nearSlope < farSlope;
    const bool takesHalf = index % 2 == 0 ? level < faintestBar || isFalling : level > faintestBar;
    element.endPos = end + (takesHalf ? half : unit);
}

bool OneD_Debluring::WidenElement(int index, float unit) {
    constexpr float kSaturated = 250;
    OneDDeblurElement& element = m_elements[index];
    OneDDeblurElement &before = m_elements[index - 1], &behind = m_elements[index + 1];
    const bool isBetweenWide = std::min(before.chosenModuleCount, behind.chosenModuleCount) > 2 &&
                               std::min(before.extremumValue, behind.extremumValue) > kSaturated;
    if (index % 2 != 0 && isBetweenWide) return false;
    const int modules = element.chosenModuleCount;
    // An element already more than 0.7 module over its count needs less: width 11.2 at unit 4 with
    // 2 modules is 0.8 over, so the step is 0.6 instead of 2.
    const float half = element.chosenWidth / unit - modules > 0.7f ? 0.15f * unit : 0.5f * unit;
    const std::optional<int> side = ChooseWideningSide(index, unit, MeasureEdgeMass(index, unit, false));
    // Nothing has been moved up to here, so a refusal leaves the row as it was.
    if (!side) return false;
    if (*side == 0) {
        element.startPos -= half;
        element.endPos += half;
    } else {
        *side < 0 ? WidenToLeft(index, unit, half) : WidenToRight(index, unit, half);
    }

    // A thin neighbour of one module keeps its edge; the other side then gives a little.
    const auto keepsEdge = [&](const OneDDeblurElement& neighbour) {
        return neighbour.chosenModuleCount == 1 && neighbour.chosenWidth < 1.3f * unit && modules != 3;
    };
    // The goal is one module more than the present count: with 2 modules at unit 4, a length below
    // 14 is still narrow.
    const auto isStillNarrow = [&] { return element.FittedLength() / unit - 0.5 < modules + 1; };
    if (keepsEdge(before)) {
        element.startPos = before.endPos;
        if (isStillNarrow()) element.endPos += 0.25 * unit;
    } else {
        before.endPos = element.startPos;
    }
    // This comes after the left side because a thin right neighbour overrides any end set above;
    // otherwise the neighbour takes over the final end.
    if (keepsEdge(behind)) {
        element.endPos = behind.startPos;
        if (isStillNarrow()) element.startPos -= 0.25 * unit;
    } else {
        behind.startPos = element.endPos;
    }
    return true;
}

// The element's level is that of a neighbour: the edges between them are laid out anew. False when it isn't.
bool OneD_Debluring::ShareSpanWithNeighbours(int index, float half) {
    constexpr float kAlike = 20;
    OneDDeblurElement& element = m_elements[index];
    OneDDeblurElement &before = m_elements[index - 1], &behind = m_elements[index + 1];
    const float toPrevious = std::abs(before.extremumValue - element.extremumValue);
    const float toNext = std::abs(behind.extremumValue - element.extremumValue);
    if (toPrevious >= kAlike && toNext >= kAlike) return false;

    // The outer edges of the pair move in by half a module and the shared edge goes to the middle.
    // From 10, 15 and 18 with half = 2 they become 12, 14 and 16.
    if (toPrevious < kAlike && toNext > kAlike) {
        before.startPos += half;
        element.endPos -= half;
        before.endPos = element.startPos = static_cast<float>((before.startPos + element.endPos) / 2);
    } else if (toNext < kAlike && toPrevious > kAlike) {
        element.startPos += half;
        behind.endPos -= half;
        element.endPos = behind.startPos = static_cast<float>((element.startPos + behind.endPos) / 2);
    } else {
        // Both neighbours are alike, or one is and the other differs by exactly 20. Three elements
        // split the span in near thirds: 12 to 24 gets inner edges at about 15.96 and 20.04.
        before.startPos += half;
        behind.endPos -= half;
        const double span = behind.endPos - before.startPos;
        before.endPos = element.startPos = static_cast<float>(before.startPos + 0.33 * span);
        element.endPos = behind.startPos = static_cast<float>(before.startPos + 0.67 * span);
    }
    // The outer edges moved too, so the elements beyond must follow; the first and last elements
    // have none beyond them.
    if (index > 1) {
        before.endPos = element.startPos;
        m_elements[index - 2].endPos = before.startPos;
    }
    if (index < LastElement() - 1) {
        behind.startPos = element.endPos;
        m_elements[index + 2].startPos = behind.endPos;
    }
    return true;
}

void OneD_Debluring::NarrowElement(int index, float unit) {
    constexpr float kClearInk = 600;
    const float half = 0.5f * unit;
    if (ShareSpanWithNeighbours(index, half)) return;
    OneDDeblurElement& element = m_elements[index];
    OneDDeblurElement &before = m_elements[index - 1], &behind = m_elements[index + 1];
    const EdgeMass inside = MeasureEdgeMass(index, unit, true);
    int side = 0;  // of the edge that moves: 1 the start, -1 the end
    if (index % 2 != 0 && inside.left < 0.66 * inside.right) {
        side = -1;
    } else if (before.chosenModuleCount == behind.chosenModuleCount) {
        // Between neighbours of equal count, the one with over 600 more ink gains the room: 3000
        // before and 2200 behind gives 1, so the start moves in. A smaller lead leaves 0, which
        // trims both ends.
        side = (behind.inkSum + kClearInk < before.inkSum) - (before.inkSum + kClearInk < behind.inkSum);
    }

    const int modules = element.chosenModuleCount;
    const auto isStillWide = [&] { return (modules - 0.5) * unit < element.FittedLength() + 1; };
    if (side == 0) {
        const double width = element.FittedLength(), inModules = width / unit;
        double inset = half;
        // Width 9 at unit 4 with 2 modules gives 0.5 here, so 2.8 goes from both ends and 3.4
        // remains.
        if ((width + 1) / unit - modules > 0.35) {
            inset = 0.7 * unit;
        } else if (modules - inModules > 0.4) {
            // Two modules measuring well under their count are set to 1.2 units: width 6 at unit 4
            // loses 0.6 at both ends and keeps 4.8.
            inset = modules == 2 ? (width - 1.2 * unit) / 2 : 0.2 * unit;
        } else if (modules == 2 && inModules < 2) {
            inset = (width - 1.1 * unit) / 2;
        }
        element.startPos += inset;
        element.endPos -= inset;
    } else if (side > 0) {
        element.startPos = ToPixel(element.startPos) + half;
        if (isStillWide()) element.startPos += half;
    } else {
        element.endPos = ToPixel(element.endPos) - half;
        if (isStillWide()) element.endPos -= half;
    }
    before.endPos = element.startPos;
    behind.startPos = element.endPos;
}

// False means that nothing was changed. A change of 0 and any narrowing answer true, and a change
// of 2 acts like a change of 1.
bool OneD_Debluring::ApplyModuleChange(int index, int change, float unit) {
    if (index <= 0 || index >= LastElement() || m_evenExtrema.size() < 2 || m_oddExtrema.empty()) return false;
    if (change > 0) return WidenElement(index, unit);
    if (change < 0) NarrowElement(index, unit);
    return true;
}

}  // namespace orvane::lvx
