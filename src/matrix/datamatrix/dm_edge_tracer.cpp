#include "matrix/datamatrix/dm_edge_tracer.h"

#include <algorithm>

#include "matrix/datamatrix/dm_run_helpers.h"
#include "matrix/datamatrix/dm_sizes.h"
#include "matrix/datamatrix/dm_timing_helpers.h"
#include "pipeline/corner_measures.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

using matrixcore::ResultPoint;
using Point = OVRef<ResultPoint>;

namespace {

// A timing side from one corner to the other, with the modules that are expected on it.
struct TimingSide {
    const OVMatrix& image;
    const Point &from, &to;
    int modules;
    bool isWalked = false;
    LVXSamplerResult::Points points{};

    bool Walk() {
        points.clear();
        return isWalked = SampleTimingEdgePoints(image, from, to, modules, points);
    }
};

// Moves a side that couldn't be walked to a better parallel. With the other side missing too, the modules that show
// there count more than the expected ones. False when there are no regular modules nearby.
bool RecoverSide(TimingSide& side, bool otherIsWalked, float moduleSize, LVXSamplerResult& result) {
    OV_LineSegmentEnhanced line(ToPixel(*side.from), ToPixel(*side.to));
    int modules = 0;
    if (!ChooseTimingProbeLine(side.image, line, moduleSize, modules)) return false;
    for (const auto& [point, vertex] : {std::pair{&side.from, 0}, {&side.to, 1}}) {
        (*point)->setX(float(line.GetVertex(vertex).x));
        (*point)->setY(float(line.GetVertex(vertex).y));
    }
    if (!otherIsWalked && modules != side.modules) {
        side.modules = modules;
        result.gridSizeChanged_ = true;
    } else {
        side.Walk();
    }
    return true;
}

DataMatrixGridSize FindValidSize(const DMSampler& sampler, int columns, int rows) {
    if (sampler.isEcc000To140) return {std::max(columns, rows) | 1, std::max(columns, rows) | 1};
    int distance = 0;
    return FindNearestDataMatrixSize(columns, rows, distance);
}

}  // namespace

void RefineDataMatrixByEdgeTracing(DMSampler& sampler, LVXSamplerResult& result) {
    const LVXSamplerResult::Points corners = result.GetCornerPoints();  // clockwise, shared with the result
    if (corners.size() != 4 || !sampler.image_) return;
    const Point &topLeft = corners[0], &topRight = corners[1], &bottomRight = corners[2], &bottomLeft = corners[3];
    TimingSide top{*sampler.image_, topLeft, topRight, result.GetModuleColumns()};
    TimingSide right{*sampler.image_, topRight, bottomRight, result.GetModuleRows()};
    top.Walk();
    right.Walk();
    const float moduleSize = result.GetModuleSize();
    if (!top.isWalked && !RecoverSide(top, right.isWalked, moduleSize, result)) return;
    if (!right.isWalked && !RecoverSide(right, top.isWalked, moduleSize, result)) return;
    if (result.gridSizeChanged_) {
        const DataMatrixGridSize size = FindValidSize(sampler, top.modules, right.modules);
        top.modules = size.columns;
        right.modules = size.rows;
        top.Walk();
        right.Walk();
        result.SetTransform(
            sampler.CreateTransform(topLeft, topRight, bottomLeft, bottomRight, size.columns, size.rows));
        result.SetModuleGridSize(size.columns, size.rows);
    }
    if (top.isWalked && right.isWalked) result.SetGridLines(top.points, right.points);
}

}  // namespace orvane::lvx
