/*
 * Finds the place on another row that shows the same sequence of runs as a known window. The row
 * is split into whole runs, and each place that starts with the right colour is scored by how well
 * its widths agree with the window's, scaled to the same total width. A clear winner is taken at
 * once. A weaker one must also agree in the runs further left, unless the search is relaxed. No
 * result means that the row lies outside the picture, the range is empty or nothing was alike
 * enough.
 */
#include "localization/locators/scans/run_window_match.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "localization/locators/scans/direct_scan_locator_base.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

constexpr int kWindowRuns = DirectScanRunWindow::kRuns;

// End of the run that begins at a pixel: the first pixel of another colour, or `end`.
int FindRunEnd(const uint8_t* pixels, int x, int end) {
    // The first pixel is read before any test, so `x` must lie before `end`.
    const uint8_t colour = pixels[x];
    while (x < end && pixels[x] == colour) ++x;
    return x;
}

struct ExtendedRuns {
    std::vector<int> widths;  // from right to left
    int length = 0;
};

// The window's runs and those left of it, up to a wide one.
ExtendedRuns CollectRunsLeftOf(const uint8_t* pixels, int x, const std::array<int, kWindowRuns>& window) {
    constexpr size_t kMostRuns = 18;
    constexpr int kLeastWideRun = 10;
    ExtendedRuns result;
    // The window is turned round as well, so that the runs found further left can simply be
    // appended.
    result.widths.assign(window.rbegin(), window.rend());
    for (int run : window) result.length += run;
    // The limit is fixed by the window alone and doesn't grow with the runs added: a window of 50
    // pixels gives 30.
    const int widest = static_cast<int>(0.6f * result.length);
    while (x >= 0 && result.widths.size() < kMostRuns) {
        int start = x;
        while (start >= 0 && pixels[start] == pixels[x]) --start;
        const int width = x - start;
        // A run that reaches the border may be incomplete and is left out. Runs below 10 pixels
        // are never too wide, however small the window is.
        if (start < 0 || (width >= kLeastWideRun && width > widest)) break;
        result.widths.push_back(width);
        result.length += width;
        x = start;
    }
    return result;
}

bool CheckExtendedRuns(const OVMatrix& binary, const DirectScanRunWindow& window, int row, const RowWindow& found) {
    constexpr size_t kLeastRuns = 17;
    constexpr float kLeastSimilarity = 0.64f;
    std::array<int, kWindowRuns> reference;
    for (int k = 0; k < kWindowRuns; ++k) reference[k] = window.GetRun(k);
    ExtendedRuns a = CollectRunsLeftOf(binary.ptr(window.row), window.x - 1, reference),
                 b = CollectRunsLeftOf(binary.ptr(row), found.first - 1, found.runs);
    const size_t count = std::min(a.widths.size(), b.widths.size());
    // Too few runs on either row are no proof, so the place is refused.
    if (count < kLeastRuns) return false;
    a.widths.resize(count);
    return CalcRunSimilarity(a.widths, a.length, b.widths, b.length) >= kLeastSimilarity;
}

}  // namespace

float CalcRunSimilarity(const std::vector<int>& a, int lengthA, const std::vector<int>& b, int lengthB) {
    if (a.empty() || lengthB <= 0) return 0;
    // Brings `b` to the size of `a`: lengths of 60 and 30 double its widths.
    const float scale = static_cast<float>(lengthA) / lengthB;
    float sum = 0;
    for (size_t i = 0; i < a.size(); ++i) sum += WidthLikeness(static_cast<float>(a[i]), b[i] * scale);
    return sum / a.size();
}

std::optional<RowWindow> FindWindowOnRow(const OVMatrix& binary, int row, int fromX, int toX,
                                         const DirectScanRunWindow& window, const WindowSearch& search) {
    constexpr float kLeastScore = 0.64f, kLeastRelaxedScore = 0.54f, kClearScore = 0.85f;
    constexpr float kWidestShare = 0.6f;  // of the window and the two runs behind it
    if (row < 0 || row >= binary.GetRows()) return {};
    fromX = std::max(fromX, 0);
    toX = std::min(toX, binary.GetCols() - 1);
    if (fromX >= toX) return {};

    // Whole runs only, from the first one of the window's first colour.
    const uint8_t* pixels = binary.ptr(row);
    // The first run may have begun before `fromX`, so it is passed over.
    int x = FindRunEnd(pixels, fromX, toX + 1);
    if (x <= toX && (pixels[x] == kInk) != window.startsWithInk) x = FindRunEnd(pixels, x, toX + 1);
    std::vector<int> starts;
    starts.reserve(32);
    while (x <= toX) {
        starts.push_back(x);
        x = FindRunEnd(pixels, x, toX + 1);
    }
    // The last start only closes the run before it; its own run may go on behind `toX`.
    const int runCount = static_cast<int>(starts.size()) - 1;
    const auto widthOf = [&](int run) { return run < runCount ? starts[run + 1] - starts[run] : 0; };

    const float leastScore = search.relaxed ? kLeastRelaxedScore : kLeastScore;
    // A sixteenth of the width, so 5 pixels for a window of 80, but at least 2.
    const int widthTolerance = std::max(window.width >> 4, 2);
    const bool hasExpectation = search.expectedFirst != -1 && search.expectedLast != -1;
    float bestScore = -1;
    int best = -1;
    // Steps of two keep to the window's first colour.
    for (int i = 0; i + kWindowRuns <= runCount; i += 2) {
        const int width = starts[i + kWindowRuns] - starts[i];
        if (std::abs(width - window.width) > widthTolerance) continue;
        const int withNextRuns = starts[std::min(i + 8, runCount)] - starts[i];
        int widest = 0;
        for (int k = 0; k < 8; ++k) widest = std::max(widest, widthOf(i + k));
        // If one run takes 60 of 100 pixels, it is more likely a gap beside a code than a part of
        // it.
        if (!(widest < kWidestShare * withNextRuns)) continue;

        const float scale = static_cast<float>(width) / window.width;
        float score = 0;
        for (int k = 0; k < kWindowRuns; ++k) {
            score += WidthLikeness(static_cast<float>(widthOf(i + k)), window.GetRun(k) * scale);
        }
        score /= kWindowRuns;
        // Only clear places can gain from lying where they are expected, so position never makes
        // up for poor likeness. With an expected width of 50, an offset of 2 raises the score by 6
        // percent, and one of 5 or more adds nothing.
        if (score >= kClearScore && hasExpectation) {
            const int offset =
                std::abs(starts[i] - search.expectedFirst) + std::abs(starts[i] + width - 1 - search.expectedLast);
            const int expectedWidth = search.expectedLast - search.expectedFirst + 1;
            score *= 1 + std::max(0.0f, 0.1f - static_cast<float>(offset) / expectedWidth);
        }
        // Of equal scores, the leftmost place stays.
        if (score > bestScore && score >= leastScore) {
            bestScore = score;
            best = i;
        }
    }
    if (best < 0) return {};

    RowWindow found{starts[best], starts[best + kWindowRuns] - 1, {}};
    for (int k = 0; k < kWindowRuns; ++k) found.runs[k] = widthOf(best + k);
    // Scores from 0.64 up to 0.85 need the runs on the left as further proof.
    if (!search.relaxed && bestScore < kClearScore && !CheckExtendedRuns(binary, window, row, found)) return {};
    return found;
}

}  // namespace orvane::lvx
