/*
 * Sorts loose finders into symbols and picks the one with the best score. TakeSymbol starts from
 * the first finder of the list and adds those whose kind, module and place fit the ones already
 * taken; the rest go through the same again until none are left. Places along the lines decide
 * whether finders suit each other, and positions across them decide which share a row. The input
 * has to be sorted by falling score, since the first finder sets the terms for its symbol.
 */
#include "main/lvx_barcodezoneformatdetection/classifiers/databar_finder_grouping.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "oned/databar/databar_finders.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

using Rows = std::vector<DataBarFinderRow>;

// Of a property of all finders.
template <class Property>
float Mean(const Rows& rows, Property property) {
    // The rows must hold at least one finder, as the count is not checked before the division. The
    // seed that TakeSymbol puts in ensures this.
    float sum = 0;
    int count = 0;
    for (const DataBarFinderRow& row : rows) {
        for (const DataBarFinderItem& item : row.items) sum += static_cast<float>(item.*property);
        count += static_cast<int>(row.items.size());
    }
    return sum / static_cast<float>(count);
}

int CountItems(const Rows& rows) {
    int count = 0;
    for (const DataBarFinderRow& row : rows) count += static_cast<int>(row.items.size());
    return count;
}

// Negative where they overlap.
int GapBetween(const DataBarFinderItem& a, const DataBarFinderItem& b) {
    return std::max(a.firstPoint, b.firstPoint) - std::min(a.lastPoint, b.lastPoint);
}

// How many finders apart two values may stand, in the order of the sequences.
std::vector<int> FindersApart(int a, int b) {
    std::vector<int> distances;
    for (const auto& sequence : kDataBarExpandedSequences) {
        const auto first = std::find(std::begin(sequence), std::end(sequence), a);
        const auto second = std::find(std::begin(sequence), std::end(sequence), b);
        // Values that no sequence holds together yield an empty list, which makes FitsSequence
        // refuse the pair.
        if (first == std::end(sequence) || second == std::end(sequence)) continue;
        const int distance = std::abs(static_cast<int>(first - second));
        if (std::find(distances.begin(), distances.end(), distance) == distances.end()) distances.push_back(distance);
    }
    return distances;
}

// An expanded finder comes with two characters of 17 modules, so one step in the sequence is 15 +
// 34 = 49. Neighbours leave 34 modules between them, or 136 pixels at a module of 4, and finders
// three steps apart leave 3 * 49 - 15 = 132. The measured gap may differ by less than 10 modules.
bool FitsSequence(const DataBarFinderItem& a, const DataBarFinderItem& b, int gap, float module) {
    constexpr int kModulesPerFinder = 49, kFinderModules = 15, kTolerance = 10;
    for (int distance : FindersApart(a.value, b.value)) {
        const int excess =
            MathUtils::truncate((kModulesPerFinder * distance - kFinderModules) * static_cast<double>(module)) - gap;
        if (std::abs(excess) < kTolerance * module) return true;
        if (excess > 0) return false;
    }
    return false;
}

// A symbol needs different finders: other values if expanded, else opposite sides. The modules may
// differ by 30% of the smaller, so 4 goes with 5 but not with 5.5.
bool IsLikeSeed(const DataBarFinderItem& seed, const DataBarFinderItem& item, float module) {
    if (item.tableKind != seed.tableKind) return false;
    const bool isSamePlace =
        seed.tableKind == DFK_EXPANDED ? item.value == seed.value : item.firstIsSpace == seed.firstIsSpace;
    return !isSamePlace && std::abs(module - item.pixelModule) <= 0.3f * std::min(module, item.pixelModule);
}

// Whether the finder can belong to the symbol. `row` becomes the one that it stands in, -1 for a row of its own.
bool FindRowFor(const DataBarFinderItem& item, const Rows& rows, float module, int& row) {
    constexpr int kClosest = 25, kFarthest = 35;  // modules between the finders of an omnidirectional symbol
    row = -1;
    for (size_t i = 0; i < rows.size(); ++i) {
        for (const DataBarFinderItem& other : rows[i].items) {
            const int gap = GapBetween(other, item);
            const bool isExpanded = item.tableKind == DFK_EXPANDED;
            // Applies across rows as well: one accepted finder too far away is enough to refuse
            // the item.
            if (!isExpanded && gap > kFarthest * module) return false;
            // The ranges across the lines need only touch for both to count as one row.
            const bool areSideBySide = other.minPosition <= item.maxPosition && item.minPosition <= other.maxPosition;
            if (!areSideBySide) continue;
            // Overlapping finders have a negative gap and are refused here too, so one place in a
            // row is never taken twice.
            if (gap < kClosest * module || (isExpanded && !FitsSequence(item, other, gap, module))) return false;
            row = static_cast<int>(i);
        }
    }
    return true;
}

// Takes the seed and what belongs to it out of the list.
Rows TakeSymbol(std::vector<DataBarFinderItem>& items) {
    const DataBarFinderItem seed = items.front();
    Rows rows(1);
    rows[0].items = {seed};
    float module = seed.pixelModule;
    std::vector<DataBarFinderItem> others;
    for (size_t i = 1; i < items.size(); ++i) {
        int row;
        // FindRowFor sets the row, and it runs only if the first test passed. That is why the row
        // is not read when either fails.
        if (!IsLikeSeed(seed, items[i], module) || !FindRowFor(items[i], rows, module, row)) {
            others.push_back(items[i]);
            continue;
        }
        if (row < 0) {
            row = static_cast<int>(rows.size());
            rows.emplace_back();
        }
        rows[row].items.push_back(items[i]);
        // The next candidate is measured against the mean of all finders taken so far, not against
        // the seed alone.
        module = Mean(rows, &DataBarFinderItem::pixelModule);
    }
    items = std::move(others);
    return rows;
}

// The mean score counts for 70% and the number of finders for 30%. Two finders with a mean of 80
// give 56 + 4.5, cut to 60. From 11 finders on, the count adds no more.
int ScoreOf(const Rows& rows) {
    static constexpr int kCountScores[] = {0, 5, 15, 50, 60, 65, 70, 75, 80, 85, 90, 100};
    const int count = std::min<int>(CountItems(rows), std::size(kCountScores) - 1);
    return MathUtils::truncate(MathUtils::truncate(Mean(rows, &DataBarFinderItem::score)) * 0.7 +
                               kCountScores[count] * 0.3);
}

// Rows that cover the same part of the lines lie above each other; each gets a number of its own.
bool NumberStackedRows(Rows& rows) {
    constexpr int kModulesShared = 4;
    const float shared = kModulesShared * Mean(rows, &DataBarFinderItem::pixelModule);
    const auto areStacked = [&](const DataBarFinderRow& a, const DataBarFinderRow& b) {
        return std::any_of(a.items.begin(), a.items.end(), [&](const DataBarFinderItem& x) {
            return std::any_of(b.items.begin(), b.items.end(),
                               [&](const DataBarFinderItem& y) { return -GapBetween(x, y) > shared; });
        });
    };
    int lastId = 0;
    for (size_t i = 0; i < rows.size(); ++i) {
        for (size_t k = i + 1; k < rows.size(); ++k) {
            if (!areStacked(rows[i], rows[k])) continue;
            // A row in several pairs keeps the number from its last one. Three rows above each
            // other end up with 3, 5 and 6, which are still distinct.
            rows[i].rowId = ++lastId;
            rows[k].rowId = ++lastId;
        }
    }
    return lastId > 0;
}

}  // namespace

DataBarGroup GroupFinderItems(const std::vector<DataBarFinderItem>& itemsByScore) {
    DataBarGroup group;
    if (itemsByScore.size() < 2) {
        // One finder makes no symbol, but half its score is reported. isFound stays unset and the
        // rows stay empty.
        if (!itemsByScore.empty()) group.score = 0.5f * itemsByScore[0].score;
        return group;
    }
    std::vector<DataBarFinderItem> left = itemsByScore;
    while (!left.empty()) {
        // Takes at least the seed out of the list, so the loop ends.
        Rows rows = TakeSymbol(left);
        if (CountItems(rows) < 2) continue;
        group.isFound = true;
        group.rowsApart |= NumberStackedRows(rows);
        const int score = ScoreOf(rows);
        // On equal scores the earlier group stays, which is the one with the better seed.
        if (score <= group.score) continue;
        group.score = static_cast<float>(score);
        group.rows = std::move(rows);
    }
    // This mean leaves out the share for the number of finders, so two that score 80 each have a
    // mean of 80 in a group that scores 60.
    for (const DataBarFinderRow& row : group.rows) {
        for (const DataBarFinderItem& item : row.items) group.meanFinderScore += item.score;
    }
    if (!group.rows.empty()) group.meanFinderScore /= CountItems(group.rows);
    return group;
}

}  // namespace orvane::lvx
