/*
 * Finds the lines of a DataMatrix grid region by region. SplitIntoRegions traces the lines between
 * regions from the outer sides, counts the modules on them, crosses them to get the top right
 * corner of each region and walks from there along the region's top and right side.
 * CollectRegionLines then joins what those walks met into one list of rows and one of columns.
 * Index 0 stands for level lines and x, index 1 for upright lines and y. mRegionLines holds a
 * level line for the top of each row of regions and an upright line for the right of each column.
 */
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "deformation/gridfit/datamatrix_grid.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"

// Large DataMatrix codes are split into regions, each with solid and alternating sides of its own. Those sides lead to
// every line of the grid.
namespace orvane::lvx {
namespace {

constexpr int kOffsets[] = {0, -1, 1, -2, 2};  // modules, in the order in which they are tried

// For square sizes the limits lie halfway between the neighbours on either side, such as 29
// between 26 and 32, so a count that is off by one or two still gives the right number of regions.
int RegionsFor(int modules) { return modules < 29 ? 1 : modules < 58 ? 2 : modules < 112 ? 4 : 6; }

}  // namespace

void ResistDeformationDataMatrix::SplitIntoRegions() {
    FindFinderLines();
    if (mBottomFinderLine == kNone || mLeftFinderLine == kNone) return;
    TraceTimingLines();
    // Both sides go before MeasureRegions, since each one fills the lines of the other direction.
    for (int side : {0, 1}) TraceRegionLines(side);
    MeasureRegions();
    // Later steps index points by modules per region, so both numbers have to be known.
    if (mModulesPerRegion[0] <= 0 || mModulesPerRegion[1] <= 0) return;
    FindRegionCorners();
    for (int row = 0; row < mRegionCount[1]; ++row) {
        for (int column = 0; column < mRegionCount[0]; ++column) {
            if (Region(row, column).HasCorner()) WalkRegionSides(row, column);
        }
    }
}

// The lines between regions that end at the bottom (side 0) or at the left (side 1).
void ResistDeformationDataMatrix::TraceRegionLines(int side) {
    constexpr int kSmallestRegion = 3;
    const GroupedLine& finder =
        mContext.groups[mContext.Representative(side == 0 ? mBottomFinderLine : mLeftFinderLine)];
    const TracedLine& timing = mTimingLines[side];
    const float length = finder.ChainLength(), moduleSize = mContext.moduleSize;
    // Without a timing line the count is only the finder's length in modules, enough to choose the
    // number of regions.
    const int modules = timing.found ? int(timing.points.size()) : MathUtils::round(length / moduleSize);
    const int regions = mRegionCount[side] = RegionsFor(modules);
    const int perRegion = MathUtils::round(float(modules) / regions);

    std::vector<TracedLine>& lines = mRegionLines[1 - side];
    // The outermost line is the timing line across, already traced: the right one for columns, the
    // top one for rows. The loop below fills the others.
    lines.assign(size_t(regions), {});
    (side == 0 ? lines.back() : lines.front()) = mTimingLines[1 - side];
    if (timing.found && perRegion <= kSmallestRegion) return;
    int base = 0;
    for (int boundary = 1; boundary < regions; ++boundary) {
        const bool countsFromFarEnd = side == 1 && timing.found;  // its points run from the bottom up
        TracedLine& line = lines[side == 0 ? boundary - 1 : countsFromFarEnd ? regions - boundary : boundary];
        const int expected = base + perRegion;
        // Counting goes on from where the last boundary was found. At 16 modules a region, a first
        // boundary found at 17 instead of 16 makes 33 the next one expected; a boundary that isn't
        // found leaves the count unshifted.
        base = expected;
        for (int offset : kOffsets) {
            OVPoint_<int> start;
            if (timing.found) {
                const int position = expected + offset;
                if (position < 1 || position > modules - 1) continue;
                // Points stand for modules, so the boundary lies halfway between the last of one
                // region and the first of the next.
                start = Truncated(MiddleOf(timing.points[position - 1], timing.points[position]));
            } else if (!finder.PointAtFraction(start, offset * moduleSize / length + float(boundary) / regions)) {
                continue;
            }
            if (!TraceRegionLine(side, start, timing.found, perRegion, line)) continue;
            base = expected + offset;
            break;
        }
    }
}

bool ResistDeformationDataMatrix::TraceRegionLine(int side, const OVPoint_<int>& start, bool fromTimingSide,
                                                  int leastPoints, TracedLine& line) {
    // Walks away from the side that holds the start: down from the top, up from the bottom, left
    // from the right side and right from the left one.
    ModuleLineWalk walk{.start = start, .axis = 1 - side, .forward = (side == 0) == fromTimingSide};
    walk.sideProbe = side == 0 ? SideProbe::kGreater : SideProbe::kSmaller;
    walk.target = mWorkingCorners[fromTimingSide ? 3 : 1];
    if (fromTimingSide) walk.stopGroup = side == 0 ? mBottomFinderLine : mLeftFinderLine;
    ModuleLineTrace trace = WalkModuleLine(mContext, walk);
    // A walk that broke off still serves when it covers at least one region.
    if (!trace.endedNormally && std::ssize(trace.points) < leastPoints) return false;
    line.group = AttachTraceToGroup(mContext, trace.points, side == 1, walk.forward, 1 - side);
    // Only a complete line may be counted in MeasureRegions. A broken one keeps its points and
    // group for crossings and stops.
    line.found = trace.endedNormally;
    // Tells later steps whether the points run towards greater coordinates.
    line.ascending = walk.forward;
    line.points = std::move(trace.points);
    return true;
}

// Takes the modules per region from a complete line, preferring one that divides evenly into an
// even number. With 4 regions, 65 points give 16 but the search goes on, while 64 points end it.
// If no line fits, the last one counted stands; if none was found, the number stays as it was.
void ResistDeformationDataMatrix::MeasureRegions() {
    for (int axis : {0, 1}) {
        const int regions = mRegionCount[axis];
        for (const TracedLine& line : mRegionLines[axis]) {
            if (!line.found) continue;
            const int modules = int(line.points.size());
            mModulesPerRegion[axis] = MathUtils::round(float(modules) / regions);
            if (modules % regions == 0 && mModulesPerRegion[axis] % 2 == 0) break;
        }
        mModuleCount[axis] = regions * mModulesPerRegion[axis];
    }
}

void ResistDeformationDataMatrix::FindRegionCorners() {
    mRegions.assign(size_t(mRegionCount[0]) * mRegionCount[1], {});
    for (int row = 0; row < mRegionCount[1]; ++row) {
        for (int column = 0; column < mRegionCount[0]; ++column) {
            Region(row, column).corner = CrossPolylines(mRegionLines[0][row], mRegionLines[1][column]);
        }
    }
    // Level lines go first; the corners they complete are skipped when the upright ones follow.
    CompleteCorners(0);
    CompleteCorners(1);
}

// A line with every module tells where the corners on it lie; from there, lines across lead to those of other rows.
void ResistDeformationDataMatrix::CompleteCorners(int axis) {
    for (int line = 0; line < mRegionCount[1 - axis]; ++line) {
        // EstimateCorner picks points by module number, which holds only when none is missing or
        // extra.
        if (std::ssize(mRegionLines[axis][line].points) != mModuleCount[axis]) continue;
        for (int position = 0; position < mRegionCount[axis]; ++position) {
            // A level line belongs to a row of regions and position is the column; for an upright
            // line it is the other way round.
            DataMatrixRegion& region = axis == 0 ? Region(line, position) : Region(position, line);
            if (region.HasCorner()) continue;
            bool isInner;
            region.corner = EstimateCorner(axis, mRegionLines[axis][line], position, isInner);
            CompleteCornersAcross(axis, line, position, region.corner, isInner);
        }
    }
}

OVPoint_<int> ResistDeformationDataMatrix::EstimateCorner(int axis, const TracedLine& line, int position,
                                                          bool& isInner) const {
    // Corners are the top right ones, so the outermost is the last on a level line and the first
    // on an upright one.
    const int regions = mRegionCount[axis], outermost = axis == 0 ? regions - 1 : 0;
    isInner = position != outermost;
    if (!isInner) {
        OVPoint_<int> corner = (axis == 0) == line.ascending ? line.points.back() : line.points.front();
        // The last point is the middle of a module, and the corner lies half a module beyond it.
        const float half = mContext.moduleSize / 2;
        corner[axis] = MathUtils::truncate(corner[axis] + (axis == 0 ? half : -half));
        return corner;
    }
    const int boundary = axis == 0 ? position + 1 : position;
    // Lines traced backwards are counted from their other end. With 4 regions of 16, the first
    // boundary of a level line lies between points 15 and 16 when ascending and between 47 and 48
    // when not.
    const int point = (line.ascending ? boundary : regions - boundary) * mModulesPerRegion[axis];
    return Truncated(MiddleOf(line.points[point - 1], line.points[point]));
}

// Walks both ways from a known corner and looks for the missing corners of the other regions where
// that walk crosses their lines, or failing that by counting modules. If the walk is too short
// nothing is changed.
void ResistDeformationDataMatrix::CompleteCornersAcross(int axis, int line, int position, const OVPoint_<int>& corner,
                                                        bool isInner) {
    const int across = 1 - axis;
    TracedLine before, after;
    if (!TraceThroughCorner(corner, across, isInner, before, after)) return;
    for (int other = 0; other < mRegionCount[across]; ++other) {
        DataMatrixRegion& region = axis == 0 ? Region(other, position) : Region(position, other);
        if (region.HasCorner()) continue;
        const TracedLine& walk = other < line ? before : after;
        const TracedLine& crossed = mRegionLines[axis][other];
        region.corner = axis == 0 ? CrossPolylines(crossed, walk) : CrossPolylines(walk, crossed);
        if (region.HasCorner()) continue;

        // The walk starts on a boundary, so the last module before the corner two regions of 16
        // away is point 31; half a module more reaches the corner.
        const int point = std::abs(line - other) * mModulesPerRegion[across] - 1;
        if (point < 0 || point >= std::ssize(walk.points)) continue;
        OVPoint_<int> place = walk.points[point];
        const float half = mContext.moduleSize / 2;
        place[across] = MathUtils::truncate(place[across] + (other < line ? -half : half));
        TracedLine unusedBefore, unusedAfter;
        const int outermost = axis == 0 ? 0 : mRegionCount[0] - 1;
        // A counted corner is kept only if a line can be followed through it in the other
        // direction. The traces themselves aren't needed here, but the call also attaches them to
        // groups.
        if (TraceThroughCorner(place, axis, other != outermost, unusedBefore, unusedAfter)) region.corner = place;
    }
}

// Lines that end short of each other meet up to a module beyond their ends.
OVPoint_<int> ResistDeformationDataMatrix::CrossPolylines(const TracedLine& level, const TracedLine& upright) const {
    const OVPoint_<int> nowhere(-1, -1);
    if (level.points.size() < 2 || upright.points.size() < 2) return nowhere;
    const auto extended = [this](const TracedLine& line, int axis) {
        std::vector<OVPoint_<int>> points = line.points;
        // Both ends are lengthened by direction, so the points have to run from smaller to greater
        // first.
        if (!line.ascending) std::reverse(points.begin(), points.end());
        OVPoint_<int> before = points.front(), after = points.back();
        // The added piece runs straight along the axis, whatever the slope of the line.
        before[axis] = MathUtils::truncate(before[axis] - mContext.moduleSize);
        after[axis] = MathUtils::truncate(after[axis] + mContext.moduleSize);
        points.insert(points.begin(), before);
        points.push_back(after);
        return points;
    };
    const std::vector<OVPoint_<int>> h = extended(level, 0), v = extended(upright, 1);
    for (size_t i = 0; i + 1 < h.size(); ++i) {
        for (size_t j = 0; j + 1 < v.size(); ++j) {
            OVPoint_<int> crossing;
            if (IntersectLineSegments({h[i], h[i + 1]}, {v[j], v[j + 1]}, crossing) == SI_ON_BOTH) return crossing;
        }
    }
    return nowhere;
}

bool ResistDeformationDataMatrix::TraceThroughCorner(const OVPoint_<int>& corner, int axis, bool isInner,
                                                     TracedLine& before, TracedLine& after) {
    const SideProbe probe = !isInner ? SideProbe::kNone : axis == 1 ? SideProbe::kGreater : SideProbe::kSmaller;
    const auto walk = [&](bool forward) {
        // The solid sides end the walks that reach them.
        const int stopGroup = axis == 1 && forward    ? mBottomFinderLine
                              : axis == 0 && !forward ? mLeftFinderLine
                                                      : kNone;
        TracedLine line;
        line.ascending = forward;
        line.points =
            WalkModuleLine(
                mContext,
                {.start = corner, .axis = axis, .forward = forward, .sideProbe = probe, .stopGroup = stopGroup})
                .points;
        return line;
    };
    before = walk(false);
    after = walk(true);
    // Both walks together must pass more than two thirds of a region and more than 6 points: at 16
    // modules a region 11 are needed, at 8 it takes 7. The traces are attached to groups only
    // after this, so a rejected corner leaves the groups as they were.
    if (std::ssize(before.points) + std::ssize(after.points) <= std::max(2 * mModulesPerRegion[axis] / 3, 6)) {
        return false;
    }
    AttachTraceToGroup(mContext, before.points, axis == 0, false, axis);
    AttachTraceToGroup(mContext, after.points, axis == 0, true, axis);
    return true;
}

// Leftwards along the top and downwards along the right side, up to the next region.
void ResistDeformationDataMatrix::WalkRegionSides(int row, int column) {
    DataMatrixRegion& region = Region(row, column);
    ModuleLineWalk top{.start = region.corner, .axis = 0, .forward = false};
    top.sideProbe = row > 0 ? SideProbe::kSmaller : SideProbe::kNone;
    // The walk ends at the line on the right of the next column, or at the left finder in the
    // first one.
    top.stopGroup = column == 0 ? mLeftFinderLine : mRegionLines[1][column - 1].group;
    // Where the neighbour's corner isn't known, the limit is the image edge.
    top.stopLimit =
        column > 0 && Region(row, column - 1).HasCorner() ? Region(row, column - 1).corner : OVPoint_<int>(0, 0);
    const ModuleLineTrace topTrace = WalkModuleLine(mContext, top);
    region.columnLines = topTrace.groups;
    if (std::ssize(topTrace.points) > 2 * mModulesPerRegion[0] / 3) {
        region.topLine = AttachTraceToGroup(mContext, topTrace.points, true, false, 0);
        // The walk ran leftwards, while CollectLinesOf numbers columns from left to right. The
        // right side needs no such turn, as it is walked downwards.
        std::reverse(region.columnLines.begin(), region.columnLines.end());
    }

    const bool isLastRow = row == mRegionCount[1] - 1;
    ModuleLineWalk right{.start = region.corner, .axis = 1, .forward = true};
    right.sideProbe = column < mRegionCount[0] - 1 ? SideProbe::kGreater : SideProbe::kNone;
    right.stopGroup = isLastRow ? mBottomFinderLine : mRegionLines[0][row + 1].group;
    right.stopLimit = !isLastRow && Region(row + 1, column).HasCorner() ? Region(row + 1, column).corner
                                                                        : OVPoint_<int>(0, mContext.Height());
    const ModuleLineTrace rightTrace = WalkModuleLine(mContext, right);
    region.rowLines = rightTrace.groups;
    if (std::ssize(rightTrace.points) > 2 * mModulesPerRegion[1] / 3) {
        region.rightLine = AttachTraceToGroup(mContext, rightTrace.points, false, true, 1);
    }
}

// Publishes the lists only when both are free of gaps; otherwise mLineLists and mLineListsReady
// are left as they were.
void ResistDeformationDataMatrix::CollectRegionLines() {
    if (mRegions.empty()) return;
    std::vector<int> rows, columns;
    CollectLinesOf(0, rows);
    CollectLinesOf(1, columns);
    if (mTopTimingLine == kNone) mTopTimingLine = mContext.Representative(mRegionLines[0].front().group);
    if (mRightTimingLine == kNone) mRightTimingLine = mContext.Representative(mRegionLines[1].back().group);
    // CollectLinesOf leaves the first row and the last column unset, as the region walks don't
    // supply them; the timing lines fill those places.
    rows.front() = mTopTimingLine;
    columns.back() = mRightTimingLine;
    const auto isComplete = [](const std::vector<int>& list) {
        return std::find(list.begin(), list.end(), kNone) == list.end();
    };
    if (!isComplete(rows) || !isComplete(columns)) return;
    mLineLists[0] = std::move(rows);
    mLineLists[1] = std::move(columns);
    mLineListsReady = true;
}

// The lines of one direction, found along the region sides that they cross. Regions that know all of theirs extend
// them, first towards one end of the code and then towards the other.
void ResistDeformationDataMatrix::CollectLinesOf(int axis, std::vector<int>& lines) {
    const int across = 1 - axis;  // a region's rows are counted along y
    const int perRegion = mModulesPerRegion[across], strips = mRegionCount[across], regions = mRegionCount[axis];
    // One more than the modules, since lines bound them on both sides.
    lines.assign(size_t(mModuleCount[across]) + 1, kNone);
    const auto linesOf = [axis](DataMatrixRegion& region) -> std::vector<int>& {
        return axis == 0 ? region.rowLines : region.columnLines;
    };
    for (int strip = 0; strip < strips; ++strip) {
        const auto regionAt = [&](int position) -> DataMatrixRegion& {
            return axis == 0 ? Region(strip, position) : Region(position, strip);
        };
        // Rows are read from the left to the right, columns from the bottom up: the side nearest to them counts last.
        for (int i = 0; i < regions; ++i) {
            DataMatrixRegion& region = regionAt(axis == 0 ? i : regions - 1 - i);
            // Only a region with one line for each module can be numbered by position.
            if (std::ssize(linesOf(region)) != perRegion) continue;
            // Linking comes before storing, because it replaces the numbers by those of the
            // current groups.
            LinkRegionLines(region, axis, axis == 0);
            for (int k = 0; k < perRegion; ++k) {
                const int line = linesOf(region)[k];
                // At 16 modules a region, entry 3 of strip 2 becomes row 36 or column 35, the row
                // shifted by one for the top line. A later region overwrites an earlier one, but
                // not with a missing line.
                if (line != kNone) lines[perRegion * strip + k + (axis == 0 ? 1 : 0)] = line;
            }
        }
        // Goes back the other way to extend the opposite ends; the list itself is already filled.
        for (int i = 0; i < regions; ++i) {
            DataMatrixRegion& region = regionAt(axis == 0 ? regions - 1 - i : i);
            if (std::ssize(linesOf(region)) == perRegion) LinkRegionLines(region, axis, axis != 0);
        }
    }
}

// Extends a region's lines from both of its outer lines inwards, each next to those already
// accepted. The list must not be empty, which the callers make sure of by its size.
void ResistDeformationDataMatrix::LinkRegionLines(DataMatrixRegion& region, int axis, bool atStart) {
    std::vector<int>& lines = axis == 0 ? region.rowLines : region.columnLines;
    for (int& line : lines) line = mContext.Representative(line);
    const int count = int(lines.size());
    bool hasGap = false;
    // Each line is led by the ones accepted before it.
    const auto link = [&](int anchor, int first, int end, int step, bool onGreaterSide) {
        anchor = mContext.Representative(anchor);
        if (anchor == kNone) return;
        std::vector<int> accepted{anchor};
        for (int k = first; k != end; k += step) {
            // Looked up again, as groups may have been joined since the list was refreshed above.
            const int line = lines[k] = mContext.Representative(lines[k]);
            if (line == kNone) {
                hasGap = true;
            } else if (hasGap) {
                // The line after a gap isn't extended itself but becomes the new lead: with a, b,
                // none, d and e, the next line to be extended is e, led by d alone.
                hasGap = false;
                accepted = {line};  // those before the gap lie farther away than the next lines are looked for
            } else if (mContext.groups[line].ExtendAlongReference(accepted, atStart, onGreaterSide, 1, false)) {
                accepted.push_back(line);
            }
        }
    };
    // Row lists don't hold the top line, so it leads all of them from above, and the last row
    // leads the rest from below. For columns the first one leads from the left and the region's
    // right line, which isn't in the list, from the right.
    link(axis == 0 ? region.topLine : lines.front(), axis == 0 ? 0 : 1, count, 1, true);
    link(axis == 0 ? lines.back() : region.rightLine, axis == 0 ? count - 2 : count - 1, -1, -1, false);
}

}  // namespace orvane::lvx
