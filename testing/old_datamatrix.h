/*
 * Encodes a text into the older DataMatrix symbols in two steps that share one list of bits. The
 * constructor writes header, checksum, length and text into it and, for levels above ECC 000,
 * replaces it by its convolved form. Draw only reads the finished list: it picks a size, draws the
 * border and puts the masked bits in their places.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "matrix/datamatrix/convolutional_decoder.h"
#include "matrix/datamatrix/ecc000_140.h"

namespace orvane::testing {

// DataMatrix symbols of ECC 000 to 140, which the usual encoder doesn't draw.
class OldDataMatrixEncoder {
    using BitMatrix = matrixcore::BitMatrix;

public:
    OldDataMatrixEncoder(uint32_t level, const std::string& text) : mLevel(level) {
        constexpr uint8_t kEightBits = 6;
        // Only ECC 000 starts with these seven bits; the other levels get their 19-bit identifier
        // in Convolve.
        if (level == matrixcore::datamatrix::ECC_000) Put(0x7E, 7);
        Put(kEightBits - 1, 5);
        Put(matrixcore::datamatrix::CalcEcc000To140Crc(kEightBits, text), 16);
        // Nine bits hold lengths up to 511, so the text mustn't be longer.
        PutLowestFirst(static_cast<uint32_t>(text.size()), 9);
        for (const char c : text) PutLowestFirst(static_cast<uint8_t>(c), 8);
        if (level != matrixcore::datamatrix::ECC_000) Convolve();
    }

    // The smallest symbol that holds the text; dark modules are set.
    OVRef<BitMatrix> Draw() const {
        // The border takes two modules of each dimension: a side of 13 leaves 11 * 11 = 121 places
        // for bits.
        int side = matrixcore::datamatrix::kSmallestEcc000To140;
        while ((side - 2) * (side - 2) < static_cast<int>(mBits.size())) side += 2;
        auto symbol = MakeOVRefOfObject<BitMatrix>(side, side);
        // The left column and the bottom row are solid, while the top row and the right column are
        // dark at even positions only.
        for (int i = 0; i < side; ++i) {
            symbol->set(0, i);
            symbol->set(i, side - 1);
            if (i % 2 != 0) continue;
            symbol->set(i, 0);
            symbol->set(side - 1, i);
        }
        const std::vector<uint16_t>& places = matrixcore::datamatrix::GetEcc000To140Placement(side);
        for (size_t i = 0; i < places.size(); ++i) {
            const size_t bit = places[i];
            const bool isSet = bit < mBits.size() && mBits[bit];
            // A module is dark where its bit differs from the pattern, and places past the end of
            // the stream count as 0 bits. Bit 10 is compared with bit 5 of pattern byte 1; with a
            // side of 13, place 12 is the module at x = 2, y = 2.
            if (isSet != ((matrixcore::datamatrix::GetEcc000To140Pattern(bit / 8) >> (7 - bit % 8) & 1) != 0)) {
                symbol->set(1 + i % (side - 2), static_cast<uint32_t>(1 + i / (side - 2)));
            }
        }
        return symbol;
    }

private:
    void Put(uint32_t value, int bits) {
        for (int bit = bits - 1; bit >= 0; --bit) mBits.push_back(value >> bit & 1);
    }
    void PutLowestFirst(uint32_t value, int bits) {
        for (int bit = 0; bit < bits; ++bit) mBits.push_back(value >> bit & 1);
    }

    void Convolve() {
        constexpr uint32_t kIdentifiers[] = {0x38038, 0x381C7, 0x381FF, 0x38E3F};
        const matrixcore::datamatrix::ConvolutionalCode& code = matrixcore::datamatrix::GetConvolutionalCode(mLevel);
        std::vector<bool> input;
        input.swap(mBits);
        input.resize(input.size() + code.registerBits);  // the register runs empty
        // The swap has emptied mBits, so the identifier comes first and stays unconvolved. The
        // index needs the four levels from ECC_050 on to be consecutive.
        Put(kIdentifiers[mLevel - matrixcore::datamatrix::ECC_050], 19);
        uint32_t state = 0;
        for (size_t i = 0; i + code.inputBits <= input.size(); i += code.inputBits) {
            uint32_t value = 0;
            // The first bit of a group ends up highest: 1, 0, 1 gives 5.
            for (int bit = 0; bit < code.inputBits; ++bit) value = value << 1 | input[i + bit];
            const uint32_t shifted = code.Shift(state, value);
            Put(code.OutputOf(shifted), code.outputBits);
            state = code.NextState(shifted);
        }
    }

    const uint32_t mLevel;
    std::vector<bool> mBits;
};

}  // namespace orvane::testing
