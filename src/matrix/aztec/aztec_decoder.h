#pragma once

#include <vector>

#include "main/lvx_img_readbarcode/records/decoder_result.h"
#include "matrix/aztec/aztec_sampler_result.h"

namespace matrixcore::aztec {

// Sampled modules of an Aztec symbol to its text. Serves one symbol.
class Decoder {
public:
    // Empty when the symbol can't be read. The confidence, 0..100, says how much error correction the symbol has.
    OVRef<DecoderResult> decode(OVRef<orvane::lvx::AztecSamplerResult> symbol, int* confidence);

private:
    OVRef<BitMatrix> removeDashedLines(const BitMatrix& modules) const;
    BitArray extractBits(const BitMatrix& modules) const;
    bool correctBits(const BitArray& rawBits, int* confidence, int* errorsCorrected);
    bool removeStuffedBits(const OVArray<int>& codewords);

    bool compact = false, isMessageSure = true;
    int nbLayers = 0, nbDataCodewords = 0;
    int numCodewords = 0;  // data and check codewords
    int codewordSize = 0;  // bits
    BitArray dataBits{0};
    int dataBitCount = 0;
};

}  // namespace matrixcore::aztec
