/*
 * Reads the codewords of a Data Matrix symbol from its sampled modules and deals them out to
 * error-correction blocks. prepare has to succeed first: it finds the version by size, joins the
 * data regions into one mapping matrix and starts an empty map of used modules. readCodewords then
 * walks the mapping matrix in diagonals, and each module it reads is marked in that map, so that
 * no regular shape is anchored there again. As a walk uses up the map, another one needs a new
 * prepare. getDataBlocks shares none of this state and works on the codeword array and the
 * version.
 */
#include "matrix/datamatrix/dm_bit_matrix_parser.h"

#include <algorithm>

namespace matrixcore::datamatrix {
namespace {

using orvane::MakeOVRefOfObject;

constexpr int kSmallestSide = 8, kLargestSide = 144;

// The 144 x 144 symbol alone has blocks of two lengths.
constexpr int kUnevenVersion = 24;
constexpr size_t kUnevenLongBlocks = 8;

}  // namespace

bool BitMatrixParser::prepare() {
    const int width = static_cast<int>(bitMatrix->width), height = static_cast<int>(bitMatrix->height);
    const int symbolRows = mirrored ? width : height, symbolColumns = mirrored ? height : width;
    // Checks the columns alone; whether the rows go with them is left to the version lookup.
    if (symbolColumns % 2 != 0 || symbolColumns < kSmallestSide || symbolColumns > kLargestSide) return false;

    version = DMVersion::getVersionForDimensions(symbolRows, symbolColumns);
    if (!version) return false;
    // The version must be set by now, as the region sizes and the mirrored reading come from it.
    mappingBitMatrix = extractDataRegion();
    mRows = static_cast<int>(mappingBitMatrix->height);
    mColumns = static_cast<int>(mappingBitMatrix->width);
    readMappingMatrix = MakeOVRefOfObject<BitMatrix>(mappingBitMatrix->width, mappingBitMatrix->height);
    return true;
}

// A mirrored symbol is reflected about its rising diagonal.
bool BitMatrixParser::isSymbolModuleSet(int row, int column) const {
    if (!mirrored) return bitMatrix->get(column, row);
    // The image of a mirrored symbol is as wide as the symbol has rows, so the row gives x. With 8
    // rows and 18 columns, row 0, column 0 is read at x = 7, y = 17.
    return bitMatrix->get(version->symbolSizeRows - 1 - row, version->symbolSizeColumns - 1 - column);
}

OVRef<BitMatrix> BitMatrixParser::extractDataRegion() const {
    const int regionRows = version->dataRegionSizeRows, regionColumns = version->dataRegionSizeColumns;
    // Each region has a border of one module on every side, hence the 2. A side of 32 with regions
    // of 14 gives 32 / 16 * 14 = 28 data modules.
    const int rows = version->symbolSizeRows / (regionRows + 2) * regionRows;
    const int columns = version->symbolSizeColumns / (regionColumns + 2) * regionColumns;
    OVRef<BitMatrix> joined = MakeOVRefOfObject<BitMatrix>(columns, rows);
    for (int row = 0; row < rows; ++row) {
        // Skips the first border and two more for each region passed: with regions of 14, row 13
        // is symbol row 14, and row 14 is symbol row 17.
        const int symbolRow = row + 1 + row / regionRows * 2;
        for (int column = 0; column < columns; ++column) {
            if (isSymbolModuleSet(symbolRow, column + 1 + column / regionColumns * 2)) joined->set(column, row);
        }
    }
    return joined;
}

// Shapes that reach over the upper or left edge go on at the opposite one, shifted as the standard lays them.
bool BitMatrixParser::readModule(int row, int column) {
    // In a matrix of 10 rows the shift is 4 - 14 % 8 = -2, so row -1, column 5 becomes row 9,
    // column 3. This comes before the column test because the shift can take the column below
    // zero.
    if (row < 0) {
        row += mRows;
        column += 4 - (mRows + 4) % 8;
    }
    if (column < 0) {
        column += mColumns;
        row += 4 - (mColumns + 4) % 8;
    }
    // The shift of the step above can carry the row past the bottom.
    if (row >= mRows) row -= mRows;
    readMappingMatrix->set(column, row);
    return mappingBitMatrix->get(column, row);
}

unsigned char BitMatrixParser::readCodeword(const Position (&modules)[8]) {
    unsigned codeword = 0;
    // The module listed first becomes the highest bit, so the order of each list matters.
    for (const Position& module : modules) codeword = codeword << 1 | (readModule(module.row, module.column) ? 1 : 0);
    return static_cast<unsigned char>(codeword);
}

unsigned char BitMatrixParser::readUtah(int row, int column) {
    // The position given is the lower right module of the shape, which holds the lowest bit. The
    // other seven lie up to two rows above and two columns to the left.
    return readCodeword({{row - 2, column - 2},
                         {row - 2, column - 1},
                         {row - 1, column - 2},
                         {row - 1, column - 1},
                         {row - 1, column},
                         {row, column - 2},
                         {row, column - 1},
                         {row, column}});
}

// Four places where the regular shapes leave a corner of the matrix to one codeword; each is read once.
bool BitMatrixParser::readCorner(int row, int column, unsigned& cornersRead, unsigned char& codeword) {
    const int n = mRows, m = mColumns;
    // Marks a corner as read at the moment it is found due, so a true result must be followed by
    // reading it.
    const auto isDue = [&cornersRead](bool reached, unsigned corner) {
        if (!reached || (cornersRead & corner)) return false;
        cornersRead |= corner;
        return true;
    };
    if (isDue(row == n && column == 0, 1)) {
        codeword = readCodeword(
            {{n - 1, 0}, {n - 1, 1}, {n - 1, 2}, {0, m - 2}, {0, m - 1}, {1, m - 1}, {2, m - 1}, {3, m - 1}});
    } else if (isDue(row == n - 2 && column == 0 && m % 4 != 0, 2)) {
        codeword = readCodeword(
            {{n - 3, 0}, {n - 2, 0}, {n - 1, 0}, {0, m - 4}, {0, m - 3}, {0, m - 2}, {0, m - 1}, {1, m - 1}});
    } else if (isDue(row == n + 4 && column == 2 && m % 8 == 0, 4)) {
        codeword = readCodeword(
            {{n - 1, 0}, {n - 1, m - 1}, {0, m - 3}, {0, m - 2}, {0, m - 1}, {1, m - 3}, {1, m - 2}, {1, m - 1}});
    } else if (isDue(row == n - 2 && column == 0 && m % 8 == 4, 8)) {
        // Shares its position with the second corner, but m % 8 == 4 implies m % 4 == 0, so one
        // width can't call for both.
        codeword = readCodeword(
            {{n - 3, 0}, {n - 2, 0}, {n - 1, 0}, {0, m - 2}, {0, m - 1}, {1, m - 1}, {2, m - 1}, {3, m - 1}});
    } else {
        return false;
    }
    return true;
}

bool BitMatrixParser::isFree(int row, int column) const {
    // The range is tested first, since the walk also passes through positions outside the matrix.
    return row >= 0 && row < mRows && column >= 0 && column < mColumns && !readMappingMatrix->get(column, row);
}

OVRef<OVArray<unsigned char>> BitMatrixParser::readCodewords() {
    if (!version || !mappingBitMatrix) return {};
    std::vector<unsigned char> found;
    found.reserve(version->totalCodewords);

    unsigned cornersRead = 0;
    // In a 10 by 10 matrix the first sweep visits (4, 0), (2, 2) and (0, 4) and stops at (-2, 6).
    // The next one starts at (-1, 9), comes down through (1, 7) to (7, 1), and the walk goes on
    // from (12, 0).
    for (int row = 4, column = 0; row < mRows || column < mColumns;) {
        unsigned char codeword = 0;
        if (readCorner(row, column, cornersRead, codeword)) {
            found.push_back(codeword);
            // The corner stood in for the first anchor of this diagonal, so the walk goes on with
            // the next one.
            row -= 2;
            column += 2;
            continue;
        }
        do {  // up and to the right
            if (isFree(row, column)) found.push_back(readUtah(row, column));
            row -= 2;
            column += 2;
        } while (row >= 0 && column < mColumns);
        row += 1;
        column += 3;
        do {  // down and to the left
            if (isFree(row, column)) found.push_back(readUtah(row, column));
            row += 2;
            column -= 2;
        } while (row < mRows && column >= 0);
        row += 3;
        column += 1;
    }
    if (static_cast<int>(found.size()) != version->totalCodewords) return {};

    auto codewords = MakeOVRefOfObject<OVArray<unsigned char>>(static_cast<std::ptrdiff_t>(found.size()));
    std::copy(found.begin(), found.end(), codewords->data());
    return codewords;
}

std::vector<OVRef<DataBlock>> DataBlock::getDataBlocks(const OVArray<unsigned char>& rawCodewords,
                                                       const DMVersion& version) {
    const int ecCodewords = version.ecBlocks->ecCodewords;
    std::vector<OVRef<DataBlock>> blocks;
    for (const OVRef<ECB>& run : version.ecBlocks->ecBlocks) {
        for (int i = 0; i < run->count; ++i) {
            blocks.push_back(MakeOVRefOfObject<DataBlock>(run->dataCodewords, run->dataCodewords + ecCodewords));
        }
    }
    // The loop below takes one codeword for each place in the blocks, so the sizes have to agree
    // beforehand.
    if (blocks.empty() || rawCodewords.size() != static_cast<size_t>(version.totalCodewords)) return {};

    // Codewords take turns among the blocks. The shorter blocks sit out one turn, after their last data codeword.
    const bool isUneven = version.versionNumber == kUnevenVersion;
    // Block 0 must be one of the longest, as it sets the number of turns.
    const int longestData = blocks[0]->numDataCodewords;
    size_t next = 0;
    for (int i = 0; i < longestData + ecCodewords; ++i) {
        for (size_t k = 0; k < blocks.size(); ++k) {
            const bool isShort = isUneven && k >= kUnevenLongBlocks;
            if (isShort && i == longestData - 1) continue;
            (*blocks[k]->codewords)[isShort && i >= longestData ? i - 1 : i] = rawCodewords[next++];
        }
    }
    return blocks;
}

}  // namespace matrixcore::datamatrix
