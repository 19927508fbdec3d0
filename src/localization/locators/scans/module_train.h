#pragma once

#include <vector>

namespace orvane::lvx {

// Runs of about the same length side by side on a scanned row, paper first: a timing edge, or rings of a bull's-eye.
struct ModuleTrain {
    static constexpr int kLeastRuns = 7;

    int row = 0;
    int firstX = 0, lastX = 0;
    std::vector<int> runs;
    float moduleSize = 0;

    int GetExtraRuns() const { return static_cast<int>(runs.size()) - kLeastRuns; }
};

}  // namespace orvane::lvx
