#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "main/lvx_img_readbarcode/records/decoder_result.h"

namespace matrixcore::datamatrix {

// Data codewords of an ECC 200 symbol to text, one byte a character; ECI segments tell how to convert it later.
class DecodedBitStreamParser {
public:
    explicit DecodedBitStreamParser(std::vector<ECISegment>& eciSegments) : mEciSegments(eciSegments) {}

    OVRef<DecoderResult> decode(OVRef<OVArray<unsigned char>> bytes);  // empty on invalid data or an empty text

private:
    enum class Mode { kPad, kAscii, kC40, kText, kX12, kEdifact, kBase256 };
    struct ShiftState;

    bool DecodeSegment(BitSource& source, Mode& mode);
    bool DecodeAscii(BitSource& source, Mode& next);
    static bool IsLatch(uint32_t codeword, Mode& mode);
    bool DecodeFunction(BitSource& source, uint32_t codeword);
    bool DecodeC40OrText(BitSource& source, bool isText);
    bool AppendC40OrText(int value, bool isText, ShiftState& state);
    bool DecodeX12(BitSource& source);
    bool DecodeEdifact(BitSource& source);
    bool DecodeBase256(BitSource& source);
    bool ReadEci(BitSource& source);
    void StartMacro(char number);

    std::string mText, mTrailer;
    std::vector<ECISegment>& mEciSegments;
};

}  // namespace matrixcore::datamatrix
