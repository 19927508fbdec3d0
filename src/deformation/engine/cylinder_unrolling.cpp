/*
 * Flattens a code in two passes of small perspective warps. The first lays a grid between the top
 * and the bottom curve and turns each cell into an upright rectangle, noting where the left and
 * right sides come to lie. The second fits parabolas to those notes and stretches each band
 * between two rows to the full width of a square. StraightRows carries the half-done image, the
 * grid and the two sides from one pass to the next. The tracked points go through both passes, so
 * they end up in the output's coordinates.
 */
#include "deformation/engine/cylinder_unrolling.h"

#include <algorithm>
#include <cmath>

#include "deformation/engine/cell_warp.h"
#include "deformation/engine/moving_points.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Pixels, except for kCells, which divides the code: at a width of 300 the columns aim at 30
// pixels, and the rows are a tenth of the height apart.
constexpr int kMargin = 10, kCells = 10, kNarrowestColumn = 10, kSmallestSide = 20;

// `from` has one point for each entry of StraightRows::columns, at the same index.
struct Row {
    int y;                            // in the unrolled image
    std::vector<OVPoint_<int>> from;  // its grid points in the source
};

// The code without its curved top and bottom.
struct StraightRows {
    OVMatrix image;
    std::vector<Row> rows;
    std::vector<int> columns;                // x of the grid columns
    std::vector<OVPoint_<int>> left, right;  // (y, x) of the code's other two sides
};

// The derivative of the parabola: with coefficients[1] = -0.2 and coefficients[2] = 0.001 the
// slope is zero at 100.
float SlopeOf(const SideModel& side, int running) {
    return float(side.coefficients[1] + 2 * side.coefficients[2] * running);
}

// Where a side sticks out farthest between its ends, beyond `outermost`.
int WithBulge(const SideModel& side, double first, double last, int outermost, int inward) {
    // The farthest point is the apex, where the slope is zero. With the coefficients 50, -0.2 and
    // 0.0005 that is at 200, where a left side stands at 30, so 30 replaces an outermost corner at
    // 50. A bend to the inside loses against the corner, and a straight side skips the division.
    const double curvature = side.coefficients[2], apex = curvature == 0 ? 0 : -side.coefficients[1] / (2 * curvature);
    if (!(first < apex && apex < last)) return outermost;
    const int bulge = MathUtils::round(SideModelAt(side, MathUtils::truncate(apex)));
    return inward > 0 ? std::min(outermost, bulge) : std::max(outermost, bulge);
}

// Columns end earlier where the top bends or is level, but none is narrower than the others.
std::vector<int> CutColumns(const SideModel& top, int first, int last, float width) {
    // From 0 to 125 with a width of 30, a level top is cut at 0, 30, 60, 90 and 125. After 120
    // only 5 pixels would be left, so that cut moves to the end instead of getting a neighbour.
    constexpr float kLevel = 0.001f, kBent = 0.05f;
    std::vector<int> cuts{first};
    float bend = 0;
    for (int x = first; x < last - 1; ++x) {
        // Sums up the change of slope since the last cut, weighted by x.
        bend += std::abs(float(2 * top.coefficients[2]) * float(x + 1));
        const int previous = cuts.back();
        const bool isWide = float(x - previous) > width;
        if (!isWide && std::abs(SlopeOf(top, x)) >= kLevel && bend <= kBent) continue;
        // Also moves the loop on to the cut. At a width of 30 that is 30 pixels after the previous
        // one where the top is level or bent, and 31 where the column merely got too wide.
        x = isWide ? x : std::min(MathUtils::truncate(float(previous) + width), last);
        if (x - previous < kNarrowestColumn) {  // the rest goes to the last column
            cuts.back() = x;
            break;
        }
        cuts.push_back(x);
        bend = 0;
    }
    if (float(last - cuts.back()) > width) cuts.push_back(last);
    return cuts;
}

// The order of corners throughout: top left, top right, bottom right, bottom left. IsWithin and
// the perspective transforms count on it.
OVQuadPoints RectangleOf(int left, int top, int right, int bottom) {
    return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
}

bool IsWithin(const OVPoint_<float>& p, const OVQuadPoints& box) {
    // The borders belong to the box, so a point on the line between two cells lies within both.
    return p.x >= float(box[0].x) && p.x <= float(box[1].x) && p.y >= float(box[0].y) && p.y <= float(box[3].y);
}

// The grid: equal steps down the code, and columns between the top and the bottom curve.
bool BuildUnwrapGrid(const OVMatrix& grey, const CodeSides& sides, const std::array<OVPoint_<double>, 4>& corners,
                     StraightRows& out) {
    const double width = std::max(corners[1].x - corners[0].x, corners[2].x - corners[3].x);
    const double height = std::max(corners[3].y - corners[0].y, corners[2].y - corners[1].y);
    // A height of at least 20 also keeps the row step at 2 pixels or more.
    if (!(width >= kSmallestSide && height >= kSmallestSide)) return false;
    const SideModel &top = sides[CSI_TOP].model, &bottom = sides[CSI_BOTTOM].model;
    // The corners alone would cut off a side that bends outwards, so its apex widens the range
    // before the margin is added.
    const int left = WithBulge(sides[CSI_LEFT].model, corners[0].y, corners[3].y,
                               MathUtils::truncate(std::min(corners[0].x, corners[3].x)), 1);
    const int right = WithBulge(sides[CSI_RIGHT].model, corners[1].y, corners[2].y,
                                MathUtils::truncate(std::max(corners[1].x, corners[2].x)), -1);
    const std::vector<int> cuts = CutColumns(top, std::max(left - kMargin, 0),
                                             std::min(right + kMargin, grey.GetCols() - 1), float(width) / kCells);
    // Two columns at least, as StraightenRows takes the left side from the first column and the
    // right side from the last. A level top over a code 80 pixels wide ends here too: its first
    // column would be 8 wide, less than kNarrowestColumn.
    if (cuts.size() < 3) return false;

    float length = 0;
    for (size_t i = 0; i < cuts.size(); ++i) {
        if (i > 0) {
            // Measured along the curve, chord by chord: 30 pixels across with a drop of 16 make
            // 34.
            length +=
                float(std::hypot(cuts[i] - cuts[i - 1], SideModelAt(top, cuts[i]) - SideModelAt(top, cuts[i - 1])));
        }
        // Truncated from the running sum, so the lost fractions don't add up over the columns.
        out.columns.push_back(MathUtils::truncate(length));
    }
    // A curve that runs off would ask for an image of any width.
    if (!(length <= 4 * float(grey.GetCols() + grey.GetRows()))) return false;

    const float step = float(height) / kCells;
    const int last = std::min(grey.GetRows() - 1, MathUtils::truncate(height) + 2 * kMargin);
    // When the steps miss `last`, one more row is put there, unless its cell would be under 2
    // pixels high. In a high enough image, a height of 205 gives a step of 20.5 and a `last` of
    // 225; after the row at 205 comes 225.5, which is held at 225.
    for (float y = 0; y <= float(last) || y - float(last) <= step - 2; y += step) {
        Row row{MathUtils::truncate(std::min(y + 0.5f, float(last))), {}};
        for (const int x : cuts) {
            // Measured anew at each column, so a row lies at the same share of the way between
            // both curves in all of them. With `from` 40, `to` 260 and `last` 220, row 110 comes
            // from 150.
            const int from = MathUtils::truncate(std::max(SideModelAt(top, x) - kMargin, 0.0f));
            const int to = MathUtils::truncate(std::min(SideModelAt(bottom, x) + kMargin, float(grey.GetRows() - 1)));
            row.from.emplace_back(
                x, MathUtils::truncate(float(to - from) / float(last) * float(row.y) + float(from) + 0.5f));
        }
        out.rows.push_back(std::move(row));
    }
    out.image = OVMatrix(last, out.columns.back() + 1, OVMatrix::k8U);
    return !out.image.empty();
}

void StraightenRows(const OVMatrix& grey, const CodeSides& sides, std::vector<OVPoint_<int>>& trackedPoints,
                    StraightRows& out) {
    MovingPoints tracked(trackedPoints);
    const size_t lastColumn = out.columns.size() - 1;
    for (size_t column = 1; column <= lastColumn; ++column) {
        for (size_t row = 1; row < out.rows.size(); ++row) {
            const Row &above = out.rows[row - 1], &below = out.rows[row];
            const OVQuadPoints from = {above.from[column - 1], above.from[column], below.from[column],
                                       below.from[column - 1]};
            const OVQuadPoints to = RectangleOf(out.columns[column - 1], above.y, out.columns[column], below.y);
            const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(from, to);
            // A cell takes the points that its own transform brings into its rectangle.
            tracked.MoveWith(*transform, [&](const auto&, const auto& moved) { return IsWithin(moved, to); });
            // The outer columns supply the left and right sides, one point per cell at its lower
            // edge. y goes first because these sides are fitted as x over y.
            if (column == 1 || column == lastColumn) {
                const int y = column == 1 ? from[3].y : from[2].y;
                const SideModel& side = sides[column == 1 ? CSI_LEFT : CSI_RIGHT].model;
                const OVPoint_<float> edge = MapPoint(*transform, {SideModelAt(side, y), float(y)});
                (column == 1 ? out.left : out.right)
                    .emplace_back(MathUtils::truncate(edge.y + 0.5f), MathUtils::truncate(edge.x + 0.5f));
            }
            WarpCellByPerspective(grey, out.image, *transform, to[0].x, to[0].y, to[2].x, to[2].y);
        }
    }
}

OVRef<OVMatrix> StretchRows(const StraightRows& code, std::vector<OVPoint_<int>>& trackedPoints) {
    SideModel left, right;
    if (!FitSideModel(code.left, SideModel::kParabola, left) ||
        !FitSideModel(code.right, SideModel::kParabola, right)) {
        return nullptr;
    }
    // The longer dimension, so neither is shrunk. With 220 rows and 300 columns the side is 300,
    // and row 110 goes to 150.
    const int side = std::max(code.image.GetRows(), code.image.GetCols());
    const float scale = float(side) / float(code.image.GetRows());
    const auto output = MakeOVRefOfObject<OVMatrix>(side, side, OVMatrix::k8U);
    if (output->empty()) return nullptr;
    const auto leftAt = [&](int y) {
        return MathUtils::truncate(std::max(SideModelAt(left, y) + 0.5f - kMargin, 0.0f));
    };
    const auto rightAt = [&](int y) {
        return MathUtils::truncate(std::min(SideModelAt(right, y) + 0.5f + kMargin, float(code.image.GetCols())));
    };
    MovingPoints tracked(trackedPoints);
    for (size_t row = 1; row < code.rows.size(); ++row) {
        const int above = code.rows[row - 1].y, below = code.rows[row].y;
        const OVQuadPoints from = {
            {{leftAt(above), above}, {rightAt(above), above}, {rightAt(below), below}, {leftAt(below), below}}};
        // A band's lower edge is rounded like the upper edge of the next one, which leaves no gap
        // between them.
        const OVQuadPoints to = RectangleOf(0, MathUtils::truncate(float(above) * scale + 0.5f), side,
                                            std::min(side, MathUtils::truncate(float(below) * scale + 0.5f)));
        const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(from, to);
        tracked.MoveWith(*transform, [&](const auto&, const auto& moved) { return IsWithin(moved, to); });
        WarpCellByPerspective(code.image, *output, *transform, to[0].x, to[0].y, to[2].x, to[2].y);
    }
    return output;
}

}  // namespace

OVRef<OVMatrix> UnrollCylinder(const OVMatrix& greyImage, const CodeSides& sides,
                               const std::array<OVPoint_<double>, 4>& corners,
                               std::vector<OVPoint_<int>>& trackedPoints) {
    StraightRows code;
    if (!BuildUnwrapGrid(greyImage, sides, corners, code)) return nullptr;
    // Needs the grid and fills `left` and `right` for StretchRows, so it has to run between the
    // two. It moves the tracked points even if StretchRows then returns null, so a caller that
    // needs the old ones must pass a copy.
    StraightenRows(greyImage, sides, trackedPoints, code);
    return StretchRows(code, trackedPoints);
}

}  // namespace orvane::lvx
