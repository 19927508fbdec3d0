#pragma once

#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"
#include "pdf417/pdf417_types.h"

namespace matrixcore::pdf417 {

using VoteMatrix = CodewordMatrix<BarcodeValue>;

// Each scanned codeword votes for its value in its row; one without a row where it would stand by its height. False
// when the reading is to stop.
bool FillVotes(DetectionResult& detection, int rows, VoteMatrix& votes);

}  // namespace matrixcore::pdf417
