#include <algorithm>
#include <utility>

#include "deformation/gridfit/qr_grid.h"
#include "platform/base/mathutils.h"

// The finder patterns: three nested squares of contour lines each, from which all module borders inside follow.
namespace orvane::lvx {
namespace {

constexpr int kBorders[6] = {0, 1, 2, 5, 6, 7};  // those with a visible line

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
    const OVPoint_<int>& At(int row, int column) const {
        return alongColumns[row][column].x == -1 ? alongRows[row][column] : alongColumns[row][column];
    }
    OVPoint_<int> alongRows[8][8], alongColumns[8][8];  // row border, column border; x = -1 where no line passes
};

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
        finder.found = std::all_of(std::begin(kBorders), std::end(kBorders), [&](int border) {
            return finder.groups[0][border] != kNone && finder.groups[1][border] != kNone;
        });
        if (finder.found) MeasureFinder(corner, finder);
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
    std::stable_sort(quads.begin(), quads.end(),
                     [&](const LineQuad& a, const LineQuad& b) { return lengthOf(a) > lengthOf(b); });
    const auto contains = [](const LineQuad& outer, const LineQuad& inner) {
        const OV_Quad quad(outer.corners);
        return std::all_of(inner.corners.begin(), inner.corners.end(), [&quad](const OVPoint_<int>& corner) {
            return quad.CalcPointPositionRelation(corner) == QPR_INSIDE;
        });
    };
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
    for (auto* slots : {&finder.lines, &finder.groups}) {
        for (auto& axis : *slots) axis.fill(kNone);
    }
    for (int level = 0; level < 3; ++level) {
        const std::vector<LineQuad::Line>& lines = squares[level].lines;
        for (size_t i = 0; i < lines.size(); ++i) {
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
            finder.lines[axis][kBorders[isFirst ? level : 5 - level]] = lines[i].index;
        }
    }
    for (int axis : {0, 1}) {
        for (int border : kBorders) {
            const int line = finder.lines[axis][border];
            if (line == kNone) return false;
            const int group = mContext.GroupOf(line);
            finder.groups[axis][border] = group;
            if (group != kNone) finder.lines[axis][border] = mContext.groups[group].segments.front();
        }
    }
    return true;
}

void ResistDeformationQRCode::MeasureFinder(int corner, FinderLines& finder) {
    // Shares of the modules between the borders of one axis: of the whole ring, of what it encloses, of the middle.
    std::vector<float> shares[2][3];
    float distances[2][5], sums[2] = {0, 0};
    bool isMeasured = true;
    for (int axis : {0, 1}) {
        for (int i = 0; i < 5; ++i) {
            const GroupedLine &before = mContext.groups[finder.groups[axis][kBorders[i]]],
                              &behind = mContext.groups[finder.groups[axis][kBorders[i + 1]]];
            distances[axis][i] = i < 3 ? before.AverageDistanceTo(behind) : behind.AverageDistanceTo(before);
            isMeasured &= distances[axis][i] >= 0;
            sums[axis] += distances[axis][i];
        }
        isMeasured &= sums[axis] > 0;
    }
    for (int axis : {0, 1}) {
        shares[axis][0].assign(7, 1 / 7.0f);
        shares[axis][1].assign(5, 0.2f);
        shares[axis][2].assign(3, 1 / 3.0f);
        if (!isMeasured) continue;
        const float* d = distances[axis];
        const float middle = d[2] / 3, sum = sums[axis], inner = sum - d[0] - d[4];
        shares[axis][0] = {d[0] / sum, d[1] / sum, middle / sum, middle / sum, middle / sum, d[3] / sum, d[4] / sum};
        if (inner > 0) {
            shares[axis][1] = {d[1] / inner, middle / inner, middle / inner, middle / inner, d[3] / inner};
        }
    }

    FinderPoints points;
    for (int i = 0; i < 6; ++i) {
        const int border = kBorders[i], level = std::min(i, 5 - i);
        const auto cut = [&](int axis) {
            return mContext.groups[finder.groups[axis][border]].PointsAtFractions(shares[1 - axis][level]);
        };
        const std::vector<OVPoint_<int>> row = cut(0), column = cut(1);
        for (int k = 0; k < std::ssize(row); ++k) {
            points.alongRows[border][level + k] = row[k];
            points.alongColumns[level + k][border] = column[k];
        }
    }
    // Both lists know the corners of the squares. Each line ends at the other one's points.
    for (int i = 0; i < 8; ++i) {
        std::swap(points.alongRows[i][i], points.alongColumns[i][i]);
        std::swap(points.alongRows[i][7 - i], points.alongColumns[i][7 - i]);
    }
    AddFinderLines(points, finder);

    const bool isTop = corner == kTopLeft || corner == kTopRight, isLeft = corner == kTopLeft || corner == kBottomLeft;
    const int row = isTop ? 6 : 0, column = isLeft ? 6 : 0;           // the modules in line with the timing patterns
    const int rightEdge = isLeft ? 7 : 0, lowerEdge = isTop ? 7 : 0;  // where those leave the pattern
    const auto angleOf = [](const OVPoint_<int>& from, const OVPoint_<int>& to) {
        return OV_LineSegmentEnhanced(from, to).CalcAngle() % 360;
    };
    const OV_LineSegmentEnhanced rowEnd(points.alongColumns[row][rightEdge], points.alongColumns[row + 1][rightEdge]);
    const OV_LineSegmentEnhanced columnEnd(points.alongRows[lowerEdge][column],
                                           points.alongRows[lowerEdge][column + 1]);
    finder.anchors[0] = rowEnd.GetMidPoint();
    finder.anchors[1] = columnEnd.GetMidPoint();
    finder.spans[0] = std::max(MathUtils::round(rowEnd.GetRealLength()), 1);
    finder.spans[1] = std::max(MathUtils::round(columnEnd.GetRealLength()), 1);
    const int insideRight = isLeft ? 6 : 1, insideLower = isTop ? 6 : 1;
    finder.angles[0] = MeanAngle(angleOf(points.At(row, insideRight), points.At(row, rightEdge)),
                                 angleOf(points.At(row + 1, insideRight), points.At(row + 1, rightEdge)));
    finder.angles[1] = MeanAngle(angleOf(points.At(insideLower, column), points.At(lowerEdge, column)),
                                 angleOf(points.At(insideLower, column + 1), points.At(lowerEdge, column + 1)));
}

int ResistDeformationQRCode::AddLine(const OVPoint_<int>& from, const OVPoint_<int>& to) {
    OV_ContourLine line;
    line.SetVertices(from, to);
    mContext.lines.push_back(line);
    mContext.lineInfos.emplace_back();
    return int(mContext.lines.size()) - 1;
}

// Borders inside dark or light parts have no contour; they are drawn between the known points.
void ResistDeformationQRCode::AddFinderLines(const FinderPoints& points, FinderLines& finder) {
    const auto& a = points.alongRows;
    const auto& b = points.alongColumns;
    for (int k = 1; k <= 6; ++k) {
        AddLine(a[0][k], a[1][k]);
        AddLine(a[6][k], a[7][k]);
        AddLine(b[k][0], b[k][1]);
        AddLine(b[k][6], b[k][7]);
    }
    for (int k = 2; k <= 5; ++k) {
        AddLine(a[1][k], a[2][k]);
        AddLine(a[5][k], a[6][k]);
        AddLine(b[k][1], b[k][2]);
        AddLine(b[k][5], b[k][6]);
    }
    for (int k : {3, 4}) {
        finder.lines[1][k] = AddLine(a[2][k], a[5][k]);
        finder.lines[0][k] = AddLine(b[k][2], b[k][5]);
    }
}

}  // namespace orvane::lvx
