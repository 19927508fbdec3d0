/*
 * Finds straight bar edges around an ink run of a zone's middle row. EstimateBarEdgeAngle first
 * derives the slant from one edge; AnalyseRunAcrossRows or FindRunGapLines then needs that angle
 * to move a window along the bars over sampled rows. Each row yields a list of run boundaries, the
 * rows that agree on the number of boundaries are kept, and one line is fitted through each
 * boundary. Lines leave here in left and right pairs, and an empty list means that there is
 * nothing to redraw.
 */
#include "decode/modes/bar_edge_lines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "platform/base/angles.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegmentalgorithm.h"
#include "platform/base/ovstatisticalindicator.h"
#include "platform/imaging/ink.h"

namespace orvane::lvx {
namespace {

using Points = std::vector<OVPoint_<int>>;

// Starts and ends of the bar runs on one row.
struct RowRunList {
    int row = 0;
    // Start and end alternate, so the size is even, and an index means the same edge on rows of
    // equal size.
    std::vector<int> boundaries;
};

// An angle of -1 says that no direction prevails. A strong one rests on at least ten pairs of
// points that differ by less than 5 degrees.
struct Direction {
    int angle = -1;
    bool isStrong = false;
};

// Directions turn round at 180 degrees.
bool IsClose(int a, int b) { return std::abs(a - b) < 10 || std::abs(a - b) > 170; }

int AngleBetween(const OVPoint_<int>& a, const OVPoint_<int>& b) { return OV_LineSegmentEnhanced(a, b).GetAngle(180); }

// Points that lie off the common line go.
void DropOutliers(Points& points, int angle) {
    // A point goes when its direction to at least 30% of the points is off: of 10 points, 3 such
    // partners are enough.
    const double limit = 0.3 * points.size();
    Points kept;
    for (const auto& point : points) {
        // The point itself is left out, as it has no direction to itself.
        const auto off = std::count_if(points.begin(), points.end(), [&](const OVPoint_<int>& other) {
            return !(other == point) && !IsClose(AngleBetween(point, other), angle);
        });
        if (off < limit) kept.push_back(point);
    }
    points = std::move(kept);
}

// Takes the median of the angles between all pairs of points and counts the neighbours in sorted
// order that are close to it. With the filter on, outliers are removed from the caller's points,
// but the direction returned still rests on the full set.
Direction DominantEdgeDirection(Points& points, bool filter) {
    std::vector<int> angles;
    for (size_t i = 0; i < points.size(); ++i) {
        for (size_t j = i + 1; j < points.size(); ++j) angles.push_back(AngleBetween(points[i], points[j]));
    }
    if (angles.empty()) return {};
    std::sort(angles.begin(), angles.end());
    const size_t middle = angles.size() / 2;
    const int median = angles[middle];
    size_t first = middle, last = middle;
    while (first > 0 && IsClose(angles[first - 1], median)) --first;
    while (last + 1 < angles.size() && IsClose(angles[last + 1], median)) ++last;
    const size_t close = last - first + 1;
    if (filter && close < angles.size()) DropOutliers(points, median);
    // Five points give just the ten pairs needed here, so fewer can't make a direction strong.
    if (close >= 10 && angles[last] - angles[first] < 5) return {median, true};
    // Otherwise more than 70% must agree: of 6 angles 5, of 10 angles 8.
    return {close > 0.7 * angles.size() ? median : -1, false};
}

// Callers divide by this. The huge value for 90 makes the sideways shift of an upright bar vanish,
// and an angle of 0 must not get here.
double Slope(int angle) { return angle == 90 ? 999999 : std::tan(ToRadians(angle)); }

// The rows on which a run is measured, and where its window begins on each. The window follows the bars' slant.
struct RunWindow {
    // Rows lie a twelfth of the inner height apart, at least 4, and leave one step free at both
    // ends. A height of 120 gives 11 rows, a height of 20 gives 4, just enough for a fit.
    RunWindow(const ThresholdStatistics& statistics, const BarRun& run, int moduleWidth, int angle)
        : step(std::max((statistics.innerBottom - statistics.innerTop) / 12, 4)),
          firstRow(statistics.innerTop + step),
          lastRow(statistics.innerBottom - step),
          width(2 * moduleWidth + run.Length()),
          run(run),
          moduleWidth(moduleWidth),
          slope(Slope(angle)) {}
    // The window begins one module before the run and shifts with the slant. For a run at 100, a
    // module of 5 and 45 degrees, it begins near column 105 ten rows further down.
    int StartAt(int row) const {
        return std::max(0, MathUtils::truncate(run.start - moduleWidth - (run.row - row) / slope));
    }

    // The step has to stay first: members are initialized in the order of declaration, and both
    // row limits use it.
    int step, firstRow, lastRow, width;

private:
    // Only a reference, so the window mustn't outlive the run it was made for.
    const BarRun& run;
    int moduleWidth;
    double slope;
};

struct Run {
    int start, end;
    bool isInk;
    int Length() const { return end - start; }
};

// Runs in the window without the ink at its ends. With large modules a pixel needs a neighbour above or below to
// end a run.
std::vector<Run> ScanRow(const OVMatrix& image, int row, int start, int width, int moduleWidth) {
    constexpr int kSmallModule = 6;
    std::vector<Run> runs;
    if (row < 0 || row >= image.GetRows()) return runs;
    const uint8_t* pixels = image.ptr(row);
    // At the image border the row stands in for its missing neighbour. It can't hold back a change
    // there, because it shows the new colour itself.
    const uint8_t* above = row > 0 ? image.ptr(row - 1) : pixels;
    const uint8_t* below = row + 1 < image.GetRows() ? image.ptr(row + 1) : pixels;
    int end = std::min(start + width, image.GetCols());
    while (start < end && pixels[start] == kInk) ++start;
    while (end > start && pixels[end - 1] == kInk) --end;
    // A window full of ink gives no runs. Otherwise the first and the last run are the paper
    // margins, which AddSecond relies on.
    if (start >= end) return runs;
    uint8_t colour = pixels[start];
    int from = start;
    for (int x = start + 1; x < end; ++x) {
        if (pixels[x] == colour) continue;
        // The change counts only where neither neighbouring row still has the old colour.
        if (moduleWidth > kSmallModule && (above[x] == colour || below[x] == colour)) continue;
        runs.push_back({from, x, colour == kInk});
        colour = pixels[x];
        from = x;
    }
    runs.push_back({from, end, colour == kInk});
    return runs;
}

// The value at a given share of the sorted list: of 11 values, 0.5 takes index 5 and 0.1 takes
// index 1. The list is a copy because it gets sorted.
int ShareAt(std::vector<int> values, double share) {
    if (values.empty()) return 0;
    std::sort(values.begin(), values.end());
    return values[std::min(static_cast<size_t>(share * values.size()), values.size() - 1)];
}

// A short run between others is a speck.
bool IsBarOfRow(const OVMatrix& image, int row, const Run& run, int moduleWidth) {
    // With a module of 12, a run of up to 3 pixels is tested. It stays a bar only if the 6 pixels
    // that begin 3 beyond either end hold at most 4 of ink. Columns outside the image count as
    // free.
    const int least = std::max(moduleWidth >> 2, 1), half = moduleWidth >> 1;
    if (moduleWidth < 7 || run.Length() > least) return true;
    const uint8_t* pixels = image.ptr(row);
    const auto isFree = [&](int from) {
        int ink = 0;
        for (int x = std::max(from, 0); x < std::min(from + half, image.GetCols()); ++x) ink += pixels[x] == kInk;
        return ink <= 0.8 * half;
    };
    return isFree(run.end + least) && isFree(run.start - least - half);
}

// Measurements by row.
struct RunRows {
    std::vector<RowRunList> lists;  // of the first image
    std::vector<int> barCounts, firstBars;
    std::vector<int> secondCounts, smallestBars, firstSpaces, lastRuns;  // of the second one
    int barSum = 0, bars = 0;

    void AddFirst(int row, const std::vector<Run>& runs) {
        RowRunList& list = lists.emplace_back(RowRunList{row, {}});
        int first = 0;
        for (const Run& run : runs) {
            if (!run.isInk) continue;
            if (list.boundaries.empty()) first = run.Length();
            list.boundaries.insert(list.boundaries.end(), {run.start, run.end});
            barSum += run.Length();
            ++bars;
        }
        barCounts.push_back(static_cast<int>(list.boundaries.size()) / 2);
        firstBars.push_back(first);
    }
    void AddSecond(const OVMatrix& image, int row, const std::vector<Run>& runs, int moduleWidth) {
        int count = 0, smallest = 0;
        for (const Run& run : runs) {
            if (!run.isInk || !IsBarOfRow(image, row, run, moduleWidth)) continue;
            smallest = count == 0 ? run.Length() : std::min(smallest, run.Length());
            ++count;
        }
        secondCounts.push_back(count);
        smallestBars.push_back(smallest);
        firstSpaces.push_back(runs.empty() ? 0 : runs.front().Length());
        lastRuns.push_back(runs.empty() ? 0 : runs.back().Length());
    }
};

// Whether to leave the run alone, take its lines as fitted, or have CheckPairs test them against
// the grey image.
enum class Fit { kNone, kPlain, kWithPairCheck };

Fit JudgeRun(const RunRows& rows, const BarRun& run, int moduleWidth, bool isWide) {
    const int count = static_cast<int>(rows.lists.size());
    // A narrow run needs no repair when the second image already has a bar on about nine rows in
    // ten.
    if (!isWide) return ShareAt(rows.secondCounts, 0.1) > 0 ? Fit::kNone : Fit::kPlain;
    const bool isSingleBar = ShareAt(rows.barCounts, 0.8) <= 1 && rows.bars > 0;
    // One bar that fills more than 45% of the run on average is taken for a real wide bar.
    if (isSingleBar && double(rows.barSum) / rows.bars > 0.45 * run.Length()) return Fit::kNone;

    const int usual = ShareAt(rows.secondCounts, 0.5);
    // Rows that differ from the usual count make the second image unreliable, so the fitted lines
    // are used. The factor 0.101 lets one row in ten deviate.
    const auto different = count - std::count(rows.secondCounts.begin(), rows.secondCounts.end(), usual);
    const int firstSpace = ShareAt(rows.firstSpaces, 0.5), last = ShareAt(rows.lastRuns, 0.5);
    if (usual <= 0 || different >= 0.101 * count || std::max(firstSpace, last) >= 2.7 * moduleWidth) return Fit::kPlain;
    if (usual > 1) return Fit::kWithPairCheck;
    const bool isBroad = ShareAt(rows.smallestBars, 0.5) >= 2.6 * moduleWidth;
    // Half of what the margins leave of the window. With a module of 5, a run of 20 and margins of
    // 4 each, that is (10 - 8 + 20) / 2 = 11, and a longer first bar means no repair.
    const int room = (2 * moduleWidth - last - firstSpace + run.Length()) / 2;
    return isBroad && ShareAt(rows.firstBars, 0.5) <= room ? Fit::kPlain : Fit::kNone;
}

// The rows that agree with the usual number of boundaries.
std::vector<RowRunList> ConsistentRows(std::vector<RowRunList> lists) {
    if (lists.empty()) return lists;
    std::stable_sort(lists.begin(), lists.end(), [](const RowRunList& a, const RowRunList& b) {
        return a.boundaries.size() > b.boundaries.size();
    });
    // The middle of the sorted list is the usual size: sizes 4, 4, 2, 4, 6 keep the three rows
    // with 4. If the usual size is 0, no row is left.
    const size_t usual = lists[lists.size() / 2].boundaries.size();
    std::erase_if(lists, [usual](const RowRunList& list) { return usual == 0 || list.boundaries.size() != usual; });
    return lists;
}

// Needs at least one row and the same number of boundaries on each, as ConsistentRows delivers. A
// boundary whose direction is unclear or differs from the slant is skipped, which can leave an odd
// number of lines.
EdgeLines FitBoundaries(const OVMatrix& image, const std::vector<RowRunList>& rows, int angle) {
    EdgeLines lines;
    for (size_t j = 0; j < rows[0].boundaries.size(); ++j) {
        Points points;
        for (const RowRunList& list : rows) points.emplace_back(list.boundaries[j], list.row);
        const Direction direction = DominantEdgeDirection(points, true);
        if (direction.angle < 0 || !IsClose(direction.angle, angle)) continue;
        OV_LineSegmentEnhanced line;
        if (OVLineSegmentAlgorithm::FitLine(line, points, image.GetCols(), image.GetRows())) lines.push_back(line);
    }
    return lines;
}

// A wide run begins and ends with ink: its own ends take the place of lines that are missing there.
void CompleteWithRunEnds(EdgeLines& lines, const BarRun& run, int moduleWidth) {
    // Turns pairs around bars into pairs around the spaces between them. With a module of 10 and a
    // run from 100 to 150, lines at 101, 120, 130 and 149 become 120 and 130. Each end adds or
    // removes one line, so an even number stays even.
    const double leastGap = 1.65 * moduleWidth;
    const auto atRow = [&run](const OV_LineSegmentEnhanced& line) { return line.CalcX(run.row); };
    if (atRow(lines.front()) - run.start >= leastGap) {
        OV_LineSegmentEnhanced first = lines.front();
        // The copy keeps the slant of its neighbour and only moves to the run's start.
        ShiftLineX(first, run.start - RoundHalfUp(atRow(first)));
        lines.insert(lines.begin(), first);
    } else {
        lines.erase(lines.begin());
    }
    if (lines.empty()) return;
    if (run.end - atRow(lines.back()) >= leastGap) {
        OV_LineSegmentEnhanced last = lines.back();
        ShiftLineX(last, run.end - RoundHalfUp(atRow(last)));
        lines.push_back(last);
    } else {
        lines.pop_back();
    }
}

struct FitSettings {
    int moduleWidth, angle;
    bool isWide = false, isGapOnly = false;
};

EdgeLines FitRunEdgeLines(const OVMatrix& image, const std::vector<RowRunList>& lists,
                          const ThresholdStatistics& statistics, const BarRun& run, const FitSettings& settings) {
    constexpr size_t kLeastRows = 4;
    const std::vector<RowRunList> rows = ConsistentRows(lists);
    EdgeLines lines;
    // With fewer rows a fit isn't attempted. Unless only a gap is wanted, the run's own ends serve
    // instead.
    if (rows.size() >= kLeastRows) {
        lines = FitBoundaries(image, rows, settings.angle);
        if (!settings.isGapOnly && settings.isWide && lines.size() > 1) {
            CompleteWithRunEnds(lines, run, settings.moduleWidth);
        }
    } else if (!settings.isGapOnly) {
        // Both lines move inwards by 0.43 modules: with a module of 10, a run from 100 to 130 gets
        // lines at 104 and 126.
        const int inset = static_cast<int>(0.43 * settings.moduleWidth);
        const double slope = Slope(settings.angle);
        const auto xAt = [&](int row) { return RoundHalfUp(run.start + inset + (row - run.row) / slope); };
        const int top = statistics.innerTop, bottom = statistics.innerBottom;
        lines.emplace_back(OVPoint_<int>(xAt(top), top), OVPoint_<int>(xAt(bottom), bottom));
        lines.push_back(lines[0]);
        ShiftLineX(lines[1], run.Length() - 2 * inset);
    }
    for (OV_LineSegmentEnhanced& line : lines) {
        line = SpanRows(line, statistics.innerTop, statistics.innerBottom);
        ClampLineToWidth(line, image.GetCols());
    }
    // With an odd number it's unknown which partner is missing, and the pairs after it would be
    // wrong, so none is used.
    if (lines.size() % 2 != 0) lines.clear();
    return lines;
}

// Whether the paper or ink between two edges is as clear as elsewhere.
bool IsGapDistinct(const OVMatrix& grey, const OV_LineSegmentEnhanced& left, const OV_LineSegmentEnhanced& right,
                   const ThresholdStatistics& statistics, int moduleWidth) {
    constexpr int kWindow = 5, kLeastDistance = 50, kClearOfLimits = 61;
    const int margin = std::max((statistics.innerBottom - statistics.innerTop) >> 4, 8);
    // Keeps the blurred pixels at the edges out of the histogram. More than one module must
    // remain: with a module of 10, edges at 100 and 124 fail and 125 passes.
    const int inset = static_cast<int>(0.7 * moduleWidth);
    std::array<int, 256> counts{};
    for (int y = statistics.innerTop + margin; y < statistics.innerBottom - margin; ++y) {
        const int from = RoundHalfUp(left.CalcX(y)) + inset, to = RoundHalfUp(right.CalcX(y)) - inset;
        if (to - from <= moduleWidth || from < 0 || to > grey.GetCols()) return false;
        const uint8_t* pixels = grey.ptr(y);
        for (int x = from; x < to; ++x) ++counts[pixels[x]];
    }
    const OVStatisticalIndicator indicator(counts.data(), static_cast<int>(counts.size()), kWindow);
    std::vector<int> smoothed;
    int first = -1, second = -1, firstCount = 0, secondCount = 0;
    indicator.FindTwoPeaksInPixelValueDistribution(smoothed, first, second, firstCount, secondCount, kLeastDistance,
                                                   false);
    // A second tone at least a fifth as frequent means that the gap isn't uniform.
    if (first != -1 && firstCount >= 0.2 * secondCount) return false;
    // The main tone must keep its distance from both limits: between 40 and 200 it has to lie from
    // 101 to 139.
    return statistics.upperGrey - second >= kClearOfLimits && second - statistics.lowerGrey >= kClearOfLimits;
}

// Removes pairs that are too close together or whose gap fails the grey test. One very short line
// discards the whole list.
void CheckPairs(EdgeLines& lines, const EdgeImages& images, int row, int moduleWidth) {
    constexpr int kLeastLength = 4;
    for (size_t i = 0; i + 1 < lines.size();) {
        const OV_LineSegmentEnhanced &left = lines[i], &right = lines[i + 1];
        if (std::min(left.GetPixelLength(), right.GetPixelLength()) < kLeastLength) return lines.clear();
        const bool isApart = right.CalcX(row) - left.CalcX(row) >= 2.5 * moduleWidth;
        if (isApart && IsGapDistinct(images.grey, left, right, images.statistics, moduleWidth)) {
            i += 2;
        } else {
            // The next pair moves up to index i, so i stays. The references left and right are
            // invalid from here on.
            lines.erase(lines.begin() + static_cast<std::ptrdiff_t>(i),
                        lines.begin() + static_cast<std::ptrdiff_t>(i) + 2);
        }
    }
}

}  // namespace

int RoundHalfUp(double value) { return MathUtils::truncate(value + 0.5); }

void ShiftLineX(OV_LineSegmentEnhanced& line, int dx) {
    OVPoint_<int> first, second;
    line.GetVertices(first, second);
    line.SetVertices({first.x + dx, first.y}, {second.x + dx, second.y});
}

// An end outside the image moves to where the line crosses the border column, not straight
// sideways, so that the slant is kept.
void ClampLineToWidth(OV_LineSegmentEnhanced& line, int width) {
    const auto clamped = [&](OVPoint_<int> point) {
        if (point.x >= 0 && point.x < width) return point;
        const int x = point.x < 0 ? 0 : width - 1;
        bool exists = false;
        const float y = line.CalcY(x, &exists);
        return OVPoint_<int>(x, exists ? RoundHalfUp(y) : point.y);
    };
    line.SetVertices(clamped(line.GetStartPoint()), clamped(line.GetEndPoint()));
}

OV_LineSegmentEnhanced SpanRows(const OV_LineSegmentEnhanced& line, int top, int bottom) {
    return {{RoundHalfUp(line.CalcX(top)), top}, {RoundHalfUp(line.CalcX(bottom)), bottom}};
}

// Starts from the ink pixel at a bar's right edge and looks for the same edge on one more row
// above and below in each pass. The slope found so far steers the next pass. Flat directions,
// under 20 or over 160 degrees, end the search with -1.
int EstimateBarEdgeAngle(const OVMatrix& binary, const ThresholdStatistics& statistics, int row, int column,
                         int width) {
    constexpr int kLowHeight = 72, kPasses = 3, kFlattest = 20;
    const int height = statistics.innerBottom - statistics.innerTop;
    const int step = height < kLowHeight ? 5 : height / 12;
    Points points{{column, row}};
    double slope = Slope(90);
    Direction direction;
    for (int pass = 1; pass <= kPasses; ++pass) {
        for (int y : {std::max(0, row - pass * step), std::min(binary.GetRows() - 1, row + pass * step)}) {
            // Begins one module right of where the edge is expected at the present slope.
            const int start = column + width - MathUtils::round(static_cast<float>((row - y) / slope));
            if (start < 0 || start >= binary.GetCols()) continue;
            const uint8_t* pixels = binary.ptr(y);
            const int leftmost = std::max(0, start - 2 * width);
            // Walking left, ink of a neighbour is crossed first, then the paper, and the next ink
            // pixel is the edge. Nothing is added if it isn't met within two modules.
            int x = start;
            while (x >= leftmost && pixels[x] == kInk) --x;
            while (x >= leftmost && pixels[x] != kInk) --x;
            if (x >= leftmost) points.emplace_back(x, y);
        }
        // Unfiltered, because the points are needed again in the next pass.
        direction = DominantEdgeDirection(points, false);
        const bool isFlat = direction.angle < kFlattest || direction.angle > 180 - kFlattest;
        if (direction.angle >= 0 && isFlat) return -1;
        // Not before the second pass, when up to five points give the ten pairs required.
        if (direction.isStrong) break;
        if (direction.angle >= 0) slope = Slope(direction.angle);
    }
    return direction.angle;
}

RunEdges AnalyseRunAcrossRows(const EdgeImages& images, const BarRun& run, int moduleWidth, int angle, bool isWide) {
    RunEdges edges;
    if (angle < 0 || moduleWidth < 1) return edges;
    const RunWindow window(images.statistics, run, moduleWidth, angle);
    // A wide run may be several bars grown together, so its boundaries are sought in the low
    // image.
    const OVMatrix& first = isWide ? images.low : images.high;
    RunRows rows;
    for (int row = window.firstRow; row <= window.lastRow; row += window.step) {
        const int start = window.StartAt(row);
        rows.AddFirst(row, ScanRow(first, row, start, window.width, moduleWidth));
        rows.AddSecond(images.block, row, ScanRow(images.block, row, start, window.width, moduleWidth), moduleWidth);
    }
    // Happens when the zone is too low to hold a sampled row.
    if (rows.lists.empty()) return edges;
    const Fit fit = JudgeRun(rows, run, moduleWidth, isWide);
    if (fit == Fit::kNone) return edges;

    // Only narrow runs get an element width. If the block image shows no bar on most rows, the
    // median is 0 and 0.7 modules are used.
    if (!isWide) edges.elementWidth = std::max(0.7 * moduleWidth, double(ShareAt(rows.smallestBars, 0.5)));
    const int thin = ShareAt(rows.smallestBars, 0.3);
    // With a module of 10, a width of 3 is noted and 4 is not.
    if (thin < 0.32 * moduleWidth) edges.thinWidth = thin;
    edges.lines = FitRunEdgeLines(first, rows.lists, images.statistics, run, {moduleWidth, angle, isWide});
    if (fit == Fit::kWithPairCheck) CheckPairs(edges.lines, images, run.row, moduleWidth);
    return edges;
}

EdgeLines FindRunGapLines(const OVMatrix& block, const ThresholdStatistics& statistics, const BarRun& run,
                          int moduleWidth, int angle) {
    if (angle < 0 || moduleWidth < 1) return {};
    const RunWindow window(statistics, run, moduleWidth, angle);
    RunRows rows;
    for (int row = window.firstRow; row <= window.lastRow; row += window.step) {
        rows.AddFirst(row, ScanRow(block, row, window.StartAt(row), window.width, moduleWidth));
    }
    std::vector<int> counts = rows.barCounts;
    if (counts.empty()) return {};
    std::sort(counts.begin(), counts.end());
    // Ignores 15% of the rows at either end of the sorted counts: of 11 rows, one may show no bar
    // and another two.
    const size_t margin = static_cast<size_t>(0.15 * counts.size());
    if (counts[margin] != 1 || counts[counts.size() - 1 - margin] != 1) return {};
    // The last flag rules out substitute lines, so too few matching rows give an empty list.
    return FitRunEdgeLines(block, rows.lists, statistics, run, {moduleWidth, angle, false, true});
}

}  // namespace orvane::lvx
