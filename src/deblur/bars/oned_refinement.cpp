/*
 * Turns a blurred bar profile into elements, a list of alternating peaks and dips, and ranked
 * EAN/UPC hypotheses. RefineElements drives it: RefineCore takes borders from the derivative,
 * makes elements between them and has BuildExtremumRecords clean up the profile's extremes before
 * hypotheses are sought. The steps hand their results on through m_elements and m_peaksAndDips, so
 * their order matters. When the first pass gives a module width and the rescaling reports success,
 * the extremes are found anew and the same path runs a second time.
 */
#include <algorithm>
#include <cmath>

#include "deblur/bars/oned_debluring.h"
#include "pipeline/geometry_helpers.h"

namespace orvane::lvx {
namespace {

// A dip that hardly leaves the lower of its two peaks is noise on a slope: it goes together with that peak.
void RemoveShallowValleys(const double* profile, std::vector<int>& turns) {
    constexpr double kShallow = 0.1;  // of the step to the next dip
    const auto valueAt = [&](int t) { return profile[turns[t]]; };
    for (int t = 1; t + 1 < static_cast<int>(turns.size());) {
        const double left = valueAt(t - 1), right = valueAt(t + 1);
        const double top = std::max(left, right), depth = std::abs(top - valueAt(t));
        // The depth is taken from the higher peak and held against the drop to the dip two places
        // on. Peaks of 100 and 98 around a dip of 95 give a depth of 5; with a next dip at 20 the
        // limit is 0.1 * 80 = 8, so the dip counts as shallow.
        const auto isShallowAgainst = [&](int other) {
            const bool exists = other >= 0 && other < static_cast<int>(turns.size());
            return exists && depth < kShallow * std::abs(valueAt(other) - top);
        };
        const bool isValley = right >= valueAt(t);
        if (!isValley || !(isShallowAgainst(t - 2) || isShallowAgainst(t + 2))) {
            ++t;
            continue;
        }
        // A peak and a dip go as a pair, so the two kinds still alternate; t stays where it is, as
        // what followed has moved up to it.
        const auto first = turns.begin() + (left > right ? t : t - 1);
        turns.erase(first, first + 2);
    }
}

// Far darker than the usual dip: a defect, which goes together with its lower peak.
void RemoveBlackValleys(std::vector<OneDDeblurElement>& records) {
    std::vector<float> valleys;
    for (size_t k = 1; k < records.size(); k += 2) valleys.push_back(records[k].extremumValue);
    if (valleys.empty()) return;
    float mean, deviation;
    OneD_Debluring::MeanAndMeanDeviation(valleys, mean, deviation);
    std::erase_if(valleys, [mean](float value) { return value > mean; });
    if (valleys.empty()) return;
    std::sort(valleys.begin(), valleys.end());
    const size_t half = valleys.size() / 2;
    const float median = valleys.size() % 2 != 0 ? valleys[half] : (valleys[half - 1] + valleys[half]) / 2;
    // With a low median no dip can stand out as darker. A median of 30 passes with 24, and the cut
    // below then lies at 6.
    if (0.8f * median <= 20) return;

    for (size_t k = 1; k < records.size();) {
        if (records[k].extremumValue >= 0.2f * median) {
            k += 2;
            continue;
        }
        // A missing peak behind counts as 256, higher than 8-bit levels get, so the peak before
        // goes with the dip.
        const float behind = k + 1 < records.size() ? records[k + 1].extremumValue : 256;
        const auto first =
            records.begin() + static_cast<std::ptrdiff_t>(behind > records[k - 1].extremumValue ? k - 1 : k);
        records.erase(first, std::min(first + 2, records.end()));
    }
}

}  // namespace

// The profile's significant peaks and valleys in turn, the first and the last one a peak.
void OneD_Debluring::BuildExtremumRecords() {
    std::vector<int> turns;
    FindProfileExtremes(m_profile, m_profileCount, turns, turns);
    RemoveShallowValleys(m_profile, turns);

    m_peaksAndDips.clear();
    auto element = m_elements.cbegin();
    for (size_t t = 0; t < turns.size(); ++t) {
        const bool isLast = t + 1 == turns.size();
        const bool isValley = turns.size() > 1 && m_profile[turns[t]] <= m_profile[turns[isLast ? t - 1 : t + 1]];
        // Dips at either end are dropped, so even places hold peaks and odd ones dips, which
        // RemoveBlackValleys counts on.
        if (isValley && (isLast || m_peaksAndDips.empty())) continue;
        OneDDeblurElement& record = m_peaksAndDips.emplace_back();
        record.extremumIndex = turns[t];
        record.extremumValue = static_cast<float>(m_profile[turns[t]]);
        // The search goes on behind the last element found, so no element serves two records; a
        // record that finds none keeps its default borders.
        const auto holder = std::find_if(element, m_elements.cend(), [&record](const OneDDeblurElement& other) {
            return other.start <= record.extremumIndex && record.extremumIndex <= other.end;
        });
        if (holder == m_elements.cend()) continue;
        record.start = holder->start;
        record.end = holder->end;
        element = holder + 1;
    }
    RemoveBlackValleys(m_peaksAndDips);
    for (size_t k = 0; k < m_peaksAndDips.size(); ++k) {
        m_peaksAndDips[k].listIndex = static_cast<int>(k);
    }
}

bool OneD_Debluring::RefineCore(double& moduleWidth, std::vector<EanUpcHypothesis>& hypotheses) {
    constexpr ExtremumSearch kEverySwing{.minSwing = 1, .minGap = 1};
    constexpr size_t kLeastElements = 11;
    std::vector<int> rising, falling;
    FindPeaksAndValleys(m_derivative, m_derivativeCount, kEverySwing, rising, falling);
    // Bars are high in the profile, so a pair of edges has to begin with a rise; earlier falls
    // would shift the pairing. From n pairs come 2n - 1 elements, with a bar at both ends: six
    // pairs give the eleven required below.
    if (!rising.empty()) falling.erase(falling.begin(), std::lower_bound(falling.begin(), falling.end(), rising[0]));
    std::vector<int> edges;
    for (size_t k = 0; k < std::min(rising.size(), falling.size()); ++k) {
        edges.push_back(rising[k]);
        edges.push_back(falling[k]);
    }
    m_elements.clear();
    for (size_t k = 0; k + 1 < edges.size(); ++k) {
        OneDDeblurElement& element = m_elements.emplace_back();
        element.startPos = element.start = edges[k];
        element.end = edges[k + 1];
    }
    FindAllElementExtrema(m_elements);

    m_targetModuleWidth = 4;
    m_peaksAndDips.clear();
    hypotheses.clear();
    if (m_elements.size() < kLeastElements) return false;
    const int span = m_elements.back().extremumIndex - m_elements.front().extremumIndex + 1;
    if (span <= 0) return false;

    m_targetModuleWidth = 5;
    BuildExtremumRecords();
    m_refinedElements = m_elements;
    const int result = FindEanUpcHypotheses(m_peaksAndDips, hypotheses);
    if (hypotheses.empty() && result == 1) return false;
    // From the middle of the first bar to that of the last one.
    const bool isEan8 = !hypotheses.empty() && hypotheses[0].format == BF_EAN_8;
    // Extrema at 100 and 475 give a span of 376 and, over 94 modules, a width of 4 pixels.
    moduleWidth = span / (isEan8 ? 66.0 : 94.0);
    return true;
}

void OneD_Debluring::RefineElements(std::vector<EanUpcHypothesis>& hypotheses) {
    constexpr double kWidestModule = 15;
    m_estimateMode = kEanUpc;
    m_targetFormat = 0;
    m_barWidthDeficit = 0;
    double moduleWidth = 0;
    FindExtremaOfProfile();
    if (RefineCore(moduleWidth, hypotheses) && RescaleForModuleWidth(moduleWidth, kWidestModule)) {
        FindExtremaOfProfile();
        RefineCore(moduleWidth, hypotheses);
    }
    std::stable_sort(hypotheses.begin(), hypotheses.end(),
                     [](const EanUpcHypothesis& a, const EanUpcHypothesis& b) { return a.rank < b.rank; });
    for (OneDDeblurElement& element : m_elements) {
        element.savedStart = element.start;
        element.savedEnd = element.end;
    }
}

}  // namespace orvane::lvx
