/*
 * Draws, shifts and intersects the lines that bound columns and rows of modules. Points are
 * indexed by axis, 0 for x and 1 for y, so the same code serves columns and rows.
 */
#include "dpm/dpm_records.h"

#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

namespace orvane::lvx {

// The other coordinate spans the extent: axis 0 with 10 and 12 over y from 0 to 99 gives a line
// from (10, 0) to (12, 99).
OV_LineSegmentEnhanced LineAcross(int axis, int start, int end, const PointsExtent& extent) {
    OVPoint_<int> first(extent.minX, extent.minY), last(extent.maxX, extent.maxY);
    first[axis] = start;
    last[axis] = end;
    return {first, last};
}

void ShiftLine(OV_LineSegmentEnhanced& line, int axis, int startShift, int endShift) {
    OVPoint_<int> start = line.GetStartPoint(), end = line.GetEndPoint();
    start[axis] += startShift;
    end[axis] += endShift;
    line.SetVertices(start, end);
}

OVQuadPoints CellCorners(const ModuleStrip& column, const ModuleStrip& row) {
    OVQuadPoints p = {};
    IntersectLineSegments(column.leadingLine, row.leadingLine, p[0]);
    IntersectLineSegments(column.trailingLine, row.leadingLine, p[1]);
    IntersectLineSegments(column.trailingLine, row.trailingLine, p[2]);
    IntersectLineSegments(column.leadingLine, row.trailingLine, p[3]);
    return p;
}

OV_LineSegmentEnhanced LineWithin(const ModuleStrip& strip, double share) {
    // A share of 0 gives the leading line and 1 the trailing one; 0.3 between x of 10 and 20 gives
    // 13. Both ends are treated alone, so slanted strips keep their slant.
    const auto between = [share](const OVPoint_<int>& a, const OVPoint_<int>& b) {
        return OVPoint_<int>(a.x + MathUtils::round(static_cast<float>(share * (b.x - a.x))),
                             a.y + MathUtils::round(static_cast<float>(share * (b.y - a.y))));
    };
    return {between(strip.leadingLine.GetStartPoint(), strip.trailingLine.GetStartPoint()),
            between(strip.leadingLine.GetEndPoint(), strip.trailingLine.GetEndPoint())};
}

}  // namespace orvane::lvx
