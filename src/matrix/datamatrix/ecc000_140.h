#pragma once

#include <cstdint>

#include "main/lvx_img_readbarcode/bit_matrix.h"
#include "main/lvx_img_readbarcode/decoder_result.h"

namespace matrixcore::datamatrix {

// What is known of an older DataMatrix symbol, of odd and equal sides, while it is decoded.
struct Ecc000To140State {
    uint32_t mirrorMode = 0;  // a MirrorMode
};

OVRef<DecoderResult> DecodeDataMatrixEcc000To140(Ecc000To140State& state, const OVRef<BitMatrix>& bits);

}  // namespace matrixcore::datamatrix
