/*
 * Finds the borders between modules that can be seen in the binary picture. For each module row
 * (axis 0) or column (axis 1), the middle line is mapped into the picture and its colour changes
 * are traced. Each change opens a small window in which an edge is looked for, and ink must lie on
 * one side of that edge and paper on the other. What passes goes into the scan of mScans as
 * LO_VERIFIED. The later steps for gaps and counts build on these entries, and the gap filling
 * uses the same windows and edge tests.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "deformation/splitter/module_splitter.h"
#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"

// The borders that the picture shows along the middle of every module row and column.
namespace orvane::lvx {
namespace {

// Divides by the count, so the list must not be empty. JudgeEdge returns early for an empty one
// and trims only while four or more changes are left.
double MeanOf(const std::vector<int>& values) {
    double sum = 0;
    for (int value : values) sum += value;
    return sum / double(values.size());
}

double VarianceOf(const std::vector<int>& values, double mean) {
    double sum = 0;
    for (int value : values) sum += (value - mean) * (value - mean);
    return sum / double(values.size());
}

// Counted by the lines of the window, not by the changes that were kept: 3 lines allow no outlier,
// 5 allow one, 6 allow three.
int MostOutliers(int lines) {
    constexpr int kOfFewLines[] = {0, 0, 0, 0, 1, 1};
    return lines < int(std::size(kOfFewLines)) ? kOfFewLines[lines] : lines / 2;
}

// The common place of the colour changes that the lines of a window met, if there is one. Changes far away are left
// out first; for level edges those that only spread count as well.
std::optional<int> JudgeEdge(std::vector<int> changes, int lines, bool isLevel) {
    constexpr double kLargestVariance = 5;
    constexpr int kWidestSpread = 3;
    // Lines without a change count against the edge: of 6 lines at least 4 must have met one, of
    // 10 lines at least 7.
    if (changes.empty() || std::ssize(changes) < MathUtils::round(0.8f * float(lines - 1))) return std::nullopt;
    std::sort(changes.begin(), changes.end());
    double mean = MeanOf(changes), variance = VarianceOf(changes, mean);
    // Up to a fifth may be left out, 2 of 12 for instance, but just one when there are fewer than
    // ten.
    int trims = changes.size() >= 10 ? int(changes.size()) / 5 : 1;
    for (; trims > 0 && changes.size() >= 4; --trims) {
        if (variance > kLargestVariance || (isLevel && changes.back() - changes.front() >= kWidestSpread)) {
            // The list is sorted, so the worst change is at one of its ends. For 4, 4, 5, 12 the
            // mean is 6.25 and the variance about 11.2; 12 lies farther off than 4 and goes, which
            // moves the mean to 4.33.
            changes.erase(mean - changes.front() > changes.back() - mean ? changes.begin() : changes.end() - 1);
            mean = MeanOf(changes);
        }
        variance = VarianceOf(changes, mean);
    }
    const int edge = MathUtils::round(float(mean));
    const double centre = isLevel ? edge : mean;
    // With fewer than five changes left this is 0, so whatever is not exactly at the centre is an
    // outlier; with ten, 2 pixels are forgiven.
    const int mostOff = int(changes.size()) / 5;
    const auto outliers =
        std::count_if(changes.begin(), changes.end(), [&](int change) { return std::abs(change - centre) > mostOff; });
    if (outliers > MostOutliers(lines)) return std::nullopt;
    return edge;
}

}  // namespace

// The line starts half a module before the code and ends half a module behind it, so that the
// outer borders are crossed too: for 21 modules it runs from -0.5 to 21.5. If the mapping fails,
// start and end stay as the caller set them.
void ModuleSplitter::MapScanLine(int axis, int scan, OVPoint_<int>& start, OVPoint_<int>& end) const {
    const float middle = float(scan) + 0.5f, behind = float(ModulesAlong(axis)) + 0.5f;
    const std::vector<OVPoint_<float>> ends = axis == 0
                                                  ? std::vector<OVPoint_<float>>{{-0.5f, middle}, {behind, middle}}
                                                  : std::vector<OVPoint_<float>>{{middle, -0.5f}, {middle, behind}};
    std::vector<OVPoint_<float>> mapped;
    TransformPointsPerspective(ends, mapped, mGridTransform.get());
    if (mapped.size() < 2) return;
    start = {MathUtils::truncate(mapped[0].x), MathUtils::truncate(mapped[0].y)};
    end = {MathUtils::truncate(mapped[1].x), MathUtils::truncate(mapped[1].y)};
}

void ModuleSplitter::EstimateScans(int axis) {
    for (int i = 0; i < std::ssize(mScans[axis]); ++i) {
        // Leaves the remaining scans as they are; FitScans asks for the time itself before it goes
        // on.
        if (i % 2 == 0 && IsTimeUp()) return;
        OVPoint_<int> start, end;
        MapScanLine(axis, i, start, end);
        CollectScanEdges(TraceTransitions(start, end), axis, mScans[axis][i]);
    }
}

// Where the colour changes, from the first ink after any that the line begins in to the last paper before any that it
// ends in.
std::vector<OVPoint_<int>> ModuleSplitter::TraceTransitions(OVPoint_<int> from, OVPoint_<int> to) const {
    const OVPoint_<int> size(mBinaryImage->GetCols(), mBinaryImage->GetRows());
    for (int axis : {0, 1}) {
        // The ends may equal the size, one past the last pixel, because the walk stops before it
        // reaches its end.
        from[axis] = std::clamp(from[axis], 0, size[axis]);
        to[axis] = std::clamp(to[axis], 0, size[axis]);
    }
    // Walking along the longer direction moves one pixel a step there and at most one across. A
    // line from (0, 10) to (100, 15) has a slope of 0.05 and changes its row every 20 steps.
    const int major = std::abs(to.x - from.x) < std::abs(to.y - from.y) ? 1 : 0, minor = 1 - major;
    const int length = std::abs(to[major] - from[major]);
    std::vector<OVPoint_<int>> changes;
    if (length == 0) return changes;

    const int step = to[major] > from[major] ? 1 : -1;
    const double slope = double(to[minor] - from[minor]) / length;
    OVPoint_<int> place;
    place[major] = std::clamp(from[major] + step, 0, size[major] - 1);
    double across = std::clamp(from[minor], 0, size[minor] - 1);
    // The line is taken to begin in ink. If it begins on paper, its first pixel is recorded as a
    // change; if it really begins in ink, the first change is where that ink ends. Either way the
    // first entry is no border to keep and is erased below. Pixels paper, paper, ink, ink, paper
    // give changes at 0, 2 and 4, of which 2 and 4 remain.
    uint8_t colour = kInk;
    for (; place[major] != to[major] && across >= 0 && across <= size[minor] - 1; place[major] += step) {
        place[minor] = std::min(int(across + 0.5), size[minor] - 1);
        const uint8_t pixel = mBinaryImage->ptr(place.y)[place.x];
        if (pixel != colour) changes.push_back(place);
        colour = pixel;
        across += slope;
    }
    if (changes.empty()) return changes;
    // The last change opened ink that never closes before the line ends.
    if (colour == kInk) changes.pop_back();
    // The first change ends the ink in which the line began, or is the line's own first pixel.
    if (!changes.empty()) changes.erase(changes.begin());
    return changes;
}

// The corners go round from the top left: top right, bottom right, bottom left. The edge tests
// depend on that order, as they take the width from corners 0 and 1 and the height from 0 and 3.
// Cutting at the picture's limits keeps every pixel they read inside.
OVQuadPoints ModuleSplitter::WindowAround(int axis, int along, int cross, float halfAlong, float halfAcross) const {
    const int x = axis == 0 ? along : cross, y = axis == 0 ? cross : along;
    const float halfWidth = axis == 0 ? halfAlong : halfAcross, halfHeight = axis == 0 ? halfAcross : halfAlong;
    const int left = MathUtils::truncate(std::max(float(x) - halfWidth, 0.0f)),
              right = MathUtils::truncate(std::min(float(x) + halfWidth, float(Last(0)))),
              top = MathUtils::truncate(std::max(float(y) - halfHeight, 0.0f)),
              bottom = MathUtils::truncate(std::min(float(y) + halfHeight, float(Last(1))));
    return {OVPoint_<int>(left, top), {right, top}, {right, bottom}, {left, bottom}};
}

void ModuleSplitter::CollectScanEdges(const std::vector<OVPoint_<int>>& transitions, int axis, Scan& scan) const {
    const float half = std::max((mModuleSize - 1) * 0.5f, 1.0f);
    for (const OVPoint_<int>& place : transitions) {
        const int cross = place[1 - axis];
        const OVQuadPoints window = WindowAround(axis, place[axis], cross, half, half);
        const std::optional<int> edge = axis == 0 ? TestVerticalEdge(window) : TestHorizontalEdge(window);
        if (!edge || !HasContrast(axis, *edge, cross, half)) continue;
        // With modules of 9 pixels half is 4, so an edge 3 pixels or less behind the last one is
        // dropped as the same border. Edges before the last one are dropped as well, which keeps
        // the scan strictly ascending.
        if (!scan.empty() && float(*edge - scan.back().position) <= half - 1) continue;
        scan.push_back({*edge, float(cross), LO_VERIFIED});
    }
}

// Whether one side of the edge is ink and the other paper, a module deep.
bool ModuleSplitter::HasContrast(int axis, int edge, int cross, float halfWindow) const {
    constexpr double kFewInk = 0.2, kMuchInk = 0.8;
    const int depth = MathUtils::truncate(mModuleSize);
    const int first = std::clamp(MathUtils::round(float(cross) - halfWindow), 0, Last(1 - axis)),
              end = std::clamp(MathUtils::round(float(cross) + halfWindow), 0, Last(1 - axis));
    const auto shareOfInk = [&](int from, int to) {
        // A strip cut off at the picture's limit is judged by the pixels it has left; one with
        // none gives -1, and then there is no contrast.
        from = std::clamp(from, 0, Last(axis));
        to = std::clamp(to, 0, Last(axis));
        int ink = 0;
        for (int along = from; along < to; ++along) {
            for (int across = first; across < end; ++across) {
                ink += (axis == 0 ? mBinaryImage->ptr(across)[along] : mBinaryImage->ptr(along)[across]) == kInk;
            }
        }
        const int pixels = (to - from) * (end - first);
        return pixels > 0 ? double(ink) / pixels : -1.0;
    };
    const double before = shareOfInk(edge - depth, edge), behind = shareOfInk(edge, edge + depth);
    if (before < 0 || behind < 0) return false;
    // Shares of 0.9 and 0.1 pass, 0.9 and 0.3 do not.
    return before > 0.5 ? before > kMuchInk && behind < kFewInk : before < kFewInk && behind > kMuchInk;
}

// By the first change in each pixel row.
std::optional<int> ModuleSplitter::TestVerticalEdge(const OVQuadPoints& window) const {
    const int left = window[0].x, right = window[1].x, top = window[0].y, bottom = window[3].y;
    std::vector<int> changes;
    for (int y = top; y <= bottom; ++y) {
        const uint8_t* row = mBinaryImage->ptr(y);
        for (int x = left + 1; x <= right; ++x) {
            // Compared with the row's leftmost pixel, not with the previous one, so the colour
            // that a row begins with does not matter.
            if (row[x] == row[left]) continue;
            changes.push_back(x);
            break;
        }
    }
    return JudgeEdge(std::move(changes), bottom - top + 1, false);
}

// By the change nearest to the middle of each pixel column.
std::optional<int> ModuleSplitter::TestHorizontalEdge(const OVQuadPoints& window) const {
    const int left = window[0].x, right = window[1].x, top = window[0].y, bottom = window[3].y;
    const int centre = (top + bottom) / 2;
    std::vector<int> changes;
    for (int x = left; x <= right; ++x) {
        int nearest = -1;
        for (int y = top + 1; y <= bottom; ++y) {
            const bool changes = mBinaryImage->ptr(y)[x] != mBinaryImage->ptr(y - 1)[x];
            // A change at y means that y is the first pixel of the new colour. Of two changes
            // equally near to the centre, the upper one stays.
            if (changes && (nearest < 0 || std::abs(y - centre) < std::abs(nearest - centre))) nearest = y;
        }
        if (nearest >= 0) changes.push_back(nearest);
    }
    return JudgeEdge(std::move(changes), right - left + 1, true);
}

}  // namespace orvane::lvx
