#pragma once

#include <vector>

#include "platform/imaging/ov_matrix.h"

namespace matrixcore::pdf417 {

using orvane::OVMatrix;

// An edge between two rows of codewords inside one column.
struct EdgeCell {
    enum Marker { kOnImageBorder = -2, kEstimated = -1, kNotFound = 0 };
    int y = -1;
    int score = 0;  // ten times the change of grey across it, or a marker
};

struct ColumnRange {
    int x0, x1;  // the last one not included
};

// The strongest edge within `reach` rows of a row.
EdgeCell RefineEdgeRow(const OVMatrix& image, int row, int reach, const ColumnRange& column);

// The upper or lower end of the symbol, from a row inside it.
EdgeCell FindCodeEdgeInColumn(const OVMatrix& image, int row, bool isUpwards, int reach, const ColumnRange& column);

// Weighted sums over windows that are mirrored at the ends. They are cut to whole numbers as they grow, so that faint
// changes vanish.
std::vector<float> SmoothProfile(const std::vector<float>& values, int radius);

}  // namespace matrixcore::pdf417
