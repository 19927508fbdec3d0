/*
 * Rates how evenly the runs along a line fit single modules, and uses this to find lines that
 * follow a row of modules. FindBestProbeLine measures a fan of turned lines and lets
 * ChooseRegularLine pick one. RefitWholeSymbol does so for a row and a column through the
 * bull's-eye, takes the outermost modules on both as four known points, and maps the symbol's
 * outline through them. It relies on the size that the last mode message gave.
 */
#include "matrix/aztec/aztec_refit.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "matrix/aztec/aztec_sampler.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

size_t CountWithoutLastPaper(const std::vector<SegmentInfo>& runs) {
    return runs.size() - (!runs.empty() && runs.back().colour == kPaper ? 1 : 0);
}

// Runs of one pixel are noise: they and the run behind them belong to the run before.
std::vector<int> CollectMergedRunLengths(const std::vector<SegmentInfo>& runs, size_t count) {
    std::vector<int> lengths;
    for (size_t i = 0; i < count; ++i) {
        // The speck takes the run behind it along, which keeps the colours alternating: 5, 5, 2,
        // 1, 2, 5 becomes 5, 5, 5, 5. A first run of one pixel stays, as there is none before it.
        if (lengths.empty() || runs[i].length >= 2) {
            lengths.push_back(runs[i].length);
            continue;
        }
        lengths.back() += runs[i].length;
        if (++i < count) lengths.back() += runs[i].length;
    }
    return lengths;
}

}  // namespace

std::optional<RunRegularity> MeasureRunRegularity(const std::vector<SegmentInfo>& runs, RunSelection selection) {
    constexpr size_t kFewestRuns = 10;
    if (runs.size() < kFewestRuns) return {};
    const bool isTrimmed = selection == RunSelection::kWithoutEnds;
    const std::vector<int> lengths =
        CollectMergedRunLengths(runs, isTrimmed ? runs.size() : CountWithoutLastPaper(runs));
    // About a tenth goes at each end: of 10 lengths, those at 1 to 8 are left.
    const size_t first = isTrimmed ? size_t(0.1 * double(lengths.size()) + 0.5) : 0;
    const size_t count = isTrimmed ? size_t(0.8 * double(lengths.size()) + 0.5) : lengths.size();
    if (count < 2) return {};

    float means[2] = {};
    // Each colour has its own mean, because ink may spread: widths of 7 and 3 in turn give no
    // deviation and a module size of 5.
    for (size_t i = 0; i < count; ++i) means[i % 2] += float(lengths[first + i]);
    means[0] /= float((count + 1) / 2);
    means[1] /= float(count / 2);
    float deviation = 0;
    for (size_t i = 0; i < count; ++i) {
        const float off = std::abs(float(lengths[first + i]) - means[i % 2]);
        // A run wider than twice the mean of its colour isn't a single module. Without trimming it
        // only raises the deviation.
        if (isTrimmed && off > means[i % 2]) return {};
        deviation += off / float(count);
    }
    return RunRegularity{deviation, (means[0] + means[1]) / 2};
}

std::optional<size_t> ChooseRegularLine(const std::vector<std::optional<RunRegularity>>& lines) {
    size_t best = lines.size();
    for (size_t i = 0; i < lines.size(); ++i) {
        if (lines[i] && (best == lines.size() || lines[i]->deviation < lines[best]->deviation)) best = i;
    }
    if (best == lines.size()) return {};
    const float deviation = lines[best]->deviation;
    // The best deviation may be doubled, but with a limit of at least 0.5 and at most one pixel
    // above the best: 0 allows 0.5, 0.4 allows 0.8, and 2 allows 3.
    const float limit = std::min(deviation + 1, std::max(2 * deviation, 0.5f));
    const auto isAlike = [&](size_t i) { return lines[i] && lines[i]->deviation <= limit; };
    size_t first = best, behind = best + 1;
    while (first > 0 && isAlike(first - 1)) --first;
    while (behind < lines.size() && isAlike(behind)) ++behind;
    // Lines in the same row of modules are alike, so the middle one keeps away from its borders.
    // Only measured lines are in the range, so callers may read the chosen entry unchecked.
    return (first + behind - 1) / 2;
}

std::optional<ModuleLine> FindBestProbeLine(const OVMatrix& image, const OV_LineSegment& line, float moduleSize,
                                            int axis, RunSelection selection) {
    constexpr float kFarthest = 8, kLargeModule = 4;
    const int reach = MathUtils::truncate(std::min(moduleSize, kFarthest));
    std::vector<OV_BinaryImageProbeLine> probes;
    std::vector<std::optional<RunRegularity>> measured;
    for (int offset = -reach; offset <= reach; ++offset) {
        OVPoint_<int> start = line.GetStartPoint(), end = line.GetEndPoint();
        // The ends move in opposite directions, which keeps the middle in place. Modules of 5
        // pixels give 11 lines.
        start[axis] += offset;
        end[axis] -= offset;
        OV_BinaryImageProbeLine::ParameterObject settings(&image, start, end);
        settings.specks = moduleSize > kLargeModule;
        settings.firstColour = kInk;
        probes.emplace_back(settings, 0);
        measured.push_back(MeasureRunRegularity(probes.back().GetSegmentInfoVector(), selection));
    }
    const std::optional<size_t> chosen = ChooseRegularLine(measured);
    if (!chosen) return {};
    return ModuleLine{std::move(probes[*chosen]), measured[*chosen]->moduleSize};
}

namespace {

// The outermost modules that a line through the middle of a symbol shows: their places, and their numbers from there.
struct LineEnds {
    OVPoint_<float> points[2];
    int modules[2];
};

OVPoint_<float> MiddleOf(const SegmentInfo& run) {
    return {float((run.startX + run.endX) / 2), float((run.startY + run.endY) / 2)};
}

// Between the quiet zones, which show as long runs. Runs begin with ink, so that every run is a module of its own on
// the reference grid.
std::optional<LineEnds> FindLineEnds(const ModuleLine& probed, int axis, int centre, int halfSide) {
    const std::vector<SegmentInfo>& runs = probed.line.GetSegmentInfoVector();
    const int count = static_cast<int>(CountWithoutLastPaper(runs));
    const auto isLong = [&](int i) { return float(runs[i].length) > 2 * probed.moduleSize; };
    const auto isInk = [&](int i) { return runs[i].colour == kInk; };

    int middle = 0, first = 0;
    while (middle < count && (axis == 0 ? runs[middle].endX : runs[middle].endY) <= centre) {
        // The first run after the last long one must be ink again: a long paper run has it next, a
        // long ink run has paper in between.
        if (isLong(middle)) first = middle + (isInk(middle) ? 2 : 1);
        ++middle;
    }
    if (middle == count) return {};
    int behind = middle;
    while (behind < count && !isLong(behind)) ++behind;
    if (behind < count && isInk(behind)) --behind;

    first = std::max(first, middle - halfSide);
    // No module can be farther out than halfSide. A long ink run at index 0 that also holds the
    // centre leaves behind at -1, so that is tested before a run is read; last becomes -3 and the
    // line is refused.
    const int last = behind - middle > halfSide        ? middle + halfSide
                     : behind > 0 && isInk(behind - 1) ? behind - 1
                                                       : behind - 2;
    if (first >= middle || last <= middle) return {};
    return LineEnds{{MiddleOf(runs[first]), MiddleOf(runs[last])}, {first - middle, last - middle}};
}

}  // namespace

OVRef<AztecSamplerResult> AztecSampler::RefitWholeSymbol(const AztecSamplerResult& first) const {
    constexpr size_t kPointsWithBullseye = 8;
    const LVXSamplerResult::Points points = first.GetCornerPoints();
    if (compact || points.size() != kPointsWithBullseye) return {};
    int64_t sums[2] = {};
    for (size_t i = 4; i < kPointsWithBullseye; ++i) {
        sums[0] += MathUtils::truncate(points[i]->getX());
        sums[1] += MathUtils::truncate(points[i]->getY());
    }
    const OVPoint_<int> centre(int(sums[0] / 4), int(sums[1] / 4));

    // Which way the modules are counted along the rows and columns of the image.
    const auto towards = [&](int corner) {
        return OVPoint_<float>(points[corner]->getX() - points[0]->getX(), points[corner]->getY() - points[0]->getY());
    };
    const OVPoint_<float> alongX = towards(1), alongY = towards(3);
    // When the symbol's top edge runs more down than across, an image row shows a column of
    // modules.
    const bool isTurned = std::abs(alongX.x) < std::abs(alongX.y);

    const int halfSide = GetHalfSide();
    Corners grid, image;
    for (int axis : {0, 1}) {
        const OV_LineSegment line = axis == 0 ? OV_LineSegment({0, centre.y}, {imageWidth - 1, centre.y})
                                              : OV_LineSegment({centre.x, 0}, {centre.x, imageHeight - 1});
        const auto probed =
            FindBestProbeLine(*image_, line, first.GetModuleSize(), 1 - axis, RunSelection::kWithoutEnds);
        if (!probed) return {};
        const auto ends = FindLineEnds(*probed, axis, centre[axis], halfSide);
        if (!ends) return {};
        const int gridAxis = isTurned ? 1 - axis : axis;
        const bool isBackward = (gridAxis == 0 ? alongX : alongY)[axis] < 0;
        for (int end : {0, 1}) {
            // Left, top, right, bottom: 0, 1, 2, 3.
            const int corner = 2 * end + axis;  // round the centre
            grid[corner][gridAxis] = float(isBackward ? -ends->modules[end] : ends->modules[end]);
            image[corner] = ends->points[end];
        }
    }

    // Numbers stand for module centres, so the border is half a module farther out: a half side of
    // 15 gives 15.5, and 31 modules across.
    const float r = float(halfSide) + 0.5f;
    std::vector<OVPoint_<float>> corners;
    OVTransform::OVPerspectiveTransform({{-r, -r}, {r, -r}, {r, r}, {-r, r}}, corners,
                                        OVTransform::GetPerspectiveTransform(grid, image).get());
    // Without the bull's-eye corners the result has four points, so it can't be refitted again.
    return MakeResult({corners[0], corners[1], corners[2], corners[3]}, nullptr);
}

}  // namespace orvane::lvx
