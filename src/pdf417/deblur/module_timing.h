#pragma once

#include <utility>
#include <vector>

#include "pdf417/deblur/cell_edges.h"
#include "pdf417/deblur/width_candidates.h"
#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

// What the measured elements may be read as.
class CellTiming {
public:
    // With a row the readings must fit its cluster, and ones with too few elements are completed for it.
    CellTiming(const CellElements& cell, float moduleWidth, float correction, WidthLists& narrowWidths, int row = -1);

    void Vote(BarcodeValue& votes) const;
    std::vector<std::pair<int, int>> CollectCodewords() const;  // value and cluster of every reading
    std::vector<std::vector<int>> CollectEdges() const;         // nine places each
    // Pixels by which the best reading is longer or shorter than a codeword; -1 without readings.
    float MeasureDeviation(float codewordWidth) const;

private:
    const int mRow;
    std::vector<WidthSequenceCandidate> mSequences;
};

}  // namespace matrixcore::pdf417
