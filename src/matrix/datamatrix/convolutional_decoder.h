#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace matrixcore::datamatrix {

// One of the codes that protect older DataMatrix symbols. An input value is shifted into the register from above; each
// output bit is the parity of the register under a mask.
struct ConvolutionalCode {
    int registerBits, inputBits, outputBits;
    std::array<uint32_t, 4> masks;

    uint32_t Shift(uint32_t state, uint32_t input) const { return input << (registerBits - inputBits) | state; }
    uint32_t NextState(uint32_t shifted) const { return shifted >> inputBits; }
    uint32_t OutputOf(uint32_t shifted) const;  // first bit highest
};

enum Ecc000To140Level : uint32_t { ECC_000 = 1, ECC_050 = 2, ECC_080 = 3, ECC_100 = 4, ECC_140 = 5 };
const ConvolutionalCode& GetConvolutionalCode(uint32_t level);  // not of ECC_000, which has none

// Recovers the encoder's input from a stream with errors: follows up to 64 paths, and keeps the one that differs least.
class ConvolutionalCodeDecoder {
public:
    using Bytes = OVRef<OVArray<unsigned char>>;

    void init(const Bytes& stream, int headerBits, uint32_t level);
    Bytes decode();  // the stream itself for ECC_000

private:
    struct Path {
        bool skip = false;   // belongs to the step that is under way; of a parked one: empty
        int32_t metric = 0;  // bits that differ
        uint32_t length = 0;
        std::vector<uint8_t> decisions{};
        uint32_t state = 0;
    };

    bool ReadSymbol(uint32_t& symbol);
    void ExtendPath(size_t slot, uint32_t symbol);
    Path Extended(const Path& path, uint32_t input, uint32_t symbol) const;
    void SettleParked(size_t slot, Path& candidate);
    void PlaceCandidate(size_t slot, uint32_t input, uint32_t length, Path candidate);
    void ReplaceWorst(size_t slot, uint32_t length, Path candidate);

    Bytes mStream;
    const ConvolutionalCode* mCode = nullptr;  // null for ECC_000
    int64_t mPosition = 0;                     // bits
    std::vector<Path> mPaths, mParked;         // a parked candidate waits until its slot has moved on
};

}  // namespace matrixcore::datamatrix
