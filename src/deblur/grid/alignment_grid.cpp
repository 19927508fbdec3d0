/*
 * Straightens an image cell by cell, using a grid of nodes that each have a located and a
 * predicted position. Cells are first grouped into warp blocks, each with a perspective transform
 * from located to predicted corners. Every cell is then warped with its block's transform, and the
 * result is pasted into a copy of the image. The blocks must be built before any cell is
 * rectified, and the inner bounds rely on the corners stored by that step. Row lines are in
 * lines[0], column lines in lines[1].
 */
#include "deblur/grid/alignment_grid.h"

#include <algorithm>
#include <cmath>

#include "main/lvx_img_readbarcode/grid_sampler.h"
#include "main/lvx_img_readbarcode/qr/qr_grid_sampling.h"
#include "pipeline/corner_measures.h"
#include "pipeline/decode_hints.h"
#include "platform/base/mathutils.h"
#include "platform/imaging/ov_transform.h"

namespace orvane::lvx {
namespace {

// Clockwise from the top left. Corner nodes, block quads and cell corners are all indexed in this
// order, so it can't change in one place alone.
enum Corner { kTopLeft, kTopRight, kBottomRight, kBottomLeft };

// The point of the line through a and b whose coordinate on the axis is `value`; a itself for a line along that.
template <class T>
OVPoint_<T> PointOnLineAt(const OVPoint_<T>& a, const OVPoint_<T>& b, int axis, double value) {
    // Axis 0 is x and 1 is y. From (10, 20) to (30, 60) with y = 40 the extent is 40 and x becomes
    // 10 + 20 * 20 / 40 = 20. Integer points are rounded, not truncated.
    const double extent = double(b[axis]) - a[axis];
    if (extent == 0) return a;
    const double other = a[1 - axis] + (value - a[axis]) * (double(b[1 - axis]) - a[1 - axis]) / extent;
    OVPoint_<T> point;
    point[axis] = T(value);
    point[1 - axis] = T(std::is_integral_v<T> ? MathUtils::round(float(other)) : other);
    return point;
}

// The warped box of a cell must have a size that a cell can have.
bool IsSane(const PointBounds<float>& box, float columns, float rows, bool staysInImage) {
    constexpr float kMostPixels = 5'000'000;
    // The box size becomes the size of the warped matrix, so it is bounded here. In an image 640
    // wide, a box that stays in the image may run from -640 to 640 and is also limited in area;
    // otherwise it may lie between -1280 and 1280, at most 1280 wide.
    if (staysInImage) {
        const float pixels = (box.right - box.left + 1) * (box.bottom - box.top + 1);
        return pixels <= kMostPixels && box.right <= columns && box.bottom <= rows && box.left >= -columns &&
               box.top >= -rows;
    }
    return box.left >= -2 * columns && box.right <= 2 * columns && box.right - box.left <= 2 * columns &&
           box.top >= -2 * rows && box.bottom <= 2 * rows && box.bottom - box.top <= 2 * rows;
}

void CopyInto(OVMatrix& target, const OVMatrix& source, int left, int top) {
    // Clips the source to the part that falls inside the target. With left = -3 the first three
    // columns are skipped; with left = 95 and a target 100 wide, only five are copied.
    const int firstX = std::max(-left, 0), endX = std::min(target.GetCols() - left, source.GetCols());
    const int firstY = std::max(-top, 0), endY = std::min(target.GetRows() - top, source.GetRows());
    if (firstX >= endX) return;
    for (int y = firstY; y < endY; ++y) {
        std::copy_n(source.ptr(y) + firstX, endX - firstX, target.ptr(top + y) + left + firstX);
    }
}

}  // namespace

AlignmentGrid::AlignmentGrid(int nodeRows, int nodeColumns)
    : mNodeRows(nodeRows), mNodeColumns(nodeColumns), mNodes(size_t(nodeRows) * size_t(nodeColumns)) {}

// A cell lies between four nodes, so cellRow + 1 and cellColumn + 1 must still be valid node
// numbers.
std::array<const AlignmentNode*, 4> AlignmentGrid::GetCornerNodes(int cellRow, int cellColumn) const {
    return {&NodeAt(cellRow, cellColumn), &NodeAt(cellRow, cellColumn + 1), &NodeAt(cellRow + 1, cellColumn + 1),
            &NodeAt(cellRow + 1, cellColumn)};
}

bool AlignmentGrid::BuildWarpBlocks(const GridLines& lines, const OVContourImg* contourImage) {
    std::vector<OVPoint_<float>> places;  // x below 0: not located
    for (const AlignmentNode& node : mNodes) places.emplace_back(float(node.located.x), float(node.located.y));
    mWarpBlocks.clear();
    mWarpBlockOfCell.assign(size_t(GetCellRows()) * size_t(GetCellColumns()), -1);
    for (int row = 0; row < GetCellRows(); ++row) {
        for (int column = 0; column < GetCellColumns(); ++column) {
            // A rectangle found for an earlier cell may span several cells, and those need no
            // block of their own.
            if (mWarpBlockOfCell[size_t(row * GetCellColumns() + column)] >= 0) continue;
            if (IsTimeUp(contourImage)) return false;
            AlignmentRectangle found;
            if (!FindAlignmentCellRectangle(row, column, mNodeRows, mNodeColumns, places, found)) return false;
            WarpBlock block{found.top, found.bottom, found.left, found.right};
            SetCornerPoints(block, lines);
            block.transform = OVTransform::GetPerspectiveTransform(block.source, block.target);
            // The rectangle may reach one step past the nodes, to -1 or the node count, hence the
            // clipping to real cells.
            for (int r = std::max(found.top, 0); r < std::min(found.bottom, GetCellRows()); ++r) {
                for (int c = std::max(found.left, 0); c < std::min(found.right, GetCellColumns()); ++c) {
                    int& index = mWarpBlockOfCell[size_t(r * GetCellColumns() + c)];
                    // The block is appended only after this loop, so the current size is already
                    // its index. Cells claimed by an earlier block keep it.
                    if (index < 0) index = int(mWarpBlocks.size());
                }
            }
            mWarpBlocks.push_back(std::move(block));
        }
    }
    return true;
}

// Corners on an edge of the code lie on the outermost grid line, straight beside the located ones, and stay there.
void AlignmentGrid::SetCornerPoints(WarpBlock& block, const GridLines& lines) const {
    const int rowOf[4] = {block.top, block.top, block.bottom, block.bottom};
    const int columnOf[4] = {block.left, block.right, block.right, block.left};
    const auto isNode = [&](int k) {
        return rowOf[k] >= 0 && rowOf[k] < mNodeRows && columnOf[k] >= 0 && columnOf[k] < mNodeColumns;
    };
    // Corners outside the node grid have no located point; the edge cases below derive them from
    // the corners that do.
    for (int k = 0; k < 4; ++k) {
        if (isNode(k)) block.source[size_t(k)] = NodeAt(rowOf[k], columnOf[k]).located;
    }
    OVQuadPoints& source = block.source;
    if (block.top == -1) {
        source[kTopLeft] = {source[kBottomLeft].x, lines[0].front()};
        source[kTopRight] = {source[kBottomRight].x, lines[0].front()};
    } else if (block.bottom == mNodeRows) {
        source[kBottomRight] = {source[kTopRight].x, lines[0].back()};
        source[kBottomLeft] = {source[kTopLeft].x, lines[0].back()};
    }
    // Comes after the rows because it reads their result. In a block at the top left only the
    // bottom right corner is a node: with that at (50, 60) and both first lines at 4, the rows
    // give (50, 4) at the top right, then the columns give (4, 4) and (4, 60).
    if (block.left == -1) {
        source[kTopLeft] = {lines[1].front(), source[kTopRight].y};
        source[kBottomLeft] = {lines[1].front(), source[kBottomRight].y};
    } else if (block.right == mNodeColumns) {
        source[kTopRight] = {lines[1].back(), source[kTopLeft].y};
        source[kBottomRight] = {lines[1].back(), source[kBottomLeft].y};
    }
    // A corner without a node has the same source and target, which pins the edge of the code in
    // place.
    for (int k = 0; k < 4; ++k) {
        block.target[size_t(k)] = isNode(k) ? NodeAt(rowOf[k], columnOf[k]).predicted : source[size_t(k)];
    }
}

OVRef<OVMatrix> AlignmentGrid::TransformSnappedToLines(const WarpBlock& block, const GridLines& lines) const {
    // Here the outermost nodes themselves are meant, 0 and count - 1, not the steps beyond them
    // that SetCornerPoints handles.
    const bool isTop = block.top == 0, isBottom = block.bottom == mNodeRows - 1;
    const bool isLeft = block.left == 0, isRight = block.right == mNodeColumns - 1;
    const auto snapped = [&](const OVQuadPoints& quad) {
        const auto corner = [&](int k, int besideInRow, int besideInColumn) {
            const bool isUpper = k == kTopLeft || k == kTopRight, isFirst = k == kTopLeft || k == kBottomLeft;
            const int y = isUpper ? lines[0].front() : lines[0].back();
            const int x = isFirst ? lines[1].front() : lines[1].back();
            const bool isOnRow = isUpper ? isTop : isBottom, isOnColumn = isFirst ? isLeft : isRight;
            const OVPoint_<int>& point = quad[size_t(k)];
            // A corner on two edges goes to the crossing of the outer lines. On one edge it slides
            // along the block side that leads away from that edge, so the side keeps its slope.
            if (isOnRow && isOnColumn) return OVPoint_<int>(x, y);
            if (isOnRow) return PointOnLineAt(point, quad[size_t(besideInColumn)], 1, y);
            if (isOnColumn) return PointOnLineAt(point, quad[size_t(besideInRow)], 0, x);
            return point;
        };
        return OVQuadPoints{corner(kTopLeft, kTopRight, kBottomLeft), corner(kTopRight, kTopLeft, kBottomRight),
                            corner(kBottomRight, kBottomLeft, kTopRight), corner(kBottomLeft, kBottomRight, kTopLeft)};
    };
    // Source and target are snapped alike; the block keeps its own corners, as other cells may
    // share it.
    return OVTransform::GetPerspectiveTransform(snapped(block.source), snapped(block.target));
}

bool AlignmentGrid::RectifyCellsPiecewise(const OVMatrix& image, const GridLines& lines,
                                          const Rectification& rectification, const OVContourImg* contourImage) {
    // The outer lines are read with front() and back() later on, so neither list may be empty.
    if (lines[0].empty() || lines[1].empty() || !BuildWarpBlocks(lines, contourImage)) return false;
    mBlockImage = MakeOVRefOfObject<OVMatrix>(image);  // what no cell covers stays as it is
    // Sized by the cell table that BuildWarpBlocks has just filled. A false return from the loop
    // below leaves the image partly rectified.
    mCells.assign(mWarpBlockOfCell.size(), {});
    for (int row = 0; row < GetCellRows(); ++row) {
        for (int column = 0; column < GetCellColumns(); ++column) {
            if (IsTimeUp(contourImage) || !RectifyCell(row, column, image, lines, rectification)) return false;
        }
    }
    return true;
}

void AlignmentGrid::PushOuterCorners(int row, int column, const GridLines& lines, int push, const OVMatrix& image,
                                     std::vector<OVPoint_<float>>& corners) const {
    // Moves a corner along the line to its neighbour, so a slanted cell side is lengthened in its
    // own direction.
    const auto move = [&](Corner corner, Corner along, int axis, int value) {
        corners[corner] = PointOnLineAt(corners[corner], corners[along], axis, value);
    };
    if (row == 0) {
        const int y = std::max(lines[0].front() - push, 0);
        move(kTopLeft, kBottomLeft, 1, y);
        move(kTopRight, kBottomRight, 1, y);
    }
    if (row == GetCellRows() - 1) {
        const int y = std::min(lines[0].back() + push, image.GetRows() - 1);
        move(kBottomLeft, kTopLeft, 1, y);
        move(kBottomRight, kTopRight, 1, y);
    }
    // Uses the corners as the row steps left them. In the top left cell, with both first lines at
    // 10 and a push of 5, the two upper corners already have y = 5, so the top left one ends at
    // (5, 5).
    if (column == 0) {
        const int x = std::max(lines[1].front() - push, 0);
        move(kTopLeft, kTopRight, 0, x);
        move(kBottomLeft, kBottomRight, 0, x);
    }
    if (column == GetCellColumns() - 1) {
        const int x = std::min(lines[1].back() + push, image.GetCols() - 1);
        move(kTopRight, kTopLeft, 0, x);
        move(kBottomRight, kBottomLeft, 0, x);
    }
}

bool AlignmentGrid::RectifyCell(int row, int column, const OVMatrix& image, const GridLines& lines,
                                const Rectification& rectification) {
    const size_t index = size_t(row * GetCellColumns() + column);
    const WarpBlock& block = mWarpBlocks[size_t(mWarpBlockOfCell[index])];
    AlignmentCell& cell = mCells[index];
    cell.transform = rectification.snapsToLines ? TransformSnappedToLines(block, lines) : block.transform;

    std::vector<OVPoint_<float>> inner, mappedInner, mappedOuter;
    for (const AlignmentNode* node : GetCornerNodes(row, column)) {
        inner.emplace_back(float(node->GetPlace().x), float(node->GetPlace().y));
    }
    // The inner corners are stored as the cell's place in the result; the pushed ones only widen
    // the area that is warped and pasted.
    std::vector<OVPoint_<float>> outer = inner;
    PushOuterCorners(row, column, lines, rectification.outwardPush, image, outer);
    TransformPointsPerspective(inner, mappedInner, cell.transform.get());
    TransformPointsPerspective(outer, mappedOuter, cell.transform.get());
    for (size_t k = 0; k < 4; ++k) {
        cell.corners[k] = {MathUtils::round(mappedInner[k].x), MathUtils::round(mappedInner[k].y)};
    }

    const PointBounds<float> box(mappedOuter);
    if (!IsSane(box, float(image.GetCols()), float(image.GetRows()), rectification.staysInImage)) return false;
    const int left = MathUtils::round(box.left), top = MathUtils::round(box.top);
    // Both ends are included: a box from 9.6 to 19.7 rounds to 10 and 20 and is 11 pixels wide.
    const int width = MathUtils::round(box.right) - left + 1, height = MathUtils::round(box.bottom) - top + 1;
    OVMatrix toBox(*cell.transform), warped;
    // The warped matrix begins at the box's corner rather than the image's, so the transform is
    // shifted to match, and CopyInto puts the result back at left and top.
    OVTransform::AddShiftToOperateMat(toBox, left, top);
    if (!OVTransform::OVWarpPerspective(image, warped, toBox, width, height)) return false;
    // The whole box is pasted, not just the cell's quadrilateral, so where boxes overlap the cell
    // handled later wins.
    CopyInto(*mBlockImage, warped, left, top);
    return true;
}

PixelRect AlignmentGrid::GetInnerBounds(int cellRow, int cellColumn) const {
    const std::array<const AlignmentNode*, 4> nodes = GetCornerNodes(cellRow, cellColumn);
    const OVQuadPoints& corners = CellAt(cellRow, cellColumn).corners;
    const auto side = [&](Corner a, Corner b, int axis, bool isFarSide) {
        const int first = corners[a][axis], second = corners[b][axis];
        const bool isFirstLocated = nodes[a]->IsLocated(), isSecondLocated = nodes[b]->IsLocated();
        // With exactly one located end, that end alone sets the side: a located 12 beside an
        // unlocated 15 gives 12.
        if (isFirstLocated != isSecondLocated) return isFirstLocated ? first : second;
        return isFarSide && !isFirstLocated ? std::min(first, second) : std::max(first, second);
    };
    // Sides in the order top, bottom, left, right. For top and left, two located ends at 12 and 15
    // give 15, which keeps the slanted strip between them out.
    return {side(kTopLeft, kTopRight, 1, false), side(kBottomRight, kBottomLeft, 1, true),
            side(kTopLeft, kBottomLeft, 0, false), side(kTopRight, kBottomRight, 0, true)};
}

}  // namespace orvane::lvx
