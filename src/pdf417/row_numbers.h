#pragma once

#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

// Gives the data codewords their symbol rows: from the indicators on their image row, from their neighbours, and from
// the clusters above and below.
void AdjustRowNumbers(DetectionResult& result);

// Rows for indicators that weren't read, from those above and below. Both indicator columns must be there.
void FillIndicatorRowGaps(DetectionResultColumn& left, DetectionResultColumn& right, int rowCount);

}  // namespace matrixcore::pdf417
