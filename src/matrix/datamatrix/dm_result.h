#pragma once

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/result.h"

namespace matrixcore::datamatrix {

// Sets confidence, level and details of a result from what the decoder found in a symbol of that many modules.
void CompleteDataMatrixResult(Result& result, const DecoderResult& decoded, int columns, int rows, bool isEcc000To140,
                              int samplingConfidence);

}  // namespace matrixcore::datamatrix
