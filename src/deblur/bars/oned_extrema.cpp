/*
 * Finds the peaks (bars) and valleys (spaces) of a profile. FindPeaksAndValleys collects the turns
 * that swing far enough, closes the list with a valley and may recover weak peaks at the front.
 * FindProfileExtrema starts the lists at a peak and, when pruning, merges them into one sequence,
 * measures the contrast between neighbours, drops what is weak on both sides and restores the
 * alternation before it splits the sequence again. The helpers rely on that order: most of them
 * expect lists that aren't empty.
 */
#include <algorithm>
#include <cmath>

#include "deblur/bars/oned_debluring.h"
#include "pipeline/turning_points.h"

namespace orvane::lvx {
namespace {

// A profile ends in the quiet zone: the last peak gets the valley behind it.
void CloseWithValley(const double* values, int count, const std::vector<int>& peaks, std::vector<int>& valleys) {
    // Both lists must have an entry. The search runs from the last peak to the last sample but
    // one, so for 80, 40, 5, 0 the valley is at the 5. The lowest value is kept as a whole number:
    // after 5.7 it is 5, and a following 5.4 doesn't move the valley.
    if (peaks.back() <= valleys.back()) return;
    int lowest = 256, position = 0;
    for (int i = peaks.back(); i < count - 1; ++i) {
        if (values[i] >= lowest) continue;
        lowest = static_cast<int>(values[i]);
        position = i;
    }
    valleys.push_back(position);
}

struct LeadingRise {
    int peak = 0;
    bool rises = false, reachedStart = false;
};

// Walks backwards from high to low and remembers the highest positive value; on a tie the one
// nearer to high stays. A negative value ends the walk once a positive one was seen. A single step
// up of more than 0.3 * minSwing is enough to count as a rise, 1.14 for a swing of 3.8.
LeadingRise FindLeadingRise(const double* values, int low, int high, float minSwing) {
    LeadingRise found;
    double highest = 0;
    for (int i = high; i >= low; --i) {
        if (values[i] < 0 && highest > 0) return found;
        if (values[i] > highest) {
            highest = values[i];
            found.peak = i;
        }
        if (i > 0 && values[i] - values[i - 1] > 0.3 * minSwing) found.rises = true;
        found.reachedStart = i == 0;
    }
    return found;
}

// Valleys before the first peak hint at bars whose rise was too weak for the search.
void RecoverLeadingPeaks(const double* values, float minSwing, std::vector<int>& peaks,
                         const std::vector<int>& valleys) {
    // Each round looks between the last two valleys before the first peak, or from 0 if there is
    // only one. With valleys 5, 12, 30 and a first peak at 20 it searches 5 to 11; a peak found at
    // 8 goes to the front, and the next round searches 0 to 4. A new peak lies before at least one
    // more valley, so the loop ends.
    while (valleys[0] < peaks[0]) {
        const auto next = std::upper_bound(valleys.begin(), valleys.end(), peaks[0]);
        if (next == valleys.end()) return;
        const auto k = next - valleys.begin();
        const LeadingRise found = FindLeadingRise(values, k == 1 ? 0 : valleys[k - 2], valleys[k - 1] - 1, minSwing);
        if (!found.rises) return;
        peaks.insert(peaks.begin(), found.peak);
        if (found.reachedStart) return;
    }
}

// A turn with its contrast to the neighbour on either side; 0 where there is no neighbour of the
// other kind.
struct ProfileExtremum {
    int index;
    bool isPeak;
    int leftContrast = 0, rightContrast = 0;
};

// Takes peak and valley in turn without comparing positions, so the result is in order only if the
// lists alternate and start with a peak. FindProfileExtrema sees to that by erasing the valleys in
// front.
std::vector<ProfileExtremum> MergeExtrema(const std::vector<int>& peaks, const std::vector<int>& valleys) {
    std::vector<ProfileExtremum> extrema;
    for (size_t i = 0; i < std::max(peaks.size(), valleys.size()); ++i) {
        if (i < peaks.size()) extrema.push_back({peaks[i], true});
        if (i < valleys.size()) extrema.push_back({valleys[i], false});
    }
    return extrema;
}

void MeasureContrasts(const double* profile, std::vector<ProfileExtremum>& extrema) {
    for (size_t i = 0; i + 1 < extrema.size(); ++i) {
        if (extrema[i].isPeak == extrema[i + 1].isPeak) continue;
        const int contrast = static_cast<int>(std::abs(profile[extrema[i].index] - profile[extrema[i + 1].index]));
        extrema[i].rightContrast = extrema[i + 1].leftContrast = contrast;
    }
    // The first peak has no valley before it, so its left contrast comes from the lowest sample in
    // front. Otherwise a strong first bar would be judged by its right side alone.
    ProfileExtremum& first = extrema.front();
    if (!first.isPeak || first.leftContrast > 0) return;
    float lowest = 256;
    for (int i = 0; i < first.index; ++i) lowest = std::min(lowest, static_cast<float>(profile[i]));
    first.leftContrast = static_cast<int>(profile[first.index] - lowest);
}

// A share of the contrast between the stronger half of the neighbours; -1 without pairs.
int LeastContrast(const double* profile, const std::vector<int>& peaks, const std::vector<int>& valleys) {
    std::vector<int> contrasts;
    // A peak is paired with the valley behind it. Contrasts of 181, 11 and 181 sort to 11, 181,
    // 181; the upper half averages 181, and 0.3 of that is cut to 54. Using only the upper half
    // keeps ripples from pulling the limit down.
    for (size_t i = 0; i < std::min(peaks.size(), valleys.size()); ++i) {
        contrasts.push_back(static_cast<int>(profile[peaks[i]] - profile[valleys[i]]));
    }
    if (contrasts.empty()) return -1;
    std::sort(contrasts.begin(), contrasts.end());
    int sum = 0;
    const size_t middle = contrasts.size() / 2;
    for (size_t i = middle; i < contrasts.size(); ++i) sum += contrasts[i];
    return static_cast<int>(sum / static_cast<int>(contrasts.size() - middle) * 0.3);
}

// Of two peaks in a row the higher one stays, of two valleys the lower one.
void ForceAlternation(const double* profile, std::vector<ProfileExtremum>& extrema) {
    // After an erasure i stays, because the survivor may be of the same kind as its new neighbour
    // too. Of equal peaks the second stays, of equal valleys the first.
    for (size_t i = 0; i + 1 < extrema.size();) {
        if (extrema[i].isPeak != extrema[i + 1].isPeak) {
            ++i;
            continue;
        }
        const double first = profile[extrema[i].index], second = profile[extrema[i + 1].index];
        const bool dropsSecond = extrema[i].isPeak ? first > second : first <= second;
        extrema.erase(extrema.begin() + static_cast<std::ptrdiff_t>(i + (dropsSecond ? 1 : 0)));
    }
}

}  // namespace

void OneD_Debluring::FindPeaksAndValleys(const double* values, int count, const ExtremumSearch& search,
                                         std::vector<int>& peaks, std::vector<int>& valleys) {
    const TurnLimits limits{search.minSwing, search.minGap, search.minSwing * 0.33333334f};
    WalkTurningPoints(values, 0, count - 1, limits, peaks, [&](int first, int last, bool isPeak) {
        // The callback answers -1 to refuse a turn, otherwise the position it recorded. Only the
        // first sample of the range is held against the floor or ceiling.
        if (isPeak ? values[first] <= search.peakFloor : values[first] >= search.valleyCeiling) return -1;
        int position = first;
        double best = isPeak ? 0 : 256;
        for (int i = first; i <= last; ++i) {
            if (isPeak ? values[i] <= best : values[i] >= best) continue;
            best = values[i];
            position = i;
        }
        isPeak ? AppendTurn(peaks, valleys, position) : AppendTurn(valleys, peaks, position);
        return position;
    });
    // The steps below read the ends of both lists, so they can't run when either is empty. A lone
    // peak thus gets no closing valley.
    if (peaks.empty() || valleys.empty()) return;

    CloseWithValley(values, count, peaks, valleys);
    if (search.refinesLeading) RecoverLeadingPeaks(values, search.minSwing, peaks, valleys);
}

void OneD_Debluring::FindProfileExtrema(const double* profile, int count, std::vector<int>& peaks,
                                        std::vector<int>& valleys, bool prune, int minGap) {
    constexpr float kLeastGreySwing = 3.8f;
    peaks.clear();
    valleys.clear();
    FindPeaksAndValleys(profile, count, {.minSwing = kLeastGreySwing, .minGap = minGap}, peaks, valleys);
    if (!peaks.empty()) {
        valleys.erase(valleys.begin(), std::upper_bound(valleys.begin(), valleys.end(), peaks[0]));
    }
    const int leastContrast = prune ? LeastContrast(profile, peaks, valleys) : -1;
    if (leastContrast < 0) return;

    std::vector<ProfileExtremum> extrema = MergeExtrema(peaks, valleys);
    MeasureContrasts(profile, extrema);
    // A turn goes only if it is weak on both sides. A valley between a bar and a ripple stays
    // because of the bar, which can leave two valleys in a row once the ripple is gone;
    // ForceAlternation settles that.
    std::erase_if(extrema, [leastContrast](const ProfileExtremum& extremum) {
        return extremum.leftContrast < leastContrast && extremum.rightContrast < leastContrast;
    });
    ForceAlternation(profile, extrema);
    peaks.clear();
    valleys.clear();
    for (const ProfileExtremum& extremum : extrema) (extremum.isPeak ? peaks : valleys).push_back(extremum.index);
}

}  // namespace orvane::lvx
