#pragma once

#include <utility>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"
#include "main/lvx_img_readbarcode/records/pdf417_decode_info.h"

namespace matrixcore::pdf417 {

// Writes patterns side by side into a row of modules, first module in the highest bit.
class ModuleWriter {
public:
    ModuleWriter(BitMatrix& matrix, int row) : mMatrix(matrix), mRow(static_cast<uint32_t>(row)) {}
    void Write(int pattern, int modules) {
        for (int bit = modules - 1; bit >= 0; --bit, ++mColumn) {
            if (pattern >> bit & 1) mMatrix.set(mColumn, mRow);
        }
    }

private:
    BitMatrix& mMatrix;
    const uint32_t mRow;
    uint64_t mColumn = 0;
};

// The pattern that a codeword was seen as, or else its own one in the cluster. The votes may be missing.
int FindDataSymbol(const std::pair<int, int>& codeword, const std::vector<RankedValue>* votes, int cluster);

}  // namespace matrixcore::pdf417
