#pragma once

#include <vector>

#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Appends how many bars and spaces each of some evenly spaced scan lines meets.
void CountPostalRunsOnScanLines(std::vector<int>& runCounts, int lineCount, OVMatrix* binaryImage,
                                LVX_CodeArea* codeArea, DecodeHints* hints);

}  // namespace orvane::lvx
