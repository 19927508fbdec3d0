#pragma once

#include <vector>

#include "pdf417/deblur/row_edges.h"
#include "pdf417/deblur/symbol_measures.h"

namespace matrixcore::pdf417 {

// Edges between the rows of codewords, by line and interval. Line 0 is the upper end of the symbol, the last one its
// lower end.
class RowLineGrid {
public:
    RowLineGrid(int lines, int intervals) : mIntervals(intervals), mCells(size_t(lines) * intervals) {}
    int GetLineCount() const { return mIntervals > 0 ? static_cast<int>(mCells.size()) / mIntervals : 0; }
    int GetIntervals() const { return mIntervals; }
    EdgeCell& At(int line, int interval) { return mCells[size_t(line) * mIntervals + interval]; }
    const EdgeCell& At(int line, int interval) const { return mCells[size_t(line) * mIntervals + interval]; }

private:
    int mIntervals;
    std::vector<EdgeCell> mCells;
};

struct RowCountChoice {
    int rows = -1;
    float meanScore = 0;  // of the lines between its rows
};

// The voted row count that both the picture and the votes support best.
RowCountChoice ChooseRowCount(const SymbolMeasures& symbol, const SymbolPicture& picture,
                              const std::vector<int>& boundaries);

// The lines of a symbol with so many rows. Without lines when the rows are too low or the time is up.
RowLineGrid BuildRowLineGrid(const SymbolPicture& picture, const std::vector<int>& boundaries,
                             const RowCountChoice& choice);

}  // namespace matrixcore::pdf417
