#pragma once

#include <cstdint>

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Moves straight edges of a zone onto the border of the code in a binary image.
class PixBoundDetectorSet {
public:
    explicit PixBoundDetectorSet(const OVMatrix* image) : mImage(image) {}

    // Side codes: 0 top, 1 bottom, 2 left, 3 right. A base step below 1 follows from the line's length. Answers the
    // share of ink just inside the found line, and whether that line lies on a border.
    bool DetectEdge(const OV_LineSegmentEnhanced& line, int sideCode, int baseStep, OV_LineSegmentEnhanced& outLine,
                    float& innerRatio, uint8_t& confirmed);

private:
    const OVMatrix* mImage;
};

}  // namespace orvane::lvx
