#pragma once

#include <array>
#include <vector>

#include "pdf417/deblur/cell_edges.h"

namespace matrixcore::pdf417 {

// One complete reading of a codeword: how many modules its elements cover, and where they meet.
struct WidthSequenceCandidate {
    std::vector<int> moduleCounts;
    std::vector<int> edges;  // pixels, one more than elements
    float score = 1;
};

// Widths of elements that are a module wide, in pixels: they tell how much the ink has spread.
struct WidthLists {
    std::vector<float> bars, spaces;
};

// The readings of a cell. The boundaries of bars are taken `correction` pixels further to the left.
std::vector<WidthSequenceCandidate> FindWidthSequences(const CellElements& cell, float moduleWidth, float correction,
                                                       WidthLists& narrowWidths);

// Readings with too few elements: puts a narrow one into the wide ones, wherever a codeword of that row comes out.
std::vector<WidthSequenceCandidate> SplitMergedElements(const std::vector<WidthSequenceCandidate>& candidates,
                                                        const CellElements& cell, float moduleWidth, int row);

// Whether the counts are a codeword of the cluster that the row uses.
bool IsCodewordPattern(const std::vector<int>& moduleCounts, int row);
int ClusterOf(const std::vector<int>& moduleCounts);  // of eight counts, 0 to 8

}  // namespace matrixcore::pdf417
