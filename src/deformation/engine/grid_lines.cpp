/*
 * Joins contour lines into groups, grows and traces the groups, and crosses the long ones to get a
 * grid of points. The stages hand their results on through mContext, the orientation field and the
 * two lists in mLineLists, so their order in FitPlainGrid matters. Groups can absorb one another
 * on the way, so an index kept from before a merge has to go through Representative. The finished
 * grid gets a ring of extra points around it when it is published.
 */
#include <algorithm>
#include <utility>

#include "deformation/engine/line_engine.h"
#include "platform/base/mathutils.h"

// From contour lines to grouped lines, and from those to the grid of their crossings.
namespace orvane::lvx {
namespace {

// The integer division gives passes the same reach in pairs: with a module of 8 pixels, passes 0
// and 1 reach 8, 2 and 3 reach 16, 4 and 5 reach 24.
int ReachOfPass(int pass, float moduleSize) { return MathUtils::round((pass / 2 + 1) * moduleSize); }
// Gives 5 for even passes and 10 for odd ones, so each reach is tried with the smaller wedge
// first.
int WedgeOfPass(int pass) { return (pass % 2 + 1) * 5; }

}  // namespace

// Without the structure of a symbology: every line that is long enough counts.
void ResistDeformationByLines::FitPlainGrid() {
    // This is pass 0, which is why the growing below starts with pass 1.
    SeedGroups();
    mOrientationField.BuildFromLines();
    GrowGroups(1, 5);
    TraceLineGroups();
    LinkGroupEnds();
    if (mContext.IsNeedExiting()) return;
    CollectLongLines();
    SortLinesAcross();
    InterpolateBetweenAnchors();
    // Null when one direction has no long line; corners and grid then keep their earlier values.
    const OVRef<GridPointPositionInfo> grid = CrossLines();
    if (!grid) return;
    mOutputCorners = CornersOf(*grid);
    PublishGrid(*grid, true);
}

void ResistDeformationByLines::SeedGroups() {
    mContext.groups.reserve(mContext.lines.size() * 9 / 10);
    const int reach = ReachOfPass(0, mContext.moduleSize), wedge = WedgeOfPass(0);
    for (size_t i = 0; i < mContext.lines.size() && !mContext.IsNeedExiting(); ++i) {
        // A line that an earlier seed took in starts no group of its own, so the order of the
        // lines affects the groups.
        if (mContext.lineInfos[i].groupIndex != GroupedLine::kNone || !mContext.lineInfos[i].eligible) continue;
        GroupedLine& group = mContext.groups.emplace_back(&mContext, int(mContext.groups.size()), int(i));
        group.ExtendByBridges(true, reach, wedge);
        group.ExtendByBridges(false, reach, wedge);
    }
    mContext.orientationField = &mOrientationField;
}

void ResistDeformationByLines::GrowGroups(int firstPass, int lastPass) {
    for (int pass = firstPass; pass <= lastPass; ++pass) {
        for (size_t i = 0; i < mContext.groups.size() && !mContext.IsNeedExiting(); ++i) {
            // Groups absorbed earlier, even in this pass, stay in the list and must not grow
            // again.
            if (!mContext.IsRepresentative(int(i))) continue;
            for (bool atStart : {true, false}) {
                mContext.groups[i].ExtendByBridges(atStart, ReachOfPass(pass, mContext.moduleSize), WedgeOfPass(pass));
            }
        }
        mOrientationField.UpdateCellVectors();
    }
}

void ResistDeformationByLines::TraceLineGroups() {
    for (int group : mContext.Representatives()) {
        if (mContext.IsNeedExiting()) return;
        if (mContext.IsRepresentative(group) && !mContext.groups[group].IsShortPiece()) {
            mContext.groups[group].ExtendToEnds();
        }
    }
}

// Lines that cross at least a third of the image.
void ResistDeformationByLines::CollectLongLines() {
    for (int index : mContext.Representatives()) {
        const GroupedLine& group = mContext.groups[index];
        // The span includes traced points. In an image 900 wide, 301 is enough, while 300 isn't,
        // as 3 * 300 doesn't exceed 900.
        const int axis = group.direction, span = group.OuterPoint(false)[axis] - group.OuterPoint(true)[axis];
        if (span * 3 > mContext.Size(axis)) mLineLists[axis].push_back(index);
    }
}

// Two lines are compared in the middle of what they share. That is no order for lines that cross, so the sort must end
// by itself.
void ResistDeformationByLines::SortLinesAcross() {
    const auto isOutOfOrder = [this](int first, int second) {
        const GroupedLine &a = mContext.groups[first], &b = mContext.groups[second];
        const int axis = a.direction;
        // The shared part runs from the later start to the earlier end: for 0 to 100 and 40 to
        // 200, the middle is (40 + 100) / 2 = 70.
        const int middle = (std::max(a.OuterPoint(true)[axis], b.OuterPoint(true)[axis]) +
                            std::min(a.OuterPoint(false)[axis], b.OuterPoint(false)[axis])) /
                           2;
        return b.GetCoordAt(middle) < a.GetCoordAt(middle);
    };
    for (std::vector<int>& list : mLineLists) {
        // Insertion sort moves entry i at most i places, whatever the comparison answers.
        // std::sort has undefined behaviour when the order is inconsistent.
        for (size_t i = 1; i < list.size(); ++i) {
            for (size_t k = i; k > 0 && isOutOfOrder(list[k - 1], list[k]); --k) std::swap(list[k - 1], list[k]);
        }
    }
}

// Both borders stay in the list. A negative border, or one that isn't in the list, leaves its side
// untrimmed.
void ResistDeformationByLines::TrimToBorders(std::vector<int>& list, int first, int last) const {
    const auto positionOf = [&](int border) {
        return border < 0 ? list.end() : std::find(list.begin(), list.end(), mContext.Representative(border));
    };
    if (const auto found = positionOf(last); found != list.end()) list.erase(found + 1, list.end());
    // Searched only now because the erase above invalidates iterators behind it.
    if (const auto found = positionOf(first); found != list.end()) list.erase(list.begin(), found);
}

// Lines that another one stopped run beyond their ends between two neighbours that reach across. Outside of those, each
// line would add to their error.
void ResistDeformationByLines::InterpolateBetweenAnchors() {
    for (const std::vector<int>& list : mLineLists) {
        int anchor = -1;
        std::vector<int> pending;
        for (int position = 0; position < std::ssize(list); ++position) {
            const GroupedLine& line = mContext.groups[list[position]];
            if (!line.IsUnblocked()) {
                pending.push_back(position);
                continue;
            }
            // Blocked lines before the first anchor are dropped here, and those after the last one
            // are never reached, so both keep their own traced points.
            if (anchor >= 0) {
                for (int between : pending) {
                    mContext.groups[list[between]].InterpolateExtensionPoints(between, mContext.groups[list[anchor]],
                                                                              anchor, line, position);
                }
            }
            pending.clear();
            anchor = position;
        }
    }
}

OVRef<GridPointPositionInfo> ResistDeformationByLines::CrossLines() {
    const std::vector<int>&rows = mLineLists[0], &columns = mLineLists[1];
    if (rows.empty() || columns.empty()) return nullptr;
    // Each tracer copies its line's points, so this has to follow InterpolateBetweenAnchors. All
    // of them must exist before the first Intersect, which also reads the other line's tracer.
    for (const std::vector<int>& list : mLineLists) {
        for (int index : list) {
            GroupedLine& line = mContext.groups[index];
            line.tracer = MakeOVRefOfObject<GroupLineSegmentTracer>(line);
        }
    }
    const auto grid = MakeOVRefOfObject<GridPointPositionInfo>(int(rows.size()), int(columns.size()));
    for (int row = 0; row < grid->rowCount; ++row) {
        for (int column = 0; column < grid->columnCount; ++column) {
            // Columns are visited in sorted order, so the row's tracer can carry on from the last
            // crossing. Where no crossing is found, the cell still gets a point: the middle of the
            // row's current piece.
            mContext.groups[rows[row]].Intersect(mContext.groups[columns[column]], (*grid)[row][column]);
        }
    }
    return grid;
}

// Goes around the grid from the first row and column: along the first row, down the last column
// and back along the last row.
OVQuadPoints ResistDeformationByLines::CornersOf(const GridPointPositionInfo& grid) {
    const int lastRow = grid.rowCount - 1, lastColumn = grid.columnCount - 1;
    return {grid[0][0], grid[0][lastColumn], grid[lastRow][lastColumn], grid[lastRow][0]};
}

void ResistDeformationByLines::PublishGrid(const GridPointPositionInfo& grid, bool staysInImage) {
    constexpr int kFewestLines = 5;
    const int rows = grid.rowCount, columns = grid.columnCount;
    // With too few lines, mCrossingGrid stays as it was.
    if (rows < kFewestLines || columns < kFewestLines) return;
    const int step = MathUtils::truncate(mContext.moduleSize);
    mCrossingGrid = MakeOVRefOfObject<GridPointPositionInfo>(rows + 2, columns + 2);
    GridPointPositionInfo& out = *mCrossingGrid;
    const auto moved = [&](OVPoint_<int> point, int axis, int distance) {
        point[axis] += distance;
        if (staysInImage) point[axis] = std::clamp(point[axis], 0, mContext.Size(axis) - 1);
        return point;
    };
    // Crossings move in by one: grid[0][0] goes to out[1][1]. The ring lies one truncated module
    // outside, so with a step of 7 a point at x = 3 gets a neighbour at -4, or at 0 when clamped.
    for (int row = 1; row <= rows; ++row) {
        std::copy_n(grid[row - 1], columns, out[row] + 1);
        out[row][0] = moved(out[row][1], 0, -step);
        out[row][columns + 1] = moved(out[row][columns], 0, step);
    }
    for (int column = 1; column <= columns; ++column) {
        out[0][column] = moved(out[1][column], 1, -step);
        out[rows + 1][column] = moved(out[rows][column], 1, step);
    }
    // Corners take x from the ring's side column and y from its top or bottom row, so both loops
    // must have run.
    out[0][0] = {out[1][0].x, out[0][1].y};
    out[0][columns + 1] = {out[1][columns + 1].x, out[0][columns].y};
    out[rows + 1][columns + 1] = {out[rows][columns + 1].x, out[rows + 1][columns].y};
    out[rows + 1][0] = {out[rows][0].x, out[rows + 1][1].y};
}

}  // namespace orvane::lvx
