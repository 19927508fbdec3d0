#pragma once

#include <utility>

#include "oned/rows/scan_row_cache.h"
#include "pipeline/code_area.h"
#include "platform/base/ovref.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// What a linear decoder reads: a zone of a binary image. Both may be missing where lines are given to it.
struct ScanSource {
    ScanSource(LVX_CodeArea* codeArea = nullptr, OVRef<OVMatrix> binaryImage = {}, OVRef<ScanRowCache> cache = {})
        : area(codeArea), image(std::move(binaryImage)), rowCache(std::move(cache)) {}

    LVX_CodeArea* area;
    OVRef<OVMatrix> image;
    OVRef<ScanRowCache> rowCache;  // of the zone; may be empty
};

}  // namespace orvane::lvx
