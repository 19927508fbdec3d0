#pragma once

#include <array>
#include <vector>

#include "pdf417/symbol_decoding.h"
#include "platform/imaging/ov_matrix.h"

namespace matrixcore::pdf417 {

using orvane::OVMatrix;

constexpr int kBoundaries = 9;  // of a codeword's elements: before the first bar to behind the last space

// Part of the picture that holds a codeword, a module on either side included.
struct CellRange {
    int y0, y1, x0, x1;  // y1 isn't included, x1 is
};

// Where the elements of a blurred codeword may meet, in pixels from the left side of the cell.
struct CellElements {
    struct Extent {
        int centre = -1, width = -1;
    };

    std::vector<float> darkness;               // of the pixel columns
    std::vector<float> slope;                  // from one to the next
    std::array<int, kBoundaries> transitions;  // steepest places; -1 = none
    std::array<Extent, kBoundaries> extents;   // of the elements between them
    std::array<std::vector<float>, kBoundaries> candidates;
    int crowdedCount = 0;  // boundaries with many candidates

    float SlopeAt(int i) const { return i >= 0 && i < static_cast<int>(slope.size()) ? slope[i] : 0; }
};

// False when the cell doesn't show enough elements.
bool MeasureCellElements(const OVMatrix& image, const CellRange& range, float moduleWidth, CellElements& cell);

}  // namespace matrixcore::pdf417
