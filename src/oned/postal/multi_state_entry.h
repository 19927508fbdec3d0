#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/records/result.h"
#include "pipeline/code_area.h"
#include "pipeline/decode_hints.h"
#include "platform/imaging/ov_matrix.h"

namespace orvane::lvx {

// Reads the postal code or two-track pharmacode of a code area; its `postalState` tells the kind, if that is known. Out
// stays as it is without an image.
void DecodeMultiStateCode(OVRef<matrixcore::Result>& out, uint64_t reserved, LVX_CodeArea* codeArea,
                          OVMatrix* binaryImage, DecodeHints* hints);

// Appends how many bars and spaces each of some evenly spaced scan lines meets.
void CountPostalRunsOnScanLines(std::vector<int>& runCounts, int lineCount, OVMatrix* binaryImage,
                                LVX_CodeArea* codeArea, DecodeHints* hints);

// Reads a postal code along the bar groups that its zone brings. Out stays as it is when nothing is read.
void DecodePostalAlongPresetLines(OVRef<matrixcore::Result>& out, OVMatrix* image, LVX_CodeArea* codeArea,
                                  DecodeHints* hints);

}  // namespace orvane::lvx
