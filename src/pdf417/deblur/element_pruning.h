#pragma once

#include <vector>

#include "pdf417/deblur/cell_edges.h"

namespace matrixcore::pdf417 {

// A bar or space: its centre, and the outer ones of the centres that were joined to it.
struct ElementCentre {
    int centre, first, last;
};

// Noise shows as elements too: joins the faintest ones with their neighbours until a codeword's number is left, or none
// can be joined.
std::vector<ElementCentre> PruneEdges(const CellElements& cell, const std::vector<int>& centres);

}  // namespace matrixcore::pdf417
