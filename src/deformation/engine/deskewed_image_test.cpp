/*
 * Draws a chessboard on a wavy grid, straightens it and checks the colour in the middle of every
 * cell. Board and grid points come from the same wave, so the expected colour follows from row and
 * column alone. The other tests make sure that a grid that is too small leaves zone and output as
 * they were, and that the cell warps refuse a singular transform.
 */
#include "deformation/engine/deskewed_image.h"

#include <gtest/gtest.h>

#include <cmath>

#include "deformation/engine/cell_warp.h"

namespace orvane::lvx {
namespace {

// A chessboard drawn over the cells of a wavy grid.
struct WavyBoard {
    // The border of one cell on each side leaves room for the wave, which reaches half a cell.
    WavyBoard(int rows, int columns, int cell)
        : image((rows + 2) * cell, (columns + 2) * cell, OVMatrix::k8U, 255), grid(rows + 1, columns + 1) {
        const auto wave = [&](int along) { return cell / 2.0 * std::sin(along / (4.0 * cell)); };
        for (int y = 0; y < image.GetRows(); ++y) {
            for (int x = 0; x < image.GetCols(); ++x) {
                // Takes the wave off the pixel to find its cell, while the grid points below add
                // it.
                const int column = int(std::floor((x - cell - wave(y)) / cell)),
                          row = int(std::floor((y - cell - wave(x)) / cell));
                if ((row + column) % 2 == 0) image.ptr(y)[x] = 0;
            }
        }
        for (int r = 0; r <= rows; ++r) {
            for (int c = 0; c <= columns; ++c) {
                double x = (c + 1) * cell, y = (r + 1) * cell;
                // x depends on y and y on x, so both are found by repetition. The wave's slope is
                // at most 1/8, so the error shrinks quickly from round to round.
                for (int i = 0; i < 30; ++i) {
                    x = (c + 1) * cell + wave(int(y));
                    y = (r + 1) * cell + wave(int(x));
                }
                grid[r][c] = {int(std::lround(x)), int(std::lround(y))};
            }
        }
    }
    OVMatrix image;
    GridPointPositionInfo grid;
};

// The board of 40 by 40 has enough cells for blocks, but without known corners it is drawn cell by
// cell. 5 by 5 is the smallest grid that is accepted.
TEST(DeskewedImage, EveryCellBecomesASquare) {
    const struct {
        int rows, columns, cell, scale;
        bool hasCorners;
        float pitch;
    } cases[] = {
        {8, 8, 12, 1, false, 10},  // never above the largest module
        {8, 12, 16, 2, true, 8},   // without the enlargement
        {40, 40, 12, 1, false, 10},
        {5, 5, 20, 2, true, 10},
    };
    for (const auto& [rows, columns, cell, scale, hasCorners, pitch] : cases) {
        const WavyBoard board(rows, columns, cell);
        LVX_CodeArea area(1000, 1000);
        OVRef<OVMatrix> upright;
        ASSERT_TRUE(DrawGridUpright(board.image, board.grid, hasCorners, scale, 10, area, upright));
        // The wave can widen the outline that the pitch is measured from, hence the tolerance.
        EXPECT_NEAR(area.moduleSize, pitch, pitch / 4);
        EXPECT_EQ(upright->GetCols(), int(std::lround(float(columns) * area.moduleSize)));
        EXPECT_NEAR(area.GetVertices()[2].x, upright->GetCols() - area.moduleSize, 1);
        int wrong = 0;
        for (int r = 0; r < rows; ++r) {
            for (int c = 0; c < columns; ++c) {
                const int x = int((float(c) + 0.5f) * area.moduleSize), y = int((float(r) + 0.5f) * area.moduleSize);
                wrong += (upright->ptr(y)[x] == 0) != ((r + c) % 2 == 0);
            }
        }
        EXPECT_EQ(wrong, 0) << rows << " x " << columns;
    }
}

TEST(DeskewedImage, SmallGridsChangeNothing) {
    const OVMatrix image(100, 100, OVMatrix::k8U);
    // These are numbers of points, so the first two grids have only 4 cells one way. The third has
    // 7 cells each way, but its extent of 8 pixels stays below the smallest side of 9.
    for (const auto& [rows, columns, step] : {std::array{5, 9, 10}, std::array{9, 5, 10}, std::array{8, 8, 1}}) {
        GridPointPositionInfo grid(rows, columns);
        for (int r = 0; r < rows; ++r) {
            for (int c = 0; c < columns; ++c) grid[r][c] = {c * step, r * step};
        }
        LVX_CodeArea area(50, 50);
        area.moduleSize = 3;
        OVRef<OVMatrix> upright;
        EXPECT_FALSE(DrawGridUpright(image, grid, true, 1, 10, area, upright)) << rows << " x " << columns;
        EXPECT_FALSE(upright);
        EXPECT_EQ(area.moduleSize, 3);
    }
}

// The source is 9 and the target 255, so a warp that drew anyway would show at (5, 5), which both
// cells cover.
TEST(CellWarp, ADegenerateTransformDrawsNothing) {
    const OVMatrix source(20, 20, OVMatrix::k8U, 9), singular(3, 3, OVMatrix::k64F);
    OVMatrix target(20, 20, OVMatrix::k8U, 255);
    EXPECT_FALSE(WarpCellByPerspective(source, target, singular, 0, 0, 20, 20));
    EXPECT_FALSE(WarpQuadCellByPerspective(source, target, singular, {{{0, 0}, {9, 0}, {9, 9}, {0, 9}}}, {}));
    EXPECT_EQ(target.ptr(5)[5], 255);
}

}  // namespace
}  // namespace orvane::lvx
