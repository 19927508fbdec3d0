#pragma once

#include <vector>

#include "pdf417/deblur/row_line_grid.h"
#include "pdf417/deblur/width_candidates.h"

namespace matrixcore::pdf417 {

// What the row indicators beside the data say of the symbol.
struct IndicatorReading {
    int dataColumns = -1, rows = -1, ecLevel = -1;  // a level below 0: they don't agree
    bool isUpsideDown = false;
};

// Reads the indicator columns that lie beside the patterns seen. `rows`: of the grid that belong to the symbol.
IndicatorReading ReadRowIndicators(const SymbolMeasures& symbol, const SymbolPicture& picture,
                                   const std::vector<int>& boundaries, const RowLineGrid& grid, int rows,
                                   float correction, WidthLists& narrowWidths);

}  // namespace matrixcore::pdf417
