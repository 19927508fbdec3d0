#pragma once

#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/decoder_result.h"

namespace matrixcore::datamatrix {

// What is known of an older DataMatrix symbol, of odd and equal sides, while it is decoded.
struct Ecc000To140State {
    uint32_t mirrorMode = 0;  // a MirrorMode
    uint32_t bitCount = 0;    // modules within the border
    uint32_t dataStart = 0;   // first data bit of the decoded stream
    uint32_t byteCount = 0;   // of the stream
    uint32_t padBits = 0;     // low bits of its last byte that hold no module
    uint32_t eccType = 0;     // an Ecc000To140Level
    uint8_t dataFormat = 0;   // 1 to 6
    uint16_t crc = 0;         // as transmitted
    uint16_t charCount = 0;
};

// Null when nothing decodes. The level text is "0" to "4" for ECC 000, 050, 080, 100 and 140.
OVRef<DecoderResult> DecodeDataMatrixEcc000To140(Ecc000To140State& state, const OVRef<BitMatrix>& bits);

constexpr int kSmallestEcc000To140 = 9, kLargestEcc000To140 = 49;  // modules a side, odd

// The stream bit of each module within the border, row by row from the top.
const std::vector<uint16_t>& GetEcc000To140Placement(int side);
// Makes streams look random; byte by byte from the first.
uint8_t GetEcc000To140Pattern(size_t byte);
uint16_t CalcEcc000To140Crc(uint8_t dataFormat, const std::string& text);

}  // namespace matrixcore::datamatrix
