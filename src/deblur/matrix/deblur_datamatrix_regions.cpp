// Large DataMatrix codes have several data regions. Their solid lines cross the whole code: where they meet, a bent or
// uneven print can be held.
#include <algorithm>
#include <cmath>

#include "deblur/matrix/deblur_datamatrix.h"
#include "deblur/matrix/deblur_datamatrix_cells.h"
#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "matrix/datamatrix/dm_edge_refiner.h"
#include "matrix/datamatrix/dm_sampler.h"
#include "pipeline/geometry_helpers.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/image_limits.h"
#include "platform/imaging/ov_image_process.h"
#include "platform/imaging/ov_threshold.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Rows and columns of data regions.
ModuleCounts RegionCountsOf(const matrixcore::datamatrix::DMVersion& version) {
    // A square code has as many regions down as across: 4 give 2 x 2, 16 give 4 x 4. An oblong one
    // has a single row of them. Rounding keeps an inexact root from being cut to the next lower
    // number.
    const int regions = version.getDataRegionCount();
    const bool isSquare = version.symbolSizeRows == version.symbolSizeColumns;
    const int side = int(std::lround(std::sqrt(double(regions))));
    return isSquare ? ModuleCounts{side, side} : ModuleCounts{1, regions};
}

// The stretch of a border between two nodes, and the part of the image where it is searched.
struct BorderPiece {
    OV_LineSegmentEnhanced line;
    OVRect_<int> window;
    // 0 for upright lines and 1 for level ones, so here 0 stands for x. In ModuleCounts and mLines
    // 0 stands for the rows.
    int axis;  // across the line
    float moduleSize;
    int sideKind;
};

// Moves the line onto the border. False when it isn't found; the line then stays where it was.
bool FitToImage(BorderPiece& piece, const OVMatrix& image, const DecodeHints* hints, const OVContourImg* contourImage) {
    constexpr int kBlock = 21, kCompensation = 10;
    const OVRect_<int>& window = piece.window;
    // Clipping to the image can leave a window empty or even with a negative width; those end
    // here, before a part of the image is taken.
    if (window.x < 0 || window.y < 0 || window.width < 2 || window.height < 2 ||
        window.x + window.width > image.GetCols() || window.y + window.height > image.GetRows()) {
        return false;
    }
    OVMatrix binary;
    if (!OVThreshold::AdaptiveThshold(OVMatrix(image, window, false), binary, kBlock, kBlock, kCompensation)) {
        return false;
    }
    // Shifts between the coordinates of the image (-1 leads into the window) and those of the
    // window (1 leads back): with a window at x = 40, 55 becomes 15 and returns as 55.
    const auto moved = [&](const OV_LineSegmentEnhanced& line, int sign) {
        const OVPoint_<int>&a = line.GetStartPoint(), &b = line.GetEndPoint();
        return OV_LineSegmentEnhanced({a.x + sign * window.x, a.y + sign * window.y},
                                      {b.x + sign * window.x, b.y + sign * window.y});
    };
    OV_LineSegmentEnhanced line = moved(piece.line, -1);
    // Works on the shifted copy. piece.line is assigned after success alone, so a failure can't
    // leave it half moved.
    if (!RefineDataMatrixCorners(binary, hints, line, piece.axis, piece.moduleSize, piece.sideKind, contourImage)) {
        return false;
    }
    piece.line = moved(line, 1);
    return true;
}

}  // namespace

// Reads by regions in two ways: first straight through one perspective transform per region, then
// with grid lines fitted region by region. The second is the slower and runs if the first gives no
// result.
void DeblurDataMatrix::ReadByDataRegions() {
    if (!mSize.version || mSize.version->getDataRegionCount() < 2) return;
    // The nodes are derived from the outermost lines, and the block map starts from all of them,
    // so their number must match the size exactly.
    if (std::ssize(mLines[0]) != mSize.modules[0] + 1 || std::ssize(mLines[1]) != mSize.modules[1] + 1) return;
    ModuleCounts regions = RegionCountsOf(*mSize.version);
    if (mSize.modules[0] > mSize.modules[1]) std::swap(regions[0], regions[1]);  // a code that stands upright
    // Modules from one region to the next, borders of the region included. A code of 36 rows and
    // 12 columns with two regions has regions {2, 1} after the swap and a period of {18, 12}.
    const ModuleCounts period = {mSize.modules[0] / regions[0], mSize.modules[1] / regions[1]};

    // Nodes are the corners of the regions, one more than regions on each axis.
    AlignmentGrid grid(regions[0] + 1, regions[1] + 1);
    const AlignmentGrid::Rectification rectification = {.outwardPush = MathUtils::round(2 * mModuleSize),
                                                        .staysInImage = true};
    // The nodes have to be located before the cells between them can be rectified.
    if (!LocateAlignmentNodes(grid, period) ||
        !grid.RectifyCellsPiecewise(*mWorkImage, mLines, rectification, mContourImage)) {
        return;
    }
    // Those bits came from sampling the whole grid and don't belong to the modules sampled from
    // here on.
    mAlternativeBits.Reset();
    if (SampleRegionsDirectly(grid, period)) DecodeModuleMatrix();
    if (mResult) return;

    GridBlockMap blocks;
    // Starts as one block with the lines of the whole code; the fitter then gives regions blocks
    // of their own.
    blocks.InitGridBlockMap(GridBlock(mLines));
    DataMatrixCellFitter fitter(
        {grid, blocks, mModuleSizes, mIsBlurred || NodesAreBorders(), NodesAreBorders(), mContourImage});
    if (!fitter.Run() || !fitter.ReconcileGridBlockSeams(mModuleSize)) return;
    // A single block still holds the lines measured in the working image, so its values are read
    // there. With more blocks the lines refer to the rectified image of the grid.
    mModuleInfo.emplace(blocks.GetBlocks().size() == 1 ? *mWorkImage : *grid.GetBlockImage(), blocks);
    if (SampleModules()) DecodeModuleMatrix();
}

// Predicts evenly spaced nodes, moves the border pieces between them onto the image and puts each
// node where its two pieces cross. Nodes without a crossing keep just their prediction.
bool DeblurDataMatrix::LocateAlignmentNodes(AlignmentGrid& grid, const ModuleCounts& period) const {
    const int lastRow = grid.GetNodeRows() - 1, lastColumn = grid.GetNodeColumns() - 1;
    const int top = mLines[0].front(), bottom = mLines[0].back(), left = mLines[1].front(), right = mLines[1].back();
    for (int i = 0; i <= lastRow; ++i) {
        for (int j = 0; j <= lastColumn; ++j) {
            AlignmentNode& node = grid.NodeAt(i, j);
            // Multiplying before dividing keeps the rounding error below one pixel: 200 * 2 / 3 is
            // 133, whereas 200 / 3 * 2 would be 132.
            node.predicted = {left + (right - left) * j / lastColumn, top + (bottom - top) * i / lastRow};
            node.module = {i * period[0], j * period[1]};
            if (NodesAreBorders()) continue;
            // The centre of the solid line's module; the timing patterns' at the top and on the right.
            if (i > 0) --node.module[0];
            // For two regions of 16 modules the rows become 0, 15 and 31 and the columns 0, 16 and
            // 31. Inner nodes thus lie on the solid line at the bottom of the upper region and on
            // the one at the left of the right region.
            if (j == lastColumn) --node.module[1];
        }
    }

    const float moduleY = float(bottom - top) / float(mSize.modules[0]);
    const float moduleX = float(right - left) / float(mSize.modules[1]);
    const int reachX = MathUtils::round(5 * moduleX), reachY = MathUtils::round(5 * moduleY);
    const OVQuadPoints& area = mImageCorners;
    // The upright box that lies within all four corners of the image area, so that windows don't
    // reach beyond it.
    const int minX = std::max(area[0].x, area[3].x), maxX = std::min(area[1].x, area[2].x);
    const int minY = std::max(area[0].y, area[1].y), maxY = std::min(area[2].y, area[3].y);
    // A start outside the box is moved in while the width stays, and the end is cut at the box.
    // What is left may be empty or negative, which FitToImage rejects.
    const auto windowWithin = [&](int fromX, int fromY, int width, int height) {
        const int x = std::max(fromX, minX), y = std::max(fromY, minY);
        return OVRect_<int>(x, y, std::min(maxX - x, width), std::min(maxY - y, height));
    };

    // A quarter of the nodes: 3 x 3 nodes give 2, so the second failure ends the search. For 2 x 3
    // nodes it is 1, and the first failure does.
    const int mostFailures = grid.GetNodeRows() * grid.GetNodeColumns() / 4;
    int failures = 0;
    const auto fit = [&](BorderPiece& piece) {
        if (!FitToImage(piece, *mWorkImage, mHints, mContourImage)) ++failures;
        return failures < mostFailures && !IsTimeUp();
    };
    const size_t columns = size_t(lastColumn) + 1;
    // Upright pieces are indexed by the row of their upper node, level ones by their left node.
    // The last slot of each level row stays unused, which keeps the same row length for both.
    std::vector<OV_LineSegmentEnhanced> upright(size_t(lastRow) * columns), level(size_t(lastRow + 1) * columns);
    for (int i = lastRow; i >= 0; --i) {
        for (int j = 0; j <= lastColumn; ++j) {
            const OVPoint_<int>& node = grid.NodeAt(i, j).predicted;
            if (i > 0) {
                const OVPoint_<int>& above = grid.NodeAt(i - 1, j).predicted;
                // The window reaches five modules to both sides of the line and one module past
                // its ends, so a shifted or slanting border still lies inside.
                BorderPiece piece = {{node, above},
                                     windowWithin(std::min(node.x, above.x) - reachX, int(float(above.y) - moduleY),
                                                  2 * reachX, int(float(node.y - above.y) + 2 * moduleY)),
                                     0,
                                     moduleX,
                                     j == lastColumn ? DMSK_TIMING : DMSK_SOLID};
                if (!fit(piece)) return false;
                // Stored even if the fit failed, as long as the failures are few: the predicted
                // line then stands in for the border.
                upright[size_t(i - 1) * columns + size_t(j)] = piece.line;
            }
            if (j < lastColumn) {
                const OVPoint_<int>& next = grid.NodeAt(i, j + 1).predicted;
                BorderPiece piece = {{node, next},
                                     windowWithin(int(float(node.x) - moduleX), std::min(node.y, next.y) - reachY,
                                                  int(float(next.x - node.x) + 2 * moduleX), 2 * reachY),
                                     1,
                                     moduleY,
                                     i == 0 ? DMSK_TIMING : DMSK_SOLID};
                if (!fit(piece)) return false;
                level[size_t(i) * columns + size_t(j)] = piece.line;
            }
        }
    }
    for (int i = 0; i <= lastRow; ++i) {
        for (int j = 0; j <= lastColumn; ++j) {
            // The last column has no piece to its right and takes the one on its left; in the same
            // way the top row takes the upright piece below it. With three columns, node 2 uses
            // level piece 1.
            const OV_LineSegmentEnhanced& line = level[size_t(i) * columns + size_t(std::min(j, lastColumn - 1))];
            const OV_LineSegmentEnhanced& crossing = upright[size_t(std::max(i - 1, 0)) * columns + size_t(j)];
            OVPoint_<int> point;
            if (CalcLinesIntersection(line, crossing, point)) grid.NodeAt(i, j).located = point;
        }
    }
    return true;
}

// Needs the image that RectifyCellsPiecewise has built. Samples region after region into one bit
// matrix for the whole symbol.
bool DeblurDataMatrix::SampleRegionsDirectly(const AlignmentGrid& grid, const ModuleCounts& period) {
    constexpr int kLeastBlock = 21, kCompensation = 10;
    const OVMatrix& image = *grid.GetBlockImage();
    // Five modules wide, but at least 21 pixels: modules of 3 pixels would give 15 and get 21,
    // modules of 6 get 30.
    const int block = std::max(MathUtils::round(5 * mModuleSize), kLeastBlock);
    // Multiplied in 64 bits, since the product of both sides of a large image can overflow an int.
    // Beyond the limit the filling is left out.
    const bool fillsInnerSpace = int64_t{image.GetRows()} * image.GetCols() <= kMaxFillPixels;
    const auto binary = MakeOVRefOfObject<OVMatrix>();
    if (!OV_ImageProcess::BinImgWithFillInnerSpace(image, *binary, block, block, kCompensation, fillsInnerSpace)) {
        return false;
    }
    const DMSampler sampler(binary, grid.GetBlockImage(), mHints, mContourImage, false);
    // Columns come first here, while mSize.modules has the rows first.
    auto bits = MakeOVRefOfObject<matrixcore::BitMatrix>(mSize.modules[1], mSize.modules[0]);
    // Moves from a module's index to its centre: module 15 is at 15.5. A border node's index
    // already is the coordinate of the border.
    const float toCentre = NodesAreBorders() ? 0 : 0.5f;
    for (int i = 0; i < grid.GetCellRows(); ++i) {
        for (int j = 0; j < grid.GetCellColumns(); ++j) {
            std::vector<OVPoint_<float>> inSymbol, inImage;
            const std::array<const AlignmentNode*, 4> nodes = grid.GetCornerNodes(i, j);
            for (size_t k = 0; k < 4; ++k) {
                const OVPoint_<int>& corner = grid.CellAt(i, j).corners[k];
                // Swaps to x and y, and pairs node k with corner k: both lists must run round the
                // cell in the same order, or the transform would twist the region.
                inSymbol.emplace_back(float(nodes[k]->module[1]) + toCentre, float(nodes[k]->module[0]) + toCentre);
                inImage.emplace_back(float(corner.x), float(corner.y));
            }
            OVRef<matrixcore::BitMatrix> sampled;
            OVRef<OVMatrix> moduleGrey;
            int confidence = 0;
            // The last two numbers of the block are the region's offset in the symbol, column
            // first: with a period of 16, the region at row 1 and column 0 starts at 0, 16.
            SampleModuleGrid(sampler, sampled, binary, moduleGrey,
                             {period[1], period[0], OVTransform::GetPerspectiveTransform(inSymbol, inImage),
                              j * period[1], i * period[0]},
                             {.truncateCoordinates = true}, &confidence, bits);
            // One region that fails makes the whole symbol unusable. mBitMatrix is set after the
            // loops, so until then it keeps its earlier content.
            if (!sampled) return false;
        }
    }
    mBitMatrix = bits;
    return true;
}

}  // namespace orvane::lvx
