/*
 * Flags edges that don't fit the marks inside the quad. Short pairs of marks near an edge give
 * angles to it, and the edge whose mean angle is clearly the largest is flagged. Edges with few,
 * one-sided marks are flagged as well. With markRefinement set, a strong contrast across the line
 * takes a flag back.
 */
#include <algorithm>
#include <cmath>
#include <utility>

#include "dpm/code_area_standardizer.h"
#include "dpm/mark_statistics.h"
#include "dpm/standardizer_helpers.h"
#include "platform/base/ovquad.h"

// Marks of a row lie along the edge beside them; an edge that they cross is wrong.
namespace orvane::lvx {
namespace {

// A few marks at one end of an edge alone.
bool HasUnevenMarks(const std::vector<OVPoint_<int>>& marks, const OV_LineSegmentEnhanced& edge, int moduleSize) {
    constexpr int kMany = 3;
    int atStart = 0, atEnd = 0;
    for (const OVPoint_<int>& mark : marks) {
        if (std::abs(edge.CalcDistanceToPoint(mark)) >= moduleSize) continue;
        const bool isNearerToStart = edge.GetStartPoint().DistanceTo(mark) < edge.GetEndPoint().DistanceTo(mark);
        ++(isNearerToStart ? atStart : atEnd);
    }
    // 3 and 1 are uneven, 4 and 0 are not because 4 is more than a few; no marks at all count as
    // uneven.
    return std::max(atStart, atEnd) <= kMany && (std::abs(atStart - atEnd) >= 2 || atStart + atEnd == 0);
}

}  // namespace

std::vector<int> CollectRowAngles(std::vector<OVPoint_<int>> marks, size_t mostMarks,
                                  const OV_LineSegmentEnhanced& edge, int moduleSize) {
    constexpr int kMostDegrees = 15;
    // Brings the marks nearest to the edge to the front, so the cut keeps the rows beside it. The
    // list is passed by value because it is reordered here.
    std::stable_sort(marks.begin(), marks.end(), [&](const OVPoint_<int>& a, const OVPoint_<int>& b) {
        return std::abs(edge.CalcDistanceToPoint(a)) < std::abs(edge.CalcDistanceToPoint(b));
    });
    if (marks.size() > mostMarks) marks.resize(mostMarks);
    std::vector<int> angles;
    for (size_t i = 0; i < marks.size(); ++i) {
        for (size_t j = i + 1; j < marks.size(); ++j) {
            const OV_LineSegmentEnhanced row(marks[i], marks[j]);
            // Only close neighbours tell the direction of a row; longer pairs may join marks of
            // different rows.
            if (row.GetRealLength() >= 2 * moduleSize) continue;
            const int angle = row.CalcAngleBetweenLines(edge, 90);
            // Drops pairs that run across or diagonally, such as 45 degrees in a square grid.
            if (angle <= kMostDegrees) angles.push_back(angle);
        }
    }
    return angles;
}

void CodeAreaStandardizer::DetectWrongEdges(const std::vector<EdgeRecord>& edges, EdgeFlags& flags) const {
    constexpr size_t kMostMarks = 10, kFewestAngles = 3;
    constexpr float kLeastDifference = 5, kClearContrast = 150;
    const OV_Quad quad(OVQuadEdges{edges[0].line, edges[1].line, edges[2].line, edges[3].line});
    std::vector<OVPoint_<int>> inside;
    for (const OVPoint_<int>& mark : codeArea->refinedBounds.marks) {
        if (quad.CalcPointPositionRelation(mark) == QPR_INSIDE) inside.push_back(mark);
    }

    std::vector<std::pair<float, int>> byAngle;
    for (int i = 0; i < 4; ++i) {
        const std::vector<int> angles = CollectRowAngles(inside, kMostMarks, edges[i].line, ModuleSizeAlong(i));
        // Too few angles count as 0, so thin evidence can't flag an edge here.
        byAngle.emplace_back(angles.size() < kFewestAngles ? 0 : CalcLeadingPartMean(angles), i);
    }
    std::stable_sort(byAngle.begin(), byAngle.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
    // Means of 9 and 3 degrees flag the first edge, 9 and 5 flag none: if two edges are askew, the
    // angles don't tell which is wrong.
    if (byAngle[0].first - byAngle[1].first > kLeastDifference) flags[byAngle[0].second] = true;

    for (int i = 0; i < 4; ++i) {
        if (HasUnevenMarks(inside, edges[i].line, ModuleSizeAlong(i))) flags[i] = true;
        if (!markRefinement || !flags[i]) continue;
        // Flags that were already set on entry are judged again here too; a contrast of 150 or
        // more clears them.
        flags[i] = MeasureCrossLineContrast(Grey(), edges[i].line, ModuleSizeAt(i) / 5, 0.1f) < kClearContrast;
    }
}

}  // namespace orvane::lvx
