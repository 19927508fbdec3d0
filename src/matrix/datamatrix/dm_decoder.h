#pragma once

#include <cstdint>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "main/lvx_img_readbarcode/reed_solomon.h"

namespace matrixcore::datamatrix {

// Sampled modules of an ECC 200 symbol to its text.
struct Decoder {
    explicit Decoder(uint32_t mirrorMode);  // a MirrorMode

    OVRef<DecoderResult> decode(OVRef<BitMatrix> bits) const;  // empty when the symbol can't be read

    ReedSolomonDecoder rsDecoder;
    uint32_t mirrorMode;
};

}  // namespace matrixcore::datamatrix
