/*
 * Redraws a bent grid of cells as an even, upright one. A common cell size is measured from the
 * grid's outline, then each block of cells is warped by its own perspective transform into its
 * place in a white image. Grid points bound the cells, so there is one cell fewer than points in
 * each direction. The zone and the output are written at the end, after the size checks.
 */
#include "deformation/engine/deskewed_image.h"

#include <algorithm>
#include <array>

#include "deformation/engine/cell_warp.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

constexpr int kFewestCells = 5, kSmallestSide = 9, kWhite = 255;
constexpr int kCellsPerBlock = 30;  // a grid of so many cells is drawn in blocks of two by two

using Grid = GridPointPositionInfo;

// The side of a cell, from the extent of the whole grid.
float MeasurePitch(const Grid& grid, int scale, int largestModule) {
    const int rows = grid.rowCount - 1, columns = grid.columnCount - 1;
    int left = grid[0][0].x, right = grid[0][columns].x, top = grid[0][0].y, bottom = grid[rows][0].y;
    // The outline may bulge, so the whole outer columns and rows are searched, not just the four
    // corner points.
    for (int r = 0; r <= rows; ++r) {
        left = std::min(left, grid[r][0].x);
        right = std::max(right, grid[r][columns].x);
    }
    for (int c = 0; c <= columns; ++c) {
        top = std::min(top, grid[0][c].y);
        bottom = std::max(bottom, grid[rows][c].y);
    }
    // With x from 0 to 127, 8 columns and a scale of 2, a cell is 8 pixels wide. The smallest
    // value wins, as one pitch serves both directions.
    const float width = float(right - left + 1) / float(columns) / float(scale);
    const float height = float(bottom - top + 1) / float(rows) / float(scale);
    return std::min({width, height, float(largestModule)});
}

void DrawBlock(const OVMatrix& source, const Grid& grid, const OVPoint_<int>& first, const OVPoint_<int>& end,
               float pitch, OVMatrix& out) {
    // Rounded from the index, not added up, so neighbouring blocks share their borders: at a pitch
    // of 7.6 these lie at 0, 8 and 15.
    const OVPoint_<int> topLeft(MathUtils::round(first.x * pitch), MathUtils::round(first.y * pitch));
    const OVPoint_<int> bottomRight(MathUtils::round(end.x * pitch), MathUtils::round(end.y * pitch));
    const OVQuadPoints from = {grid[first.y][first.x], grid[first.y][end.x], grid[end.y][end.x], grid[end.y][first.x]};
    const OVQuadPoints to = {topLeft, {bottomRight.x, topLeft.y}, bottomRight, {topLeft.x, bottomRight.y}};
    WarpCellByPerspective(source, out, *OVTransform::GetPerspectiveTransform(from, to), topLeft.x, topLeft.y,
                          bottomRight.x, bottomRight.y);
}

}  // namespace

bool DrawGridUpright(const OVMatrix& source, const Grid& grid, bool hasCorners, int scale, int largestModule,
                     LVX_CodeArea& codeArea, OVRef<OVMatrix>& outImage) {
    const int rows = grid.rowCount - 1, columns = grid.columnCount - 1;
    // Has to come before MeasurePitch, which divides by the number of cells and by `scale`.
    if (rows < kFewestCells || columns < kFewestCells || scale < 1) return false;
    const float pitch = MeasurePitch(grid, scale, largestModule);
    const int width = MathUtils::round(float(columns) * pitch), height = MathUtils::round(float(rows) * pitch);
    if (width < kSmallestSide || height < kSmallestSide) return false;

    const auto image = MakeOVRefOfObject<OVMatrix>(height, width, OVMatrix::k8U, kWhite);
    // With known corners, 29 columns are drawn one by one, 30 in steps of 2 and 60 in steps of 3.
    const int blockColumns = hasCorners ? columns / kCellsPerBlock + 1 : 1;
    const int blockRows = hasCorners ? rows / kCellsPerBlock + 1 : 1;
    for (int column = 0; column < columns; column += blockColumns) {
        for (int row = 0; row < rows; row += blockRows) {
            // The last block is cut short where the steps don't come out even.
            const OVPoint_<int> end(std::min(column + blockColumns, columns), std::min(row + blockRows, rows));
            DrawBlock(source, grid, {column, row}, end, pitch, *image);
        }
    }
    // One cell in from each border: 8 cells at a pitch of 10 put the zone from 10 to 70.
    const int margin = MathUtils::round(pitch);
    const int right = MathUtils::round(float(width) - pitch), bottom = MathUtils::round(float(height) - pitch);
    codeArea.imageWidth = width;
    codeArea.imageHeight = height;
    codeArea.SetVertices({{{margin, margin}, {right, margin}, {right, bottom}, {margin, bottom}}});
    codeArea.moduleSize = pitch;
    outImage = image;
    return true;
}

}  // namespace orvane::lvx
