/*
 * Finds modules as valleys of a profile. Candidates have to be lowest among their near neighbours
 * and rise enough on both sides. They are then taken from the deepest down, skipping those too
 * near to one already taken, and put back in order of position at the end; the deep list is the
 * first part of this choice.
 */
#include "dpm/valley_modules.h"

#include <algorithm>
#include <cstdlib>

#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

constexpr int kReach = 3;  // a valley isn't above its neighbours this near

struct Valley {
    int position;
    float depth;
};

double CalcRise(const std::vector<double>& profile, int position, int first, int last) {
    return *std::max_element(profile.begin() + first, profile.begin() + last + 1) - profile[position];
}

std::vector<Valley> FindValleys(const std::vector<double>& profile, double leastRise, int moduleSize) {
    const int size = static_cast<int>(profile.size());
    std::vector<Valley> valleys;
    for (int i = kReach; i + kReach < size; ++i) {
        const auto around = profile.begin() + i;
        // Equal neighbours pass, so a flat bottom gives several candidates; the distance check
        // later thins them out.
        if (*std::min_element(around - kReach, around + kReach + 1) < profile[i]) continue;
        // Looks about a module far, but at least kReach samples: for position 10 and module size 8
        // the ranges are 2-9 and 11-17.
        const double left = CalcRise(profile, i, std::min(i - kReach, std::max(0, i - moduleSize)), i - 1);
        const double right = CalcRise(profile, i, i + 1, std::max(i + kReach, std::min(i + moduleSize, size) - 1));
        // The smaller rise decides whether it is a valley, the larger one is its depth: rises of
        // 30 and 12 give 30.
        if (std::min(left, right) >= leastRise) valleys.push_back({i, static_cast<float>(std::max(left, right))});
    }
    return valleys;
}

ValleyList InOrder(std::vector<Valley> valleys) {
    std::sort(valleys.begin(), valleys.end(), [](const Valley& a, const Valley& b) { return a.position < b.position; });
    ValleyList list;
    for (const Valley& valley : valleys) {
        list.positions.push_back(valley.position);
        list.depths.push_back(valley.depth);
    }
    return list;
}

}  // namespace

ValleyModules FindValleyModulePositions(const std::vector<double>& profile, float contrast, float moduleSize,
                                        int expectedCount) {
    std::vector<Valley> valleys = FindValleys(profile, std::max(3.0, 0.2 * contrast), MathUtils::truncate(moduleSize));
    std::stable_sort(valleys.begin(), valleys.end(),
                     [](const Valley& a, const Valley& b) { return a.depth > b.depth; });

    // For modules of 12 pixels this is 4, so valleys 4 apart both stay.
    const int leastDistance = MathUtils::truncate(0.4 * moduleSize);
    std::vector<Valley> all, deep;
    for (const Valley& valley : valleys) {
        const bool isTooNear = std::any_of(all.begin(), all.end(), [&](const Valley& other) {
            return std::abs(other.position - valley.position) < leastDistance;
        });
        if (isTooNear) continue;
        all.push_back(valley);
        if (static_cast<int>(deep.size()) < expectedCount / 2) deep.push_back(valley);
        if (static_cast<int>(all.size()) >= expectedCount) break;
    }
    return {InOrder(std::move(all)), InOrder(std::move(deep))};
}

}  // namespace orvane::lvx
