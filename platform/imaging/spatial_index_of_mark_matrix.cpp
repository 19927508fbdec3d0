/*
 * Counts selected contours in the cells of a spatial index and finds where they are dense. Cells
 * of level 0 list the entries, and mCounts holds for each level how many lie in good cells, so a
 * coarse count is the sum of the cells under it. CalcScoreForAllLevel sets the least count of a
 * dense cell, which GetRegionOfInterest needs to grow a region over dense neighbours;
 * GetMaxScoreNeededNum finds a cell to start from.
 */
#include "platform/imaging/spatial_index_of_mark_matrix.h"

#include <algorithm>

namespace orvane {

OVSpatialIndexOfMarkMatrix::OVSpatialIndexOfMarkMatrix(int rows, int cols, int exponent)
    : OVSpatialIndex(rows, cols, exponent) {
    Clear();
}

void OVSpatialIndexOfMarkMatrix::Clear() {
    mCells.assign(CellCount(0), {});
    mCounts.resize(GetLevelCount());
    for (int level = 0; level < GetLevelCount(); ++level) mCounts[level].assign(CellCount(level), 0);
}

const OVSpatialIndexOfMarkMatrix::Cell& OVSpatialIndexOfMarkMatrix::GetCell(int row, int col) const {
    static const Cell kNothing;
    return HasCell(0, row, col) ? mCells[CellNumber(0, row, col)] : kNothing;
}

// Takes a position of level 0 and halves it for each level up: row 5, column 6 counts in (2, 3) on
// level 1 and in (1, 1) on level 2.
void OVSpatialIndexOfMarkMatrix::AddToCounts(int row, int col, int change) {
    for (int level = 0; level < GetLevelCount(); ++level) {
        mCounts[level][CellNumber(level, row >> level, col >> level)] += change;
    }
}

void OVSpatialIndexOfMarkMatrix::InsertBadContourIntoSpatialIndex(int contour, OVPoint_<int> centre) {
    // Bad contours are listed but never counted, so they do not add to the density.
    if (HasPoint(centre)) mCells[CellNumberOf(centre, 0)].contours.push_back(contour);
}

void OVSpatialIndexOfMarkMatrix::InsertSelectedContourIntoSpatialIndex(int entry, OVPoint_<int> centre) {
    if (!HasPoint(centre)) return;
    Cell& cell = mCells[CellNumberOf(centre, 0)];
    cell.entries.push_back(entry);
    // A cell that ClearGoodContourOfIndex took out still lists its entries. A new one makes it
    // good again and brings them all back: with 3 old entries the counts grow by 4, in a good cell
    // by 1.
    const int added = cell.good > 0 ? 1 : static_cast<int>(cell.entries.size());
    cell.good = 1;
    const OVPoint_<int> position = CalcPosition(centre, 0);
    AddToCounts(position.y, position.x, added);
}

void OVSpatialIndexOfMarkMatrix::InsertSelectedContourSetIntoSpatialIndex(const std::vector<OVPoint_<int>>& centres) {
    // Entries are positions in centres, so those of an earlier list have to go first. A centre
    // outside the index is skipped, but its number is not given to another.
    ClearEntries();
    for (std::size_t i = 0; i < centres.size(); ++i) {
        InsertSelectedContourIntoSpatialIndex(static_cast<int>(i), centres[i]);
    }
}

// Keeps the bad contours, which Clear drops too.
void OVSpatialIndexOfMarkMatrix::ClearEntries() {
    for (Cell& cell : mCells) {
        cell.entries.clear();
        cell.good = 0;
    }
    for (std::vector<int32_t>& counts : mCounts) std::fill(counts.begin(), counts.end(), 0);
}

int OVSpatialIndexOfMarkMatrix::GetMaxScoreNeededNum(int needed, IndexRegion& out, bool, bool) {
    for (int level = 0; level < GetLevelCount(); ++level) {
        const std::vector<int32_t>& counts = mCounts[level];
        const auto densest = std::max_element(counts.begin(), counts.end());
        // Finer levels come first, and a coarser one is tried only when no cell reaches the
        // number. Asking for at least 1 makes an index without entries give -1 even when needed is
        // 0.
        if (*densest < std::max(needed, 1)) continue;
        const int cell = static_cast<int>(densest - counts.begin()), columns = GetLevelColsByLevel(level);
        // Cells are numbered row by row: with 8 columns, cell 19 is row 2, column 3.
        out = {cell / columns, cell / columns, cell % columns, cell % columns, level};
        return *densest;
    }
    return -1;
}

void OVSpatialIndexOfMarkMatrix::CalcScoreForAllLevel(int value, int, int percent) {
    const int64_t hundredths = static_cast<int64_t>(value) * percent;
    // Rounds up: 50 percent of 7 is 350 hundredths, and (350 + 99) / 100 gives 4. Below 1, empty
    // cells would count as dense and a region would spread over the whole grid.
    mLeastDenseCount = static_cast<int>(std::max<int64_t>((hundredths + 99) / 100, 1));
}

void OVSpatialIndexOfMarkMatrix::GetRegionOfInterest(IndexRegion& inOut, int level) {
    if (!HasLevel(level)) return;
    const int rows = GetLevelRowsByLevel(level), columns = GetLevelColsByLevel(level);
    const auto toLevel = [&](int position, int last, bool isEnd) {
        const int shift = inOut.level - level;
        // On a finer level the end must reach the last cell covered: position 3 taken two levels
        // down begins at 12 and ends at (4 << 2) - 1 = 15. On a coarser level both ends just
        // shift.
        const int moved = shift >= 0 ? ((position + isEnd) << shift) - isEnd : position >> -shift;
        return std::clamp(moved, 0, last);
    };
    IndexRegion region{toLevel(inOut.firstRow, rows - 1, false), toLevel(inOut.lastRow, rows - 1, true),
                       toLevel(inOut.firstColumn, columns - 1, false), toLevel(inOut.lastColumn, columns - 1, true),
                       level};

    std::vector<bool> isReached(CellCount(level), false);
    std::vector<OVPoint_<int>> toVisit;
    const auto reach = [&](int row, int column) {
        const std::size_t cell = CellNumber(level, row, column);
        if (isReached[cell]) return;
        // Marked when queued, not when visited, so no cell is queued twice and the search ends.
        isReached[cell] = true;
        toVisit.emplace_back(column, row);
    };
    // The cells asked for are taken even when they are not dense; only the ones reached from them
    // have to be.
    for (int row = region.firstRow; row <= region.lastRow; ++row) {
        for (int column = region.firstColumn; column <= region.lastColumn; ++column) reach(row, column);
    }
    while (!toVisit.empty()) {
        const OVPoint_<int> at = toVisit.back();
        toVisit.pop_back();
        region.firstRow = std::min(region.firstRow, at.y);
        region.lastRow = std::max(region.lastRow, at.y);
        region.firstColumn = std::min(region.firstColumn, at.x);
        region.lastColumn = std::max(region.lastColumn, at.x);
        for (int row = std::max(at.y - 1, 0); row <= std::min(at.y + 1, rows - 1); ++row) {
            for (int column = std::max(at.x - 1, 0); column <= std::min(at.x + 1, columns - 1); ++column) {
                if (mCounts[level][CellNumber(level, row, column)] >= mLeastDenseCount) reach(row, column);
            }
        }
    }

    // A symbol's thin edge fills its cells too little to be dense.
    const IndexRegion dense = region;
    const auto hasGood = [&](int row, int column, bool isRow) {
        return isRow ? HasGoodEntries(level, row, row, dense.firstColumn, dense.lastColumn)
                     : HasGoodEntries(level, dense.firstRow, dense.lastRow, column, column);
    };
    // Each side grows by one cell at most and is tested against dense, so that a side already
    // moved does not widen the next test. A row or column outside the grid has no good entries,
    // which keeps the region inside.
    region.firstRow -= hasGood(dense.firstRow - 1, 0, true);
    region.lastRow += hasGood(dense.lastRow + 1, 0, true);
    region.firstColumn -= hasGood(0, dense.firstColumn - 1, false);
    region.lastColumn += hasGood(0, dense.lastColumn + 1, false);
    inOut = region;
}

bool OVSpatialIndexOfMarkMatrix::HasGoodEntries(int level, int firstRow, int lastRow, int firstColumn,
                                                int lastColumn) const {
    for (int row = firstRow; row <= lastRow; ++row) {
        for (int column = firstColumn; column <= lastColumn; ++column) {
            if (HasCell(level, row, column) && mCounts[level][CellNumber(level, row, column)] > 0) return true;
        }
    }
    return false;
}

void OVSpatialIndexOfMarkMatrix::ClearGoodContourOfIndex(int row, int col) {
    if (!HasCell(0, row, col)) return;
    Cell& cell = mCells[CellNumber(0, row, col)];
    // Stops a second call from subtracting the same entries again. The entries stay listed; only
    // their number leaves the counts of all levels.
    if (cell.good <= 0) return;
    cell.good = 0;
    AddToCounts(row, col, -static_cast<int>(cell.entries.size()));
}

}  // namespace orvane
