/*
 * Picks the bottom and left solid sides out of the grouped lines, then walks the top and right
 * alternating sides to learn which groups border them. FindFinderLines has to come first and both
 * solid lines must be set, because TraceTimingLines starts from their far ends and uses the
 * members as indices. Borders are kept as group indices, the walked points in mTimingLines.
 */
#include <algorithm>

#include "deformation/gridfit/datamatrix_grid.h"
#include "platform/base/mathutils.h"

// The two solid and the two alternating sides of a DataMatrix code.
namespace orvane::lvx {

// The longest line in the area that covers most of its side and has ink along it.
int ResistDeformationDataMatrix::FindFinderLineIn(const OV_Quad& area, int direction) const {
    const OVQuadPoints& corners = mWorkingCorners;
    const int sideLength = direction == 0 ? corners[2].x - corners[3].x : corners[3].y - corners[0].y;
    int best = kNone, bestSpan = 0;
    for (int index : mContext.FindGroupsIn(area, direction)) {
        const GroupedLine& group = mContext.groups[index];
        const int span = group.LastPoint()[direction] - group.FirstPoint()[direction];
        // For a side of 300 pixels a span below 200 is refused. Of equal spans the first one
        // stays.
        if (span < 2 * sideLength / 3 || span <= bestSpan || !CheckLinesNearEdge(group, direction == 0)) continue;
        best = index;
        bestSpan = span;
    }
    return best;
}

void ResistDeformationDataMatrix::FindFinderLines() {
    constexpr float kWidestCornerGap = 1.5f;
    const int r = mContext.roundedModuleSize;
    const OVPoint_<int>&top = mWorkingCorners[0], &right = mWorkingCorners[2], &corner = mWorkingCorners[3];
    mBottomFinderLine = FindFinderLineIn({{corner.x - r, corner.y - r},
                                          {right.x + r, right.y - r},
                                          {right.x + r, right.y + r},
                                          {corner.x - r, corner.y + r}},
                                         0);
    mLeftFinderLine = FindFinderLineIn(
        {{top.x - r, top.y - r}, {top.x + r, top.y - r}, {corner.x + r, corner.y + r}, {corner.x - r, corner.y + r}},
        1);
    const auto cornerOf = [this](int direction) {
        return direction == 0 ? mContext.groups[mBottomFinderLine].FirstPoint()
                              : mContext.groups[mLeftFinderLine].LastPoint();
    };
    // kNone is ruled out first because cornerOf indexes the groups. With modules of 12 pixels the
    // two ends must lie less than 18 apart.
    if (mBottomFinderLine != kNone && mLeftFinderLine != kNone &&
        cornerOf(0).DistanceTo(cornerOf(1)) < kWidestCornerGap * mContext.moduleSize) {
        return;
    }
    // One of them is missing or wrong: the right one begins at the corner of the other.
    for (int direction : {0, 1}) {
        if ((direction == 0 ? mLeftFinderLine : mBottomFinderLine) == kNone) continue;
        // The bottom line is sought first, at the lower end of the left one; only if that fails is
        // the left line sought at the start of the bottom one.
        const int found = FindFinderLineIn(BoxAround(cornerOf(1 - direction), r), direction);
        if (found == kNone) continue;
        (direction == 0 ? mBottomFinderLine : mLeftFinderLine) = found;
        return;
    }
}

void ResistDeformationDataMatrix::TraceTimingLines() {
    constexpr size_t kFewestPoints = 10;
    const float half = mContext.moduleSize / 2;
    for (int side : {0, 1}) {
        const bool isTop = side == 0;
        OVPoint_<int> start =
            isTop ? mContext.groups[mLeftFinderLine].FirstPoint() : mContext.groups[mBottomFinderLine].LastPoint();
        // Half a module inwards leads the walk through the outermost modules: with modules of 12
        // pixels, y 200 becomes 206 for the top and x 500 becomes 494 for the right.
        start[1 - side] = MathUtils::truncate(start[1 - side] + (isTop ? half : -half));
        ModuleLineTrace trace =
            WalkModuleLine(mContext, {.start = start, .axis = side, .forward = isTop, .target = mWorkingCorners[1]});
        if (!trace.endedNormally || trace.points.size() < kFewestPoints) continue;

        TracedLine& line = mTimingLines[side];
        line.group = AttachTraceToGroup(mContext, trace.points, isTop, isTop, side);
        line.found = line.group != kNone;
        line.ascending = isTop;
        // Moved only now, since AttachTraceToGroup still reads the points.
        line.points = std::move(trace.points);
        if (line.found) (isTop ? mTopTimingLine : mRightTimingLine) = line.group;
    }
}

}  // namespace orvane::lvx
