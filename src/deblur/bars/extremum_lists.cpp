/*
 * Sorts the extremum levels of bars and spaces, and judges the module count of an element by
 * others of its colour nearby. The classifiers gather samples from a window around the element,
 * average them by count and see which average its own level or ink is closer to. They return the
 * count they favour, where 2 from the grey level means two or more, and 0 if the samples are few,
 * contradictory or too scattered. Elements are read up to the sentinel at the end of the vector
 * when a window is laid.
 */
#include <algorithm>
#include <cmath>

#include "deblur/bars/oned_debluring.h"

namespace orvane::lvx {
namespace {

// Elements around the one in question, the sentinel left out. At the ends of the code the window is moved, not cut.
struct Neighbourhood {
    Neighbourhood(const std::vector<OneDDeblurElement>& elements, int index, int reach)
        : lastElement(static_cast<int>(elements.size()) - 2) {
        // With 40 elements and a reach of 15, index 3 gets 0 to 30 and index 38 gets 9 to 39. A
        // shorter code is covered whole.
        last = std::min(std::max(index - reach, 0) + 2 * reach, lastElement);
        first = std::max(last - 2 * reach, 0);
    }

    int lastElement, first, last;
};

// Of the elements with so many modules.
struct InkMeans {
    int count = 0;
    float ink = 0, level = 0;
};

InkMeans MeasureInk(const std::vector<OneDDeblurElement>& elements, int first, int last, int index, int modules) {
    InkMeans means;
    // Starts at the first element of the same colour: from 8 for index 11 it begins at 9.
    for (int k = first + ((first ^ index) & 1); k <= last; k += 2) {
        if (k == index || elements[k].chosenModuleCount != modules) continue;
        ++means.count;
        means.ink += elements[k].inkSum;
        means.level += elements[k].meanValue;
    }
    // Without samples the means stay 0, so callers have to look at count first.
    if (means.count > 0) {
        means.ink /= means.count;
        means.level /= means.count;
    }
    return means;
}

constexpr int kLevelReach = 15;  // elements to either side
constexpr size_t kLeastSamples = 3;

// Extremum levels of elements near another one.
class Levels {
public:
    // There is no bounds check. A window of 31 elements holds at most 15 others of one colour, and
    // the search beyond it adds to a list just while that has fewer than three.
    void Add(float level) { mLevels[mCount++] = level; }
    void Add(const Levels& others) {
        for (float level : others.Get()) Add(level);
    }
    bool AreFew() const { return mCount < kLeastSamples; }
    std::span<const float> Get() const { return {mLevels, mCount}; }

private:
    float mLevels[kLevelReach + 1];  // every second element within reach; those beyond count while there are few
    size_t mCount = 0;
};

// Those of the one-module elements and of the wider ones.
struct LevelSamples {
    Levels one, wide;
};

LevelSamples CollectLevels(const std::vector<OneDDeblurElement>& elements, int index) {
    const Neighbourhood near(elements, index, kLevelReach);
    LevelSamples samples;
    Levels spare;  // one-module elements whose count isn't settled
    for (int k = near.first + ((near.first ^ index) & 1); k <= near.last; k += 2) {
        const OneDDeblurElement& element = elements[k];
        if (k == index || element.splitFromWide) continue;
        const int modules = element.ModuleCount();
        if (modules == 1) (element.locked ? samples.one : spare).Add(element.extremumValue);
        if (modules > 1) samples.wide.Add(element.extremumValue);
    }
    // Unsettled one-module elements are used when fewer than three settled ones were found.
    if (samples.one.AreFew()) samples.one.Add(spare);

    constexpr int kMostGrowth = 15;
    for (int step = 1; step <= kMostGrowth; ++step) {
        for (int k : {near.first - step, near.last + step}) {
            // One-module samples go first; wide ones beyond the window are taken once there are
            // three of those.
            const bool needsOne = samples.one.AreFew();
            if (!needsOne && !samples.wide.AreFew()) return samples;
            if (k < 0 || k > near.lastElement || ((k ^ index) & 1) || elements[k].splitFromWide) continue;
            const int modules = elements[k].ModuleCount();
            if (needsOne && modules == 1) samples.one.Add(elements[k].extremumValue);
            if (!needsOne && modules > 1) samples.wide.Add(elements[k].extremumValue);
        }
    }
    return samples;
}

// Too alike or too near the end of the scale to tell the classes apart.
bool AreLevelsUseless(float one, float wide, float extremum, bool isSpace) {
    const float difference = std::abs(one - wide);
    if (difference <= 5) return true;
    if (wide >= 250 && one >= 210 && one < extremum) return true;
    // Wider spaces should be darker, so the reverse order says nothing.
    if (isSpace) return one < wide;
    const bool areBothMiddling = (one > 100 && wide > 100) && ((one < 150 && wide < 150) || (one > 190 && wide > 190));
    // Bars at 120 and 132 can't be told apart, while 160 and 172 can.
    return difference < 15 && areBothMiddling;
}

}  // namespace

void OneD_Debluring::BuildExtremumLists() {
    m_evenExtrema.clear();
    m_oddExtrema.clear();
    // Leaves out the sentinel. The entries are copies, so the lists must be built again after
    // elements are split.
    for (int i = 0; i + 1 < static_cast<int>(m_elements.size()); ++i) {
        (i % 2 == 0 ? m_evenExtrema : m_oddExtrema).push_back({i, m_elements[i].extremumValue});
    }
    const auto isLower = [](const ExtremumEntry& a, const ExtremumEntry& b) { return a.value < b.value; };
    std::stable_sort(m_evenExtrema.begin(), m_evenExtrema.end(), isLower);
    std::stable_sort(m_oddExtrema.begin(), m_oddExtrema.end(), isLower);
}

// Averages absolute distances, not squares: 10, 20 and 30 give a mean of 20 and a deviation of
// about 6.7. No values give 0 for both.
void OneD_Debluring::MeanAndMeanDeviation(std::span<const float> values, float& mean, float& meanDeviation) {
    mean = meanDeviation = 0;
    if (values.empty()) return;
    for (float value : values) mean += value;
    mean /= values.size();
    for (float value : values) meanDeviation += std::abs(value - mean);
    meanDeviation /= values.size();
}

int OneD_Debluring::ClassifyByExtremumLevel(const std::vector<OneDDeblurElement>& elements, int index,
                                            float ratio) const {
    const bool isSpace = index % 2 != 0;
    if (isSpace && !m_useOddGreyClasses) return 0;
    const LevelSamples samples = CollectLevels(elements, index);
    if (samples.one.AreFew() || samples.wide.AreFew()) return 0;

    float one, oneDeviation, wide, wideDeviation;
    MeanAndMeanDeviation(samples.one.Get(), one, oneDeviation);
    MeanAndMeanDeviation(samples.wide.Get(), wide, wideDeviation);
    const float extremum = elements[index].extremumValue;
    if (AreLevelsUseless(one, wide, extremum, isSpace)) return 0;

    // Measured from the one-module elements towards the wide ones.
    const float difference = std::abs(one - wide);
    // For a bar at 100 between averages of 80 and 140 these are 20 and 40. It is nearer to one
    // module, but 20 of 60 is a third, so a ratio of 0.3 gives 0 and a ratio of 0.5 gives 1.
    const float beyondOne = isSpace ? one - extremum : extremum - one;
    const float beforeWide = isSpace ? extremum - wide : wide - extremum;
    if (beyondOne < 0) return 1;
    if (-beforeWide > wideDeviation / 2) return 2;
    // Scatter this large makes the classes overlap, so a level between the averages decides
    // nothing.
    if (wideDeviation + oneDeviation >= 0.6 * difference) return 0;
    if (beforeWide <= beyondOne) return std::abs(beforeWide) / difference > ratio ? 0 : 2;
    return std::abs(beyondOne) / difference > ratio ? 0 : 1;
}

int OneD_Debluring::ClassifyTwoModuleInk(const std::vector<OneDDeblurElement>& elements, int index) {
    const Neighbourhood near(elements, index, 20);
    const InkMeans two = MeasureInk(elements, near.first, near.last, index, 2);
    const InkMeans three = MeasureInk(elements, near.first, near.last, index, 3);
    const float ink = elements[index].inkSum;
    // With too few samples to compare, at least eight two-module elements can still confirm a 2,
    // but not suggest a 3.
    if (three.count < 2 || two.count < 3) return two.count >= 8 && ink < 1.1 * two.ink ? 2 : 0;
    if (two.ink > three.ink || two.ink > 2 * ink) return 0;
    // Leans towards 3: with averages of 1000 and 1500, ink of 1240 already counts as 3, since 240
    // is above 0.9 times 260.
    if (std::abs(two.ink - ink) >= 0.9 * std::abs(ink - three.ink)) return 3;
    const bool isLikeTwo =
        ink <= two.ink || three.level <= two.level + 10 || elements[index].meanValue <= 0.95 * three.level;
    return isLikeTwo ? 2 : 0;
}

int OneD_Debluring::ClassifyFourModuleInk(const std::vector<OneDDeblurElement>& elements, int index) {
    const Neighbourhood near(elements, index, 15);
    const InkMeans three = MeasureInk(elements, near.first, near.last, index, 3);
    InkMeans four = MeasureInk(elements, near.first, near.last, index, 4);
    // Elements of four modules may be rare, so the whole vector is searched if none is near.
    if (four.count == 0) four = MeasureInk(elements, 0, static_cast<int>(elements.size()) - 1, index, 4);
    if (three.count < 2 || four.count == 0 || three.ink > four.ink) return 0;

    constexpr float kFarthestInk = 700;
    const float toFour = std::abs(four.ink - elements[index].inkSum);
    const float toThree = std::abs(elements[index].inkSum - three.ink);
    if (toFour > kFarthestInk) return 0;
    // Four needs a clear lead: with averages of 1500 and 2000, ink of 1790 gives 4, but 1760 still
    // gives 3.
    return toFour < 0.8 * toThree ? 4 : 3;
}

}  // namespace orvane::lvx
