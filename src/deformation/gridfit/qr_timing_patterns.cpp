#include <algorithm>
#include <cmath>

#include "deformation/gridfit/qr_grid.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {
namespace {

struct NearLine {
    int line = GroupedLine::kNone;
    float distance = 0;
};

int SignedAngle(int angle) { return angle > 180 ? angle - 360 : angle; }

}  // namespace

void ResistDeformationQRCode::TraceTimingPatterns() {
    const auto traceFirst = [this](int axis, int from, int to, int otherFrom, int otherTo) {
        const bool isUsual = mFinders[from].found && mFinders[to].found;
        if (isUsual) {
            TraceTimingPattern(from, to, axis);
        } else if (mFinders[otherFrom].found && mFinders[otherTo].found) {
            TraceTimingPattern(otherFrom, otherTo, axis);
            return true;
        }
        return false;
    };
    mTimingIsAtBottom = traceFirst(0, kTopLeft, kTopRight, kBottomLeft, kBottomRight);
    mTimingIsAtRight = traceFirst(1, kTopLeft, kBottomLeft, kTopRight, kBottomRight);
}

// From module border to module border, between the ends that the finder patterns gave.
void ResistDeformationQRCode::TraceTimingPattern(int from, int to, int axis) {
    constexpr int kMostSteps = 180;
    const FinderLines& finder = mFinders[from];
    const int cross = 1 - axis, along = finder.spans[axis], across = finder.spans[cross];
    const int radius = along < 4 ? 1 : along / 4, offset = along < 3 ? 1 : along / 3;
    const OVPoint_<int>& end = mFinders[to].anchors[axis];
    std::vector<OVPoint_<int>>& points = mTimingPoints[axis];
    points.push_back(finder.anchors[axis]);
    OV_LineSegmentEnhanced probe(finder.anchors[axis], finder.angles[axis], along);

    for (int steps = 0; steps < kMostSteps && !mContext.IsNeedExiting(); ++steps) {
        OVPoint_<int> place = probe.GetEndPoint();
        if (!mContext.IsInImage(probe.GetStartPoint()) && !mContext.IsInImage(place)) return;
        if (float(end[axis] - place[axis]) < 0.2f * float(along)) {
            points.push_back(end);
            return;
        }
        std::vector<NearLine> parallel;
        NearLine nearest, crossing;
        const OV_Quad window =
            BoxAround(place, MathUtils::truncate(0.6f * float(along)), MathUtils::truncate(0.6f * float(across)));
        for (int index : mContext.FindLinesIn(window)) {
            const OV_ContourLine& line = mContext.lines[index];
            const OVPoint_<int>&first = line.GetStartPoint(), &last = line.GetEndPoint();
            const float distance = PointToSegmentDistance(place, line);
            if (line.GetLineDirectionStatus() == axis) {
                if (float(place[axis]) > float(first[axis]) - 0.5f * float(along) &&
                    float(place[axis]) < float(last[axis]) + 0.5f * float(along) && distance < 0.6f * float(across) &&
                    line.GetRealLength() > 0.4f * float(along)) {
                    parallel.push_back({index, distance});
                    if (nearest.line == kNone || distance < nearest.distance) nearest = {index, distance};
                }
            } else if (float(place[cross]) >= float(first[cross]) - 0.3f * float(across) &&
                       float(place[cross]) <= float(last[cross]) + 0.3f * float(across) &&
                       distance <= 0.6f * float(along) &&
                       PointToSegmentDistance(points.back(), line) > 0.5f * float(along)) {
                const float fromLast = float(line.GetMidPoint().DistanceTo(points.back()));
                if (crossing.line == kNone || fromLast < crossing.distance) crossing = {index, fromLast};
            }
        }

        if (crossing.line != kNone) {
            const OV_ContourLine& line = mContext.lines[crossing.line];
            if (PointToSegmentDistance(end, line) < 0.2f * float(along)) {
                points.push_back(end);
                return;
            }
            place = PlaceOnTimingBorder(line, probe, nearest.line, axis, across);
            points.push_back(place);
            mTimingGroups[axis].push_back(mContext.GroupOf(crossing.line));
        } else {
            if (nearest.line != kNone) {
                const float beside = CrossCoordinateAt(mContext.lines[nearest.line], axis, place[axis]);
                const float shift = float(place[cross]) < beside ? -0.3f : 0.3f;
                place[cross] = MathUtils::round(beside + shift * float(across));
            }
            OVPoint_<int> before = place, behind = place;
            before[axis] -= offset;
            behind[axis] += offset;
            if (mContext.HasForegroundNear(before, radius) != mContext.HasForegroundNear(behind, radius)) {
                points.push_back(place);
            }
        }

        const int field = SignedAngle(std::max(mContext.GetOrientationAt(place, axis), 0));
        float sum = 0, weights = 0;
        for (const NearLine& entry : parallel) {
            const int angle = mContext.lines[entry.line].CalcAngle() % 360;
            if (angle == 45) continue;
            const float weight = float(axis == 0 ? across : along) - entry.distance;
            sum += weight * float(SignedAngle(angle));
            weights += weight;
        }
        const int heading =
            weights > 0 ? (MathUtils::round(sum / weights) + 4 * field) / 5 : ((axis == 1 ? 90 : 0) + 2 * field) / 3;
        probe = {place, heading < 0 ? heading + 360 : heading, double(finder.spans[0])};
    }
}

// In the middle of the timing pattern's row or column.
OVPoint_<int> ResistDeformationQRCode::PlaceOnTimingBorder(const OV_ContourLine& line,
                                                           const OV_LineSegmentEnhanced& probe, int parallel, int axis,
                                                           int across) const {
    const float length = line.GetRealLength();
    if (length > 0.5f * float(across) && length < 1.2f * float(across)) return line.GetMidPoint();
    const int cross = 1 - axis;
    OVPoint_<int> place = probe.GetEndPoint();
    if (!CalcLinesIntersection(line, probe, place)) return line.GetMidPoint();
    float coordinate = float(place[cross]);
    if (parallel == kNone || length < float(across)) {
        if (length <= float(across)) return place;
        const float half = 0.5f * float(across);
        coordinate =
            std::clamp(coordinate, float(line.GetStartPoint()[cross]) + half,
                       std::max(float(line.GetStartPoint()[cross]) + half, float(line.GetEndPoint()[cross]) - half));
    } else {
        const OV_ContourLine& beside = mContext.lines[parallel];
        const float shift = 0.35f * float(across);
        coordinate = CrossCoordinateAt(beside, axis, place[axis]);
        // Away from the line beside, on the side of the probe.
        const int side = probe.CalcPointPositionStatus(beside.GetMidPoint());
        if (side == LSTD_LEFT || side == LSTD_RIGHT) {
            coordinate += (side == LSTD_LEFT) == (axis == 0) ? shift : -shift;
        } else if (const int middle = line.GetMidPoint()[cross]; float(middle) != coordinate) {
            coordinate += float(middle) > coordinate ? shift : -shift;
        }
    }
    place[cross] = MathUtils::round(coordinate);
    place[axis] = MathUtils::round(CrossCoordinateAt(line, cross, coordinate));
    return place;
}

}  // namespace orvane::lvx
