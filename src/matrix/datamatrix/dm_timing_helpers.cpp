/*
 * Finds the modules along a symbol's alternating side by cutting a line into runs of one colour,
 * and spreads grid points between four corners. Choosing a probe line shifts the side to where its
 * runs are most even and counts them; sampling a side then needs such a count as the expected
 * number and turns the runs into points. The grid interpolation reads no image and depends on
 * neither of them.
 */
#include "matrix/datamatrix/dm_timing_helpers.h"

#include <algorithm>
#include <limits>

#include "main/lvx_barcodezoneformatdetection/classifiers/datamatrix_edge_probe.h"
#include "matrix/datamatrix/dm_run_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/probe_line.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;

namespace {

// Clamped because the walk reads pixels without a bounds check; between two points inside the
// image the line stays inside.
OVPoint_<int> ToPixel(const OVMatrix& image, const ResultPoint& point) {
    return ClampIntoImage(image, OVPoint_<int>(MathUtils::round(point.getX()), MathUtils::round(point.getY())));
}

// How much the modules differ in width, ink and paper apart. The first and the last run are cut by the line's ends.
float MeasureRunRegularity(const OV_BinaryImageProbeLine::SegmentVec& runs) {
    // Sums the squared deviations from the mean of the same colour, so 0 is perfectly even.
    // Colours alternate, hence i % 2 tells them apart: inner runs 4, 6, 4, 6 give 0, while 4, 6,
    // 6, 6 give 2. Fewer than three runs also give 0.
    float sums[2] = {}, squares = 0;
    int counts[2] = {};
    for (size_t i = 1; i + 1 < runs.size(); ++i) {
        sums[i % 2] += float(runs[i].length);
        ++counts[i % 2];
    }
    for (size_t i = 1; i + 1 < runs.size(); ++i) {
        const float off = float(runs[i].length) - sums[i % 2] / float(counts[i % 2]);
        squares += off * off;
    }
    return squares;
}

}  // namespace

bool SampleTimingEdgePoints(const OVMatrix& image, const OVRef<ResultPoint>& origin, const OVRef<ResultPoint>& end,
                            int expected, std::vector<OVRef<ResultPoint>>& points) {
    std::vector<int> runs;
    // No pixel has the value -1, so the first one opens a run.
    int colour = -1;
    WalkPixels(ToPixel(image, *origin), ToPixel(image, *end), true, [&](int x, int y) {
        if (image.ptr(y)[x] != colour) runs.push_back(0);
        colour = image.ptr(y)[x];
        ++runs.back();
    });
    const float length = ResultPoint::distance(*origin, *end);
    // Checked before anything is appended and before the division by the length.
    if (expected < 2 || runs.size() != size_t(expected) || !(length > 0)) return false;

    const float alongX = (end->getX() - origin->getX()) / length, alongY = (end->getY() - origin->getY()) / length;
    points.push_back(origin);
    // The first and last modules are represented by the given ends, the others by the middles of
    // their runs. Runs of 4, 6, 4 and 6 pixels put the inner points at 7 and 12 from the origin.
    float walked = float(runs[0]);
    for (size_t i = 1; i + 1 < runs.size(); ++i) {
        const float middle = walked + float(runs[i]) / 2;
        points.push_back(
            MakeOVRefOfObject<ResultPoint>(origin->getX() + alongX * middle, origin->getY() + alongY * middle));
        walked += float(runs[i]);
    }
    points.push_back(end);
    return true;
}

bool ChooseTimingProbeLine(const OVMatrix& image, OV_LineSegmentEnhanced& side, float moduleSize, int& modules) {
    // Outwards first, then back across the side; whole pixels, though the steps needn't be.
    const float step = std::max(0.25f * moduleSize, 1.0f);
    // Rounding the total offset instead of adding rounded steps limits the drift: a module size of
    // 9 gives steps of 2.25 and offsets 0, 2, 4, -3 and -5. The minimum step of one pixel keeps
    // the five lines apart when modules are tiny.
    const int one = MathUtils::round(step), back = 2 * one - MathUtils::round(3 * step);
    const int outwards[5] = {0, one, 2 * one, back, back - one};
    const OV_LineSegmentEnhanced* chosen = nullptr;
    std::array<OV_LineSegmentEnhanced, 5> lines;
    int bound = std::numeric_limits<int>::max();
    for (int i = 0; i < 5; ++i) {
        // Each line starts from the unmoved side, which is replaced only after the loop.
        lines[i] = side;
        lines[i].TranslateBasedOnDirection(LSTD_LEFT, outwards[i]);
        const OV_BinaryImageProbeLine probe({&image, lines[i]}, 0);
        const OV_BinaryImageProbeLine::SegmentVec& runs = probe.GetSegmentInfoVector();
        float size = moduleSize, score = 0;
        int inkPercent = 0;
        const int status = AnalyzeAlternatingRuns(runs, probe.GetFirstSegmentColour() == kInk,
                                                  lines[i].GetPixelLength(), size, inkPercent, score);
        if (status != DMES_ALTERNATING) continue;
        // Only a clear gain moves the side.
        const float irregularity = MeasureRunRegularity(runs);
        // The bound loses its fraction below, so after 7.8 a line with 7.2 isn't taken but one
        // with 6.9 is. On equal values the earlier line stays, and the unmoved one comes first.
        if (!(irregularity < float(bound))) continue;
        bound = int(irregularity);
        chosen = &lines[i];
        // Counts the cut runs at both ends as well. If no line alternates, neither the count nor
        // the side is changed.
        modules = int(runs.size());
    }
    if (chosen) side = OV_LineSegmentEnhanced(*chosen);
    return chosen != nullptr;
}

// Goes linearly up the left and right edges, then across between them. The order matches the
// lookup of region grid points in dm_sizes.cpp, row * (region columns + 1) + column.
std::vector<OVPoint_<float>> InterpolateGridPoints(const std::array<OVPoint_<int>, 4>& corners, int columns, int rows) {
    const auto between = [](const OVPoint_<float>& a, const OVPoint_<float>& b, float share) {
        return OVPoint_<float>(a.x + (b.x - a.x) * share, a.y + (b.y - a.y) * share);
    };
    std::array<OVPoint_<float>, 4> p;
    for (int i = 0; i < 4; ++i) p[i].Set(float(corners[i].x), float(corners[i].y));
    std::vector<OVPoint_<float>> points;
    points.reserve(size_t(columns) * rows);
    for (int r = 0; r < rows; ++r) {
        // A count of 1 would divide by zero here or in the column share below.
        const float up = float(r) / float(rows - 1);
        const OVPoint_<float> left = between(p[2], p[0], up), right = between(p[3], p[1], up);
        for (int c = 0; c < columns; ++c) points.push_back(between(left, right, float(c) / float(columns - 1)));
    }
    return points;
}

}  // namespace orvane::lvx
