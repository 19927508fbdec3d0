#pragma once

#include "pipeline/code_area.h"

namespace orvane::lvx {

// How an end edge of a GS1 DataBar zone lies to the finder patterns.
struct DataBarEdgeClearance {
    enum Status : int { kNotMeasured = 0, kTooNear = 1, kTooFar = 2, kFitting = 3 };
    int status = kNotMeasured;
    int distance = 0;  // from the patterns outward, pixels; negative when the edge cuts them off
};

// Of edge 1, then of edge 3.
struct DataBarClearance {
    DataBarEdgeClearance edge1, edge3;
    DataBarEdgeClearance& Of(int edgeIndex) { return edgeIndex == 1 ? edge1 : edge3; }
};
DataBarClearance MeasureDataBarEdgeClearance(const LVX_CodeArea& area);

// The only finder pattern of a Micro QR code takes 7 modules of at most 17, each of the three of a QR code 7 of at
// least 21.
struct FinderPatternSize {
    float longer, shorter;  // pixels; -1 without a pattern
};
FinderPatternSize MeasureLargestFinderPattern(const LVX_CodeArea& area, int leastScore);
bool IsNoMicroQR(const LVX_CodeArea& area, const FinderPatternSize& finder);

}  // namespace orvane::lvx
