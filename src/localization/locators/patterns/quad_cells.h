#pragma once

#include <vector>

#include "platform/base/ovlinesegment.h"
#include "platform/base/ovpoint.h"

namespace orvane::lvx {

// A cell of a spatial index and how far it lies from a line, in cells.
struct CellDistance {
    OVPoint_<int> cell;
    float distance;
};

struct QuadCells {
    std::vector<CellDistance> cells;  // by distance
    int result = 0;                   // of the quad's pixelation
    bool isDegenerate = false;        // the line lies within one cell: distances are those from it
};

// The cells of 2^exponent pixels that a quad covers in an image. Signed distances are below 0 on the line's left side.
QuadCells CollectQuadCellsByDistance(int imageWidth, int imageHeight, const OV_LineSegment& line,
                                     const OVQuadPoints& quad, int exponent, bool signedDistance);

}  // namespace orvane::lvx
