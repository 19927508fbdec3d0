#pragma once

#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

// Reads every codeword of a symbol on every image row. The point set takes over the corners that the rows were found
// to reach, the decode information the width of a codeword. Null when no consistent symbol is there.
OVRef<DetectionResult> BuildDetectionResult(PDF417ScanningContext& context, const OVRef<OVMatrix>& image,
                                            PointSet& points, OVRef<PDF417DecodeInfo>& decodeInfo, int minWidth,
                                            int maxWidth, int areaMinRow, int areaMaxRow);

}  // namespace matrixcore::pdf417
