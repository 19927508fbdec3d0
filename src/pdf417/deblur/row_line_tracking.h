#pragma once

#include <vector>

#include "pdf417/deblur/symbol_measures.h"

namespace matrixcore::pdf417 {

using ColumnEdges = std::vector<std::vector<int>>;  // image rows by interval, from top to bottom; -1 = unknown

// What the edges of all columns are joined by.
struct TrackingStart {
    int pitch;  // of the rows, pixels
    int mostLines;
    std::vector<int> seeds;  // where the first line is expected, by group of neighbouring columns
    bool hasBothPatterns;
    int imageRows;
};

// Joins edges that lie beside each other into lines across the symbol. Each column has all lines then; none when no
// line was found.
ColumnEdges TrackRowLines(const ColumnEdges& edges, const TrackingStart& start);

float EstimateRowHeight(const ColumnEdges& lines);

}  // namespace matrixcore::pdf417
