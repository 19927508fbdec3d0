#pragma once

#include "pdf417/micro_codeword.h"

namespace matrixcore::pdf417 {

// Reads the row addresses on one side of a symbol, down and up from its corner. Their widths join the given ones.
OVRef<DetectionResultRowIndicatorColumn> ReadRowAddressColumn(const MicroPDF417Context& context, const BoundingBox& box,
                                                              const ResultPoint& corner, bool isLeft,
                                                              CodewordWidths& widths, int samplingStep);

// A symbol of the size that the row addresses tell, which get their row numbers; null when they fit none. A left
// column that the symbol doesn't have is given up. The context takes the symbol's row-address starts.
OVRef<DetectionResult> MergeMicroPDF417Columns(MicroPDF417Context& context,
                                               OVRef<DetectionResultRowIndicatorColumn>& left,
                                               const OVRef<DetectionResultRowIndicatorColumn>& right,
                                               const OVRef<BoundingBox>& box, const CodewordWidths& codewordWidths);

// Row numbers for the patterns in the middle of a symbol.
void AssignCentreRowNumbers(const MicroPDF417Context& context, int rows, DetectionResultColumn& column);

}  // namespace matrixcore::pdf417
