#pragma once

#include <vector>

#include "pdf417/deblur/row_line_grid.h"

namespace matrixcore::pdf417 {

// Borders of the 17 modules of an interval whose rows have sharp enough edges, in pixels from a module to the left of
// it; empty when there aren't as many.
std::vector<int> FindModuleLines(const SymbolPicture& picture, const ColumnRange& column, float moduleWidth, int top,
                                 int bottom, int rows);

// Counts of modules between the edges of a codeword, by the borders next to them.
std::vector<int> SnapEdgesToModuleGrid(const std::vector<int>& edges, const std::vector<int>& gridLines);

}  // namespace matrixcore::pdf417
