#pragma once

#include <algorithm>
#include <vector>

#include "deblur/bars/debluring_records.h"

namespace orvane::lvx {

// One measure of all elements of a colour that have the same count, ascending, and the gaps behind each entry.
struct SortedLevels {
    explicit SortedLevels(std::vector<ExtremumEntry> values) : entries(std::move(values)) {
        std::stable_sort(entries.begin(), entries.end(),
                         [](const ExtremumEntry& a, const ExtremumEntry& b) { return a.value < b.value; });
        for (size_t i = 0; i < entries.size(); ++i) {
            gaps.push_back(i + 1 < entries.size() ? entries[i + 1].value - entries[i].value : 0);
        }
        if (entries.empty()) return;
        const int count = Count();
        const int first = static_cast<int>(0.3f * count), last = std::min(static_cast<int>(0.7f * count), count - 1);
        level = 0;
        for (int i = first; i <= last; ++i) level += entries[i].value;
        level /= last - first + 1;
        if (count <= 3) return;
        std::vector<float> sorted = gaps;
        std::sort(sorted.begin(), sorted.end());
        meanGap = 0;
        for (int i = 0; i < count - 2; ++i) meanGap += sorted[i];
        meanGap /= count - 2;
    }
    int Count() const { return static_cast<int>(entries.size()); }

    std::vector<ExtremumEntry> entries;
    std::vector<float> gaps;
    float meanGap = -1;  // without the two largest; -1 with three entries or fewer
    float level = -1;    // mean of the middle entries
};

// Entries 0 to lowEnd and from highStart on stand apart; -1 = none.
struct OutlierRange {
    int lowEnd = -1, highStart = -1;
};

}  // namespace orvane::lvx
