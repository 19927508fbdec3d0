#pragma once

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"

namespace matrixcore::pdf417 {

// Corrected codewords (data, then check words) to text; empty when they are invalid or hold no text.
//   ecLevel    PDF417: the level; MicroPDF417: the number of check words
//   dataCount  MicroPDF417: the number of data codewords; PDF417 has it in its first codeword
//   composite  the symbol is the two-dimensional part of a composite code
OVRef<DecoderResult> DecodePDF417BitStream(const CodewordVector& codewords, int ecLevel, int dataCount, bool micro,
                                           bool composite);

}  // namespace matrixcore::pdf417
