/*
 * Reads the indicator columns at both ends of a PDF417 symbol to learn its data columns, rows and
 * error correction level, and whether it is upside down. Cells are measured row by row between the
 * grid lines, and the codewords that fit go into a vote. A cell with readings adds one row number
 * and one value, and what the value means depends on that row and on the side. The decision comes
 * after both sides, since a single cell tells only a part.
 */
#include "pdf417/deblur/indicator_reading.h"

#include <algorithm>
#include <map>

#include "pdf417/deblur/module_timing.h"

namespace matrixcore::pdf417 {
namespace {

using VoteMap = std::map<int, int>;

int FindWinner(const VoteMap& votes) {  // -1 without votes, the smallest of equal ones
    const auto best =
        std::max_element(votes.begin(), votes.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
    return best == votes.end() ? -1 : best->first;
}

class IndicatorVotes {
public:
    // The codewords that one indicator may be.
    void Add(const std::vector<std::pair<int, int>>& codewords, bool isLeft, bool isUpperHalf) {
        struct Reading {
            int value = 0, count = 0;
        };
        std::map<int, Reading> readings;  // by the row that they name
        for (const auto& [value, cluster] : codewords) {
            // A value holds the row in its thirties: value 65 in cluster 3 names row 3 * 2 + 1 =
            // 7, and the remainder 5 is what the indicator tells.
            Reading& reading = readings[3 * (value / 30) + cluster / 3];
            reading = {value, reading.count + 1};
        }
        // With equal counts the lowest row wins, as the map is ordered and the first maximum is
        // kept.
        const auto best = std::max_element(readings.begin(), readings.end(), [](const auto& a, const auto& b) {
            return a.second.count < b.second.count;
        });
        if (best == readings.end()) return;
        const int row = best->first, value = best->second.value % 30;
        (isUpperHalf ? mUpperRows : mLowerRows).push_back(row);
        // On the left, row 7 is case 1, so value 5 votes for level 1 and a low part of 2. On the
        // right the same row is case 0, where 5 votes for a high part of 16. Decide adds both
        // parts to 18 rows.
        switch ((row + (isLeft ? 0 : 2)) % 3) {  // both sides tell the same, in another order
            case 0:
                ++mRowsHigh[value * 3 + 1];
                break;
            case 1:
                ++mLevels[value / 3];
                ++mRowsLow[value % 3];
                break;
            default:
                ++mColumns[value + 1];
        }
    }

    IndicatorReading Decide(int intervals) {
        constexpr int kHighestLevel = 8;
        const int columns = FindWinner(mColumns), level = FindWinner(mLevels);
        const int high = FindWinner(mRowsHigh), low = FindWinner(mRowsLow);
        // All four parts are needed: one without votes leaves the whole reading at -1.
        if (std::min({columns, level, high, low}) < 0 || level > kHighestLevel || columns >= intervals) return {};
        IndicatorReading reading{columns, high + low, level};
        if (!mUpperRows.empty() && !mLowerRows.empty()) {
            reading.isUpsideDown = MedianOf(mLowerRows) < MedianOf(mUpperRows);
        }
        return reading;
    }

private:
    static int MedianOf(std::vector<int>& rows) {
        // Needs at least one row and reorders them. Of an even number it takes the upper of the
        // two middle ones.
        const auto middle = rows.begin() + rows.size() / 2;
        std::nth_element(rows.begin(), middle, rows.end());
        return *middle;
    }

    VoteMap mColumns, mLevels, mRowsHigh, mRowsLow;
    std::vector<int> mUpperRows, mLowerRows;
};

}  // namespace

IndicatorReading ReadRowIndicators(const SymbolMeasures& symbol, const SymbolPicture& picture,
                                   const std::vector<int>& boundaries, const RowLineGrid& grid, int rows,
                                   float correction, WidthLists& narrowWidths) {
    const int module = static_cast<int>(symbol.moduleWidth), last = grid.GetIntervals() - 1;
    IndicatorVotes votes;
    for (bool isLeft : {true, false}) {
        if (isLeft ? !picture.patterns.startFound : !picture.patterns.stopFound) continue;
        const int interval = isLeft ? 0 : last;
        for (int row = 0; row < rows; ++row) {
            if (picture.IsStopped()) return {};
            const int top = grid.At(row, interval).y, bottom = grid.At(row + 1, interval).y;
            // An interval without height gives up the whole reading, not just this cell.
            if (top == bottom) return {};
            CellElements cell;
            const CellRange range{top, bottom, boundaries[interval] - module, boundaries[interval + 1] + module};
            if (!MeasureCellElements(*picture.image, range, symbol.moduleWidth, cell)) continue;
            // No row is passed, so readings with too few elements aren't completed, and
            // CollectCodewords drops them.
            const CellTiming timing(cell, symbol.moduleWidth, correction, narrowWidths);
            votes.Add(timing.CollectCodewords(), isLeft, row < (rows + 1) / 2);
        }
    }
    return votes.Decide(symbol.intervals);
}

}  // namespace matrixcore::pdf417
