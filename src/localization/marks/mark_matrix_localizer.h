#pragma once

#include "localization/marks/mark_matrix_context.h"

namespace orvane::lvx {

// Finds the codes of separate marks in a binary image. `mode`: 1 DataMatrix, 3 DotCode. What the zones' refined bounds
// hold is filled in.
void LocalizeCodeAreasByMarkMatrix(const OVMatrix* binaryImage, OVContourImg* contourImage, CodeAreas* areas, int mode,
                                   LVX_BarcodeReaderTaskSetting* taskSetting);

}  // namespace orvane::lvx
