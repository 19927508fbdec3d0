#pragma once

#include <cmath>
#include <vector>

namespace orvane::lvx {

struct TurnLimits {
    double minSwing;        // smaller changes are noise
    int minGap;             // samples; a change over fewer has to be a strong one
    double firstPeakBonus;  // added to every rise until there is a peak
};

// Walks values[first .. last] for places where the signal turns. `confirm(candidate, i, isPeak)` gets the stretch that
// holds the turn and answers its position, or -1 to refuse it.
template <class Confirm>
void WalkTurningPoints(const double* values, int first, int last, const TurnLimits& limits,
                       const std::vector<int>& peaks, Confirm confirm) {
    constexpr double kStrongChange = 30;
    const auto isFlat = [&limits](double change, int distance) {
        const double size = std::abs(change);
        return size < limits.minSwing || (distance < limits.minGap && size < kStrongChange);
    };

    int anchor = first, candidate = first;
    bool follow = true;
    for (int i = first + 1; i < last; ++i) {
        if (follow) candidate = i;
        const double rise = values[candidate] - values[anchor] + (peaks.empty() ? limits.firstPeakBonus : 0.0);
        const double fall = values[candidate] - values[i + 1];
        follow = isFlat(rise, candidate - anchor) || rise * fall <= 0;
        if (follow || isFlat(fall, i + 1 - candidate)) continue;

        const int turn = confirm(candidate, i, rise > 0);
        follow = turn < 0;
        if (follow) continue;
        anchor = turn;
        candidate = i + 1;
    }
}

// A turn that follows one of its own kind takes that one's place. With one list for both kinds all stay.
inline void AppendTurn(std::vector<int>& kind, const std::vector<int>& other, int position) {
    if (!kind.empty() && !other.empty() && kind.back() > other.back()) kind.pop_back();
    kind.push_back(position);
}

}  // namespace orvane::lvx
