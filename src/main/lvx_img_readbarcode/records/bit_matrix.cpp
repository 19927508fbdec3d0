/*
 * Stores bits in 32-bit words, with each matrix row starting on a new word, so that a row can be
 * copied out as whole words.
 */
#include "main/lvx_img_readbarcode/records/bit_matrix.h"

#include <algorithm>

namespace matrixcore {

void BitArray::clear() { std::fill(words.begin(), words.end(), 0u); }

// Rounds up to full words: 33 columns take 2 words a row.
BitMatrix::BitMatrix(uint64_t width, uint64_t height)
    : width(width),
      height(height),
      wordCount((width + 31) / 32 * height),
      rowSize((width + 31) / 32),
      bits(orvane::MakeOVRefOfObject<OVArray<unsigned int>>(static_cast<std::ptrdiff_t>(wordCount))) {}

bool BitMatrix::setRegion(int left, int top, uint64_t w, uint64_t h) {
    if (left < 0 || top < 0 || w == 0 || h == 0) return false;
    const uint64_t x0 = left, y0 = top;
    // Subtracting after the range check, instead of adding, keeps a huge w or h from wrapping
    // round.
    if (x0 > width || w > width - x0 || y0 > height || h > height - y0) return false;

    for (uint64_t y = y0; y < y0 + h; ++y) {
        for (uint64_t x = x0; x < x0 + w; ++x) set(x, static_cast<uint32_t>(y));
    }
    return true;
}

// A long enough row is overwritten in place, and its words beyond rowSize keep their bits.
OVRef<BitArray> BitMatrix::getRow(int y, OVRef<BitArray> row) const {
    if (!row || row->size < width) row = orvane::MakeOVRefOfObject<BitArray>(width);
    std::copy_n(bits->data() + y * rowSize, rowSize, row->words.begin());
    return row;
}

// Masking keeps the shift below 32, as C++ requires; 33 shifts by 1.
uint32_t UnsignedShiftRight(uint32_t value, int n) { return value >> (n & 31); }

}  // namespace matrixcore
