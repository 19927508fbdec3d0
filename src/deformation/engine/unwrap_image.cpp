/*
 * Redraws a bent code as an upright image in two passes of small perspective cells. The first pass
 * maps the grid from the source into an image with straight top and bottom, and carries places on
 * the left and right sides along. MeasureSide turns the distances between the carried places into
 * output rows, and the second pass spans its cells between the two sides. Tracked points go
 * through the cell transforms of both passes, so they end in the coordinates of the output. Each
 * step in Draw fills what the next one reads, so their order is fixed.
 */
#include "deformation/engine/unwrap_image.h"

#include <algorithm>

#include "deformation/engine/cell_warp.h"
#include "deformation/engine/moving_points.h"
#include "platform/base/ovquad.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

using Place = OVPoint_<float>;
using Cell = std::array<Place, 4>;

Place Between(const Place& a, const Place& b, float share) {
    return {(1 - share) * a.x + share * b.x, (1 - share) * a.y + share * b.y};
}

OVQuadPoints Truncate(const Cell& cell) {
    return {TruncatePoint(cell[0]), TruncatePoint(cell[1]), TruncatePoint(cell[2]), TruncatePoint(cell[3])};
}

// Places along the left or the right side, one a grid row, first in the source and then in the unwrapped image.
struct SidePlaces {
    std::vector<Place> source;
    // In the order in which the cells find them, until MeasureSide sorts them from top to bottom.
    std::vector<OVPoint_<int>> unwrapped;
    std::vector<float> rows;  // in the output, without its scale
};

// Serves a single Draw, as the point lists are only ever added to. It keeps references to the
// source, the grid, the sides and the tracked points, which must outlive it.
class Unwrapping {
public:
    Unwrapping(const OVMatrix& source, const UnwrapGrid& grid, const CodeSides& sides,
               std::vector<OVPoint_<int>>& trackedPoints)
        : mSource(source),
          mGrid(grid),
          mSides(sides),
          mTracked(trackedPoints),
          mUnwrapped(grid.unwrappedHeight, grid.unwrappedWidth, OVMatrix::k8U) {}

    OVRef<OVMatrix> Draw(bool squareOutput) {
        if (mUnwrapped.empty()) return nullptr;
        PlaceGridPoints();
        // Corners run clockwise from the top left, so the left side joins 0 and 3 and the right
        // side 1 and 2.
        PlaceSide(CSI_LEFT, 0, 3, mLeft);
        PlaceSide(CSI_RIGHT, 1, 2, mRight);
        if (!UnwrapRows()) return nullptr;
        if (!MeasureSide(mLeft) || !MeasureSide(mRight)) return nullptr;
        return UnwrapColumns(squareOutput);
    }

private:
    size_t PointIndex(int row, int column) const { return size_t(row) * size_t(mGrid.columnCount) + size_t(column); }
    void PlaceGridPoints();
    void PlaceSide(int side, int topCorner, int bottomCorner, SidePlaces& places) const;
    bool UnwrapRows();
    bool MeasureSide(SidePlaces& places) const;
    OVRef<OVMatrix> UnwrapColumns(bool squareOutput);

    const OVMatrix& mSource;
    const UnwrapGrid& mGrid;
    const CodeSides& mSides;
    std::vector<OVPoint_<int>>& mTracked;
    OVMatrix mUnwrapped;                    // straight top and bottom
    std::vector<OVPoint_<int>> mFrom, mTo;  // grid points in the source and in that image
    SidePlaces mLeft, mRight;
};

// Pairs each grid point's place in the source with its place in the unwrapped image. Columns keep
// their x in the source and are stretched between the two curves; in the unwrapped image they are
// spaced by arc weight.
void Unwrapping::PlaceGridPoints() {
    const float width = float(mGrid.unwrappedWidth), height = float(mGrid.unwrappedHeight);
    for (int row = 0; row < mGrid.rowCount; ++row) {
        for (int column = 0; column < mGrid.columnCount; ++column) {
            const size_t index = PointIndex(row, column);
            const OVPoint_<int>& cut = mGrid.gridPoints[index];
            const int x = cut.x + mGrid.xOffset;
            const int top = MathUtils::truncate(SideModelAt(mSides[CSI_TOP].model, x) - mGrid.margin);
            const int bottom = MathUtils::truncate(SideModelAt(mSides[CSI_BOTTOM].model, x) + mGrid.margin);
            // Row positions are scaled to the height of this column. With top 40, bottom 280 and
            // an unwrapped height of 200, position 50 lies at 1.2 * 50 + 40 + 0.5 and becomes 100.
            const float y = float(bottom - top) / height * float(cut.y) + float(top) + 0.5f;
            mFrom.emplace_back(x, MathUtils::truncate(y));
            // Builds on the point to the left, so columns must be placed in order. With a width of
            // 300, a first cut of 0 and weights 0, 0.3, 0.3 and 0.4 the columns land at 0, 90, 180
            // and 300. A first cut above 0 shifts the whole row, and the min then keeps its end
            // inside the width.
            const float along = column == 0 ? float(cut.x) : width * mGrid.arcWeights[index] + float(mTo[index - 1].x);
            mTo.emplace_back(MathUtils::truncate(std::min(width, along)), cut.y);
        }
    }
}

// From corner to corner, beyond which the margin lies.
void Unwrapping::PlaceSide(int side, int topCorner, int bottomCorner, SidePlaces& places) const {
    const float height = float(mGrid.unwrappedHeight);
    const auto corner = [&](int i) {
        return Place(float(mGrid.corners[size_t(i)].x), float(mGrid.corners[size_t(i)].y));
    };
    const Place top = corner(topCorner), bottom = corner(bottomCorner);
    const float first = top.y - mGrid.margin, last = bottom.y + mGrid.margin;
    bool hasBottom = false;
    for (int row = 0; row < mGrid.rowCount; ++row) {
        const float y = float(mGrid.gridPoints[PointIndex(row, 0)].y);
        // Row 0 takes the top corner itself, and the first later row nearer than the margin to the
        // lower edge takes the bottom corner; rows after that run on into the margin. Each row
        // adds exactly one place, a count that MeasureSide relies on.
        if (row == 0) {
            places.source.push_back(top);
        } else if (!hasBottom && height - y < mGrid.margin) {
            places.source.push_back(bottom);
            hasBottom = true;
        } else {
            // With corners at y 50 and 150, margin 7 and height 114 the source runs from 43 to
            // 157, so y = 20 gives 63.
            const float sourceY = (last - first) / height * y + first;
            places.source.emplace_back(
                float(MathUtils::truncate(SideModelAt(mSides[size_t(side)].model, MathUtils::truncate(sourceY)))),
                sourceY);
        }
    }
}

// Works down one column of cells after another. One transform per cell moves the pixels, the
// tracked points and the side places, so all three stay aligned.
bool Unwrapping::UnwrapRows() {
    MovingPoints tracked(mTracked);
    SidePlaces* const sides[2] = {&mLeft, &mRight};
    std::vector<bool> isMapped[2] = {std::vector<bool>(mLeft.source.size()), std::vector<bool>(mRight.source.size())};
    for (int column = 1; column < mGrid.columnCount; ++column) {
        for (int row = 1; row < mGrid.rowCount; ++row) {
            const size_t indices[4] = {PointIndex(row - 1, column - 1), PointIndex(row - 1, column),
                                       PointIndex(row, column), PointIndex(row, column - 1)};
            const OVQuadPoints from = {mFrom[indices[0]], mFrom[indices[1]], mFrom[indices[2]], mFrom[indices[3]]};
            const OVQuadPoints to = {mTo[indices[0]], mTo[indices[1]], mTo[indices[2]], mTo[indices[3]]};
            const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(from, to);
            OV_Quad cell(from);
            // Widened a little, so that a point on the edge between two cells isn't lost to
            // rounding.
            cell.ExpandQuad(1);
            const auto isInside = [&](const OVPoint_<int>& p, const Place&) {
                return cell.CalcPointPositionRelation(p) != QPR_OUTSIDE;
            };
            const CellBorders borders{column == 1, row == 1, column > 1 && column == mGrid.columnCount - 1,
                                      row > 1 && row == mGrid.rowCount - 1};
            if (!WarpQuadCellByPerspective(mSource, mUnwrapped, *transform, to, borders)) return false;
            tracked.MoveWith(*transform, isInside);
            for (int side = 0; side < 2; ++side) {
                for (size_t i = 0; i < sides[side]->source.size(); ++i) {
                    const Place& place = sides[side]->source[i];
                    // Neighbouring cells can both hold a place. Only the first one maps it, as a
                    // second entry would spoil the count of one place a row.
                    if (isMapped[side][i] || !isInside(TruncatePoint(place), place)) continue;
                    const Place mapped = MapPoint(*transform, place);
                    sides[side]->unwrapped.push_back(TruncatePoint({mapped.x + 0.5f, mapped.y + 0.5f}));
                    isMapped[side][i] = true;
                }
            }
        }
    }
    return true;
}

// Spreads the rows by the length along the side.
bool Unwrapping::MeasureSide(SidePlaces& places) const {
    std::vector<OVPoint_<int>>& found = places.unwrapped;
    // Entry i stands for grid row i from here on, so a side with a place that no cell held is of
    // no use.
    if (int(found.size()) != mGrid.rowCount) return false;
    // A side that leans over several columns is found column by column, which needn't be from top
    // to bottom.
    std::ranges::stable_sort(found, {}, &OVPoint_<int>::y);
    const int height = MathUtils::truncate(float(mGrid.unwrappedHeight) - 2 * mGrid.margin);
    places.rows.push_back(0);
    for (size_t i = 1; i < found.size(); ++i)
        places.rows.push_back(places.rows.back() + float(found[i].DistanceTo(found[i - 1])));
    const float total = places.rows.back();
    // A single row or places that all coincide have no length to divide by.
    if (!(total > 0)) return false;
    // Distances of 30 and 10 with margin 7 and height 100 give the rows 7, 82 and 107.
    for (float& row : places.rows) row = mGrid.margin + float(height) * row / total;
    return true;
}

OVRef<OVMatrix> Unwrapping::UnwrapColumns(bool squareOutput) {
    constexpr float kSmallestScale = 1.05f;
    int width = mGrid.unwrappedWidth, height = mGrid.unwrappedHeight;
    float scale = 1;
    if (squareOutput) {
        // The longer side sets the square. A 300 by 200 image becomes 300 by 300 with its rows
        // stretched by 1.5; at 204 by 200 the factor is 1.02, so the rows keep their spacing. A
        // tall image keeps its rows and gets wider columns instead.
        const int side = std::max(width, height);
        scale = float(side) / float(height);
        if (scale < kSmallestScale) scale = 1;
        width = height = side;
    }
    const auto output = MakeOVRefOfObject<OVMatrix>(height, width, OVMatrix::k8U);
    if (output->empty()) return nullptr;

    MovingPoints tracked(mTracked);
    // As many cells across as down. MeasureSide has already refused sides with fewer than two
    // rows, so this is at least 1.
    const int count = mGrid.rowCount - 1;
    const float columnWidth = float(MathUtils::truncate(float(width) - 2 * mGrid.margin)) / float(count);
    const auto sidePlace = [](const SidePlaces& side, int row) {
        const OVPoint_<int>& p = side.unwrapped[size_t(row)];
        return Place(float(p.x), float(p.y));
    };
    // A row in the unwrapped image is the straight line between its left and right places, divided
    // evenly.
    const auto sourceAt = [&](int row, int column) {
        return Between(sidePlace(mLeft, row), sidePlace(mRight, row), float(column) / float(count));
    };
    const auto outputAt = [&](int row, int column) {
        const float share = float(column) / float(count);
        // The two sides may have measured the same row differently. With 40 on the left, 48 on the
        // right, a share of 0.25 and a scale of 1.5 it lies at 42 * 1.5 = 63.
        return Place(mGrid.margin + float(column) * columnWidth,
                     scale * ((1 - share) * mLeft.rows[size_t(row)] + share * mRight.rows[size_t(row)]));
    };
    for (int row = 1; row <= count; ++row) {
        for (int column = 0; column < count; ++column) {
            const Cell from = {sourceAt(row - 1, column), sourceAt(row - 1, column + 1), sourceAt(row, column + 1),
                               sourceAt(row, column)};
            const Cell to = {outputAt(row - 1, column), outputAt(row - 1, column + 1), outputAt(row, column + 1),
                             outputAt(row, column)};
            const CellBorders borders{column == 0, row == 1, column > 0 && column == count - 1,
                                      row > 1 && row == count};
            const OVRef<OVMatrix> transform = OVTransform::GetPerspectiveTransform(from, to);
            if (!WarpQuadCellByPerspective(mUnwrapped, *output, *transform, Truncate(to), borders)) return nullptr;
            // Here a tracked point belongs to the cell in whose output box it lands, unlike the
            // first pass, which tests it in the source. Border cells reach to the image edge, so
            // that points in the margin move too.
            const int left = borders.left ? 0 : MathUtils::truncate(to[0].x);
            const int right = borders.right ? width : MathUtils::truncate(to[1].x);
            const int top = borders.top ? 0 : MathUtils::truncate(std::min(to[0].y, to[1].y) + 0.5f);
            const int bottom = borders.bottom
                                   ? height
                                   : MathUtils::truncate(std::min(std::max(to[2].y, to[3].y) + 0.5f, float(height)));
            tracked.MoveWith(*transform, [&](const OVPoint_<int>&, const Place& p) {
                return p.x >= float(left) && p.x <= float(right) && p.y >= float(top) && p.y <= float(bottom);
            });
        }
    }
    return output;
}

}  // namespace

OVRef<OVMatrix> UnwrapCodeImage(const OVMatrix& source, const UnwrapGrid& grid, const CodeSides& sides,
                                bool squareOutput, std::vector<OVPoint_<int>>& trackedPoints) {
    // The first four points are overwritten with the grid's corners in source coordinates; further
    // ones start from where the caller put them. A shorter list is filled as far as it goes.
    for (size_t i = 0; i < std::min(trackedPoints.size(), grid.corners.size()); ++i) {
        trackedPoints[i] = {MathUtils::truncate(grid.corners[i].x), MathUtils::truncate(grid.corners[i].y)};
    }
    return Unwrapping(source, grid, sides, trackedPoints).Draw(squareOutput);
}

}  // namespace orvane::lvx
