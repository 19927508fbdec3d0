#pragma once

#include <algorithm>
#include <numeric>
#include <vector>

namespace orvane::lvx {

// What is printed equally wide in a pharmacode, the spaces of one track or the bars of two, in pixels. Other codes,
// whose thin bars are lost in blur, only have the number of bars in common with it. The spread is a share of the mean.
inline bool AreEquallyWide(const std::vector<int>& widths, double largestSpread) {
    constexpr int kPixelsOfEdges = 2;  // each edge may lie one off
    if (widths.empty()) return true;
    const auto [least, most] = std::minmax_element(widths.begin(), widths.end());
    const double mean = std::accumulate(widths.begin(), widths.end(), 0.0) / static_cast<double>(widths.size());
    return *most - *least <= std::max<double>(kPixelsOfEdges, largestSpread * mean);
}

}  // namespace orvane::lvx
