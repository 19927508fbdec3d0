#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

#include "main/lvx_img_readbarcode/records/bit_matrix.h"

namespace orvane::lvx {
struct DecodeHints;
}

namespace matrixcore {

// What the steps of one reading share.
struct PDF417ScanningContext {
    int widthTolerance = 2;                     // pixels
    orvane::lvx::DecodeHints* hints = nullptr;  // tells when to stop; none: never
    float moduleWidth = 0;                      // current estimate, pixels
};

// One cell for every codeword position; column 0 and the last one belong to the row indicators.
template <class Cell>
class CodewordMatrix : public OVObjectBase {
public:
    CodewordMatrix(int rows, int columns) : rows(rows), columns(columns), cells(size_t(rows) * columns) {}
    Cell* Row(int row) { return cells.data() + size_t(row) * columns; }
    const Cell* Row(int row) const { return cells.data() + size_t(row) * columns; }

    int rows, columns;
    std::vector<Cell> cells;
};

struct RankedValue {
    int value;
    int votes;
    int symbol;  // 17-module pattern
};
using ValueVotes = CodewordMatrix<std::vector<RankedValue>>;                          // best value first
using ReadPositions = CodewordMatrix<std::vector<std::vector<std::pair<int, int>>>>;  // (x, image row) for each value
using CodewordVector = std::vector<std::pair<int, int>>;                              // value, symbol

// What one attempt learnt about a symbol, for later attempts.
class PDF417DecodeInfo : public OVObjectBase {
public:
    PDF417DecodeInfo();  // every point at x = -1

    OVPoint_<int> points[8];  // detector vertices; x = -1 missing
    OVRef<ValueVotes> valueVotes;
    OVRef<ReadPositions> readPositions;
    bool upsideDown = false;
    bool ccA = false;  // composite component A
    int rowCount = -1;
    int columnCount = -1;  // data columns
    int ecLevel = -1;
    float codewordWidth = -1;  // pixels
    uint8_t sides = 0;         // 2 start pattern found, 1 stop pattern found
    float score = -1;          // detection confidence
    int candidateHint = -1;    // image rows spanned
    int orderKey = -1;
};

}  // namespace matrixcore
