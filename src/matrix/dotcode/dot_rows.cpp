/*
 * Turns the loose dots of a zone into the rows of a grid. A line sweeps down the zone a module at
 * a time and is fitted to the dots it meets; then lines along both diagonals sweep outwards from
 * the dot nearest the centre and show where a row may lack a dot, which is added if the grey
 * picture agrees. Rows must come first, since the diagonals rely on the row number noted with each
 * dot. On the way the shared DotMarks change: dots are moved onto their row's line and marked as
 * assigned.
 */
#include "matrix/dotcode/dot_rows.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdlib>

#include "pipeline/decode_hints.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/base/ovlinesegmentalgorithm.h"

namespace orvane::lvx {
namespace {

// Reaching this makes the sweep fail; the rows aren't just cut off there.
constexpr size_t kMostRows = 200;

// The next point at the same stride: from (10, 10) to (14, 14) leads to (18, 18).
OVPoint_<int> Beyond(const OVPoint_<int>& from, const OVPoint_<int>& to) {
    return {2 * to.x - from.x, 2 * to.y - from.y};
}
int RoundTo(double value) { return MathUtils::round(static_cast<float>(value)); }

}  // namespace

void DotRow::Sort() {
    std::sort(dots.begin(), dots.end(), [](const OVPoint_<int>& a, const OVPoint_<int>& b) { return a.x < b.x; });
}
int DotRow::GetY(int x) const { return MathUtils::truncate(line.CalcY(x)); }

std::vector<DotRow> DotRowFinder::FindRows() {
    constexpr size_t kLeastRows = 5;
    // Counted with empty rows included; below, two rows are enough once the empty ones at the
    // bottom are gone. Dropping rows from the end leaves the row numbers in the records valid, and
    // empty rows in between stay because they keep the rows a module apart.
    if (!SweepRows() || mRows.size() < kLeastRows) return {};
    while (!mRows.empty() && mRows.back().dots.empty()) mRows.pop_back();
    if (mRows.size() < 2 || !SweepDiagonals()) return {};
    // The rows are moved out and the dots stay assigned, so a finder serves for one call.
    return std::move(mRows);
}

OV_LineSegmentEnhanced DotRowFinder::MakeFirstLine() const {
    const OVQuadPoints& v = mArea.GetVertices();
    const OVQuadEdges& edges = mArea.GetEdges();
    OV_LineSegmentEnhanced line(v[0], v[1]);
    const auto fold = [](int degrees, int limit) { return degrees > limit ? degrees - 2 * limit : degrees; };
    // When the upper and lower sides aren't parallel within a degree, the upper side is no guide
    // to the rows. Their direction is then halfway between the diagonals, less a right angle: 45
    // and 135 give 0.
    if (std::abs(fold(edges[0].GetAngle(360), 180) - fold(edges[2].GetAngle(180), 90)) > 1) {
        const int wanted = (mLattice.directions[0] + mLattice.directions[1]) / 2 - 90;
        line.Rotate(LSPA_MIDDLE, wanted - line.GetAngle(360));
        // The line must run from left to right, as the sweep counts on LSTD_RIGHT leading down.
        if (line.GetVertex(0).x > line.GetVertex(1).x) line.SwapVertices();
    }
    // From the border to the middle of the first row of modules.
    line.TranslateBasedOnDirection(LSTD_RIGHT, RoundTo(mLattice.pitch * 0.5));
    return line;
}

bool DotRowFinder::SweepRows() {
    constexpr int kMostEmptySteps = 50;
    constexpr size_t kLeastMarks = 3;
    const int end = mArea.GetEdges()[2].GetMidPoint().y, step = RoundTo(mLattice.pitch);
    int emptySteps = 0;
    for (OV_LineSegmentEnhanced line = MakeFirstLine(); line.GetMidPoint().y < end;) {
        if (IsStopped()) return false;
        const std::vector<int> marks = mMarks.CollectMarksNearLine(line, mLattice.pitch / 2, DotMarks::kUnassigned);
        // Until a first row is found, the line moves by half modules, and at least a pixel, in
        // search of three dots. After that a line without dots becomes a row too, so that row
        // numbers go on counting modules.
        if (mRows.empty() && marks.size() < kLeastMarks) {
            if (++emptySteps > kMostEmptySteps) return false;
            line.TranslateBasedOnDirection(LSTD_RIGHT, std::max(1, RoundTo(mLattice.pitch / 2)));
            continue;
        }
        if (mRows.size() == kMostRows || !AddRow(line, marks)) return false;
        // Going on from the fitted line lets the sweep follow a tilt and keeps rounding errors
        // from adding up.
        line = mRows.back().line;
        line.TranslateBasedOnDirection(LSTD_RIGHT, step);
    }
    return true;
}

bool DotRowFinder::AddRow(const OV_LineSegmentEnhanced& sweep, const std::vector<int>& marks) {
    constexpr size_t kLeastForLine = 4;
    DotRow row;
    row.line = sweep;
    // With fewer dots the direction of the sweep is more reliable than a fit, so the line stays as
    // it came.
    if (marks.size() >= kLeastForLine) {
        std::vector<OVPoint_<int>> points;
        for (int mark : marks) points.push_back(mMarks.points[mark]);
        OVLineSegmentAlgorithm::FitLine(row.line, points, mGrey.GetCols(), mGrey.GetRows());
        if (row.line.GetVertex(0).x > row.line.GetVertex(1).x) row.line.SwapVertices();
    }
    OVPoint_<int> left, right;
    const OVQuadEdges& edges = mArea.GetEdges();
    if (IntersectLineSegments(row.line, edges[3], left) >= SI_ON_NEITHER) return false;
    if (IntersectLineSegments(row.line, edges[1], right) >= SI_ON_NEITHER) return false;
    // The first vertex is the left end from here on, and the checks of a dot's place in the row
    // depend on it.
    if (left.x >= right.x) return false;
    row.line.SetVertices(left, right);

    // Collected afresh, as the fit may have moved the line. Dots of the row above are allowed
    // here; such a dot then gets this row's number, and RemoveDoubleMarks takes it out of the
    // upper row at the end.
    row.marks = mMarks.CollectMarksNearLine(row.line, mLattice.pitch / 2, DotMarks::kAll);
    for (int mark : row.marks) {
        OVPoint_<int>& point = mMarks.points[mark];
        // Just y changes. RemoveDoubleMarks finds the copies of a dot by its x, so that must stay
        // as it was.
        point.y = MathUtils::round(row.line.CalcY(point.x));
        mMarks.records[mark].row = static_cast<int>(mRows.size());
        mMarks.records[mark].assigned = true;
        row.dots.push_back(point);
    }
    row.Sort();
    FillGapsOfRow(row);
    mRows.push_back(std::move(row));
    return true;
}

void DotRowFinder::FillGapsOfRow(DotRow& row) const {
    // Neighbours in a row of a checkerboard are two columns apart. With columns of 10, a gap of 40
    // lacks one dot, and its middle is tested. A gap of 60 lacks two, and its middle would fall
    // where the checkerboard has no dot.
    const double px = mLattice.columnPitch, smallGap = 2.8 * px, largeGap = 5 * px;
    std::vector<OVPoint_<int>> added;
    const auto propose = [&](const OVPoint_<int>& a, const OVPoint_<int>& b, const OVPoint_<int>& candidate) {
        const bool isOnRow = candidate.x > row.line.GetVertex(0).x && candidate.x < row.line.GetVertex(1).x;
        // Gathered apart from the row, because a and b refer to elements of row.dots that an
        // insertion could move.
        if (isOnRow && !HasDotNear(row, candidate.x) && IsDotAt(a, b, candidate)) added.push_back(candidate);
    };
    for (size_t i = 0; i + 1 < row.dots.size(); ++i) {
        const OVPoint_<int>&a = row.dots[i], &b = row.dots[i + 1];
        const int gap = b.x - a.x;
        if (gap > smallGap && gap < largeGap) {
            propose(a, b, Truncated(MiddleOf(a, b)));
        } else if (gap >= largeGap) {
            propose(a, b, Beyond(a, b));
            if (i > 0 && a.x - row.dots[i - 1].x >= largeGap) propose(a, b, Beyond(b, a));
        }
    }
    row.dots.insert(row.dots.end(), added.begin(), added.end());
    row.Sort();
}

// Nearer than the two columns between neighbours, so with columns of 10 a dot at 100 blocks 88 to
// 112 but leaves 120 free.
bool DotRowFinder::HasDotNear(const DotRow& row, int x) const {
    return std::any_of(row.dots.begin(), row.dots.end(),
                       [&](const OVPoint_<int>& dot) { return std::abs(dot.x - x) <= 1.2 * mLattice.columnPitch; });
}

// Paper would be nearer to the grey between the dots than to theirs.
bool DotRowFinder::IsDotAt(const OVPoint_<int>& a, const OVPoint_<int>& b, const OVPoint_<int>& candidate) const {
    if (!mGrey.isValidPoint(candidate)) return false;
    const int dx = RoundTo(mLattice.columnPitch), dy = RoundTo(mLattice.rowPitch);
    double around = 0;
    int count = 0;
    // Around a dot's place, the four modules at its sides are empty in a checkerboard. Those
    // outside the picture are left out.
    for (const auto& [x, y] : {std::pair{0, -dy}, {0, dy}, {-dx, 0}, {dx, 0}}) {
        const OVPoint_<int> p(candidate.x + x, candidate.y + y);
        if (!mGrey.isValidPoint(p)) continue;
        around += MeanGreyAt(p);
        ++count;
    }
    if (count == 0) return false;
    const double value = MeanGreyAt(candidate), dots = (MeanGreyAt(a) + MeanGreyAt(b)) / 2;
    // Comparing distances works for dark dots and for light ones. With dots at 40 and surroundings
    // at 200, a value of 80 is a dot and 190 isn't. A tie, as on an even surface, adds nothing.
    return std::abs(value - dots) < std::abs(value - around / count);
}

double DotRowFinder::MeanGreyAt(const OVPoint_<int>& p) const {
    constexpr double kNothing = 255;
    // The square is about half a module wide, to stay within a dot: a pitch of 10 gives 4 by 4
    // pixels, from p - 2 to p + 1.
    const int half = std::max(1, MathUtils::truncate(mLattice.pitch / 4));
    const int left = std::max(p.x - half, 0), right = std::min(p.x + half, mGrey.GetCols());
    const int top = std::max(p.y - half, 0), bottom = std::min(p.y + half, mGrey.GetRows());
    if (left >= right || top >= bottom) return kNothing;
    int64_t sum = 0;
    for (int y = top; y < bottom; ++y) {
        const uint8_t* row = mGrey.ptr(y);
        for (int x = left; x < right; ++x) sum += row[x];
    }
    return double(sum) / ((right - left) * (bottom - top));
}

bool DotRowFinder::CutAtZone(OV_LineSegmentEnhanced& line) const {
    OVPoint_<int> top, bottom;
    if (!CalcLinesIntersection(line, mArea.GetEdges()[0], top)) return false;
    if (!CalcLinesIntersection(line, mArea.GetEdges()[2], bottom) || top == bottom) return false;
    // The upper end comes first, which lets AddMissingDiagonals pair the ends of two lines. On
    // failure the line is unchanged.
    line.SetVertices(top, bottom);
    return true;
}

bool DotRowFinder::SweepDiagonals() {
    const OVPoint_<int> centre = mArea.GetCentralPoint();
    // Starting on a real dot puts the first line on a diagonal of the grid. There is at least one
    // dot, since the first row needed three.
    const auto start = std::min_element(mMarks.points.begin(), mMarks.points.end(), [&](const auto& a, const auto& b) {
        return a.DistanceTo(centre) < b.DistanceTo(centre);
    });
    const double length = 1.414 * mArea.GetEdges()[1].GetRealLength();
    for (int family : {0, 1}) {
        OV_LineSegmentEnhanced line(centre, mLattice.directions[family], length);
        line.TranslateToPoint(*start, LSPA_MIDDLE);
        if (!CutAtZone(line)) return false;
        // Parallel diagonals are two columns apart. The step is set anew for each family, while
        // the forward sweep goes on with what the backward one has measured.
        mDiagonalStep = 2 * mLattice.columnPitch;
        for (bool isForward : {false, true}) {
            if (!SweepDiagonals(line, family, isForward)) return false;
        }
        // Needs the diagonals of both sweeps and their final step. The start diagonal is stored by
        // both sweeps, but two at the same place leave no room for one between them.
        AddMissingDiagonals(family);
    }
    RemoveDoubleMarks();
    return true;
}

// To the corner of the grid that the diagonals reach last.
bool DotRowFinder::SweepDiagonals(OV_LineSegmentEnhanced line, int family, bool isForward) {
    constexpr int kMostSteps = 200;
    // A diagonal that falls to the right and moves right leaves the grid at the upper right
    // corner, so family 0 going forward is checked against the first row; the other family or
    // sense uses the last row.
    const bool endsAtFirstRow = (family == 0) == isForward;
    const OV_LineSegmentEnhanced& row = (endsAtFirstRow ? mRows.front() : mRows.back()).line;
    const int corner = row.GetVertex(isForward ? 1 : 0).x, sense = isForward ? 1 : -1;
    const int direction = isForward ? LSTD_LARGER_X : LSTD_SMALLER_X;
    double distances = mDiagonalStep;
    int previous = 0;
    for (int steps = 1, columns = 1;; ++steps) {
        if (steps > kMostSteps || IsStopped()) return false;
        OVPoint_<int> crossing;
        if (!CalcLinesIntersection(line, row, crossing) || (crossing.x - corner) * sense > 0) return true;

        const Diagonal diagonal = FitDiagonal(line);
        StoreDiagonal(family, diagonal);
        const int middle = diagonal.line.GetMidPoint().x, distance = std::abs(middle - previous);
        // A mean that starts with the expected step as its first sample: 20 and then 24 give 22. A
        // distance of a column or less means that the fit fell back on the same diagonal, and
        // isn't counted.
        if (steps > 1 && distance > mLattice.columnPitch) {
            distances += distance;
            mDiagonalStep = distances / ++columns;
        }
        previous = middle;
        line = diagonal.line;
        // Moves by at least a pixel; if the fit keeps pulling the line back, kMostSteps ends the
        // sweep.
        line.TranslateBasedOnDirection(direction, std::max(1, RoundTo(mDiagonalStep)));
    }
}

// Laid through its dots when these reach far enough, else moved onto them.
DotRowFinder::Diagonal DotRowFinder::FitDiagonal(const OV_LineSegmentEnhanced& line) const {
    constexpr double kLeastSpan = 0.75;
    const double distance = mLattice.pitch / 2;
    // Dots that belong to no row are left out, as AddDotsOfDiagonal needs row numbers.
    Diagonal diagonal{line, mMarks.CollectMarksNearLine(line, distance, DotMarks::kOfRows)};
    if (diagonal.marks.empty()) return diagonal;
    std::vector<OVPoint_<int>> points;
    double offset = 0;
    for (int mark : diagonal.marks) {
        points.push_back(mMarks.points[mark]);
        offset += line.CalcDistanceToPoint(points.back()) / diagonal.marks.size();
    }
    const auto [top, bottom] = std::minmax_element(
        points.begin(), points.end(), [](const OVPoint_<int>& a, const OVPoint_<int>& b) { return a.y < b.y; });
    OV_LineSegmentEnhanced moved = line;
    // With 20 rows, a fit takes at least 11 dots that span more than three quarters of the line.
    // Fewer or closer ones could turn it, so it is just shifted by their mean offset and its dots
    // are collected again.
    if (points.size() < mRows.size() / 2 + 1 || top->DistanceTo(*bottom) <= kLeastSpan * line.GetRealLength()) {
        moved.TranslateBasedOnDirection(LSTD_RIGHT, offset);
        diagonal.marks = mMarks.CollectMarksNearLine(moved, distance, DotMarks::kOfRows);
    } else {
        OVLineSegmentAlgorithm::FitLine(moved, points, mGrey.GetCols(), mGrey.GetRows());
    }
    const bool isCut = CutAtZone(moved);
    // A line that misses the zone or ends outside the picture is dropped for the one passed in.
    if (isCut && mGrey.isValidPoint(moved.GetVertex(0)) && mGrey.isValidPoint(moved.GetVertex(1))) {
        diagonal.line = moved;
    }
    return diagonal;
}

void DotRowFinder::StoreDiagonal(int family, const Diagonal& diagonal) {
    std::vector<Diagonal>& stored = mDiagonals[family];
    const auto place = std::find_if(stored.begin(), stored.end(), [&](const Diagonal& other) {
        return other.line.GetMidPoint().x > diagonal.line.GetMidPoint().x;
    });
    stored.insert(place, diagonal);
    AddDotsOfDiagonal(diagonal);
}

void DotRowFinder::AddMissingDiagonals(int family) {
    // A copy, because StoreDiagonal inserts into the list while the loop refers to its lines.
    const std::vector<Diagonal> found = mDiagonals[family];
    for (size_t i = 0; i + 1 < found.size(); ++i) {
        const OV_LineSegmentEnhanced &a = found[i].line, &b = found[i + 1].line;
        // Middles at 100 and 160 with a step of 20 make three parts, so lines are added at 120 and
        // 140.
        const int parts = RoundTo((b.GetMidPoint().x - a.GetMidPoint().x) / mDiagonalStep);
        for (int part = 1; part < parts; ++part) {
            const auto between = [&](int vertex) {
                const OVPoint_<int>&p = a.GetVertex(vertex), &q = b.GetVertex(vertex);
                return OVPoint_<int>(p.x + (q.x - p.x) * part / parts, p.y + (q.y - p.y) * part / parts);
            };
            const OV_LineSegmentEnhanced line(between(0), between(1));
            StoreDiagonal(family, {line, mMarks.CollectMarksNearLine(line, mLattice.pitch / 2, DotMarks::kOfRows)});
        }
    }
}

void DotRowFinder::AddDotsOfDiagonal(const Diagonal& diagonal) {
    std::vector<int> marks = diagonal.marks;
    const auto rowOf = [&](int i) { return mMarks.records[marks[i]].row; };
    std::sort(marks.begin(), marks.end(),
              [this](int a, int b) { return mMarks.records[a].row < mMarks.records[b].row; });
    const int count = static_cast<int>(marks.size());
    // A diagonal has a place for a dot in each row that it crosses. Two dots with one row between
    // them point to their middle; two in neighbouring rows give the stride to the row above and
    // the row below. Dots in rows 3, 4 and 7 thus propose rows 2 and 5.
    for (int i = 0; i + 1 < count; ++i) {
        const OVPoint_<int>&a = mMarks.points[marks[i]], &b = mMarks.points[marks[i + 1]];
        const int rows = rowOf(i + 1) - rowOf(i);
        if (rows == 2) ProposeDot(rowOf(i) + 1, a, b, Truncated(MiddleOf(a, b)));
        if (rows != 1) continue;
        // One row back there is already a dot, and two rows back the place was proposed as a
        // middle.
        if (i == 0 || rowOf(i) - rowOf(i - 1) > 2) ProposeDot(rowOf(i) - 1, a, b, Beyond(b, a));
        if (i + 2 == count || rowOf(i + 2) - rowOf(i + 1) > 2) ProposeDot(rowOf(i + 1) + 1, a, b, Beyond(a, b));
    }
}

void DotRowFinder::ProposeDot(int row, const OVPoint_<int>& a, const OVPoint_<int>& b, const OVPoint_<int>& candidate) {
    // Going beyond the outermost dots can lead to row -1 or to one past the last.
    if (row < 0 || row >= static_cast<int>(mRows.size())) return;
    DotRow& target = mRows[row];
    const double margin = mLattice.columnPitch / 2;
    if (candidate.x <= target.line.GetVertex(0).x + margin || candidate.x >= target.line.GetVertex(1).x - margin)
        return;
    if (HasDotNear(target, candidate.x) || !IsDotAt(a, b, candidate)) return;
    // Goes into the row but not into the shared points, so lines are fitted to located dots alone.
    target.dots.push_back(candidate);
    target.Sort();
}

// Between two rows a dot may have been taken into both: the lower one keeps it.
void DotRowFinder::RemoveDoubleMarks() {
    for (int r = 0; r < static_cast<int>(mRows.size()); ++r) {
        DotRow& row = mRows[r];
        std::erase_if(row.marks, [&](int mark) {
            // The record holds the last row that took the dot, so a different number here means
            // that a lower row has it.
            if (mMarks.records[mark].row == r) return false;
            std::erase_if(row.dots, [&](const OVPoint_<int>& dot) { return dot.x == mMarks.points[mark].x; });
            return true;
        });
    }
}

}  // namespace orvane::lvx
