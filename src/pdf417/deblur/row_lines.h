#pragma once

#include <vector>

#include "pdf417/deblur/row_line_grid.h"

namespace matrixcore::pdf417 {

// The lines between the rows of a symbol of which no attempt could count the rows. Without lines when there are fewer
// than three rows, or rows too low to be read. `margin`: rows of the picture beyond the symbol that are looked at.
RowLineGrid EstimateRowLines(const SymbolPicture& picture, const std::vector<int>& boundaries, int margin,
                             bool isEnlarged);

// Image rows at which a profile of changes peaks, counted from its begin.
std::vector<int> FindProfilePeaks(const std::vector<float>& profile, float threshold, int reach);

}  // namespace matrixcore::pdf417
