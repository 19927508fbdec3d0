#pragma once

#include "pdf417/codeword_reader.h"

namespace matrixcore::pdf417 {

// Reads the row indicators beside a guard pattern, down and up from its corner.
OVRef<DetectionResultRowIndicatorColumn> ReadRowIndicatorColumn(const PDF417ScanningContext& context,
                                                                const BoundingBox& box, const ResultPoint& start,
                                                                bool isLeft, int minWidth, int maxWidth, int areaMinRow,
                                                                int areaMaxRow);

// A symbol of the size that both columns vote for, in the box that their indicators reach; null when they don't agree.
OVRef<DetectionResult> MergeRowIndicatorColumns(const OVRef<DetectionResultRowIndicatorColumn>& left,
                                                const OVRef<DetectionResultRowIndicatorColumn>& right,
                                                orvane::lvx::DecodeHints* hints);

}  // namespace matrixcore::pdf417
