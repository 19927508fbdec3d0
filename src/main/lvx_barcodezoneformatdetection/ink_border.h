#pragma once

#include <cstdint>
#include <vector>

#include "platform/base/ovlinesegment.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

struct InkBorderSearch {
    uint32_t sideCode = 0;        // 0 top, 1 bottom, 2 left, 3 right
    int reach = 0;                // how far inside and outside of the line to look, pixels at right angles to it
    int thinnestInk = 1;          // across the edge, pixels; less is a speck
    bool wantsOutermost = false;  // of several borders; else the nearest outside
};

// The outermost ink beside an edge, in the order of the edge; empty without clear paper beyond. Says nothing about what
// the ink belongs to.
std::vector<OVPoint_<int>> FindOutermostInk(const OVMatrix& image, const OV_LineSegment& edge,
                                            const InkBorderSearch& search);

// At how many places on either end blur may have rounded the code's corner off.
size_t GetCornerSize(size_t places);

}  // namespace orvane::lvx
