/*
 * Turns measured cell features into matrices of dark, light, uncertain and unjudged modules, then
 * orients, trims and completes them. Labels come first from thresholds over the whole grid;
 * modules left uncertain are then compared with the values of decided modules around them. Borders
 * are numbered clockwise from the top: 0 top, 1 right, 2 bottom, 3 left. Orientation and border
 * patterns rest on that order. Unjudged differs from uncertain: the steps that resolve modules by
 * their surroundings pass over unjudged ones.
 */
#include "dpm/module_labels.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>

#include "dpm/mark_statistics.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

// Labels by a place on the way from the typical light value, 0, to the typical dark one, 1.
class LabelRule {
public:
    // Keeps a reference to the verdict, which must outlive the rule. The distance is negative
    // where dark values are the smaller ones, as with grey; this swaps the ends of each range,
    // hence the minimum and maximum below. low is the least dark place within the dark range, high
    // the darkest place within the light range.
    LabelRule(const FeatureVerdict& verdict, bool isQR) : mVerdict(verdict) {
        const float light = verdict.lightThreshold;
        mDistance = verdict.darkThreshold - light;
        const auto placeOf = [&](float value) { return (value - light) / mDistance; };
        const float low = std::min(placeOf(verdict.darkRange.low), placeOf(verdict.darkRange.high));
        const float high = std::max(placeOf(verdict.lightRange.low), placeOf(verdict.lightRange.high));
        if (isQR) {  // no border of it is known
            mMostLight = 0.4f;
            mLeastDark = 0.6f;
        } else if (low - 0.05f > high) {
            // The ranges are apart, so only a band around the middle between them stays uncertain:
            // low 0.9 and high 0.1 give limits of 0.4 and 0.6.
            mMostLight = (low + high) / 2 - 0.1f;
            mLeastDark = (low + high) / 2 + 0.1f;
            const bool isWeak = verdict.feature == CellFeature::kAlikeNeighbours && verdict.darkRange.high < 10;
            // With low 0.5 and high 0.4 the limit would be 0.55 and miss the weakest of the known
            // dark values; it becomes 0.45.
            if (isWeak && mLeastDark > low) mLeastDark = low - 0.05f;
        } else {
            // The ranges touch or overlap, so only places beyond the overlap are decided: low 0.4
            // and high 0.7 give 0.3 and 0.8.
            mMostLight = low - 0.1f;
            mLeastDark = high + 0.1f;
            if (verdict.feature == CellFeature::kLightDot) {
                mMostLight = 0.35f;
                mLeastDark = 0.5f;
            } else if (verdict.feature == CellFeature::kMeanGrey) {
                mMostLight = 0.4f;
                // A limit beyond 1.1 would leave even typical dark modules uncertain. If low lies
                // under 0.4, the light limit still goes first, since Label tests it first.
                if (mLeastDark > 1.1f) mLeastDark = low;
            }
        }
    }

    // Left difference, roundness and offset can only rule a module out as light; what they don't
    // rule out is left unjudged. Ink pixels can also prove a module dark. The other features use
    // the place between the typical values.
    ModuleValue Label(float value, int pixelCount) const {
        const float typical = mVerdict.darkThreshold;
        const ValueRange &dark = mVerdict.darkRange, &light = mVerdict.lightRange;
        switch (mVerdict.feature) {
            case CellFeature::kLeftDifference:
                // A typical value of 4 gives a limit of 15, one of 8 gives 24.
                return std::abs(value) > std::max(15.0f, 3 * std::abs(typical)) ? kLightModule : kUnjudgedModule;
            case CellFeature::kInkPixels: {
                // At least 5 pixels: a cell of 80 gets 5, one of 200 gets 10, and one of 300, with
                // the smaller share, gets 9.
                const int tolerance = MathUtils::truncate(std::max(5.0, (pixelCount > 250 ? 0.03 : 0.05) * pixelCount));
                if (value < std::min(dark.low, typical) - tolerance ||
                    value > std::max(dark.high, typical) + tolerance) {
                    return kLightModule;
                }
                // Dark needs a value inside the dark range and more than two tolerances away from
                // the light one. With dark 50 to 90, light up to 20 and a tolerance of 10, 60 is
                // dark, 95 unjudged and 110 light, given a typical value within the dark range.
                const bool isDark = value > dark.low && value < dark.high &&
                                    (value > light.high + 2 * tolerance || value < light.low - 2 * tolerance);
                return isDark ? kDarkModule : kUnjudgedModule;
            }
            case CellFeature::kInkRoundness:
                return value < std::min(dark.low, typical) || value > std::max(dark.high, typical) ? kLightModule
                                                                                                   : kUnjudgedModule;
            case CellFeature::kInkOffset:
                return value < 0 || value > 1.5f * std::max(dark.high, typical) ? kLightModule : kUnjudgedModule;
            default:
                break;
        }
        // Without a distance between the typical values the limits mean nothing, and the division
        // below must not happen.
        if (mDistance == 0) return kUncertainModule;
        const float place = (value - mVerdict.lightThreshold) / mDistance;
        if (place < mMostLight) return kLightModule;
        return place > mLeastDark ? kDarkModule : kUncertainModule;
    }

private:
    const FeatureVerdict& mVerdict;
    float mDistance, mMostLight, mLeastDark;
};

bool Contains(const std::vector<int>& borders, int border) {
    return std::find(borders.begin(), borders.end(), border) != borders.end();
}

// Means of the values of the modules around one that are dark and light; empty unless there are both.
struct NeighbourLevels {
    float dark, light;
};
// Looks at up to eight neighbours, fewer at the borders. Uncertain and unjudged ones count for
// neither side.
std::optional<NeighbourLevels> MeasureNeighbours(const ModuleMatrix& modules, const FeatureGrid& grid,
                                                 CellFeature feature, int row, int column) {
    float dark = 0, light = 0;
    int darkCount = 0, lightCount = 0;
    for (int r = std::max(0, row - 1); r <= std::min(modules.rows - 1, row + 1); ++r) {
        for (int c = std::max(0, column - 1); c <= std::min(modules.columns - 1, column + 1); ++c) {
            if (r == row && c == column) continue;
            if (modules.At(r, c) == kDarkModule) {
                dark += grid.Get(r, c, feature);
                ++darkCount;
            } else if (modules.At(r, c) == kLightModule) {
                light += grid.Get(r, c, feature);
                ++lightCount;
            }
        }
    }
    if (darkCount == 0 || lightCount == 0) return {};
    return NeighbourLevels{dark / darkCount, light / lightCount};
}

// One turn goes counterclockwise: the right column, read downwards, becomes the top row, so border
// 1 becomes 0 and border 0 becomes 3. Rows and columns change places each time.
void Turn(ModuleMatrix& modules, int quarterTurns) {
    for (int turn = 0; turn < quarterTurns; ++turn) {
        ModuleMatrix turned(modules.columns, modules.rows);
        for (int row = 0; row < turned.rows; ++row) {
            for (int column = 0; column < turned.columns; ++column) {
                turned.At(row, column) = modules.At(column, modules.columns - 1 - row);
            }
        }
        // Taken over one by one, so that the turns counted so far in modules are kept.
        modules.rows = turned.rows;
        modules.columns = turned.columns;
        modules.values.swap(turned.values);
    }
    modules.quarterTurns = (modules.quarterTurns + quarterTurns) % 4;
}

}  // namespace

ModuleMatrix LabelModules(const FeatureGrid& grid, const FeatureVerdict& verdict, bool isQR) {
    const LabelRule rule(verdict, isQR);
    ModuleMatrix modules(grid.GetRows(), grid.GetColumns());
    for (int row = 0; row < modules.rows; ++row) {
        for (int column = 0; column < modules.columns; ++column) {
            modules.At(row, column) =
                rule.Label(grid.Get(row, column, verdict.feature), grid.GetPixelCount(row, column));
        }
    }
    return modules;
}

ModuleMatrix BuildModuleMatrixFromFeature(const FeatureGrid& grid, const FeatureVerdict& verdict,
                                          const BorderRoles& roles, bool isQR) {
    // Dark modules are darker, and show more of everything else.
    const float sign = verdict.feature == CellFeature::kMeanGrey ? -1 : 1;
    // Negating grey lets one comparison serve all features. With typical greys of 60 for dark and
    // 180 for light, 55 is dark, 200 light and 120 stays uncertain.
    const auto label = [sign](float value, float dark, float light, uint8_t otherwise) -> uint8_t {
        if (sign * value >= sign * dark) return kDarkModule;
        return sign * light >= sign * value ? uint8_t{kLightModule} : otherwise;
    };
    ModuleMatrix modules(grid.GetRows(), grid.GetColumns());
    for (int row = 0; row < modules.rows; ++row) {
        for (int column = 0; column < modules.columns; ++column) {
            modules.At(row, column) = label(grid.Get(row, column, verdict.feature), verdict.darkThreshold,
                                            verdict.lightThreshold, kUncertainModule);
        }
    }
    // Done before the loop, so that modules next to a border have neighbours of known value to
    // compare with.
    if (!isQR) ApplyDataMatrixBorderPattern(modules, roles);

    // Only uncertain modules change, so their number can't grow, and the loop ends once a pass
    // decides none.
    for (int uncertain = modules.CountUncertain(), before = 0; uncertain > 0 && uncertain != before;) {
        // Reading from a copy keeps a pass independent of the order in which modules are visited;
        // new labels count from the next pass on.
        const ModuleMatrix previous = modules;
        for (int row = 0; row < modules.rows; ++row) {
            for (int column = 0; column < modules.columns; ++column) {
                if (previous.At(row, column) != kUncertainModule) continue;
                const auto around = MeasureNeighbours(previous, grid, verdict.feature, row, column);
                if (!around) continue;
                // The limits lie closer together than the typical values. With neighbours of 60
                // for dark and 180 for light they are 104 and 136, and only greys between them
                // wait for another pass.
                const float dark = (11 * around->light + 19 * around->dark) / 30;
                const float light = (19 * around->light + 11 * around->dark) / 30;
                modules.At(row, column) = label(grid.Get(row, column, verdict.feature), dark, light, kUncertainModule);
            }
        }
        before = uncertain;
        uncertain = modules.CountUncertain();
    }
    return modules;
}

void ApplyDataMatrixBorderPattern(ModuleMatrix& modules, const BorderRoles& roles) {
    // Without two borders of each kind the matrix stays as it is.
    if (roles.solid.size() != 2 || roles.timing.size() != 2) return;
    for (int border = 0; border < 4; ++border) {
        const bool isRow = border % 2 == 0, isSolid = Contains(roles.solid, border);
        // A row is read from the left border and a column from the top one. With 2 and 3 solid,
        // the top row starts dark and the right column light, so with even sides both agree on the
        // corner they share.
        const bool startsDark = Contains(roles.solid, isRow ? 3 : 0);  // beside a solid border
        const int last = (isRow ? modules.rows : modules.columns) - 1;
        const int line = border == 0 || border == 3 ? 0 : last, length = isRow ? modules.columns : modules.rows;
        for (int i = 0; i < length; ++i) {
            const bool isDark = isSolid || (i % 2 == 0) == startsDark;
            (isRow ? modules.At(line, i) : modules.At(i, line)) = isDark ? kDarkModule : kLightModule;
        }
    }
}

// Finds the two solid borders as those whose labels change least along their length and turns the
// matrix until they are at the bottom and on the left.
void OrientDataMatrixModules(ModuleMatrix& modules) {
    const int lastRow = modules.rows - 1, lastColumn = modules.columns - 1;
    std::array<std::pair<int, int>, 4> variations;
    for (int border = 0; border < 4; ++border) {
        const bool isRow = border % 2 == 0;
        const auto at = [&](int i) -> int {
            return isRow ? modules.At(border == 0 ? 0 : lastRow, i) : modules.At(i, border == 1 ? lastColumn : 0);
        };
        int variation = 0;
        for (int i = 1; i <= (isRow ? lastColumn : lastRow); ++i) variation += std::abs(at(i) - at(i - 1));
        variations[border] = {variation, border};
    }
    // The largest variation comes first, so the calmest two borders end up in the last two places.
    std::stable_sort(variations.begin(), variations.end(),
                     [](const auto& a, const auto& b) { return a.first > b.first; });
    const auto [first, second] = std::minmax(variations[2].second, variations[3].second);
    // The calmest borders face each other and give no corner to turn by; the labels stay
    // untouched, unjudged ones included.
    if (second - first == 2) return;

    // Each turn lowers a border's number by one. Borders 2 and 3 need no turn, 1 and 2 need three,
    // 0 and 1 need two, and 0 and 3, which differ by 3, need one.
    Turn(modules, second - first == 1 ? (second + 1) % 4 : 1);
    std::replace(modules.values.begin(), modules.values.end(), uint8_t{kUnjudgedModule}, uint8_t{kLightModule});
    // Replaces what was read on the borders by the pattern that belongs there.
    ApplyDataMatrixBorderPattern(modules, {{2, 3}, {0, 1}});
}

void OrientQRModules(ModuleMatrix& modules) {
    constexpr int kFinder = 7;
    const int last = modules.rows - 1;
    // Both a square and room for two finder patterns side by side are needed; anything else is
    // left as it was.
    if (modules.rows != modules.columns || modules.rows < 2 * kFinder) return;
    // From the top left corner, clockwise.
    int mismatches[4] = {};
    for (int i = 0; i < kFinder; ++i) {
        for (int j = 0; j < kFinder; ++j) {
            const int ring = std::max(std::abs(i - kFinder / 2), std::abs(j - kFinder / 2));
            // By distance from the centre, the pattern has a dark core of 3 by 3, a light ring at
            // 2 and a dark ring at 3. It is symmetric, so the same indices serve all four corners.
            const uint8_t wanted = ring == 2 ? kLightModule : kDarkModule;
            mismatches[0] += modules.At(i, j) != wanted;
            mismatches[1] += modules.At(i, last - j) != wanted;
            mismatches[2] += modules.At(last - i, last - j) != wanted;
            mismatches[3] += modules.At(last - i, j) != wanted;
        }
    }
    // The corner least like a finder pattern is the one without any, and it belongs at the bottom
    // right, place 2. Found at the bottom left, place 3, it takes (3 + 2) % 4 = 1 turn
    // counterclockwise.
    const int open = static_cast<int>(std::max_element(mismatches, mismatches + 4) - mismatches);
    Turn(modules, (open + 2) % 4);
}

// Removes light outer lines that the grid took in around the code, at most one on each side. One
// module that isn't plainly light, even an uncertain one, keeps its line.
void TrimLightBorderLines(ModuleMatrix& modules) {
    const auto isLight = [&](bool isRow, int line) {
        for (int i = 0; i < (isRow ? modules.columns : modules.rows); ++i) {
            if ((isRow ? modules.At(line, i) : modules.At(i, line)) != kLightModule) return false;
        }
        return true;
    };
    struct Kept {
        int first, count;
    };
    const auto keep = [&](bool isRow) -> Kept {
        const int count = isRow ? modules.rows : modules.columns;
        const bool isFirstLight = isLight(isRow, 0), isLastLight = isLight(isRow, count - 1);
        // An even count loses both outer lines or none, so 14 becomes 12 or stays 14 and never
        // turns odd.
        if (count % 2 == 0) return isFirstLight && isLastLight ? Kept{1, count - 2} : Kept{0, count};
        if (!isFirstLight && !isLastLight) return {0, count};
        // An odd count loses one line, so 13 becomes 12. If both ends are light, the top row or
        // the right column goes.
        const bool dropsFirst = isRow ? isFirstLight : !isLastLight;
        return {dropsFirst ? 1 : 0, count - 1};
    };
    // Two lines, both light, would leave nothing.
    if (std::min(modules.rows, modules.columns) < 3) return;
    const Kept columns = keep(false), rows = keep(true);
    ModuleMatrix kept(rows.count, columns.count);
    for (int row = 0; row < kept.rows; ++row) {
        for (int column = 0; column < kept.columns; ++column) {
            kept.At(row, column) = modules.At(row + rows.first, column + columns.first);
        }
    }
    modules = std::move(kept);
}

// One pass over the inner modules, which have all eight neighbours. Labels are read from the
// unchanged input, so modules decided here don't influence each other.
ModuleMatrix ResolveUncertainByNeighbours(const ModuleMatrix& modules, const FeatureGrid& grid, CellFeature feature) {
    ModuleMatrix resolved = modules;
    for (int row = 1; row + 1 < modules.rows; ++row) {
        for (int column = 1; column + 1 < modules.columns; ++column) {
            if (modules.At(row, column) != kUncertainModule) continue;
            const auto around = MeasureNeighbours(modules, grid, feature, row, column);
            // Equal levels tell nothing and would make the division below one by zero.
            if (!around || around->dark == around->light) continue;
            // With neighbours of 180 for light and 60 for dark, a grey of 160 is at 0.17 and
            // becomes light, 80 is at 0.83 and becomes dark, and 120 at 0.5 stays uncertain.
            const float place = (grid.Get(row, column, feature) - around->light) / (around->dark - around->light);
            if (place < 0.25f) resolved.At(row, column) = kLightModule;
            if (place > 0.75f) resolved.At(row, column) = kDarkModule;
        }
    }
    return resolved;
}

namespace {

// The primary label takes part in the vote of the features. The alternative goes only into the
// candidate's second matrix and may be bolder.
struct LocalLabel {
    uint8_t primary, alternative;
};

// Values of the dark and of the light modules around one.
struct LocalValues {
    std::vector<float> dark, light;
};

// As a primary label, unjudged casts no vote; so a value that merely could be dark shows up as
// dark only in the alternative.
constexpr LocalLabel kNotDark = {kLightModule, kLightModule}, kMaybeDark = {kUnjudgedModule, kDarkModule};

// Compares a value with the ranges of decided modules nearby. Without both kinds around there is
// nothing to compare with.
LocalLabel LabelLocally(CellFeature feature, float value, const LocalValues& around) {
    if (around.dark.empty() || around.light.empty()) return {kUncertainModule, kUnjudgedModule};
    const auto [darkLow, darkHigh] = std::minmax_element(around.dark.begin(), around.dark.end());
    const auto [lightLow, lightHigh] = std::minmax_element(around.light.begin(), around.light.end());
    const ValueRange dark{*darkLow, *darkHigh}, light{*lightLow, *lightHigh};
    switch (feature) {
        case CellFeature::kTopDifference:
        case CellFeature::kLeftDifference:
            return std::abs(value) > 2 * std::abs(dark.high) ? kNotDark : LocalLabel{kUnjudgedModule, kUnjudgedModule};
        case CellFeature::kInkPixels:
            return value >= dark.low - 5 && value <= dark.high + 5 ? kMaybeDark : kNotDark;
        case CellFeature::kInkRoundness:
            return dark.Holds(value) ? kMaybeDark : kNotDark;
        case CellFeature::kInkOffset:
            return value >= 0 && value <= 1.5f * dark.high ? kMaybeDark : kNotDark;
        default:
            break;
    }
    const auto labelBoth = [](bool isDark) -> LocalLabel {
        return isDark ? LocalLabel{kDarkModule, kDarkModule} : kNotDark;
    };
    const bool isInDark = dark.Holds(value), isInLight = light.Holds(value);
    // In exactly one of the ranges: that one decides for both labels.
    if (isInDark != isInLight) return labelBoth(isInDark);
    // In both ranges: the vote gets uncertain, and only the alternative follows the nearer mean.
    if (isInDark) {
        const bool isNearerDark =
            std::abs(value - CalcLeadingPartMean(around.dark)) < std::abs(value - CalcLeadingPartMean(around.light));
        return {kUncertainModule, isNearerDark ? kDarkModule : kLightModule};
    }
    const auto distanceTo = [value](const ValueRange& range) {
        return std::min(std::abs(value - range.low), std::abs(value - range.high));
    };
    // In neither range: the nearer end decides. With dark 40 to 80 and light 120 to 200, 95 is 15
    // from dark and 25 from light, so it is dark. A tie goes to light.
    return labelBoth(distanceTo(dark) < distanceTo(light));
}

LocalValues CollectAround(const ModuleMatrix& modules, const FeatureGrid& grid, CellFeature feature, int row,
                          int column) {
    // A sixth of the side, but between 3 and 10 modules: 12 rows give 3, 26 give 4 and 144 give 10
    // to either side.
    const int reachRows = std::clamp(modules.rows / 6, 3, 10), reachColumns = std::clamp(modules.columns / 6, 3, 10);
    LocalValues around;
    for (int r = std::max(0, row - reachRows); r <= std::min(modules.rows - 1, row + reachRows); ++r) {
        for (int c = std::max(0, column - reachColumns); c <= std::min(modules.columns - 1, column + reachColumns);
             ++c) {
            if (modules.At(r, c) == kDarkModule) around.dark.push_back(grid.Get(r, c, feature));
            if (modules.At(r, c) == kLightModule) around.light.push_back(grid.Get(r, c, feature));
        }
    }
    return around;
}

struct ModuleVotes {
    int dark = 0, uncertain = 0, light = 0;
    void Add(uint8_t value) {
        if (value == kDarkModule) ++dark;
        if (value == kUncertainModule) ++uncertain;
        if (value == kLightModule) ++light;
    }
    uint8_t Decide() const {
        // Also holds when no feature voted at all.
        if (dark == light) return kUncertainModule;
        // Uncertain votes must outnumber the stronger side: 3 dark, 1 light and 3 uncertain is
        // still dark, with 4 uncertain it isn't.
        if (uncertain > std::max(dark, light)) return kUncertainModule;
        return dark > light ? kDarkModule : kLightModule;
    }
};

}  // namespace

// Lets each feature meant for modules label the uncertain ones and puts the majority into modules.
// The result holds one candidate for each such feature, also for those that had no vote, with its
// own two versions of the whole matrix.
std::vector<LocalFeatureCandidate> ResolveUncertainByLocalFeatures(ModuleMatrix& modules, const FeatureGrid& grid) {
    constexpr double kLeastDecided = 0.3;
    std::vector<size_t> uncertain;
    for (size_t i = 0; i < modules.values.size(); ++i) {
        if (modules.values[i] == kUncertainModule) uncertain.push_back(i);
    }
    std::vector<LocalFeatureCandidate> candidates;
    std::vector<ModuleVotes> votes(uncertain.size());
    for (int k = 0; k < kCellFeatureCount; ++k) {
        const auto feature = static_cast<CellFeature>(k);
        if (!IsForModules(feature)) continue;
        // The reference holds only until the next candidate is added, so it must not be kept
        // beyond this round.
        LocalFeatureCandidate& candidate = candidates.emplace_back(LocalFeatureCandidate{feature, modules, modules});
        size_t decided = 0;
        for (size_t i : uncertain) {
            const int row = static_cast<int>(i) / modules.columns, column = static_cast<int>(i) % modules.columns;
            const LocalLabel label = LabelLocally(feature, grid.Get(row, column, feature),
                                                  CollectAround(modules, grid, feature, row, column));
            candidate.primary.values[i] = label.primary;
            candidate.alternative.values[i] = label.alternative;
            decided += label.primary == kDarkModule || label.primary == kLightModule;
        }
        // A feature that decides too little has no vote: 5 of 20 uncertain modules are too few, 7
        // are enough. Count features are exempt from this.
        if (!IsCountFeature(feature) && decided < kLeastDecided * uncertain.size()) continue;
        for (size_t i = 0; i < uncertain.size(); ++i) votes[i].Add(candidate.primary.values[uncertain[i]]);
    }
    // Written only after the last feature is done, because CollectAround reads modules and all
    // features have to see the same surroundings.
    for (size_t i = 0; i < uncertain.size(); ++i) modules.values[uncertain[i]] = votes[i].Decide();
    return candidates;
}

}  // namespace orvane::lvx
