#pragma once

#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"

namespace matrixcore::maxicode {

constexpr int kColumns = 30, kRows = 33;  // odd rows hold one module less

// Takes the 144 codewords of six bits out of a sampled symbol.
class BitMatrixParser : public OVObjectBase {
public:
    explicit BitMatrixParser(const OVRef<BitMatrix>& bits) : bits(bits) {}
    std::vector<unsigned char> readCodewords() const;  // empty for a matrix of another size

private:
    OVRef<BitMatrix> bits;
};

class DecodedBitStreamParser {
public:
    // From the corrected data codewords; empty without text.
    static OVRef<DecoderResult> decode(const std::vector<unsigned char>& codewords, int mode);
};

// Empty when the symbol can't be corrected or holds no text.
void DecodeMaxiCode(OVRef<DecoderResult>& out, const OVRef<BitMatrix>& bits);

}  // namespace matrixcore::maxicode
