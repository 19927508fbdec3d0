/*
 * Files lines under the cells they pass, with a byte that tells where in the cell the two ends
 * lie. CalcMaxInsertLevelByLen gives the coarsest level for a length, PutLineInfoToSpatailIndex
 * stores the entries, and CalcBoundaryNearbyBlockIndexs turns one half of the byte into the
 * neighbouring cells near that end.
 */
#include "platform/imaging/spatial_index_of_lines.h"

namespace orvane {
namespace {

// Sides are bits, so an end in a corner carries two, such as 1 + 4 = 5 for left and top. 0 stands
// for an end outside the cell.
enum Border { kLeft = 1, kRight = 2, kTop = 4, kBottom = 8, kWellInside = 0xF };

}  // namespace

OVSpatialIndexOfLines::OVSpatialIndexOfLines(int rows, int cols, int exponent)
    : OVSpatialIndex(rows, cols, exponent), mCells(GetLevelCount()) {
    for (int level = 0; level < GetLevelCount(); ++level) mCells[level].resize(CellCount(level));
}

const std::vector<OVSpatialIndexOfLines::Entry>& OVSpatialIndexOfLines::GetCell(int level, int row, int col) const {
    // Static because a reference to it is returned.
    static const std::vector<Entry> kNone;
    return HasCell(level, row, col) ? mCells[level][CellNumber(level, row, col)] : kNone;
}

int OVSpatialIndexOfLines::CalcMaxInsertLevelByLen(float length) const {
    constexpr float kLeastLength = 3;
    // Negated so that NaN gives -1 as well.
    if (!(length >= kLeastLength)) return -1;
    // With block sides of 16, 32 and 64, a length of 40 stops at level 1.
    int level = 0;
    while (level + 1 < GetLevelCount() && length >= static_cast<float>(GetBlockSide(level + 1))) ++level;
    return level;
}

int OVSpatialIndexOfLines::CodeOf(const OVPoint_<int>& vertex, const OVPoint_<int>& cell, int level) const {
    constexpr int kNear = 2;  // pixels
    const int side = GetBlockSide(level);
    const int x = vertex.x - cell.x * side, y = vertex.y - cell.y * side;
    if (x < 0 || y < 0 || x >= side || y >= side) return 0;
    int code = 0;
    // With a side of 16, x from 0 to 2 is near the left and from 13 to 15 near the right.
    if (x <= kNear) code += kLeft;
    if (x >= side - 1 - kNear) code += kRight;
    if (y <= kNear) code += kTop;
    if (y >= side - 1 - kNear) code += kBottom;
    return code ? code : static_cast<int>(kWellInside);
}

void OVSpatialIndexOfLines::PutLineInfoToSpatailIndex(const std::vector<OVPoint_<int>>& cells, OVPoint_<int> first,
                                                      OVPoint_<int> second, int line, int level) {
    for (const OVPoint_<int>& cell : cells) {
        if (!HasCell(level, cell.y, cell.x)) continue;
        // The first end takes the high half: at the left, with the second end outside, the byte is
        // 0x10.
        const int code = CodeOf(first, cell, level) << 4 | CodeOf(second, cell, level);
        mCells[level][CellNumber(level, cell.y, cell.x)].push_back({line, static_cast<uint8_t>(code)});
    }
}

void OVSpatialIndexOfLines::CalcBoundaryNearbyBlockIndexs(int nibble, OVPoint_<int> cell,
                                                          std::vector<OVPoint_<int>>& cells, int rows, int cols) {
    if (nibble == 0 || nibble == kWellInside) return;
    const int x = nibble & kLeft ? -1 : nibble & kRight ? 1 : 0;
    const int y = nibble & kTop ? -1 : nibble & kBottom ? 1 : 0;
    const auto append = [&](int column, int row) {
        if (column >= 0 && row >= 0 && column < cols && row < rows) cells.emplace_back(column, row);
    };
    if (x != 0) append(cell.x + x, cell.y);
    if (y != 0) append(cell.x, cell.y + y);
    // A corner also touches the diagonal cell: 5 at (3, 3) gives (2, 3), (3, 2) and (2, 2).
    if (x != 0 && y != 0) append(cell.x + x, cell.y + y);
}

}  // namespace orvane
