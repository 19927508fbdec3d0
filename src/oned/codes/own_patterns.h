#pragma once

#include "platform/base/ovarray.h"
#include "platform/base/ovref.h"

namespace orvane::lvx {

// How a barcode that settings describe differs from the standard one that it is like.
struct OwnPatterns {
    OVRef<OVArray<int>> head, tail;  // start and stop pattern, modules; null = not set up
    int code128Subset = -1;          // 3, 4, 5 = A, B, C
    int moduleDeviation = 0;         // modules that wide elements are printed too wide
};

}  // namespace orvane::lvx
