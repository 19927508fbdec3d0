#pragma once

#include <array>
#include <optional>
#include <vector>

#include "localization/locators/scans/direct_scan_run_window.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Where a row shows the runs of a window, from pixel to pixel.
struct RowWindow {
    int first = 0, last = 0;
    std::array<int, DirectScanRunWindow::kRuns> runs{};
};

struct WindowSearch {
    bool relaxed = false;
    int expectedFirst = -1, expectedLast = -1;  // windows there are preferred; -1 none
};

// The best place between two columns of a row, a little wider or narrower than the window at most.
std::optional<RowWindow> FindWindowOnRow(const OVMatrix& binary, int row, int fromX, int toX,
                                         const DirectScanRunWindow& window, const WindowSearch& search);

// Likeness of the widths of two lists, 1 = same proportions. The lengths are those that the lists belong to; `b` is at
// least as long as `a`.
float CalcRunSimilarity(const std::vector<int>& a, int lengthA, const std::vector<int>& b, int lengthB);

}  // namespace orvane::lvx
