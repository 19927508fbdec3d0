/*
 * Scans the rows of a window for the dark and light runs of a finder pattern, from the middle row
 * outwards. A match in a row is a mere candidate: WindowScan has it confirmed along columns by
 * CheckVertical and then measured by RefinePatternAt, so the cheap test on runs spares most of the
 * pixel work. The best measured slot is carried from row to row, and a clear one ends the scan
 * early.
 */
#include "main/lvx_img_readbarcode/qr/finder_window_scan.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <utility>
#include <vector>

#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegment.h"

namespace matrixcore::qrcode {

using orvane::MathUtils;
using orvane::OV_LineSegmentEnhanced;

namespace {

constexpr float kLeastScore = 0.55f;
constexpr float kClearScore = 0.7f;  // ends the scan
constexpr float kPatternModules = 7;

// Runs of one row of the window, the first one dark.
struct RowRuns {
    int start = 0;
    std::vector<int> lengths;
};

// Lengths at even indices are dark, at odd ones light, and none is 0; the matching relies on both.
// A row without dark pixels leaves the list empty.
void CollectRuns(const uint8_t* pixels, int left, int last, RowRuns& runs) {
    runs.lengths.clear();
    int x = left;
    while (x < last && pixels[x] == 0) x++;
    runs.start = x;
    // The last pixel closes its run and does not count.
    for (int begin = x; begin < last; begin = x) {
        while (x < last && pixels[x] == pixels[begin]) x++;
        runs.lengths.push_back(x - begin);
    }
}

bool IsShareBetween(int part, int total, float least, float most) {
    const float share = float(part) / float(total);
    return share > least && share < most;
}

// Width in pixels of the pattern that five neighbouring runs show, 0 = none. moduleSize below 0 = unknown.
int MatchFiveRuns(const int* runs, float moduleSize) {
    constexpr float kLeastMiddleSimilarity = 0.74f;
    const int middle = runs[2];
    const bool isLongest = middle >= runs[0] && middle >= runs[1] && middle > runs[3] && middle > runs[4];
    const int total = runs[0] + runs[1] + middle + runs[3] + runs[4];
    if (!isLongest || !(float(middle) > 1.5f * moduleSize) || !IsShareBetween(middle, total, 0.328f, 0.528f)) return 0;

    const float unit = float(total) / kPatternModules;
    const float middleSimilarity = LengthSimilarity(float(middle), 3 * unit);
    if (middleSimilarity < kLeastMiddleSimilarity) return 0;
    float sum = middleSimilarity;
    for (int i : {0, 1, 3, 4}) sum += LengthSimilarity(float(runs[i]), unit);
    return sum / 5 > kLeastScore ? total : 0;
}

// The same for a row through the light ring. The unit comes from all runs at hand, three or five.
int MatchThreeRuns(const int* runs, int total, float moduleSize) {
    constexpr float kScoreShare = 0.9f;  // such a row says less than one through the centre
    const int middle = runs[1], width = runs[0] + middle + runs[2];
    if (middle <= 2 * runs[0] || middle <= 2 * runs[2] || !(float(middle) > 2.5f * moduleSize)) return 0;
    if (!IsShareBetween(middle, width, 0.614f, 0.814f)) return 0;

    const float unit = float(total) / kPatternModules;
    const float score = (LengthSimilarity(float(runs[0]), unit) + LengthSimilarity(float(middle), 5 * unit) +
                         LengthSimilarity(float(runs[2]), unit)) /
                        3;
    return kScoreShare * score > kLeastScore ? width : 0;
}

struct ColumnMatch {
    float score = 0;
    float centre = -1;
    float moduleSize = -1;
};

// Confirms a pattern along its column, or along columns to either side of it.
ColumnMatch CheckVertical(const OVMatrix& image, int row, int column, int width, const SearchWindow& window) {
    const int half = MathUtils::truncate(width * 1.2 + 0.5);
    OV_LineSegmentEnhanced segment(OVPoint_<int>(column, std::max(row - half, window.top)),
                                   OVPoint_<int>(column, std::min(row + half, window.bottom - 1)));
    const ProbeEdge edge = segment.GetStartPoint().y == 0                   ? ProbeEdge::kStartsOnBorder
                           : segment.GetEndPoint().y == image.GetRows() - 1 ? ProbeEdge::kEndsOnBorder
                                                                            : ProbeEdge::kNone;
    const float moduleSize = float(width) / kPatternModules;
    // Added up, the columns lie 0.11, -0.11, 0.28 and -0.29 widths from the first one. For a width
    // of 28 that is about 3 and 8 pixels to each side.
    constexpr double kMovesInWidths[] = {0.11, -0.22, 0.39, -0.571};  // each from where the last one led

    ColumnMatch best;
    float leastScore = kLeastScore;
    for (int attempt = 0;; attempt++) {
        if (segment.IsOutOfBounds(image.GetCols(), image.GetRows())) break;
        PatternAxisMeasure measure;
        const float score = ScoreProbeLine(image, segment.GetStartPoint(), segment.GetEndPoint(), float(width),
                                           ProbeAxis::kColumn, edge, measure);
        if (score > leastScore && measure.moduleSize > 0.7f * moduleSize && measure.moduleSize < 1.5f * moduleSize) {
            best = {score, measure.centers[0], measure.moduleSize};
            leastScore = score;
        }
        // The second test also keeps the index inside the table of moves, so five columns are
        // tried at most.
        if (score > 0.85f || attempt == int(std::size(kMovesInWidths))) break;
        segment.TranslateBasedOnDirection(orvane::LSTD_LARGER_X, kMovesInWidths[attempt] * width);
    }
    return best;
}

class WindowScan {
public:
    WindowScan(const OVMatrix& image, const SearchWindow& window, float moduleSize)
        : image(image), window(window), moduleSize(moduleSize) {}

    // False when a clear pattern was found.
    bool scanRow(int row) {
        const int last =
            window.left + std::min(std::abs(window.right - window.left), image.GetCols() - window.left - 1);
        CollectRuns(image.ptr(row), window.left, last, runs);
        const std::vector<int>& lengths = runs.lengths;
        // So few runs can't hold a pattern of five followed by another run, but a row through the
        // light ring can look like this. A fourth run is ignored.
        if (lengths.size() == 3 || lengths.size() == 4) {
            const int width = MatchThreeRuns(lengths.data(), lengths[0] + lengths[1] + lengths[2], moduleSize);
            return width == 0 || tryCandidate(row, runs.start, width);
        }
        int start = runs.start;
        // Five runs are looked at when the sixth is complete.
        for (size_t first = 0; first + 5 < lengths.size(); first += 2) {
            const int* five = &lengths[first];
            int width = MatchFiveRuns(five, moduleSize);
            if (width == 0) {
                width = MatchThreeRuns(five, five[0] + five[1] + five[2] + five[3] + five[4], moduleSize);
            }
            if (width > 0 && !tryCandidate(row, start, width)) return false;
            // Stepping by two keeps the first run of a group dark; start moves on by the same two
            // runs.
            start += five[0] + five[1];
        }
        return true;
    }

    const FinderCornerSlot& best() const { return bestSlot; }

private:
    // True means that the scan goes on, whether the candidate failed or was stored; false is kept
    // for a score above kClearScore.
    bool tryCandidate(int row, int start, int width) {
        const float centreX = float(start) + float(width) * 0.5f;
        const ColumnMatch column = CheckVertical(image, row, int(centreX + 0.5f), width, window);
        if (column.score <= kLeastScore) return true;
        FinderCornerSlot slot;
        if (!RefinePatternAt(image, slot, centreX, column.centre, float(width) / kPatternModules, column.moduleSize)) {
            return true;
        }
        const bool sizeFits =
            moduleSize < 0 || (slot.moduleSize > 0.7f * moduleSize && slot.moduleSize < 1.3f * moduleSize);
        if (!sizeFits) return true;
        if (slot.score > bestSlot.score) bestSlot = slot;
        return slot.score <= kClearScore;
    }

    const OVMatrix& image;
    const SearchWindow& window;
    float moduleSize;
    RowRuns runs;
    FinderCornerSlot bestSlot;
};

}  // namespace

void SearchFinderInWindow(const OVMatrix& image, FinderCornerSlot& slot, const SearchWindow& wanted, float moduleSize) {
    SearchWindow window = wanted;
    window.bottom = std::min(window.bottom, image.GetRows());
    if (window.top < 0 || window.left < 0 || window.left >= image.GetCols()) return;
    const int step = std::max(1, (window.bottom - window.top) >> 4);
    const int middle = (window.top + window.bottom) >> 1;

    WindowScan scan(image, window, moduleSize);
    for (int n = 0;; n++) {
        // Rows go middle, one step down, one up, two down and so on, ending at the first one
        // outside. For a window of rows 0 to 159 that is 80, 90, 70, up to 150 and 10; an empty
        // window ends at once.
        const int row = middle + (n % 2 == 1 ? (n + 1) / 2 : -(n / 2)) * step;
        if (row >= window.bottom || row < window.top || !scan.scanRow(row)) break;
    }
    // A slot taken over from a record survives when nothing was refined here.
    if (scan.best().state == FinderCornerSlot::kRefined) slot = scan.best();
}

}  // namespace matrixcore::qrcode
