#pragma once

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

// The modules of a decoded symbol, a row for each of its rows. Where the patterns were seen they stand as they were
// seen. The detection and the votes may be missing.
OVRef<BitMatrix> BuildPDF417ModuleMatrix(const DetectionResult* detection, const ValueVotes* votes,
                                         const CodewordVector& codewords, int columns, int rows, int ecLevel);

}  // namespace matrixcore::pdf417
