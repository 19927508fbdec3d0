#include <algorithm>
#include <cstdint>
#include <numeric>
#include <vector>

#include "main/lvx_barcodezoneformatdetection/edges/code_area_edge_set.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlog.h"
#include "settings/mode_values.h"

namespace orvane::lvx {
namespace {

// Puts a point on the image's border, where the line through it crosses that; false when it doesn't.
bool ClipOnLine(const OV_LineSegmentEnhanced& line, OVPoint_<int>& point, int width, int height) {
    bool exists = true;
    const auto clipX = [&](int x) { point = {x, MathUtils::truncate(line.CalcY(x, &exists))}; };
    const auto clipY = [&](int y) { point = {MathUtils::truncate(line.CalcX(y, &exists)), y}; };
    if (point.x < 0) clipX(0);
    if (exists && point.y < 0) clipY(0);
    if (exists && point.x > width - 1) clipX(width - 1);
    if (exists && point.y > height - 1) clipY(height - 1);
    return exists;
}

// Appends the lengths of the runs on a line, but for the one that its end cuts off.
void AppendWholeRuns(const OVMatrix& image, const OV_LineSegmentEnhanced& line, std::vector<int>& runs) {
    std::vector<OVPoint_<int>> pixels;
    line.Pixelate(pixels, 0, 1, image.GetCols() + image.GetRows());  // the line may lead far out of the image
    int runStart = 0, colour = -1;
    for (int i = 0; i < static_cast<int>(pixels.size()) && image.isValidPoint(pixels[i]); ++i) {
        const int value = image.ptr(pixels[i].y)[pixels[i].x];
        if (colour >= 0 && value != colour) {
            runs.push_back(i - runStart);
            runStart = i;
        }
        colour = value;
    }
}

}  // namespace

float BdAdjusterBase::CalcSimilar1DModuleSize(int edgeA, int edgeB, int* longestRun) const {
    constexpr size_t kEnoughRuns = 10;
    const OVQuadEdges& edges = edgeSet->GetEdges();
    // Opposite edges run in opposite directions.
    OVPoint_<int> near[2] = {edges[edgeA].GetStartPoint(), edges[edgeA].GetEndPoint()};
    OVPoint_<int> far[2] = {edges[edgeB].GetEndPoint(), edges[edgeB].GetStartPoint()};
    OVLog::m_instance.WriteTextLog(9, "CalcSimilar1DModuleSize lineID (%d, %d), Pt1(%d,%d)(%d,%d), Pt2(%d,%d)(%d,%d)",
                                   edgeA, edgeB, near[0].x, near[0].y, near[1].x, near[1].y, far[0].x, far[0].y,
                                   far[1].x, far[1].y);
    for (int end = 0; end < 2; ++end) {
        if (!ClipOnLine(edges[edgeA], near[end], imageWidth, imageHeight)) return -1;
    }
    for (int end = 0; end < 2; ++end) {
        if (!ClipOnLine(edges[edgeB], far[end], imageWidth, imageHeight)) return -1;
    }

    const bool isStatisticsZone = edgeSet->IsFoundBy(LM_STATISTICS);
    const auto quarterPoint = [](const OVPoint_<int>(&ends)[2], int quarters) {
        OVPoint_<int> point = ends[0];
        for (int axis = 0; axis < 2; ++axis) {
            point[axis] += static_cast<int>((int64_t{ends[1][axis]} - ends[0][axis]) * quarters / 4);
        }
        return point;
    };
    std::vector<int> runs;
    for (int quarters = 1; quarters <= 3; ++quarters) {
        const size_t known = runs.size();
        AppendWholeRuns(*image, {quarterPoint(near, quarters), quarterPoint(far, quarters)}, runs);
        if (isStatisticsZone && runs.size() == known) return 0;
    }
    if (runs.empty()) return -1;

    std::sort(runs.begin(), runs.end());
    if (longestRun) *longestRun = runs.back();
    if (runs.size() > kEnoughRuns) return runs[MathUtils::truncate(0.6 * runs.size() + 1)] + 1.0f;
    if (isStatisticsZone) return 0;
    return std::accumulate(runs.begin(), runs.end(), 0.0f) / runs.size();
}

}  // namespace orvane::lvx
