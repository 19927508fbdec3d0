#pragma once

#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// A bar's pixel in a binary image; outside of it there is none.
inline bool IsBarPixel(const OVMatrix& image, int x, int y) {
    return x >= 0 && y >= 0 && x < image.GetCols() && y < image.GetRows() && image.ptr(y)[x] == 255;
}

}  // namespace orvane::lvx
