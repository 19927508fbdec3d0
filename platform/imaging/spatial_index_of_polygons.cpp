/*
 * Sorts polygon numbers into square cells by one point per polygon and finds the finest cell that
 * still holds enough of them. Lists of numbers exist for level 0 alone; each level keeps counts,
 * and a coarser cell gathers its list from finer ones on request. A caller searches for a block,
 * reads its members, marks it exhausted and searches again, so that coarser levels answer with
 * what is left. Heaps, built at the first search after an insert, keep repeated searches cheap.
 */
#include "platform/imaging/spatial_index_of_polygons.h"

#include <algorithm>

namespace orvane {
namespace {

OVPoint_<int> MiddleOfEdge(const CodeConnBlock& block, int edge) {
    // The mask closes the outline: edge 3 runs from vertex 3 back to vertex 0.
    return OV_LineSegmentEnhanced(block.vertices[edge], block.vertices[(edge + 1) & 3]).GetMidPoint();
}

OVPoint_<int> RecordedPoint(const CodeConnBlock& block, int recordPtType) {
    if (recordPtType == 2) return MiddleOfEdge(block, 0);
    if (recordPtType == 3) return MiddleOfEdge(block, 2);
    return block.centre;
}

}  // namespace

OVSpatialIndexOfPolygons::OVSpatialIndexOfPolygons(int rows, int cols, int exponent)
    : OVSpatialIndex(rows, cols, exponent) {
    ClearSpatialIndex();
}

void OVSpatialIndexOfPolygons::ClearSpatialIndex() {
    mCells.assign(CellCount(0), {});
    mCounts.assign(GetLevelCount(), {});
    for (int level = 0; level < GetLevelCount(); ++level) {
        mCounts[level].counts.assign(CellCount(level), 0);
        mCounts[level].isExhausted.assign(CellCount(level), false);
    }
    mHasHeaps = false;
}

// Numbers start at 0 in each call and second continues after first: with three blocks in first,
// second starts at 3. A block whose point lies outside the grid still uses up its number.
void OVSpatialIndexOfPolygons::InsertBlocksToSpatialIndex(const std::vector<CodeConnBlock>& first, int recordPtType,
                                                          const std::vector<CodeConnBlock>* second) {
    int index = 0;
    for (const CodeConnBlock& block : first) {
        InsertCentralPointOfPolygonsToSpatialIndex(RecordedPoint(block, recordPtType), index++);
    }
    if (!second) return;
    for (const CodeConnBlock& block : *second) {
        InsertCentralPointOfPolygonsToSpatialIndex(RecordedPoint(block, recordPtType), index++);
    }
}

void OVSpatialIndexOfPolygons::InsertCentralPointOfPolygonsToSpatialIndex(OVPoint_<int> centre, int index) {
    if (!HasPoint(centre)) return;
    mCells[CellNumberOf(centre, 0)].push_back(index);
    AddToCounts(centre, 1);
    // The heaps can follow falling counts only, so an insert has them rebuilt at the next search.
    mHasHeaps = false;
}

// Cells coarser than an exhausted one have already given up its members.
void OVSpatialIndexOfPolygons::AddToCounts(OVPoint_<int> centre, int change) {
    for (int level = 0; level < GetLevelCount(); ++level) {
        const std::size_t cell = CellNumberOf(centre, level);
        if (mCounts[level].isExhausted[cell]) return;
        mCounts[level].counts[cell] += change;
    }
}

const std::vector<int>& OVSpatialIndexOfPolygons::GetCell(int row, int col) const {
    static const std::vector<int> kNothing;
    return HasCell(0, row, col) ? mCells[CellNumber(0, row, col)] : kNothing;
}

std::vector<int> OVSpatialIndexOfPolygons::GetPolygonIndexSetInBlock(int level, int row, int col) const {
    std::vector<int> members;
    if (HasCell(level, row, col)) CollectMembers(level, row, col, members);
    return members;
}

void OVSpatialIndexOfPolygons::CollectMembers(int level, int row, int col, std::vector<int>& members) const {
    if (level == 0) {
        const std::vector<int>& cell = mCells[CellNumber(0, row, col)];
        members.insert(members.end(), cell.begin(), cell.end());
        return;
    }
    for (int i = 0; i < 4; ++i) {
        const int finerRow = 2 * row + i / 2, finerCol = 2 * col + i % 2;
        // A grid with an odd side has no finer cell past its end: 7 rows become 4, and row 3 would
        // cover rows 6 and 7.
        if (!HasCell(level - 1, finerRow, finerCol)) continue;
        if (mCounts[level - 1].isExhausted[CellNumber(level - 1, finerRow, finerCol)]) continue;
        CollectMembers(level - 1, finerRow, finerCol, members);
    }
}

void OVSpatialIndexOfPolygons::BuildHeap(Level& level) const {
    level.heap.clear();
    for (std::size_t cell = 0; cell < level.counts.size(); ++cell) {
        if (level.counts[cell] > 0 && !level.isExhausted[cell]) {
            // Pairs compare by count first; the negated number lets the lower cell win a tie.
            level.heap.emplace_back(level.counts[cell], -static_cast<int32_t>(cell));
        }
    }
    std::make_heap(level.heap.begin(), level.heap.end());
}

bool OVSpatialIndexOfPolygons::GetMinBlockWithGivenNumOfPolygons(int n, PolygonBlock& out) {
    if (!mHasHeaps) {
        for (Level& level : mCounts) BuildHeap(level);
        mHasHeaps = true;
    }
    for (int number = 0; number < GetLevelCount(); ++number) {
        Level& level = mCounts[number];
        // Counts only fall while the heaps stand, given that erased points were inserted before,
        // so a stale entry is too high and surfaces early. It is put back with its present count
        // until the front is exact or too small. Asking for less than 1 still needs one polygon,
        // which keeps emptied cells from being returned.
        while (!level.heap.empty() && level.heap.front().first >= std::max(n, 1)) {
            const auto [count, negatedCell] = level.heap.front();
            const int32_t cell = -negatedCell, countNow = level.isExhausted[cell] ? 0 : level.counts[cell];
            if (countNow == count) {
                // Cells are numbered row by row: with 19 columns, cell 40 is row 2, column 2.
                const int columns = GetLevelColsByLevel(number);
                out = {number, cell / columns, cell % columns};
                return true;
            }
            std::pop_heap(level.heap.begin(), level.heap.end());
            level.heap.back().first = countNow;
            std::push_heap(level.heap.begin(), level.heap.end());
        }
    }
    return false;
}

// Lowers counts only. The polygon stays in its level 0 list and is still returned among the cell's
// members.
void OVSpatialIndexOfPolygons::EraseGivenPolygonsCountInfo(OVPoint_<int> centre) {
    if (HasPoint(centre)) AddToCounts(centre, -1);
}

void OVSpatialIndexOfPolygons::SetBlockExhausted(const PolygonBlock& block) {
    if (!HasCell(block.level, block.row, block.column)) return;
    const std::size_t cell = CellNumber(block.level, block.row, block.column);
    if (mCounts[block.level].isExhausted[cell]) return;
    mCounts[block.level].isExhausted[cell] = true;
    const int32_t count = mCounts[block.level].counts[cell];
    // Takes the cell's polygons out of the coarser counts, halving row and column per level: (4,
    // 2) lies in (2, 1), then in (1, 0). An exhausted cell on the way ends this, because its
    // count, these polygons included, has already left the levels above it.
    for (int up = 1; HasLevel(block.level + up); ++up) {
        Level& coarser = mCounts[block.level + up];
        const std::size_t above = CellNumber(block.level + up, block.row >> up, block.column >> up);
        if (coarser.isExhausted[above]) return;
        coarser.counts[above] -= count;
    }
}

}  // namespace orvane
