/*
 * Finds the finder pattern at each corner of a QR code and works out its module borders and the
 * places where the timing patterns leave it. For each corner, FitFinderPatternLines gathers the
 * lines near the expected centre, picks three nested squares from them and names their sides by
 * axis and border. Only then can the sides be cut into modules, because the cutting reads the
 * named groups; the cut points in turn serve to draw the missing borders and to find the exits.
 * Results go to mFinders, and drawn lines are appended to those of mContext.
 */
#include <algorithm>
#include <utility>

#include "deformation/gridfit/qr_grid.h"
#include "platform/base/mathutils.h"

// The finder patterns: three nested squares of contour lines each, from which all module borders inside follow.
namespace orvane::lvx {
namespace {

// The squares are 7, 5 and 3 modules wide, so their edges fall on these borders; 3 and 4 run
// through the dark middle and have no edge.
constexpr int kBorders[6] = {0, 1, 2, 5, 6, 7};  // those with a visible line

using PatternGroups = std::array<std::array<int, 8>, 2>;  // by axis and border
using Gaps = std::array<float, 5>;                        // between the visible borders
using ModuleShares = std::array<std::vector<float>, 3>;   // of the modules across the ring, its inside and the middle

// One list for each square, by its width of 7, 5 or 3 modules.
ModuleShares EvenShares() {
    return {std::vector<float>(7, 1 / 7.0f), std::vector<float>(5, 1 / 5.0f), std::vector<float>(3, 1 / 3.0f)};
}

// The sum must be above 0. Gaps of 10, 10, 33, 12 and 10 add up to 75: the middle gives three
// modules of 11, so the ring's shares are 10, 10, 11, 11, 11, 12 and 10 of 75, and those inside it
// 10, 11, 11, 11 and 12 of 55. The innermost square keeps even thirds, as no line inside it was
// measured.
ModuleShares SharesOf(const Gaps& gaps, float sum) {
    const float middle = gaps[2] / 3, inside = sum - gaps[0] - gaps[4];
    ModuleShares shares = EvenShares();
    shares[0] = {gaps[0] / sum, gaps[1] / sum, middle / sum, middle / sum, middle / sum, gaps[3] / sum, gaps[4] / sum};
    if (inside > 0) {
        shares[1] = {gaps[1] / inside, middle / inside, middle / inside, middle / inside, gaps[3] / inside};
    }
    return shares;
}

// Shares of the modules between the borders of each axis; even ones where lines don't lie beside each other.
std::array<ModuleShares, 2> MeasureModuleShares(const std::vector<GroupedLine>& groups, const PatternGroups& pattern) {
    Gaps gaps[2];
    float sums[2] = {0, 0};
    for (int axis : {0, 1}) {
        for (int i = 0; i < 5; ++i) {
            const GroupedLine &before = groups[pattern[axis][kBorders[i]]],
                              &behind = groups[pattern[axis][kBorders[i + 1]]];
            // Measured from the outer line of a pair, which is the longer one; between the two
            // edges of the middle either would do.
            const float gap = i < 3 ? before.AverageDistanceTo(behind) : behind.AverageDistanceTo(before);
            if (gap < 0) return {EvenShares(), EvenShares()};
            gaps[axis][i] = gap;
            sums[axis] += gap;
        }
        // Guards the divisions in SharesOf, and holds for a sum that isn't a number too.
        if (!(sums[axis] > 0)) return {EvenShares(), EvenShares()};
    }
    return {SharesOf(gaps[0], sums[0]), SharesOf(gaps[1], sums[1])};
}

int AngleOf(const OVPoint_<int>& from, const OVPoint_<int>& to) {
    return OV_LineSegmentEnhanced(from, to).CalcAngle() % 360;
}

// The mean along the shorter way round: 80 and 100 give 90, while 350 and 10 give (10 + 350 + 360)
// / 2 = 360, which becomes 0.
int MeanAngle(int a, int b) {
    if (a > b) std::swap(a, b);
    return b - a < 181 ? (a + b) / 2 : (a + b + 360) / 2 % 360;
}

}  // namespace

// Where the borders cross, measured along the borders between rows and along those between columns.
struct ResistDeformationQRCode::FinderPoints {
    FinderPoints() {
        for (auto* points : {&alongRows, &alongColumns}) {
            for (auto& row : *points) std::fill(std::begin(row), std::end(row), OVPoint_<int>(-1, -1));
        }
    }
    // Falls back to the row's point where no column line was cut. Border 6 between columns, for
    // example, reaches only from row 1 to row 6, so At(7, 6) comes from the lowest row border.
    const OVPoint_<int>& At(int row, int column) const {
        return alongColumns[row][column].x == -1 ? alongRows[row][column] : alongColumns[row][column];
    }
    OVPoint_<int> alongRows[8][8], alongColumns[8][8];  // row border, column border; x = -1 where no line passes
};

// A corner without nested squares, or with a side that belongs to no group, is passed over and its
// found flag tells. False comes back only on an early exit or when a side has no line at all, and
// the remaining corners are then left out.
bool ResistDeformationQRCode::FitFinderPatternLines() {
    constexpr float kWindowModules = 10, kCentreModules = 3.5f;
    constexpr int kInward[4][2] = {{1, 1}, {-1, 1}, {-1, -1}, {1, -1}};
    for (int corner = 0; corner < 4; ++corner) {
        if (mContext.IsNeedExiting()) return false;
        const FinderPatternRecord& record = mPatternRecords[corner];
        const bool isKnown = record.score > 0 && record.moduleSize > 0;
        const float moduleSize = isKnown ? record.moduleSize : mContext.moduleSize;
        OVPoint_<int> centre(MathUtils::truncate(record.centreX), MathUtils::truncate(record.centreY));
        if (!isKnown) {
            for (int axis : {0, 1}) {
                // Half the width of a finder inward from the corner: with modules of 10 pixels, a
                // top right corner at (400, 100) gives the centre (365, 135).
                centre[axis] = MathUtils::truncate(float(mWorkingCorners[corner][axis]) +
                                                   float(kInward[corner][axis]) * kCentreModules * moduleSize);
            }
        }
        const std::vector<int> candidates =
            mContext.FindLinesIn(BoxAround(centre, MathUtils::round(kWindowModules * moduleSize)));
        const auto squares = FindNestedSquares(candidates, moduleSize);
        if (!squares) continue;
        FinderLines& finder = mFinders[corner];
        if (!NameSides(*squares, finder)) return false;
        // CutFinderLines uses these groups as indices, so none of the twelve may be kNone.
        finder.found = std::all_of(std::begin(kBorders), std::end(kBorders), [&](int border) {
            return finder.groups[0][border] != kNone && finder.groups[1][border] != kNone;
        });
        if (!finder.found) continue;
        const FinderPoints points = CutFinderLines(finder);
        AddFinderLines(points, finder);
        FindTimingExits(corner, points, finder);
    }
    return true;
}

// From the outside: the edges of the dark ring, and of the dark middle.
std::optional<std::array<LineQuad, 3>> ResistDeformationQRCode::FindNestedSquares(const std::vector<int>& candidates,
                                                                                  float moduleSize) const {
    std::vector<LineQuad> quads =
        TraceLineQuads(mContext.lines, candidates, MathUtils::truncate(0.5f * moduleSize), true);
    const auto lengthOf = [this](const LineQuad& quad) {
        float length = 0;
        for (const LineQuad::Line& line : quad.lines) length += mContext.lines[line.index].GetRealLength();
        return length;
    };
    // Longest outline first, so that a square comes before those inside it and the loops below
    // need only look further down the list.
    std::stable_sort(quads.begin(), quads.end(),
                     [&](const LineQuad& a, const LineQuad& b) { return lengthOf(a) > lengthOf(b); });
    const auto contains = [](const LineQuad& outer, const LineQuad& inner) {
        const OV_Quad quad(outer.corners);
        return std::all_of(inner.corners.begin(), inner.corners.end(), [&quad](const OVPoint_<int>& corner) {
            return quad.CalcPointPositionRelation(corner) == QPR_INSIDE;
        });
    };
    // The first fit wins, which favours the largest outer square. Ink near the centre of the
    // innermost one rules out nested frames around an empty middle.
    for (size_t i = 0; i < quads.size(); ++i) {
        for (size_t j = i + 1; j < quads.size(); ++j) {
            if (!contains(quads[i], quads[j])) continue;
            for (size_t k = j + 1; k < quads.size(); ++k) {
                if (contains(quads[j], quads[k]) &&
                    mContext.HasForegroundNear(OV_Quad(quads[k].corners).GetCentralPoint(),
                                               MathUtils::truncate(0.25f * moduleSize))) {
                    return std::array<LineQuad, 3>{quads[i], quads[j], quads[k]};
                }
            }
        }
    }
    return std::nullopt;
}

// False when a side has no line of its own.
bool ResistDeformationQRCode::NameSides(const std::array<LineQuad, 3>& squares, FinderLines& finder) {
    // Borders 3 and 4 aren't named here and would otherwise keep what an earlier run left.
    for (auto* slots : {&finder.lines, &finder.groups}) {
        for (auto& axis : *slots) axis.fill(kNone);
    }
    for (int level = 0; level < 3; ++level) {
        const std::vector<LineQuad::Line>& lines = squares[level].lines;
        for (size_t i = 0; i < lines.size(); ++i) {
            // A side in several pieces: this piece's group takes in that of the next line, in
            // front if that one starts at the smaller coordinate. The slot itself is filled by the
            // piece that carries the side's name.
            if (lines[i].side == QS_CONTINUED) {
                const int own = mContext.GroupOf(lines[i].index),
                          next = mContext.GroupOf(lines[(i + 1) % lines.size()].index);
                if (own == kNone || next == kNone || own == next) continue;
                GroupedLine& group = mContext.groups[own];
                const int axis = group.direction;
                group.MergeGroup(next, mContext.groups[next].FirstPoint()[axis] < group.FirstPoint()[axis]);
                continue;
            }
            const int axis = lines[i].side < QS_LEFT ? 0 : 1;
            const bool isFirst = lines[i].side == QS_TOP || lines[i].side == QS_LEFT;
            // Level 0 gives borders 0 and 7, level 1 gives 1 and 6, level 2 gives 2 and 5. The
            // right side of the dark middle thus lands at index 5 - 2 = 3, which is border 5 of
            // axis 1.
            finder.lines[axis][kBorders[isFirst ? level : 5 - level]] = lines[i].index;
        }
    }
    for (int axis : {0, 1}) {
        for (int border : kBorders) {
            const int line = finder.lines[axis][border];
            if (line == kNone) return false;
            // Looked up only after all pieces have merged, so the line stored is the first segment
            // of the whole side.
            const int group = mContext.GroupOf(line);
            finder.groups[axis][border] = group;
            if (group != kNone) finder.lines[axis][border] = mContext.groups[group].segments.front();
        }
    }
    return true;
}

ResistDeformationQRCode::FinderPoints ResistDeformationQRCode::CutFinderLines(const FinderLines& finder) const {
    const std::array<ModuleShares, 2> shares = MeasureModuleShares(mContext.groups, finder.groups);
    FinderPoints points;
    for (int i = 0; i < 6; ++i) {
        const int border = kBorders[i], level = std::min(i, 5 - i);
        const auto cut = [&](int axis) {
            // A line along x is divided by the widths of the columns, which were measured between
            // the lines of the other axis, hence 1 - axis.
            return mContext.groups[finder.groups[axis][border]].PointsAtFractions(shares[1 - axis][level]);
        };
        const std::vector<OVPoint_<int>> row = cut(0), column = cut(1);
        for (int k = 0; k < std::ssize(row); ++k) {
            // Inner squares begin further in: the points of the dark middle start at index 2,
            // those of the light part at 1.
            points.alongRows[border][level + k] = row[k];
            points.alongColumns[level + k][border] = column[k];
        }
    }
    // Both lists know the corners of the squares. Each line ends at the other one's points.
    for (int i = 0; i < 8; ++i) {
        // At prefers alongColumns, so after the swap it returns the row line's point at a corner.
        // For 3 and 4 both entries are still -1 and nothing changes.
        std::swap(points.alongRows[i][i], points.alongColumns[i][i]);
        std::swap(points.alongRows[i][7 - i], points.alongColumns[i][7 - i]);
    }
    return points;
}

// The timing patterns leave the pattern at its last module towards the middle of the code.
void ResistDeformationQRCode::FindTimingExits(int corner, const FinderPoints& points, FinderLines& finder) {
    const bool isTop = corner == kTopLeft || corner == kTopRight, isLeft = corner == kTopLeft || corner == kBottomLeft;
    // For a top left finder this is the module between borders 6 and 7, leaving at border 7; for a
    // bottom right one it is the module between 0 and 1, leaving at border 0.
    const int row = isTop ? 6 : 0, column = isLeft ? 6 : 0;  // the modules in line with them
    const int rightEdge = isLeft ? 7 : 0, lowerEdge = isTop ? 7 : 0;
    const OV_LineSegmentEnhanced exits[2] = {
        {points.alongColumns[row][rightEdge], points.alongColumns[row + 1][rightEdge]},
        {points.alongRows[lowerEdge][column], points.alongRows[lowerEdge][column + 1]}};
    for (int axis : {0, 1}) {
        finder.anchors[axis] = exits[axis].GetMidPoint();
        // At least 1, even where both points coincide.
        finder.spans[axis] = std::max(MathUtils::round(exits[axis].GetRealLength()), 1);
    }
    // One border inside the edge, so that the angles lead out of the pattern, from 6 to 7 or from
    // 1 to 0. Each is the mean over the two borders of the timing module.
    const int insideRight = isLeft ? 6 : 1, insideLower = isTop ? 6 : 1;
    finder.angles[0] = MeanAngle(AngleOf(points.At(row, insideRight), points.At(row, rightEdge)),
                                 AngleOf(points.At(row + 1, insideRight), points.At(row + 1, rightEdge)));
    finder.angles[1] = MeanAngle(AngleOf(points.At(insideLower, column), points.At(lowerEdge, column)),
                                 AngleOf(points.At(insideLower, column + 1), points.At(lowerEdge, column + 1)));
}

int ResistDeformationQRCode::AddLine(const OVPoint_<int>& from, const OVPoint_<int>& to) {
    OV_ContourLine line;
    line.SetVertices(from, to);
    // lines and lineInfos share their indices and have to grow together.
    mContext.lines.push_back(line);
    mContext.lineInfos.emplace_back();
    return int(mContext.lines.size()) - 1;
}

// Borders inside dark or light parts have no contour; they are drawn between the known points.
void ResistDeformationQRCode::AddFinderLines(const FinderPoints& points, FinderLines& finder) {
    const auto& a = points.alongRows;
    const auto& b = points.alongColumns;
    // Across the dark ring, for the borders between its corners.
    for (int k = 1; k <= 6; ++k) {
        AddLine(a[0][k], a[1][k]);
        AddLine(a[6][k], a[7][k]);
        AddLine(b[k][0], b[k][1]);
        AddLine(b[k][6], b[k][7]);
    }
    // Across the light part. Border 3 between columns is made of five pieces, rows 0 to 1, 1 to 2,
    // 2 to 5, 5 to 6 and 6 to 7, while border 1 has a contour from 1 to 6 and needs only the two
    // across the ring.
    for (int k = 2; k <= 5; ++k) {
        AddLine(a[1][k], a[2][k]);
        AddLine(a[5][k], a[6][k]);
        AddLine(b[k][1], b[k][2]);
        AddLine(b[k][5], b[k][6]);
    }
    // Only the pieces through the dark middle are entered in the finder; they fill the two slots
    // that NameSides left at kNone.
    for (int k : {3, 4}) {
        finder.lines[1][k] = AddLine(a[2][k], a[5][k]);
        finder.lines[0][k] = AddLine(b[k][2], b[k][5]);
    }
}

}  // namespace orvane::lvx
