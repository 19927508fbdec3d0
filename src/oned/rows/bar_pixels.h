#pragma once

#include "platform/base/ovpoint.h"
#include "platform/imaging/ink.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// A bar's pixel in a binary image; outside of it there is none.
inline bool IsBarPixel(const OVMatrix& image, int x, int y) {
    return x >= 0 && y >= 0 && x < image.GetCols() && y < image.GetRows() && image.ptr(y)[x] == kInk;
}

// Whether a line between two rows runs along one bar. `isThin`: a bar of a pixel or two wanders beside the line without
// being interrupted.
bool IsLineMostlyBar(const OVMatrix& image, OVPoint_<int> a, OVPoint_<int> b, bool isThin);

}  // namespace orvane::lvx
