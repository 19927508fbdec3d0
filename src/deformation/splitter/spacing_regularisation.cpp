/*
 * Walks through each scan from one trusted border to the next and compares the distance with the
 * local module size. Where it is a whole number of modules, evenly spaced borders replace what lay
 * between; where it isn't, the stretch is noted as a mismatch and its entries stay.
 */
#include <algorithm>
#include <cmath>

#include "deformation/splitter/module_splitter.h"
#include "platform/base/mathutils.h"

// Between trusted borders that lie a whole number of modules apart, the others are spaced evenly.
namespace orvane::lvx {
namespace {

// With modules of 10 pixels, 29 is 2.9 and fits as 3, while 27 is 2.7 and doesn't. A single module
// may be off by 0.3. The count is never below 1, so it can be divided by.
struct ModuleFit {
    ModuleFit(int distance, float moduleSize)
        : modules(std::max(1, MathUtils::round(float(distance) / moduleSize))),
          fits(std::abs(float(modules) - float(distance) / moduleSize) <= (modules == 1 ? 0.3f : 0.2f)) {}
    // Has to stay before `fits`, whose initialiser uses it.
    int modules;
    bool fits;
};

}  // namespace

void ModuleSplitter::RegulariseScans(int axis, std::vector<Mismatches>& mismatches) {
    std::vector<Scan>& scans = mScans[axis];
    for (size_t i = 0; i < scans.size(); ++i) {
        if (i % 2 == 0 && IsTimeUp()) return;
        RegulariseScan(axis, scans[i], mismatches[i]);
    }
}

void ModuleSplitter::RegulariseScan(int axis, Scan& scan, Mismatches& mismatches) const {
    constexpr int kWidestStep = 5;  // modules; beyond, less trusted borders serve as stepping stones
    // Guesses of the first pass count as trusted in row scans only.
    const auto isAnchor = [axis](int origin) {
        return origin == LO_VERIFIED || origin == LO_INTERPOLATED || (axis == 0 && origin == 1);
    };
    struct Stone {
        int origin, position, index;
        auto operator<=>(const Stone&) const = default;
    };
    std::vector<Stone> stones;
    int previous = -1, previousIndex = -1;
    float cross = 0, moduleSize = mModuleSize;
    const int count = int(scan.size());

    const auto stepTo = [&](int position, int index) {
        const ModuleFit fit(position - previous, moduleSize);
        if (!fit.fits) {
            // A mismatch noted earlier at the same start is replaced and counts as unresolved
            // again.
            mismatches[previous] = {position};
        } else if (fit.modules > 1) {
            // From 100 to 131 with modules of 10 there are 3 modules, so borders come at 110 and
            // 121.
            const float step = float(position - previous) / float(fit.modules);
            for (int i = 1; i < fit.modules; ++i) {
                scan.push_back({MathUtils::round(float(previous) + float(i) * step), cross, LO_INTERPOLATED});
            }
            for (int i = previousIndex + 1; i < index; ++i) scan[i].position = kRemoved;
        }
        previous = position;
        previousIndex = index;
    };

    // `count` was taken before the loop, so borders added on the way are not visited.
    for (int index = 0; index < count; ++index) {
        const ModuleLineEntry entry = scan[index];
        if (entry.position <= 0) continue;
        if (!isAnchor(entry.origin)) {
            stones.push_back({entry.origin, entry.position, index});
            continue;
        }
        if (previousIndex < 0) {
            previous = entry.position;
            previousIndex = index;
            continue;
        }
        cross = entry.cross;
        moduleSize = LocalModuleSize(entry.position, MathUtils::truncate(cross), axis);
        if (ModuleFit(entry.position - previous, moduleSize).modules > kWidestStep) {
            // Sorts by origin first, so lower values, such as guesses from earlier passes, are
            // preferred to nearer borders.
            std::sort(stones.begin(), stones.end());
            for (;;) {
                const auto stone = std::find_if(stones.begin(), stones.end(), [&](const Stone& s) {
                    // The index has to grow with each step, which also ends the loop.
                    return s.index > previousIndex && float(s.position - previous) < kWidestStep * moduleSize;
                });
                if (stone == stones.end()) break;
                stepTo(stone->position, stone->index);
            }
        }
        if (entry.position > previous) {
            stepTo(entry.position, index);
        } else {
            previousIndex = index;
        }
    }
    SortAndClean(scan);
}

}  // namespace orvane::lvx
