#pragma once

#include <vector>

#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

// Where a MicroPDF417 symbol, or a composite component CC-A, was located in its binary image.
struct MicroPDF417Zone {
    int top = 0, bottom = 0;   // image rows
    bool composite = false;    // the two-dimensional part above a linear code
    int compositeColumns = 0;  // data columns
    float moduleSize = -1;     // pixels; not measured when not above 0
};

class MicroPDF417Detector {
public:
    // The symbol's corners by its quiet zones and outer row-address patterns. Null when they aren't consistent.
    static OVRef<PDF417DetectorResult> detect(const OVRef<OVMatrix>& image, const MicroPDF417Zone& zone);
};

// Whether six widths in pixels, first a bar, are a left or right row-address pattern.
bool IsRowAddressPattern(const std::vector<int>& widths);

}  // namespace matrixcore::pdf417
