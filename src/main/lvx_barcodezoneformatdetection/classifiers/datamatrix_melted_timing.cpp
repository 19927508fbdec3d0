#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_melted_timing.h"

#include <algorithm>
#include <cmath>

#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

// Of the ink, counted from its first pixel: begin, end, begin, ...
std::vector<int> FindInkBorders(const std::vector<SegmentInfo>& runs) {
    std::vector<int> borders;
    int position = 0;
    for (const SegmentInfo& run : runs) {
        if (run.colour != kPaper) {
            borders.push_back(position);
            borders.push_back(position + run.length);
        } else if (borders.empty()) {
            continue;
        }
        position += run.length;
    }
    return borders;
}

// Whatever has melted, ink begins after an even number of modules and ends after an odd one.
bool StandOnGrid(const std::vector<int>& borders, float moduleSize) {
    constexpr float kLargestOffset = 0.5f;  // modules
    constexpr float kLeastShare = 0.9f;
    int standing = 0;
    for (size_t i = 0; i < borders.size(); ++i) {
        const float pairs = (float(borders[i]) / moduleSize - float(i % 2)) / 2;
        standing += 2 * std::abs(pairs - std::round(pairs)) <= kLargestOffset;
    }
    return float(standing) >= kLeastShare * float(borders.size());
}

}  // namespace

float MeasureMeltedTiming(const std::vector<SegmentInfo>& runs) {
    constexpr int kFewestBorders = 8;
    constexpr float kSmallestModule = 3;  // whole pixels hit smaller ones anyway
    const std::vector<int> borders = FindInkBorders(runs);
    const int count = int(borders.size());
    if (count < kFewestBorders) return 0;
    // At least half of the modules are left. A third of the true size would fit too.
    for (int modules = kFewestBorders - 1; modules <= 2 * count; modules += 2) {
        const float moduleSize = float(borders.back()) / float(modules);
        if (moduleSize < kSmallestModule) break;
        if (StandOnGrid(borders, moduleSize)) return moduleSize;
    }
    return 0;
}

}  // namespace orvane::lvx
