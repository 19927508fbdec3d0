#pragma once

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/result.h"

namespace matrixcore::qrcode {

// Sets confidence and QR details of a result from what the decoder found in a symbol of columns x columns modules.
void CompleteQRResult(Result& result, const DecoderResult& decoded, int columns, bool model1, int samplingConfidence);

}  // namespace matrixcore::qrcode
