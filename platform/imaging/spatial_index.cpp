#include "platform/imaging/spatial_index.h"

#include <algorithm>
#include <cstdlib>

namespace orvane {
namespace {

// Where a segment leaves one cell after the other along one axis. Pixels are unit squares around their points, so a
// cell begins half a pixel before its first one; doubled coordinates keep that exact.
struct AxisWalk {
    AxisWalk(int from, int to, int shift)
        : cell(from >> shift),
          lastCell(to >> shift),
          step(to < from ? -1 : 1),
          length(2 * std::abs(std::int64_t{to} - from)) {
        const std::int64_t border = 2 * (std::int64_t{cell + (step > 0)} << shift) - 1;
        toBorder = std::abs(border - 2 * std::int64_t{from});
        side = std::int64_t{2} << shift;
    }
    void Enter() {
        cell += step;
        toBorder += side;
    }

    int cell, lastCell, step;
    std::int64_t length, toBorder, side;  // half pixels; toBorder from the segment's start
};

}  // namespace

OVSpatialIndex::OVSpatialIndex(int rows, int cols, int exponent)
    : mRows(std::max(rows, 0)), mCols(std::max(cols, 0)), mExponent(std::clamp(exponent, 0, 16)) {
    if (mRows == 0 || mCols == 0) return;
    for (int shift = mExponent;; ++shift) {
        mLevels.emplace_back(((mRows - 1) >> shift) + 1, ((mCols - 1) >> shift) + 1);
        if (mLevels.back() == std::pair(1, 1)) return;
    }
}

OVPoint_<int> OVSpatialIndex::CalcPosition(OVPoint_<int> p, int level) const {
    level = std::max(level, 0);
    if (!HasLevel(level)) return {};
    const int shift = mExponent + level;
    return {std::clamp(p.x, 0, mCols - 1) >> shift, std::clamp(p.y, 0, mRows - 1) >> shift};
}

void OVSpatialIndex::CalcSpatialIndexsThroughLine(const OV_LineSegment& line, std::vector<OVPoint_<int>>& cells,
                                                  int level) const {
    cells.clear();
    level = std::max(level, 0);
    OV_LineSegmentEnhanced inside(line.GetStartPoint(), line.GetEndPoint());
    if (!HasLevel(level) || !inside.MakeLineInBounds(mCols, mRows)) return;

    const OVPoint_<int>&from = inside.GetStartPoint(), &to = inside.GetEndPoint();
    AxisWalk x(from.x, to.x, mExponent + level), y(from.y, to.y, mExponent + level);
    cells.reserve(std::abs(x.lastCell - x.cell) + std::abs(y.lastCell - y.cell) + 1);
    cells.emplace_back(x.cell, y.cell);
    while (x.cell != x.lastCell || y.cell != y.lastCell) {
        // The border that the segment meets first, compared without division.
        const bool meetsColumnFirst = x.toBorder * y.length <= y.toBorder * x.length;
        if (y.cell == y.lastCell || (x.cell != x.lastCell && meetsColumnFirst)) {
            x.Enter();
        } else {
            y.Enter();
        }
        cells.emplace_back(x.cell, y.cell);
    }
}

}  // namespace orvane
