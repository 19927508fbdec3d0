/*
 * Cuts the profile into alternating bars and spaces at the steep places of its derivative and
 * marks which of them are sound. CutIntoElements runs the steps in a fixed order: edge steepness
 * sets how large a swing FindEdges demands, the edges give the mean strength, and the elements
 * between them give the levels that IsElementSound compares with. Profile, derivative and the
 * lists of maxima and minima must be ready beforehand. Edges begin with a rise and come in pairs,
 * so even elements are bars and odd ones spaces throughout.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

constexpr int kBlurredSteepness = 75;  // of 100

// Sum of squared deviations over n - 1.
float SampleVariance(const std::vector<float>& values) {
    // A single value would divide by zero below.
    if (values.size() < 2) return 0;
    float mean = 0, sum = 0;
    for (float value : values) mean += value;
    mean /= values.size();
    for (float value : values) sum += (value - mean) * (value - mean);
    return sum / (values.size() - 1);
}

// A rise has a positive derivative and a fall a negative one, so the difference adds up both
// slopes: 30 and -25 give 55.
float StrengthOf(const double* derivative, const ProfileEdge& a, const ProfileEdge& b) {
    return static_cast<float>(std::abs(derivative[a.index] - derivative[b.index]));
}

// What an edge pair needs among its neighbours; -1 when there are too few of them.
float LocalEdgeThreshold(const std::vector<ProfileEdge>& edges, int index, const double* derivative) {
    constexpr size_t kLeastNeighbours = 16;
    const int count = static_cast<int>(edges.size());
    // Up to 41 pairs around the index: 10 to 50 for index 30 in a long row. Near the right end the
    // window reaches further left instead. An even start makes it begin with a bar.
    const int last = std::min(count - 1, index + 20);
    int first = std::max(last - 40, 0);
    first += first % 2;
    std::vector<float> strengths;
    for (int j = first; j <= last && j + 1 < count; ++j) {
        if (j != index) strengths.push_back(StrengthOf(derivative, edges[j], edges[j + 1]));
    }
    // Strengths are not negative, so -1 rejects nothing.
    if (strengths.size() < kLeastNeighbours) return -1;

    std::sort(strengths.begin(), strengths.end());
    // The weaker half alone sets the threshold, such as 9 of 17 strengths; strong edges would push
    // it up.
    strengths.resize(strengths.size() / 2 + 1);
    float mean, deviation;
    OneD_Debluring::MeanAndMeanDeviation(strengths, mean, deviation);
    return mean - 7 * deviation;
}

// Narrows every space to its last dip and its first rise.
void TightenEdges(const double* d, std::vector<int>& rising, std::vector<int>& falling) {
    constexpr size_t kLeastFallingEdges = 11;
    if (falling.size() < kLeastFallingEdges) return;
    for (size_t k = 0; k + 1 < falling.size() && k + 1 < rising.size(); ++k) {
        // Walking back from the next rise finds the last dip first. It must be lower than both of
        // its neighbours by more than 0.2.
        for (int j = rising[k + 1] - 1; j >= falling[k] + 2; --j) {
            const bool isDip = d[j] < -1 && d[j] - d[j + 1] < -0.2 && d[j] - d[j - 1] < -0.2;
            // A dip 3 or more shallower than the present edge is passed over: for an edge of -20,
            // -15 is refused and -18 taken.
            if (!isDip || d[falling[k]] - d[j] <= -3) continue;
            falling[k] = j;
            break;
        }
        // Starts from the falling edge as just moved, so the rise found here stays behind it.
        for (int j = falling[k] + 1; j <= rising[k + 1] - 2; ++j) {
            const bool isRise = d[j] > 1 && d[j] > d[j + 1] && d[j] > d[j - 1];
            if (!isRise || d[rising[k + 1]] - d[j] >= 3) continue;
            rising[k + 1] = j;
            break;
        }
    }
}

// The first position from `from` on where the profile rises through the level; -1 for none.
int FindRise(const double* profile, int count, int from, int level) {
    for (int i = from; i + 1 < count; ++i) {
        if (profile[i] <= level && level <= profile[i + 1]) return i;
    }
    return -1;
}

// Rises and falls on the way from a towards b.
bool IsRagged(const double* profile, int a, int b) {
    // Stops before the step that reaches b. Level steps count neither way, and adjacent positions
    // are never ragged.
    const int step = a < b ? 1 : -1;
    bool rises = false, falls = false;
    for (int i = a; i != b && i + step != b; i += step) {
        rises = rises || profile[i + step] > profile[i];
        falls = falls || profile[i + step] < profile[i];
    }
    return rises && falls;
}

}  // namespace

// From the way that rising edges take through the middle third of the contrast: 100 = within one pixel.
bool OneD_Debluring::MeasureEdgeSteepness() {
    // Set first, so that an early return leaves -1 for "not measured" and the answer "not
    // blurred".
    m_edgeSteepness = -1;
    m_darkestValley = 0;
    m_brightestPeak = 255;
    const auto meanAt = [this](const std::vector<int>& positions) {
        float sum = 0;
        for (int position : positions) sum = static_cast<float>(sum + m_profile[position]);
        return sum / positions.size();
    };
    const auto isLower = [this](int a, int b) { return m_profile[a] < m_profile[b]; };
    const std::vector<int>&peaks = m_profileMaxima, &valleys = m_profileMinima;
    if (!valleys.empty()) {
        m_darkestValley = static_cast<float>(m_profile[*std::min_element(valleys.begin(), valleys.end(), isLower)]);
    }
    if (!peaks.empty()) {
        m_brightestPeak = static_cast<float>(m_profile[*std::max_element(peaks.begin(), peaks.end(), isLower)]);
    }
    if (peaks.empty() || valleys.empty()) return false;
    const float high = meanAt(peaks), low = meanAt(valleys);
    // Means of 200 and 80 give a third of 40 and the levels 160 and 120. A contrast below 3 leaves
    // no third to measure.
    const int third = static_cast<int>((high - low) * 0.33333334f);
    if (third < 1) return false;

    const int upper = static_cast<int>(high - third), lower = static_cast<int>(third + low);
    int sum = 0, pairs = 0;
    for (int i = 0;;) {
        const int atUpper = FindRise(m_profile, m_profileCount, i, upper);
        const int atLower = FindRise(m_profile, m_profileCount, i, lower);
        if (atUpper < 0 || atLower < 0) break;
        const int first = std::min(atUpper, atLower), second = std::max(atUpper, atLower);
        const bool isRagged = IsRagged(m_profile, first, second);
        // Both levels are crossed within the same step, the steepest case.
        if (first == second) {
            sum += 100;
        } else if (!isRagged) {
            // The angle of the slope on a scale to 100: 40 levels over 2 pixels is a slope of 20
            // and adds 96.
            const double slope = std::abs(m_profile[first] - m_profile[second]) / (second - first);
            sum += static_cast<int>(std::atan(slope) * (200 / std::numbers::pi));
        }
        // A ragged pair is counted without adding anything, which lowers the mean.
        ++pairs;
        // Both ways move beyond the present start, so the search ends.
        i = isRagged && second > first ? second : second + 1;
    }
    if (pairs == 0) return false;
    m_edgeSteepness = sum / pairs;
    return m_edgeSteepness < kBlurredSteepness;
}

// Edges in turn, the first one rising.
std::vector<ProfileEdge> OneD_Debluring::FindEdges() const {
    const auto [lowest, highest] = std::minmax_element(m_derivative, m_derivative + m_derivativeCount);
    // An empty derivative has no extremes to read, hence the test on the count.
    const double steepest = m_derivativeCount > 0 ? std::max(-*lowest, *highest) : 0;
    const double blur = m_edgeSteepness * 0.01;
    // Blur lowers the demand by its square: a steepest slope of 60 at steepness 80 needs 60 * 0.64
    // * 0.5 = 19.2. An unmeasured steepness of -1 ends at the floor of 2.7.
    const double minSwing = std::clamp(steepest * blur * blur * 0.5, 2.7, 100.0);
    ExtremumSearch search{.minSwing = static_cast<float>(minSwing), .minGap = 2, .refinesLeading = true};
    if (IsTightEstimate()) {
        search.refinesLeading = false;
        search.peakFloor = search.valleyCeiling = 0;
    }
    std::vector<int> rising, falling;
    // Peaks of the derivative are rising edges, its valleys falling ones.
    FindPeaksAndValleys(m_derivative, m_derivativeCount, search, rising, falling);

    // Two rises before the first fall would pair the wrong edges, so the earlier one goes.
    if (rising.size() > 2 && rising.size() == falling.size() + 1 && rising[1] < falling[0]) {
        rising.erase(rising.begin());
    }
    // Falls up to the first rise have no bar in front of them. This must precede the tightening,
    // which takes falling[k] to rising[k + 1] as one space.
    if (!rising.empty()) falling.erase(falling.begin(), std::upper_bound(falling.begin(), falling.end(), rising[0]));
    if (IsTightEstimate()) TightenEdges(m_derivative, rising, falling);

    std::vector<ProfileEdge> edges;
    // Unpaired edges at the end are dropped. The even number of edges makes the last element a bar
    // too.
    for (size_t k = 0; k < std::min(rising.size(), falling.size()); ++k) {
        edges.push_back({rising[k], true});
        edges.push_back({falling[k], false});
    }
    return edges;
}

// Sets the mean strength and answers the least one that an element needs.
float OneD_Debluring::MeasureEdgeStrength(const std::vector<ProfileEdge>& edges, bool isBlurred) {
    std::vector<float> strengths;
    for (size_t k = 0; k + 1 < edges.size(); ++k) strengths.push_back(StrengthOf(m_derivative, edges[k], edges[k + 1]));
    std::sort(strengths.begin(), strengths.end());
    // Leaves out the weakest 40%: of 10 sorted strengths, numbers 4 to 9 are averaged.
    const float mean = m_meanEdgeStrength = QuantileMean(strengths, 0.4f, 1);
    if (!isBlurred) return std::min(mean * 0.3f, 15.0f);
    // Blurred edges get a much lower limit that grows slowly: a mean of 25 gives 2.9, where sharp
    // edges would need 7.5.
    return mean < 5 ? 2.0f : (mean - 5) * (mean - 5) * 0.001f + 2.5f;
}

void OneD_Debluring::FindElementExtremum(OneDDeblurElement& element, bool isBar) const {
    const int first = std::max(element.start, 0), last = std::min(element.end, m_profileCount - 1);
    const std::vector<int>& known = isBar ? m_profileMaxima : m_profileMinima;
    const auto inside = std::find_if(known.begin(), known.end(), [=](int i) { return i >= first && i <= last; });
    const bool isKnown = inside != known.end();
    // Outside the grey range, so the first sample replaces it when no known extremum lies inside.
    element.extremumValue = isBar ? -1 : 256;
    element.inkSum = 0;
    if (isKnown) {
        element.extremumIndex = *inside;
        element.extremumValue = static_cast<float>(m_profile[*inside]);
    }
    for (int i = first; i <= last; ++i) {
        const auto value = static_cast<float>(m_profile[i]);
        // Summed over the whole element even when the extremum is known. A space counts its
        // distance from 255, so a level of 40 adds 215.
        element.inkSum += isBar ? value : 255 - value;
        if (isKnown || (isBar ? value <= element.extremumValue : value >= element.extremumValue)) continue;
        element.extremumValue = value;
        element.extremumIndex = i;
    }
}

void OneD_Debluring::FindAllElementExtrema(std::vector<OneDDeblurElement>& elements) const {
    for (size_t i = 0; i < elements.size(); ++i) {
        // An element with its end before its start keeps the values it has.
        if (elements[i].start <= elements[i].end) FindElementExtremum(elements[i], i % 2 == 0);
    }
}

OneD_Debluring::ElementLevels OneD_Debluring::MeasureLevels() const {
    constexpr float kDark = 80;
    ElementLevels levels;
    for (size_t i = 0; i < m_elements.size(); ++i) {
        const float value = m_elements[i].extremumValue;
        const bool isBar = i % 2 == 0;
        float& brightest = isBar ? levels.brightestBar : levels.brightestSpace;
        float& darkest = isBar ? levels.darkestBar : levels.darkestSpace;
        brightest = std::max(brightest, value);
        darkest = std::min(darkest, value);
        if (!isBar && value < kDark) ++levels.darkSpaces;
    }
    if (IsTightEstimate()) {
        // Bars from 100 to 200 give a least level of 125; spaces from 20 to 120 a highest one of
        // 100. Other modes keep the defaults.
        levels.leastBar = levels.darkestBar + 0.25f * (levels.brightestBar - levels.darkestBar);
        levels.mostSpace = levels.brightestSpace - 0.2f * (levels.brightestSpace - levels.darkestSpace);
    }
    return levels;
}

// A space nearly as bright as the bars is real when the profile dips into it smoothly.
bool OneD_Debluring::IsBrightSpaceReal(int index) const {
    const int count = static_cast<int>(m_elements.size());
    // Two elements must follow and one must precede; otherwise the space is taken as false.
    if (index < 1 || index >= count - 2 || m_skipBrightBarTest) return false;
    const OneDDeblurElement &before = m_elements[index - 1], &behind = m_elements[index + 1];
    const float value = m_elements[index].extremumValue;
    const float difference = std::max(std::abs(before.extremumValue - value), std::abs(behind.extremumValue - value));
    // The fraction is cut off first, so 20.9 still fails.
    if (static_cast<int>(difference) <= 20) return false;
    std::vector<float> bends;
    for (int j = before.start + 1; j <= behind.end; ++j) {
        // The change of the slope from pixel to pixel. A smooth dip bends evenly and keeps the
        // variance low, while noise scatters it.
        bends.push_back(static_cast<float>(std::abs(m_derivative[j] - m_derivative[j - 1])));
    }
    return SampleVariance(bends) < 3;
}

bool OneD_Debluring::IsElementSound(const std::vector<ProfileEdge>& edges, int index, const ElementLevels& levels,
                                    bool isBlurred, float leastStrength) const {
    const OneDDeblurElement& element = m_elements[index];
    const bool isBar = index % 2 == 0;
    const float value = element.extremumValue;
    const float span = levels.brightestBar - levels.darkestSpace;
    const float strength = StrengthOf(m_derivative, edges[index], edges[index + 1]);
    if (strength < leastStrength) return false;
    // In a blurred row a weak element gets a second chance: it must hold its own among its
    // neighbours and have a fitting level. With bars from 100 to 200 and a darkest space of 50, a
    // bar needs 80 and a space may reach 170.
    if (isBlurred && strength < 0.3f * m_meanEdgeStrength) {
        if (strength < LocalEdgeThreshold(edges, index, m_derivative)) return false;
        const float brightLevel = levels.darkestBar + 0.7f * (levels.brightestBar - levels.darkestBar);
        if (isBar ? value < levels.brightestBar - 0.8f * span : value > brightLevel) return false;
    }

    // The level tests below mean something only where bars and spaces are clearly apart and
    // several dark spaces confirm it.
    const bool hasContrast = span > 100 && levels.darkestSpace < 80 && levels.darkSpaces >= 5;
    if (hasContrast && isBar && value < levels.darkestSpace * 1.2f) return false;
    // This answer is final; the slope tests below are skipped for such a space.
    if (hasContrast && !isBar && value > levels.brightestBar * 0.78f) return IsBrightSpaceReal(index);
    const double atStart = m_derivative[element.start], atEnd = m_derivative[element.end];
    // A space should end in a rise, so a clear fall at its end rules it out.
    if (!isBar && atEnd < -10) return false;
    return !IsTightEstimate() || (std::abs(atStart) >= 3 && std::abs(atEnd) >= 3);
}

OneD_Debluring::ElementLevels OneD_Debluring::CutIntoElements() {
    const bool isBlurred = MeasureEdgeSteepness();
    const std::vector<ProfileEdge> edges = FindEdges();
    const float leastStrength = MeasureEdgeStrength(edges, isBlurred);
    m_elements.clear();
    // Neighbours share an edge: 6 edges make 5 elements.
    for (size_t k = 0; k + 1 < edges.size(); ++k) {
        OneDDeblurElement& element = m_elements.emplace_back();
        element.startPos = element.start = edges[k].index;
        element.end = edges[k + 1].index;
    }
    FindAllElementExtrema(m_elements);

    const ElementLevels levels = MeasureLevels();
    for (size_t k = 0; k < m_elements.size(); ++k) {
        // Unsound elements are marked and stay in the list; removing one would turn bars into
        // spaces behind it.
        m_elements[k].valid = IsElementSound(edges, static_cast<int>(k), levels, isBlurred, leastStrength);
    }
    return levels;
}

}  // namespace orvane::lvx
