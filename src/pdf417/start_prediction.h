#pragma once

#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

// Where the codeword of a column begins on an image row, by those that were read around it; it may lie outside of the
// symbol's box.
int PredictCodewordStart(const DetectionResult& result, int columnIndex, int row);

}  // namespace matrixcore::pdf417
